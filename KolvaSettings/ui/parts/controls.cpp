/*
 * Implements the switch, the choice box and the number box of the settings, and two helpers that
 * change a control without losing its focus or shortcut. Both boxes ignore the wheel, which hands
 * the event on to their parent. A plain choice box is one that only shows its text: `isPlain_`
 * turns off focus, keys and the popup, and changes the painting.
 */
#include "KolvaSettings/ui/parts/controls.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtGui/QWheelEvent>
#include <QtWidgets/QAbstractItemView>
#include <QtWidgets/QStylePainter>
#include <algorithm>
#include <utility>

#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {
namespace {

constexpr int widestChoice = 300;  // in a row; about half of it
constexpr int widestList = 600;    // while it is open
constexpr int lineHeight = 26;     // in the open list

}  // namespace

Switch::Switch(QWidget* parent) : QAbstractButton(parent) {
  setCheckable(true);
  setFocusPolicy(Qt::StrongFocus);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void Switch::paintEvent(QPaintEvent*) {
  const look::Colors& colors = look::colors();
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  if (!isEnabled()) painter.setOpacity(0.45);
  const QRectF track = QRectF(rect()).adjusted(2, 2, -2, -2);
  painter.setPen(hasFocus() ? QPen(colors.text, 1) : Qt::NoPen);
  painter.setBrush(isChecked() ? colors.accent : colors.off);
  painter.drawRoundedRect(track, track.height() / 2, track.height() / 2);
  // At 40 by 24 the track is 36 by 20 and the knob 16 across, so its left edge is at 4 when off
  // and at 20 when on.
  const double size = track.height() - 4;
  const double x = isChecked() ? track.right() - size - 2 : track.left() + 2;
  painter.setPen(Qt::NoPen);
  painter.setBrush(Qt::white);
  painter.drawEllipse(QRectF(x, track.top() + 2, size, size));
}

void Switch::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
    click();
  } else {
    QAbstractButton::keyPressEvent(event);
  }
}

ChoiceBox::ChoiceBox(QWidget* parent) : QComboBox(parent) {
  setSizeAdjustPolicy(QComboBox::AdjustToContents);
  setFocusPolicy(Qt::StrongFocus);
}

void ChoiceBox::setPlain(bool isPlain) {
  // Stores the new value and compares the old one, so a repeated call changes nothing.
  if (std::exchange(isPlain_, isPlain) == isPlain) return;
  setFocusPolicy(isPlain ? Qt::NoFocus : Qt::StrongFocus);
  update();
}

void ChoiceBox::showPopup() {
  if (isPlain_) return;
  // Qt's own size hint isn't capped as ours is: a box that would need 450 stays at 300, but its
  // list opens 450 wide.
  view()->setMinimumWidth(std::min(QComboBox::sizeHint().width(), widestList));
  // Repeated at each opening, so that choices added since get the height too.
  for (int i = 0; i < count(); ++i) setItemData(i, QSize(0, lineHeight), Qt::SizeHintRole);
  QComboBox::showPopup();
}

// Qt would measure every choice, and twice: a list may have dozens of them.
QSize ChoiceBox::sizeHint() const {
  constexpr int leastHeight = 14;
  const QFontMetrics metrics = fontMetrics();
  int width = 0;
  // Stops at the first text that reaches the limit, because the result is cut to it anyway.
  for (int i = 0; i < count() && width < widestChoice; ++i) {
    width = std::max(width, metrics.boundingRect(itemText(i)).width());
  }
  QStyleOptionComboBox option;
  initStyleOption(&option);
  const QSize text(width, std::max(metrics.height(), leastHeight) + 2);
  // The style adds the frame and the arrow to the text, so the limit is applied after that; the
  // height has none.
  return style()
      ->sizeFromContents(QStyle::CT_ComboBox, &option, text, this)
      .boundedTo({widestChoice, QWIDGETSIZE_MAX});
}

QSize ChoiceBox::minimumSizeHint() const { return sizeHint(); }

void ChoiceBox::paintEvent(QPaintEvent* event) {
  // Below the limit Qt can paint the box itself. At the limit the text may have been cut, so it is
  // shortened in the middle and both its ends stay readable.
  if (!isPlain_ && width() < widestChoice) return QComboBox::paintEvent(event);
  if (!isPlain_) {
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    const QRect field =
        style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    option.currentText =
        fontMetrics().elidedText(option.currentText, Qt::ElideMiddle, field.width() - 2);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
    return;
  }
  QPainter painter(this);
  painter.setPen(look::colors().second);
  painter.drawText(rect(), Qt::AlignRight | Qt::AlignVCenter,
                   fontMetrics().elidedText(currentText(), Qt::ElideMiddle, width()));
}

void ChoiceBox::keyPressEvent(QKeyEvent* event) {
  if (isPlain_) return event->ignore();
  QComboBox::keyPressEvent(event);
}

void ChoiceBox::wheelEvent(QWheelEvent* event) { event->ignore(); }

// Unlike Qt's default for spin boxes, this policy doesn't take the focus on a turn of the wheel.
NumberBox::NumberBox(QWidget* parent) : QSpinBox(parent) { setFocusPolicy(Qt::StrongFocus); }

void NumberBox::wheelEvent(QWheelEvent* event) { event->ignore(); }

void setControlEnabled(QWidget* control, bool isEnabled) {
  if (control->isEnabled() == isEnabled) return;
  // Of the window: whom the keys belong to, and who has them meanwhile. Only compared.
  constexpr const char* owner = "keysOwner";
  constexpr const char* keeper = "keysKeeper";
  QWidget* const window = control->window();
  const auto is = [window](const char* role, const QObject* object) {
    return object && window->property(role).value<QObject*>() == object;
  };
  const auto set = [window](const char* role, QObject* object) {
    window->setProperty(role, QVariant::fromValue(object));
  };
  // Has to be read before `setEnabled`, since Qt moves the focus away from a control that is
  // turned off.
  const bool hadKeys = window->focusWidget() == control;
  control->setEnabled(isEnabled);
  if (!isEnabled && hadKeys) {
    // A control that was merely keeping the keys doesn't become their owner. If A goes off and B
    // gets the keys, and then B goes off and C gets them, the owner is still A. Once A is on again
    // it takes them back from C, but not from a control the user has gone to, which isn't the
    // keeper.
    if (!is(keeper, control)) set(owner, control);
    set(keeper, window->focusWidget());
  } else if (isEnabled && is(owner, control) && is(keeper, window->focusWidget())) {
    set(owner, nullptr);
    control->setFocus();
  }
}

void setButtonText(QAbstractButton* button, const QString& text) {
  QString plain = text;
  // Qt takes a single ampersand for the mark of a shortcut letter, so "A & B" has to be set as "A
  // && B". The comparison below uses this form too, since `text()` returns it.
  plain.replace('&', "&&");
  if (button->text() == plain) return;
  // Taken before `setText`, which replaces it.
  const QKeySequence shortcut = button->shortcut();
  button->setText(plain);
  button->setShortcut(shortcut);
}

}  // namespace kolva::settings
