/*
 * Filters the key events of the whole application and feeds them to a KeyRecording until a step
 * ends it. start() installs the filter, eventFilter() passes presses and releases to key(), and
 * key() translates the scan code with keys_ before it advances recording_. A set slot_ marks a
 * running recording, and changed() tells the observers when it starts, stops or rejects a key.
 */
#include "KolvaSettings/ui/parts/key_recorder.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>

namespace kolva::settings {
namespace {

// Modifier keys that are down already: letting go of them is no tap.
uint64_t heldNow() {
  using Flag = KeyRecording::Flag;
  const Qt::KeyboardModifiers held = QGuiApplication::queryKeyboardModifiers();
  uint64_t flags = 0;
  if (held & Qt::ShiftModifier) flags |= Flag::shift;
  if (held & Qt::ControlModifier) flags |= Flag::control;
  if (held & Qt::AltModifier) flags |= Flag::option;
  if (held & Qt::MetaModifier) flags |= Flag::command;
  return flags;
}

}  // namespace

void KeyRecorder::start(SwitchSlot slot, Taken taken) {
  // A recording that still runs ends here, without its callback being called.
  stop();
  slot_ = slot;
  taken_ = std::move(taken);
  keys_ = {};
  recording_ = KeyRecording(heldNow());
  qApp->installEventFilter(this);
  changed();
}

void KeyRecorder::stop() {
  if (!slot_) return;
  qApp->removeEventFilter(this);
  taken_ = nullptr;
  slot_.reset();
  rejection_.reset();
  changed();
}

bool KeyRecorder::eventFilter(QObject*, QEvent* event) {
  switch (event->type()) {
    case QEvent::ShortcutOverride:  // else the window's own shortcuts come first
      event->accept();
      return true;
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
      return key(*static_cast<QKeyEvent*>(event), event->type() == QEvent::KeyPress);
    case QEvent::MouseButtonPress:
    case QEvent::WindowDeactivate:
    case QEvent::ApplicationDeactivate:
      // The event goes on, so the click that ends a recording still does its work.
      stop();
      return false;
    default:
      return false;
  }
}

// True for a key that nobody else gets.
bool KeyRecorder::key(const QKeyEvent& event, bool isDown) {
  // A key that repeats comes up in between, for Qt.
  if (event.isAutoRepeat()) return true;
  const auto recorded = keys_.key(event.nativeScanCode(), isDown);
  // A key without a translation doesn't reach recording_, but nobody else gets it either.
  if (!recorded) return true;
  static const KeyboardActivity activity = KeyboardActivity::system();
  const KeyRecording::Step step =
      recorded->isModifier
          ? recording_.flagsChanged(recorded->keyCode, recorded->flags, activity.uptime(),
                                    [](double since) { return activity.keyPressed(since); })
          : recording_.keyDown(recorded->keyCode, recorded->flags, false);
  switch (step.what) {
    case KeyRecording::Step::Case::choose: {
      // stop() clears slot_ and taken_, so both are saved first. The callback runs when the
      // recorder is idle again and may start the next recording.
      const SwitchSlot slot = *slot_;
      const Taken taken = std::move(taken_);
      stop();
      taken(slot, *step.choice);
      break;
    }
    case KeyRecording::Step::Case::reject:
      rejection_ = step.rejection;
      changed();
      break;
    case KeyRecording::Step::Case::cancel:
      stop();
      break;
    case KeyRecording::Step::Case::ignore:
      break;
  }
  return !(recorded->flags & KeyRecording::Flag::command);  // those belong to the desktop
}

}  // namespace kolva::settings
