#pragma once

// One page of the settings window: a title over a column of cards.
//
// A page notes that it is stale when an object that it follows changes, and refreshes
// once on the next turn of the event loop, if it is on screen; else when it is shown.
// Main thread only.

#include <QtWidgets/QScrollArea>
#include <functional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/ui/parts/rows.h"

class QVBoxLayout;

namespace kolva::settings {

class Page : public QScrollArea {
  Q_OBJECT

 public:
  explicit Page(Text title, QWidget* parent = nullptr);

  Card& card(Text header = {});
  void follow(const Observable& object);

  // At each visit, when the page is shown and when it is left.
  void onVisit(std::function<void()> begins, std::function<void()> ends = {});

  // Also when the user comes back from another program: what it changed counts.
  void onVisitOrReturn(std::function<void()> begins);

  void refresh();
  void refreshSoon();

  // Scrolls to the row with the anchor and lights it; without one no row is lit.
  void showTarget(const std::string& anchor, int serial);

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  bool eventFilter(QObject* object, QEvent* event) override;

 private:
  void fitHeight();
  void orderKeys();

  const Text title_;
  QLabel* titleLabel_;
  QWidget* column_;
  QVBoxLayout* layout_;
  std::vector<Card*> cards_;
  std::vector<Subscription> following_;
  std::vector<std::function<void()>> begins_;
  std::vector<std::function<void()>> ends_;
  int shownTarget_ = 0;
  size_t orderedRows_ = 0;
  bool isStale_ = true;
  bool isScheduled_ = false;
};

}  // namespace kolva::settings
