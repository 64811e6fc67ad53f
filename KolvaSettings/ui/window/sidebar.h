#pragma once

// The list of pages, with the search above it. Main thread only.

#include <QtWidgets/QWidget>

#include "KolvaSettings/ui/pages/pages.h"

class QListWidget;
class QStackedWidget;

namespace kolva::settings {

class SearchField;
class SearchResults;

class Sidebar : public QWidget {
  Q_OBJECT

 public:
  explicit Sidebar(const PageParts& parts, QWidget* parent = nullptr);
  void refresh();

 private:
  void choose(int result);

  const PageParts parts_;
  SearchField* field_;
  QStackedWidget* stack_;
  SearchResults* results_;
  QListWidget* pages_;
  std::string language_;  // in which the search looks
  Subscription following_;
};

}  // namespace kolva::settings
