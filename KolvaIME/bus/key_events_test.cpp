/*
 * Feeds symbols, places and state bits to `KeyEvents` and checks the engine key, the modifiers
 * after the event and the repeat mark.
 */
#include "KolvaIME/bus/key_events.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

constexpr uint32_t release = 1u << 30;

TEST(KeyEvents, FindsTheEngineKey) {
  const struct {
    uint32_t symbol, place, virtualKey;
  } cases[] = {
      {'a', 30, 'A'},
      {'Z', 44, 'Z'},
      {'z', 21, 'Z'},    // on a German keyboard
      {'q', 0, 'Q'},     // typed by a program
      {0x6CA, 33, 'F'},  // on a Russian keyboard
      {'1', 2, '1'},
      {'=', 13, VK::oemPlus},
      {'.', 52, VK::oemPeriod},
      {0xFF0D, 28, VK::returnKey},
      {0xFF08, 0, VK::back},
      {0xFF55, 104, VK::prior},
      {0xFFB7, 71, VK::numpad0 + 7},
      {0xFF95, 71, VK::home},  // the same key without Num Lock
      {0xFFBE, 59, VK::f1},
  };
  for (const auto& c : cases) {
    // A new reader for each case, so that no held key or modifier carries over.
    const auto event = KeyEvents().read(c.symbol, c.place, 0);
    ASSERT_TRUE(event.key) << c.symbol;
    EXPECT_EQ(KeyMap::virtualKey(event.key->keyCode), c.virtualKey) << c.symbol;
  }
  // The symbol's upper half, 0x1008, rules it out before its place is looked at.
  EXPECT_FALSE(KeyEvents().read(0x1008FF13, 115, 0).key) << "the volume is no typing";
}

// The bus tells modifiers as they were before the event.
TEST(KeyEvents, KnowsModifiersAfterTheEvent) {
  constexpr uint32_t shiftKey = 0xFFE1, capsLockKey = 0xFFE5;
  KeyEvents keys;
  const auto down = keys.read(shiftKey, 42, 0);
  ASSERT_TRUE(down.modifier);
  EXPECT_TRUE(contains(down.modifier->flags, ModifierFlags::shift | ModifierFlags::leftShift));
  // The state still has the Shift bit, 1, as the key was down before this event; the reader must
  // take it away.
  const auto up = keys.read(shiftKey, 42, 1 | release);
  ASSERT_TRUE(up.modifier);
  EXPECT_EQ(up.modifier->flags, ModifierFlags::none);

  // State 0 means the lock was off, so the press turns it on. The release tells nothing, and the
  // next press, with bit 2 set, turns it off.
  EXPECT_TRUE(contains(keys.read(capsLockKey, 58, 0).modifier->flags, ModifierFlags::capsLock));
  EXPECT_FALSE(keys.read(capsLockKey, 58, 2 | release).modifier);
  EXPECT_FALSE(contains(keys.read(capsLockKey, 58, 2).modifier->flags, ModifierFlags::capsLock));
}

TEST(KeyEvents, TellsRepeats) {
  KeyEvents keys;
  EXPECT_FALSE(keys.read('a', 30, 0).key->isRepeat);
  EXPECT_TRUE(keys.read('a', 30, 0).key->isRepeat);
  // Without this release the next press would count as a third one in a row and be a repeat.
  keys.read('a', 30, release);
  EXPECT_FALSE(keys.read('a', 30, 0).key->isRepeat);
}

}  // namespace
}  // namespace kolva
