#pragma once

// A panel over the window with cards and buttons, open exactly while its controller
// holds a draft. Only its buttons change that; Escape is Cancel. Main thread only.

#include <QtWidgets/QDialog>
#include <functional>

#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/ui/parts/rows.h"

class QHBoxLayout;
class QPushButton;
class QVBoxLayout;

namespace kolva::settings {

class Sheet : public QDialog {
  Q_OBJECT

 public:
  // Follows `controller`, and is open while `isOpen()`.
  Sheet(QWidget* over, const Observable& controller, Text title, std::function<bool()> isOpen,
        std::function<void()> cancel);

  Card& card(Text header = {});
  // Takes the room that is left.
  void fill(QWidget* widget);
  void add(QWidget* widget);
  QPushButton* button(Text label, std::function<void()> press, std::function<bool()> enabled = {});

  // Beside the buttons, where a line that comes and goes moves nothing.
  void status(Text text);

  // Runs at the end of each refresh.
  void then(std::function<void()> update);

  // Also opens and closes it. Whoever makes a sheet that is to open at once calls it when
  // everything is in its place.
  void refresh();
  void reject() override;

 protected:
  bool event(QEvent* event) override;

 private:
  const Text title_;
  const std::function<bool()> isOpen_;
  const std::function<void()> cancel_;
  QLabel* titleLabel_;
  QVBoxLayout* layout_;
  QHBoxLayout* buttons_;
  std::vector<Card*> cards_;
  std::vector<std::function<void()>> updates_;
  Subscription following_;
};

}  // namespace kolva::settings
