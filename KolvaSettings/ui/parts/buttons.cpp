/*
 * Puts several push buttons into one row and renews each one's label, availability and visibility
 * from its callbacks through `Row::then`.
 */
#include "KolvaSettings/ui/parts/buttons.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QPushButton>
#include <utility>

#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {

Row& addButtons(Card& card, std::vector<RowButton> buttons) {
  return addButtons(card, {}, {}, std::move(buttons));
}

Row& addButtons(Card& card, Text title, Text hint, std::vector<RowButton> buttons) {
  auto* line = new QWidget;
  auto* layout = new QHBoxLayout(line);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(8);
  Row& row = card.widget(std::move(title), std::move(hint), line);
  for (RowButton& button : buttons) {
    auto* control = new QPushButton(line);
    control->setAutoDefault(false);
    layout->addWidget(control);
    // `press` is copied here because the next statement moves the whole button away; the order of
    // the two matters.
    QObject::connect(control, &QPushButton::clicked, &row, [press = button.press] { press(); });
    row.then([control, button = std::move(button)] {
      setButtonText(control, QString::fromStdString(button.label()));
      // An empty function has to be tested first, as calling one throws.
      setControlEnabled(control, !button.enabled || button.enabled());
      control->setVisible(!button.shown || button.shown());
    });
  }
  return row;
}

}  // namespace kolva::settings
