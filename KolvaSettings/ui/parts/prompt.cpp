#include "KolvaSettings/ui/parts/prompt.h"

#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPushButton>
#include <memory>

#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {

void ask(QWidget* over, const std::string& text, std::vector<PromptButton> buttons) {
  auto* box = new QMessageBox(over);
  box->setAttribute(Qt::WA_DeleteOnClose);
  box->setTextFormat(Qt::PlainText);
  const size_t blank = text.find("\n\n");
  box->setText(QString::fromStdString(text.substr(0, blank)));
  if (blank != text.npos) box->setInformativeText(QString::fromStdString(text.substr(blank + 2)));
  for (size_t i = 0; i < buttons.size(); ++i) {
    const bool isWayOut = i + 1 == buttons.size();
    auto* button =
        box->addButton(QString(), isWayOut ? QMessageBox::RejectRole : QMessageBox::AcceptRole);
    setButtonText(button, QString::fromStdString(buttons[i].title));
    if (isWayOut) {
      box->setEscapeButton(button);
      box->setDefaultButton(button);
    }
    if (buttons[i].press) {
      QObject::connect(button, &QPushButton::clicked, over,
                       [press = std::move(buttons[i].press)] { press(); });
    }
  }
  box->open();
}

}  // namespace kolva::settings
