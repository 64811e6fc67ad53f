/*
 * Feeds a VoiceKeyReader with key events at made-up times and compares the codes it sends: 151
 * toggles, 152 finishes, 153 cancels. The fixture plays the voice service: it notes each code and
 * returns `answer`, where 1 means that it listens. sent() also empties the list, so each check
 * sees only what came since the last one.
 */
#include "service/voice/voice_key_reader.h"

#include <gmock/gmock.h>

#include "engine/config/config.h"
#include "formats/key_event.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kShift = kVkRightShift;

struct VoiceKeyReaderTest : testing::Test {
  VoiceKeyReaderTest() {
    config.voice_enable = true;
    // Only Shift_R makes a binding: Shift_L has another action, and F13 is no modifier key.
    config.switch_key = {{"Shift_R", "toggle_voice"}, {"Shift_L", "code"}, {"F13", "toggle_voice"}};
    config.voice_input = {kControlModifier, 'U'};
  }
  void press(uint64_t time) { reader.modifier(kShift, true, kShiftModifier, false, time, send); }
  void release(uint64_t time, bool spoiled = false) {
    reader.modifier(kShift, false, 0, spoiled, time, send);
  }
  void tick(uint64_t time) {
    // Every key counts as still held, so a tick only lets time pass.
    reader.tick(
        time, [](uint32_t) { return true; }, send);
  }
  std::vector<uint32_t> sent() { return std::exchange(codes, {}); }

  Config config;
  VoiceKeyReader reader;
  uint32_t answer = 1;  // listening
  std::vector<uint32_t> codes;
  const VoiceKeyReader::Send send = [this](uint32_t code) {
    codes.push_back(code);
    return answer;
  };
};

TEST_F(VoiceKeyReaderTest, AHeldKeyListensFromItsThresholdOn) {
  config.key_mode = "hold";
  reader.configure(config);
  press(1000);
  EXPECT_TRUE(reader.needs_ticks());
  // One millisecond short of the 400 ms, so neither the tick nor the release sends anything.
  tick(1399);
  release(1399);
  EXPECT_THAT(sent(), IsEmpty());

  press(2000);
  tick(2400);
  EXPECT_THAT(sent(), ElementsAre(151));
  reader.configure(config);  // the same: the key stays held
  release(2500);
  EXPECT_THAT(sent(), ElementsAre(152));

  press(3000);
  tick(3400);
  // The letter cancels at once; the release after it must not add a finish.
  reader.key_down('A', kShiftModifier, false, 3500, send);
  release(3600);
  EXPECT_THAT(sent(), ElementsAre(151, 153));

  press(4000);
  tick(4400);
  // Losing the focus ends the hold without a finish or a cancel from the reader.
  reader.focus_lost(send);
  EXPECT_THAT(sent(), ElementsAre(151));

  // The toggle is still sent, but as the service does not listen, the release has nothing to
  // finish.
  answer = 0;  // refused
  press(5000);
  tick(5400);
  release(5500);
  EXPECT_THAT(sent(), ElementsAre(151));
  EXPECT_FALSE(reader.needs_ticks());
}

TEST_F(VoiceKeyReaderTest, ATappedKeyIsTappedAlone) {
  reader.configure(config);
  press(0);
  release(50);
  EXPECT_THAT(sent(), ElementsAre(151));
  press(100);
  // Another key before the release makes this Shift part of typing, not a tap.
  reader.key_down('A', kShiftModifier, false, 120, send);
  release(150);
  press(200);
  release(250, true);  // a click between
  // Control is down already, so Shift is not pressed alone.
  reader.modifier(kShift, true, kShiftModifier | kControlModifier, false, 300, send);
  release(350);
  EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(VoiceKeyReaderTest, AShortcutTypesNothing) {
  reader.configure(config);
  const auto down = [&](uint32_t key, uint32_t modifiers, bool repeat) {
    return reader.key_down(key, modifiers, repeat, 0, send);
  };
  EXPECT_TRUE(down('U', kControlModifier, false));
  // The repeat is swallowed but sends no second 151.
  EXPECT_TRUE(down('U', kControlModifier, true));
  EXPECT_FALSE(down('U', 0, false));
  // The modifiers must match exactly: one too many is as wrong as none.
  EXPECT_FALSE(down('U', kControlModifier | kShiftModifier, false));
  EXPECT_THAT(sent(), ElementsAre(151));
  config.voice_enable = false;
  reader.configure(config);
  // Without voice there are no bindings, and the key is free to type.
  EXPECT_FALSE(down('U', kControlModifier, false));
  EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(VoiceKeyReaderTest, OnlyModifierKeysCanBeHeld) {
  config.key_mode = "hold";
  const auto mode = [this] {
    return VoiceKeyReader::service_config(std::make_shared<Config>(config))->key_mode;
  };
  EXPECT_EQ(mode(), "hold");
  // What is left gives no key to hold, and the shortcut does not count as one, so the service is
  // told "tap".
  config.switch_key.erase("Shift_R");
  EXPECT_EQ(mode(), "tap");
}

}  // namespace
}  // namespace mivora
