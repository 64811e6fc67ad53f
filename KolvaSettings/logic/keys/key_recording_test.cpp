/*
 * Tests KeyRecording twice: first with hand-made key codes and flags, then with Linux key codes
 * that pass through RecordedKeys, so that the key tables are covered too. Most steps of the tap
 * test share one recording, and each gesture must leave it ready for the next.
 */
#include "KolvaSettings/logic/keys/key_recording.h"

#include <gtest/gtest.h>
#include <linux/input-event-codes.h>

#include "KolvaSettings/logic/keys/recorded_keys.h"

namespace kolva::settings {
namespace {

using Flag = KeyRecording::Flag;
using Rejection = KeyRecording::Rejection;
using Step = KeyRecording::Step;

// The family flag together with the device bit of the left key, as in modifierKeys.
constexpr uint64_t kLeftShift = Flag::shift | 0x2;
constexpr uint64_t kLeftControl = Flag::control | 0x1;

Step reject(Rejection rejection) { return {Step::Case::reject, {}, rejection}; }
Step choose(KeyChoice choice) { return {Step::Case::choose, choice, {}}; }
const Step kCancel = {Step::Case::cancel};
const Step kIgnore;

bool never(double /*since*/) { return false; }

TEST(KeyRecording, TakesCombinationsThatAreFree) {
  // In the expected shortcuts, modifiers are family bits: 2 is control (1 << 1), and 0x74 is the
  // virtual key of F5.
  const struct {
    const char* keys;
    uint16_t keyCode;
    uint64_t flags;
    Step step;
  } cases[] = {
      {"Ctrl+C", 8, Flag::control, reject(Rejection::common)},
      {"Ctrl+Space", 49, Flag::control, choose(mivora::KeyboardShortcut{2, 0x20})},
      {"Shift+A", 0, Flag::shift, reject(Rejection::needsCombination)},
      {"F5", 96, 0, choose(mivora::KeyboardShortcut{0, 0x74})},
      {"Escape", 53, 0, kCancel},
      {"Escape with Caps Lock on", 53, Flag::capsLock, kCancel},
      {"Shift+Escape", 53, Flag::shift, reject(Rejection::unsupported)},
      {"Super+Escape", 53, Flag::command, reject(Rejection::command)},
      {"Return", 36, Flag::control, reject(Rejection::unsupported)},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(KeyRecording().keyDown(one.keyCode, one.flags, false), one.step) << one.keys;
  }
}

TEST(KeyRecording, TakesAModifierThatIsTappedAlone) {
  const Step tap = choose(KeyTap{ModifierFamily::shift});
  // Flag::shift alone has no device bit, so there the family flag must tell down from up.
  for (const uint64_t down : {kLeftShift, Flag::shift}) {  // with and without sides
    KeyRecording recording;
    EXPECT_EQ(recording.flagsChanged(56, down, 1, never), kIgnore);
    EXPECT_EQ(recording.keyDown(0, down, true), kIgnore) << "a key that repeats is no new one";
    EXPECT_EQ(recording.flagsChanged(56, 0, 2, never), tap);
  }

  KeyRecording recording;
  recording.flagsChanged(56, kLeftShift, 1, never);
  recording.keyDown(0, kLeftShift, false);
  EXPECT_EQ(recording.flagsChanged(56, 0, 2, never), kIgnore) << "a key came between";

  // Control goes up first while Shift is held, so the gesture isn't over. Shift's release must
  // then be ignored too, although it is the last key.
  recording.flagsChanged(59, kLeftControl, 3, never);
  recording.flagsChanged(56, kLeftControl | kLeftShift, 4, never);
  EXPECT_EQ(recording.flagsChanged(59, kLeftShift, 5, never), kIgnore);
  EXPECT_EQ(recording.flagsChanged(56, 0, 6, never), kIgnore) << "two modifiers";

  recording.flagsChanged(56, kLeftShift, 7, never);
  // True only for 7, which proves that the time asked about is when the modifier went down, not
  // when it came up.
  EXPECT_EQ(recording.flagsChanged(56, 0, 8, [](double since) { return since == 7; }),
            reject(Rejection::takenElsewhere));

  recording.flagsChanged(56, kLeftShift, 9, never);
  EXPECT_EQ(recording.flagsChanged(57, kLeftShift | Flag::capsLock, 10, never),
            reject(Rejection::unsupported));
  // Caps Lock stays on here, but it isn't among the held flags, so the gesture ends and the next
  // tap counts.
  EXPECT_EQ(recording.flagsChanged(56, Flag::capsLock, 11, never), kIgnore);

  recording.flagsChanged(56, kLeftShift, 12, never);
  EXPECT_EQ(recording.flagsChanged(56, 0, 13, never), tap) << "each gesture begins anew";

  // Starting with a modifier down counts as another key seen, since its press was missed.
  KeyRecording held(kLeftShift);
  EXPECT_EQ(held.flagsChanged(56, 0, 1, never), kIgnore) << "it was down before";
}

// What comes of keys that go down one after the other and up again.
Step record(std::vector<uint32_t> codes) {
  RecordedKeys keys;
  KeyRecording recording(keys.flags());
  Step last;
  const auto feed = [&](uint32_t code, bool isDown) {
    // RecordedKeys expects scan codes, which are 8 above the Linux codes.
    const auto event = keys.key(code + 8, isDown);
    // The first step that means something stands, but later events still go through keys, so that
    // its flags return to zero.
    if (!event || last != kIgnore) return;
    last = event->isModifier ? recording.flagsChanged(event->keyCode, event->flags, 1, never)
                             : recording.keyDown(event->keyCode, event->flags, false);
  };
  for (const uint32_t code : codes) feed(code, true);
  // Released in the order of pressing, so a modifier comes up before the key it was held with.
  for (const uint32_t code : codes) feed(code, false);
  EXPECT_EQ(keys.flags(), 0u);
  return last;
}

TEST(RecordedKeys, AreTheKeysOfTheKeyboard) {
  EXPECT_EQ(record({KEY_LEFTCTRL, KEY_C}), reject(Rejection::common));
  EXPECT_EQ(record({KEY_RIGHTCTRL, KEY_SPACE}), choose(mivora::KeyboardShortcut{2, 0x20}));
  // 4 is the bit of option (1 << 2), which the Alt keys stand for.
  EXPECT_EQ(record({KEY_LEFTALT, KEY_SEMICOLON}), choose(mivora::KeyboardShortcut{4, 186}));
  EXPECT_EQ(record({KEY_RIGHTSHIFT}), choose(KeyTap{ModifierFamily::shift}));
  EXPECT_EQ(record({KEY_LEFTSHIFT, KEY_LEFTCTRL}), kIgnore);
  EXPECT_EQ(record({KEY_LEFTMETA, KEY_SPACE}), reject(Rejection::command));
  EXPECT_EQ(record({KEY_CAPSLOCK}), reject(Rejection::unsupported));
  // Enter isn't in the key table, so it arrives as an unknown key and is rejected rather than
  // ignored.
  EXPECT_EQ(record({KEY_ENTER}), reject(Rejection::unsupported));
  EXPECT_EQ(record({KEY_ESC}), kCancel);
}

}  // namespace
}  // namespace kolva::settings
