/*
 * Builds question boxes over a window and keeps one in step with a condition that changes. `ask`
 * makes a box from text and buttons and opens it without waiting. Asker calls it from a zero
 * timer, after a change of the observed object or when its widget is shown or hidden, and closes
 * the last box before it opens the next. Boxes delete themselves when closed, so Asker holds its
 * box by a QPointer, which then turns null.
 */
#include "KolvaSettings/ui/parts/prompt.h"

#include <QtCore/QEvent>
#include <QtCore/QPointer>
#include <QtCore/QTimer>
#include <QtWidgets/QDialogButtonBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>
#include <memory>
#include <utility>

#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {

namespace {

constexpr int mostLines = 12;  // of a message that doesn't scroll
constexpr QSize longMessage(440, 260);
constexpr int shortestLine = 340;  // of a message

// In place of the box's own message, which would make it higher than the screen.
void addLongMessage(QMessageBox* box, const QString& message) {
  auto* field = new QPlainTextEdit(message, box);
  field->setReadOnly(true);
  field->setTabChangesFocus(true);
  field->setFixedSize(longMessage);
  auto* layout = qobject_cast<QGridLayout*>(box->layout());
  // The button row is taken out of its cell and put back one row lower, which frees a row for the
  // field between text and buttons. removeItem doesn't delete the item, so the same one can be
  // added again.
  const int place = layout->indexOf(box->findChild<QDialogButtonBox*>());
  int row = 0, column = 0, rows = 0, columns = 0;
  QLayoutItem* buttons = layout->itemAt(place);
  layout->getItemPosition(place, &row, &column, &rows, &columns);
  layout->removeItem(buttons);
  layout->addWidget(field, row, 0, 1, layout->columnCount());
  layout->addItem(buttons, row + 1, column, rows, columns);
}

// The window manager's button to close a question is the way out, too.
class CloseButton : public QObject {
 public:
  CloseButton(QMessageBox* box, QPushButton* wayOut) : QObject(box), wayOut_(wayOut) {
    box->installEventFilter(this);
  }
  bool eventFilter(QObject*, QEvent* event) override {
    // A close that the program makes, as Asker does, isn't spontaneous and goes through. One from
    // the window system becomes a press of the button, so that button's function runs as well.
    if (event->type() != QEvent::Close || !event->spontaneous()) return false;
    event->ignore();
    wayOut_->click();
    return true;
  }

 private:
  QPushButton* const wayOut_;
};

}  // namespace

QMessageBox* ask(QWidget* over, const std::string& text, std::vector<PromptButton> buttons) {
  auto* box = new QMessageBox(over);
  look::dress(box);
  box->setWindowTitle(over->window()->windowTitle());
  box->setAttribute(Qt::WA_DeleteOnClose);
  box->setTextFormat(Qt::PlainText);
  box->setWindowTitle(over->window()->windowTitle());
  // Without a blank line `blank` is npos: substr(0, npos) is the whole text and the message stays
  // empty. "Delete it?\n\nIt will be gone." gives the title "Delete it?" and the message "It will
  // be gone."
  const size_t blank = text.find("\n\n");
  box->setText(QString::fromStdString(text.substr(0, blank)));
  const QString message =
      blank == text.npos ? QString() : QString::fromStdString(text.substr(blank + 2));
  // Counts line breaks, not lines: 12 lines have 11 breaks and stay in the box, 13 lines have 12
  // and go into the scrolling field. Lines that are wrapped for their width don't count.
  const bool isLong = message.count('\n') >= mostLines;
  if (!isLong) box->setInformativeText(message);
  for (size_t i = 0; i < buttons.size(); ++i) {
    const bool isWayOut = i + 1 == buttons.size();
    auto* button =
        box->addButton(QString(), isWayOut ? QMessageBox::RejectRole : QMessageBox::AcceptRole);
    setButtonText(button, QString::fromStdString(buttons[i].title));
    if (isWayOut) {
      box->setEscapeButton(button);
      box->setDefaultButton(button);
      new CloseButton(box, button);
    }
    // An empty function can't be called, so such a button just closes the box. With `over` as the
    // context, nothing is called once that widget is gone.
    if (buttons[i].press) {
      QObject::connect(button, &QPushButton::clicked, over,
                       [press = std::move(buttons[i].press)] { press(); });
    }
  }
  if (isLong) addLongMessage(box, message);
  // A box as narrow as its title breaks a message into many short lines.
  auto* layout = qobject_cast<QGridLayout*>(box->layout());
  if (!message.isEmpty()) {
    layout->addItem(new QSpacerItem(shortestLine, 0), layout->rowCount(), 0, 1,
                    layout->columnCount());
  }
  // Returns at once: the answer comes through the buttons' functions. The pointer is good only
  // until the box closes.
  box->open();
  return box;
}

namespace {

// Keeps the keys from a question for a moment.
class KeyShield : public QObject {
 public:
  explicit KeyShield(QWidget* question) : QObject(question) {
    question->installEventFilter(this);
    // The button with the focus gets keys before the box does, so it needs the filter as well.
    // Mouse clicks pass.
    for (auto* button : question->findChildren<QPushButton*>()) button->installEventFilter(this);
    // Once deleted, the filter no longer applies and keys work again. If the box closes earlier,
    // the shield goes with it as its child, and so does the timer's call.
    QTimer::singleShot(typingMilliseconds, this, [this] { deleteLater(); });
  }
  bool eventFilter(QObject*, QEvent* event) override {
    return event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease ||
           event->type() == QEvent::Shortcut || event->type() == QEvent::ShortcutOverride;
  }
};

// Several pages may ask the same question: the one that is shown does.
class Asker : public QObject {
 public:
  Asker(QWidget* over, const Observable& object, std::function<std::optional<Question>()> question)
      : QObject(over), over_(over), question_(std::move(question)) {
    following_ = object.subscribe([this] { updateSoon(); });
    over->installEventFilter(this);
    updateSoon();
  }
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Show || event->type() == QEvent::Hide) updateSoon();
    return false;
  }

 private:
  // Not while a button of the last question is being pressed.
  void updateSoon() {
    // Several changes in one turn of the event loop lead to one update. The flag is cleared before
    // `update` runs, so a change made during it schedules another.
    if (std::exchange(isScheduled_, true)) return;
    QTimer::singleShot(0, this, [this] {
      isScheduled_ = false;
      update();
    });
  }

  void update() {
    const auto question = over_->isVisible() ? question_() : std::nullopt;
    const std::string text = question ? question->text : "";
    // Only the text is compared: a question with the same text keeps its open box and the buttons
    // that box was made with. If the user has closed the box and the question still stands, the
    // next update asks again.
    if (box_ && box_->isVisible() && text == shown_) return;
    if (box_) box_->close();
    shown_ = text;
    box_ = question ? ask(over_, text, question->buttons) : nullptr;
    if (question && question->comesByItself) new KeyShield(box_);
  }

  QWidget* const over_;
  const std::function<std::optional<Question>()> question_;
  Subscription following_;
  QPointer<QMessageBox> box_;
  std::string shown_;
  bool isScheduled_ = false;
};

}  // namespace

void askWhile(QWidget* over, const Observable& object,
              std::function<std::optional<Question>()> question) {
  new Asker(over, object, std::move(question));  // its parent owns it
}

}  // namespace kolva::settings
