#pragma once

// What stands in place of a page, or above it. Main thread only.

#include <QtWidgets/QFrame>
#include <memory>

#include "KolvaSettings/ui/pages/pages.h"

class QPushButton;

namespace kolva::settings {

// The input method can't be reached, or the settings couldn't be loaded.
class FailurePane : public QWidget {
  Q_OBJECT

 public:
  explicit FailurePane(const PageParts& parts, QWidget* parent = nullptr);
  void refresh();

 private:
  const PageParts parts_;
  QLabel* symbol_;
  QLabel* title_;
  QLabel* detail_;
  QPushButton* start_;
  QLabel* startMessage_;
  QPushButton* retry_;
  Subscription following_;
};

// A save that failed.
class FailureBanner : public QFrame {
  Q_OBJECT

 public:
  explicit FailureBanner(const PageParts& parts, QWidget* parent = nullptr);
  void refresh();

 private:
  const PageParts parts_;
  QLabel* symbol_;
  QLabel* message_;
  QPushButton* close_;
};

}  // namespace kolva::settings
