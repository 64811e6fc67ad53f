/*
 * Feeds key events to a composer and a real Context and checks the mode, the committed text and
 * what is left of the composition. The fixture binds keys through Config, as load_config expects,
 * and keeps one composer and one context for a whole test, so each step builds on the state left
 * by the one before.
 */
#include "engine/input/ascii_composer.h"

#include <gtest/gtest.h>

#include "engine/config/config.h"

namespace mivora {
namespace {

class AsciiComposerTest : public testing::Test {
 protected:
  // The rest of Config keeps its defaults; the voice case relies on voice_enable being off there.
  void bind(std::unordered_map<std::string, std::string> keys) {
    Config config;
    config.switch_key = std::move(keys);
    composer_.load_config(config);
  }

  bool tap(uint32_t vk) {
    composer_.process_key(vk, true, context_, false);  // a fresh press begins with a release
    composer_.process_key(vk, false, context_, false);
    composer_.process_key(vk, false, context_, false);  // held for a while
    return composer_.process_key(vk, true, context_, false);
  }

  void compose(const std::string& input) {
    ASSERT_TRUE(context_.start_composition(CompositionScheme::pinyin, input, input.size()));
  }

  InlineAsciiResult type(uint32_t vk, uint32_t modifiers = 0) {
    return composer_.process_inline_ascii_composition({vk, modifiers}, context_, true);
  }

  AsciiComposer composer_;
  Context context_;
};

TEST_F(AsciiComposerTest, KnowsATapFromAChord) {
  // "noop" is no known action, so Control_L stays without a binding.
  bind({{"Shift_L", "code"}, {"Control_L", "noop"}, {"Shift_R", "toggle_voice"}});
  compose("nihao");
  EXPECT_TRUE(tap(kVkLeftShift));
  EXPECT_EQ(context_.commit_text, "nihao");
  EXPECT_TRUE(composer_.ascii_mode);
  EXPECT_TRUE(tap(kVkLeftShift));
  EXPECT_FALSE(composer_.ascii_mode);
  EXPECT_FALSE(tap(kVkLeftControl));
  EXPECT_FALSE(tap(kVkRightShift));  // voice is off

  // The two keys break the tap in different branches: the letter as a key that is no modifier,
  // Control as a second modifier going down.
  for (const uint32_t between : {uint32_t{'A'}, uint32_t{kVkLeftControl}}) {
    composer_.process_key(kVkLeftShift, false, context_, false);
    composer_.process_key(between, false, context_, false);
    EXPECT_FALSE(composer_.process_key(kVkLeftShift, true, context_, false));
  }
  // Shift has no binding of its own here and takes that of the left key.
  EXPECT_EQ(composer_.get_binding(kVkShift), SwitchAction::code);
}

TEST_F(AsciiComposerTest, CapsLockLaysAsciiModeOverTheOther) {
  const auto caps = [this](bool on) { composer_.process_key(kVkCapsLock, false, context_, on); };
  bind({{"Caps_Lock", "inline_ascii"}});  // too much for this key: it clears
  compose("ni");
  caps(true);
  EXPECT_FALSE(context_.composition.is_composing());
  EXPECT_TRUE(composer_.ascii_mode);
  caps(false);
  EXPECT_FALSE(composer_.ascii_mode);

  // Binding again leaves the mode alone; it is false here because the lock has just gone off.
  bind({{"Caps_Lock", "append"}});
  compose("ni");
  caps(true);
  EXPECT_TRUE(context_.composition.is_composing());
  EXPECT_FALSE(composer_.ascii_mode);
}

TEST_F(AsciiComposerTest, TypesAnEnglishWordInsideChinese) {
  EXPECT_EQ(type('A'), InlineAsciiResult::not_handled);
  EXPECT_EQ(type('A', kShiftModifier), InlineAsciiResult::handled);
  // Once the English composition is open, letters need no Shift.
  for (const char letter : {'P', 'P', 'L', 'E'}) type(letter);
  EXPECT_EQ(type(kVkSpace), InlineAsciiResult::committed);
  EXPECT_EQ(context_.commit_text, "Apple ");
}

TEST_F(AsciiComposerTest, GoesBackToChineseWhenTheTextIsPinyinAgain) {
  bind({{"Shift_L", "inline_ascii"}});
  compose("ni");
  tap(kVkLeftShift);
  EXPECT_TRUE(composer_.temporary);
  // The composition is now "ni1"; Backspace takes it back to the "ni" it started from.
  EXPECT_EQ(type('1'), InlineAsciiResult::handled);
  EXPECT_EQ(type(kVkBack), InlineAsciiResult::retranslate);
  EXPECT_FALSE(composer_.ascii_mode);
  EXPECT_EQ(context_.composition.scheme, CompositionScheme::pinyin);
}

}  // namespace
}  // namespace mivora
