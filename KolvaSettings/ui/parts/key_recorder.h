#pragma once

// Listens to the keyboard until the user has pressed the key that a slot should get, or
// thinks better of it. Main thread only.

#include <QtCore/QObject>
#include <functional>
#include <optional>

#include "KolvaSettings/logic/keys/key_recording.h"
#include "KolvaSettings/logic/keys/recorded_keys.h"
#include "KolvaSettings/logic/keys/switch_keys.h"
#include "KolvaSettings/logic/state/observable.h"

class QKeyEvent;

namespace kolva::settings {

class KeyRecorder : public QObject, public Observable {
  Q_OBJECT

 public:
  using Taken = std::function<void(SwitchSlot, const KeyChoice&)>;

  const std::optional<SwitchSlot>& slot() const { return slot_; }  // absent while idle
  // Why the last key can't be taken; the recording goes on.
  const std::optional<KeyRecording::Rejection>& rejection() const { return rejection_; }

  void start(SwitchSlot slot, Taken taken);
  void stop();

 protected:
  bool eventFilter(QObject* object, QEvent* event) override;

 private:
  bool key(const QKeyEvent& event, bool isDown);

  std::optional<SwitchSlot> slot_;
  std::optional<KeyRecording::Rejection> rejection_;
  Taken taken_;
  RecordedKeys keys_;
  KeyRecording recording_;
};

}  // namespace kolva::settings
