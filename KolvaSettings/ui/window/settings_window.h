#pragma once

// The window: sidebar at the left; the selected page, or why there is none, at the right.
// Main thread only.

#include <QtWidgets/QWidget>
#include <functional>
#include <map>
#include <vector>

#include "KolvaSettings/ui/pages/pages.h"

class QProgressBar;
class QStackedWidget;

namespace kolva::settings {

class FailureBanner;
class FailurePane;
class Sidebar;

class SettingsWindow : public QWidget {
  Q_OBJECT

 public:
  // `closing` is asked when the user closes the window, and says whether it may close
  // at once.
  SettingsWindow(
      PageParts parts, std::function<bool()> closing = [] { return true; });
  ~SettingsWindow() override;

  // The pane that is shown: a page, or its stand-in.
  QWidget* detailPane() const;

  // After a change of colours.
  void refresh();

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  void refreshSoon();
  Page* selectedPage();

  const PageParts parts_;
  const std::function<bool()> closing_;
  Sidebar* sidebar_;
  FailureBanner* banner_;
  QStackedWidget* stack_;
  QWidget* loading_;
  FailurePane* failure_;
  std::map<SettingsPage, Page*> pages_;  // made when they are first shown
  std::vector<Subscription> following_;
  bool isScheduled_ = false;
};

}  // namespace kolva::settings
