#include "KolvaSettings/ui/parts/sheet.h"

#include <QtCore/QEvent>
#include <QtCore/QTimer>
#include <QtGui/QGuiApplication>
#include <QtGui/QInputMethod>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {

Sheet::Sheet(QWidget* over, const Observable& controller, Text title, std::function<bool()> isOpen,
             std::function<void()> cancel)
    : QDialog(over),
      title_(std::move(title)),
      isOpen_(std::move(isOpen)),
      cancel_(std::move(cancel)),
      titleLabel_(plainLabel(this)),
      layout_(new QVBoxLayout(this)),
      buttons_(new QHBoxLayout) {
  look::dress(this);
  setModal(true);
  QFont font = look::titleFont();
  titleLabel_->setFont(font);
  layout_->setContentsMargins(20, 20, 20, 16);
  layout_->setSpacing(14);
  layout_->addWidget(titleLabel_);
  buttons_->addStretch();
  layout_->addLayout(buttons_);
  following_ = controller.subscribe([this] { refresh(); });
}

Card& Sheet::card(Text header) {
  auto* card = new Card(std::move(header), this);
  layout_->insertWidget(layout_->count() - 1, card);
  cards_.push_back(card);
  return *card;
}

void Sheet::fill(QWidget* widget) { layout_->insertWidget(layout_->count() - 1, widget, 1); }

void Sheet::add(QWidget* widget) { layout_->insertWidget(layout_->count() - 1, widget); }

void Sheet::then(std::function<void()> update) { updates_.push_back(std::move(update)); }

QPushButton* Sheet::button(Text label, std::function<void()> press, std::function<bool()> enabled) {
  auto* button = new QPushButton(this);
  // A click must not end an edit that the button is about to judge.
  button->setFocusPolicy(Qt::TabFocus);
  buttons_->addWidget(button);
  connect(button, &QPushButton::clicked, this, [press = std::move(press)] { press(); });
  updates_.push_back([button, label = std::move(label), enabled = std::move(enabled)] {
    setButtonText(button, QString::fromStdString(label()));
    setControlEnabled(button, !enabled || enabled());
  });
  updates_.back()();
  return button;
}

void Sheet::status(Text text) {
  auto* label = new QLabel(this);
  buttons_->insertWidget(0, label);
  then([label, text = std::move(text)] { label->setText(QString::fromStdString(text())); });
}

void Sheet::refresh() {
  const bool open = isOpen_();
  if (open) {
    titleLabel_->setText(QString::fromStdString(title_()));
    setWindowTitle(titleLabel_->text());
    for (Card* card : cards_) card->refresh();
    for (const auto& update : updates_) update();
  }
  if (open == isVisible()) return;
  if (open) {
    this->open();
  } else {
    hide();
  }
}

void Sheet::reject() { cancel_(); }

bool Sheet::event(QEvent* event) {
  switch (event->type()) {
    // A new window gets its place, its layout and the focus in any order, and Qt tells the
    // input method only of what changes in the field itself: the first candidates would
    // stand elsewhere.
    case QEvent::Move:
    case QEvent::WindowActivate:
      QTimer::singleShot(0, this,
                         [] { QGuiApplication::inputMethod()->update(Qt::ImCursorRectangle); });
      break;
    // When a question closes together with its panel, some desktops give the keys to neither
    // window that is left.
    case QEvent::Hide:
      if (QGuiApplication::applicationState() == Qt::ApplicationActive) {
        parentWidget()->window()->activateWindow();
      }
      break;
    default:
      break;
  }
  return QDialog::event(event);
}

}  // namespace kolva::settings
