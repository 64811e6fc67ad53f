#pragma once

// The list of pages, with the search above it. Main thread only.

#include <QtWidgets/QWidget>

#include "KolvaSettings/ui/pages/pages.h"

class QListWidget;

namespace kolva::settings {

class Sidebar : public QWidget {
  Q_OBJECT

 public:
  explicit Sidebar(const PageParts& parts, QWidget* parent = nullptr);
  void refresh();

 private:
  const PageParts parts_;
  QListWidget* pages_;
};

}  // namespace kolva::settings
