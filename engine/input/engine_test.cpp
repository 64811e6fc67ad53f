/*
 * Drives one engine through whole key sequences and checks what the keys return, what was
 * committed and what the composition then holds. The tests work on members of the fixture: one
 * that needs other settings or resources alters `config_` or a dictionary and hands the engine a
 * new `state()`, while `options_` goes along with the single keys. Committed text gathers across
 * keys until `committed()` reads it, so one expectation may cover several commits. The last test
 * types random keys and checks only limits that must hold in any mode.
 */
#include "engine/input/engine.h"

#include <random>

#include "engine/aux/aux_code_table.h"
#include "engine/input/test_engine.h"

namespace mivora {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

class EngineKeys : public EngineTest {
 protected:
  void SetUp() override {
    // The numbers set the order in which words with the same reading are offered: 吗 (600) stands
    // before 妈 (500), so the tests that type `ma2` or Ctrl+2 rely on 妈 being second.
    start({{"你好", "ni:hao", 900},
           {"你", "ni", 800},
           {"泥", "ni", 100},
           {"好", "hao", 700},
           {"吗", "ma", 600},
           {"妈", "ma", 500}},
          {{"工", "aaaa", 9}, {"式", "aad", 8}, {"或", "akgd", 7}, {"戎", "adkx", 6}});
  }
};

TEST_F(EngineKeys, TypesAWord) {
  EXPECT_EQ(type("nihao"), ProcessResult::accepted);
  ASSERT_THAT(candidates(), Contains("你好"));
  EXPECT_EQ(candidates()[0], "你好");
  EXPECT_EQ(type(" "), ProcessResult::committed);
  EXPECT_EQ(committed(), "你好");
  // With nothing composed a space is not the engine's, so it is rejected; the space before it was
  // used up by the choice.
  EXPECT_EQ(type(" "), ProcessResult::rejected);

  type("ma2");
  EXPECT_EQ(committed(), "妈");
  type("ni");
  // Return commits the letters as typed, where a space would have taken the first candidate.
  EXPECT_EQ(press(kVkReturn), ProcessResult::committed);
  EXPECT_EQ(committed(), "ni");
}

TEST_F(EngineKeys, ReopensAConfirmedWord) {
  engine_.set_partial_capability(true);
  type("nihaoma");
  const std::vector<std::string> shown = candidates();
  const auto word = std::find(shown.begin(), shown.end(), "你好");
  ASSERT_NE(word, shown.end());
  ASSERT_TRUE(engine_.select_candidate(static_cast<int>(word - shown.begin())));
  // Choosing 你好 uses up only `nihao`; the word waits as a confirmed segment and `ma` stays open
  // for typing.
  EXPECT_EQ(composition().input, "ma");
  press(kVkHome);
  // The cursor stands before `ma`, so there is no letter to erase and Backspace opens the segment
  // again. The cursor lands at 5, the length of `nihao`, where the two parts meet.
  press(kVkBack);
  EXPECT_EQ(composition().input, "nihaoma");
  EXPECT_EQ(composition().cursor, 5u);
  EXPECT_THAT(composition().segments, IsEmpty());
}

TEST_F(EngineKeys, SwitchesToLettersByATapOfShift) {
  type("nihao");
  engine_.process_key({kVkLeftShift, 0, false}, options_, 0);
  // The tap counts on release, and only then are the typed letters committed. The event of the
  // release still carries the Shift modifier.
  EXPECT_EQ(engine_.process_key({kVkLeftShift, kShiftModifier, true}, options_, 0),
            ProcessResult::committed);
  EXPECT_EQ(take(), "nihao");
  EXPECT_TRUE(engine_.ascii_composer().ascii_mode);
  options_.chinese = options_.chinese_punct = false;
  EXPECT_EQ(type("1"), ProcessResult::rejected);
  EXPECT_EQ(press('A', kShiftModifier | kCapsLockModifier), ProcessResult::rejected);
  press(kVkLeftShift);
  EXPECT_FALSE(engine_.ascii_composer().ascii_mode);

  options_.chinese = options_.chinese_punct = true;
  // A capital at the start makes the whole word literal, and the space that ends it is committed
  // with it.
  type("Apple ");
  EXPECT_EQ(committed(), "Apple ");
  EXPECT_EQ(press('A', kCapsLockModifier), ProcessResult::committed);
  // Shift reverses Caps Lock, so the second letter comes out small.
  EXPECT_EQ(press('A', kCapsLockModifier | kShiftModifier), ProcessResult::committed);
  EXPECT_EQ(committed(), "Aa");
}

TEST_F(EngineKeys, TypesMarks) {
  // The same key gives the opening and the closing quote in turn.
  press(kVkApostrophe, kShiftModifier);
  press(kVkApostrophe, kShiftModifier);
  EXPECT_EQ(committed(), "“”");
  EXPECT_EQ(type("3"), ProcessResult::rejected);
  EXPECT_EQ(type("."), ProcessResult::rejected);  // a decimal point
  EXPECT_EQ(type("."), ProcessResult::committed);
  type("nihao,");
  // Repeating this key steps through its marks, first 、 and then ＼. The string below begins with
  // the 。 from the second full stop above, which had not been read yet.
  press(220);
  press(220);
  EXPECT_EQ(committed(), "。你好，、＼");

  options_.auto_pair = true;
  options_.caret.readable = true;
  EXPECT_EQ(engine_.process_key({'9', kShiftModifier}, options_, 0), ProcessResult::committed);
  // The caret goes back one unit, to stand between the two brackets.
  EXPECT_EQ(engine_.caret_shift, -1);
  EXPECT_EQ(take(), "（）");

  options_.full_shape = true;
  options_.auto_pair = false;
  press('1', kShiftModifier);
  // In full shape a full stop right after a digit stays a point, now a wide one: `3.` and `5.`
  // give ３． and ５．, and the last one follows no digit and becomes 。.
  type("3.5..");
  EXPECT_EQ(committed(), "！３．５．。");
}

TEST_F(EngineKeys, TypesAddressesIntoTheComposition) {
  type("ma");
  press('2', kShiftModifier);  // @
  type("b.c");
  EXPECT_THAT(candidates(), IsEmpty());
  type(" ");
  // Once the mark is in, the input is text and not a reading: there are no candidates, and the
  // space commits everything as typed with itself at the end.
  EXPECT_EQ(committed(), "ma@b.c ");

  // However long they are
  const std::string address = "ma@" + std::string(100, 'a') + ".b";
  type("ma");
  press('2', kShiftModifier);
  // The first three characters, `ma@`, have been typed already.
  type(std::string_view(address).substr(3));
  press(kVkReturn);
  EXPECT_EQ(committed(), address);
}

TEST_F(EngineKeys, TakesBackWhatACorrectedCommitTaught) {
  type("nihao ");
  EXPECT_TRUE(pinyin_->has_candidate_preference("你好", "nihao"));
  // Backspace straight after a commit is passed on, so that the application deletes its text, and
  // yet the engine withdraws what the commit had taught.
  EXPECT_EQ(press(kVkBack), ProcessResult::rejected);
  EXPECT_FALSE(pinyin_->has_candidate_preference("你好", "nihao"));

  type("nihao ");
  // A key between the commit and Backspace means that the correction is about something else, so
  // the preference stays.
  type("1");
  press(kVkBack);
  EXPECT_TRUE(pinyin_->has_candidate_preference("你好", "nihao"));

  engine_.set_private_input(true);
  type("ma ");
  // Private input neither teaches the dictionary nor leaves the typed letters in the trace.
  EXPECT_FALSE(pinyin_->has_candidate_preference("吗", "ma"));
  EXPECT_STREQ(engine_.trace.input, "");
}

TEST_F(EngineKeys, SwallowsTheRestOfAHeldBackspace) {
  type("m");
  // Sends key-down events with no release between them, as a held key does. The first erases the
  // only letter; the repeats are swallowed, or they would go on to delete text in the application.
  const auto hold = [this] { return engine_.process_key({kVkBack}, options_, 0); };
  EXPECT_EQ(hold(), ProcessResult::accepted);
  EXPECT_EQ(hold(), ProcessResult::swallowed);
  EXPECT_EQ(hold(), ProcessResult::swallowed);
  EXPECT_EQ(press(kVkBack), ProcessResult::rejected);
}

TEST_F(EngineKeys, ListsSymbols) {
  type("/");
  EXPECT_THAT(candidates(), Contains("箭头"));
  // The first entry is a group of symbols, so choosing it rewrites the input to the group's code
  // and commits nothing.
  EXPECT_EQ(type("1"), ProcessResult::accepted);
  EXPECT_EQ(composition().input, "/jt");
  EXPECT_THAT(candidates(), ElementsAre("→", "←"));
  type("2");
  EXPECT_EQ(committed(), "←");

  type("/");
  // Erasing the lone slash must also give back the scheme of the input mode, or the next letters
  // would be read as a symbol code.
  press(kVkBack);
  EXPECT_FALSE(composition().is_composing());
  EXPECT_EQ(composition().scheme, CompositionScheme::pinyin);
  type("//");
  EXPECT_EQ(committed(), "/");
}

TEST_F(EngineKeys, DigitsChooseTranslationsWhileLearningALanguage) {
  config_.english_target = "en";
  config_.chinese_target = "en";
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  type("ma");
  EXPECT_EQ(press('2', kControlModifier), ProcessResult::commit_translation);
  // Indexes count from 0, so Ctrl+2 asks for translation 1. The engine only notes the wish; the
  // caller brings the text, and `true` adds the space after the word.
  ASSERT_EQ(engine_.pending_translation_index, 1);
  EXPECT_EQ(engine_.commit_translation(1, "mum", true), ProcessResult::committed);
  EXPECT_EQ(take(), "mum ");

  // This setting swaps the two roles: a bare digit asks for a translation and Ctrl with a digit
  // picks the candidate. The request at 1 leaves `ma` composed, so Ctrl+2 can still choose 妈.
  config_.digits_type_translation = true;
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  type("ma");
  EXPECT_EQ(press('1'), ProcessResult::commit_translation);
  EXPECT_EQ(press('2', kControlModifier), ProcessResult::committed);
  EXPECT_EQ(committed(), "妈");
}

TEST_F(EngineKeys, CompletesEnglishWordsInAsciiMode) {
  options_.chinese = options_.chinese_punct = false;
  engine_.ascii_composer().set_ascii_mode_from_switch(true);
  type("hell");
  // What was typed comes first, so a space keeps `hell` and does not turn it into `hello`.
  EXPECT_EQ(candidates()[0], "hell");
  EXPECT_THAT(candidates(), Contains("hello"));
  press(kVkBack);
  type("l ");
  EXPECT_EQ(committed(), "hell ");
  type("hel.");
  EXPECT_EQ(committed(), "hel.");
  type("x");
  press(kVkEscape);
  EXPECT_FALSE(composition().is_composing());

  engine_.english_word_mode = false;
  EXPECT_EQ(type("h"), ProcessResult::rejected);
  options_.full_shape = true;
  // With completion off, letters are normally left to the application, but full shape has to
  // convert them and so commits each one directly.
  type("h1 ");
  EXPECT_EQ(committed(), "ｈ１　");
}

TEST_F(EngineKeys, WubiCommitsByItself) {
  engine_.rebuild_pipeline(InputMode::wubi, false);
  // A full code of four letters with a single match commits without a space; the shorter `aad`
  // needs one.
  type("aaaa");
  EXPECT_EQ(committed(), "工");
  type("aad ");
  EXPECT_EQ(committed(), "式");
  // No word has the code `xxxx`, so the fifth key begins a new code with itself.
  type("xxxxa");
  EXPECT_EQ(composition().input, "a");
}

TEST_F(EngineKeys, ReadsTheTypedKeysAnewInAnotherStyle) {
  shuangpin_ = PinyinResourceSet::create_from_bytes(
      "two_keys", PinyinSchemeKind::shuangpin,
      serialize_spellings_trie({{"ni", "ni"}, {"h;", "hao"}, {"ma", "ma"}}), nullptr);
  ASSERT_TRUE(shuangpin_);
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  // `ni` reads the same in both layouts, so the change of style can keep it. In the small layout
  // above `h;` stands for `hao`.
  type("ni");
  engine_.set_pinyin_style(PinyinStyle::shuangpin);
  EXPECT_EQ(composition().input, "ni");
  type("h");
  press(kVkSemicolon);
  ASSERT_FALSE(candidates().empty());
  EXPECT_EQ(candidates()[0], "你好");
  engine_.set_pinyin_style(PinyinStyle::full);
  // The semicolon means nothing in full pinyin, and the `nih` that is left still leads to 你好.
  EXPECT_EQ(composition().input, "nih");
  EXPECT_EQ(candidates()[0], "你好");

  // A layout that reads the keys otherwise ends the composition.
  engine_.set_pinyin_style(PinyinStyle::shuangpin);
  shuangpin_ = nullptr;
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  EXPECT_FALSE(composition().is_composing());
}

TEST_F(EngineKeys, UAndVTakeShiftWhereTheyAreCodes) {
  // No pinyin syllable begins with u or v, so there the bare letter can open this mode. In Wubi
  // both are code letters and Shift is needed; the input is the small letter all the same.
  for (const char letter : {'u', 'v'}) {
    type(std::string(1, letter));
    EXPECT_EQ(composition().scheme, CompositionScheme::uv) << letter;
    engine_.clear();
  }
  engine_.rebuild_pipeline(InputMode::wubi, false);
  for (const char letter : {'u', 'v'}) {
    type(std::string(1, letter));
    EXPECT_EQ(composition().scheme, CompositionScheme::wubi) << letter;
    engine_.clear();
    press(static_cast<uint32_t>(letter - 'a' + 'A'), kShiftModifier);
    EXPECT_EQ(composition().scheme, CompositionScheme::uv) << letter;
    EXPECT_EQ(composition().input, std::string(1, letter));
    engine_.clear();
  }
}

TEST_F(EngineKeys, KeepsTheCompositionThroughNewSettings) {
  config_.page_size = 2;
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  // Leaves the highlight on the second entry of the second page, so that the new state has to
  // bring back the page and the highlight as well as the letters.
  type("nihao");
  press(kVkPageDown);
  press(kVkDown);
  const std::vector<std::string> shown = candidates();
  pinyin_ = std::make_shared<Dict>(UserDictKind::pinyin);  // nothing reads the old one any more
  ASSERT_TRUE(pinyin_->open_dict(folder_ / "p.dict.bin"));
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  EXPECT_EQ(composition().input, "nihao");
  EXPECT_EQ(candidates(), shown);
  EXPECT_EQ(engine_.context().translation.highlight, 1);
  EXPECT_FALSE(engine_.apply_runtime_state(nullptr, true));

  press(kVkEscape);
  type("ma");
  press('2', kShiftModifier);
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  EXPECT_EQ(composition().input, "ma@");
  // Without the mark the input is a reading again and must be looked up with the new state.
  press(kVkBack);
  EXPECT_THAT(candidates(), Contains("吗"));

  // Only the file name may change, not a folder that carries the same ending; a name without the
  // ending gets the new one appended.
  EXPECT_EQ(Engine::derive_spellings_path("/a.dict.bin/x.dict.bin"), "/a.dict.bin/x.spellings.bin");
  EXPECT_EQ(Engine::derive_spellings_path("/a.dict.bin/x"), "/a.dict.bin/x.spellings.bin");
}

TEST_F(EngineKeys, RemembersTheTextBeforeTheCaret) {
  engine_.set_text_before_caret("早上");
  type("nihao ");
  // The count is in characters, not bytes, and runs across the text that was there and the commit:
  // the last three of 早上你好.
  EXPECT_EQ(engine_.vexa_context(3), "上你好");
  std::string longer;
  for (int i = 0; i < 2000; ++i) longer += "啊";
  engine_.remember_commit(longer);
  // At most 1024 characters are kept, and 啊 takes three bytes in UTF-8.
  EXPECT_EQ(engine_.vexa_context(5000).size(), 3u * 1024);
  engine_.set_private_input(true);
  engine_.remember_commit("secret");
  EXPECT_EQ(engine_.vexa_context(10), "");
}

TEST_F(EngineKeys, VoiceCaptureTakesTheKeys) {
  type("ma");
  EXPECT_EQ(engine_.process_key({151}, options_, 0), ProcessResult::committed);
  EXPECT_EQ(engine_.voice_request, VoiceRequest::toggle);
  // The voice key first commits the letters as typed, not the candidate 吗.
  EXPECT_EQ(take(), "ma");
  engine_.voice_capture_active = true;
  EXPECT_EQ(type("a"), ProcessResult::swallowed);
  press(kVkEscape);
  EXPECT_EQ(engine_.voice_request, VoiceRequest::cancel);
}

// Whatever somebody types, and in whatever mode, the composition keeps its limits
// and the highlight stays on the page.
TEST_F(EngineKeys, SurvivesAnyKeys) {
  // Gives each of these switch keys a different action, so that the random taps reach them all.
  config_.switch_key = {{"Shift_L", "inline_ascii"},   {"Shift_R", "candidate"},
                        {"Control_L", "clear"},        {"Control_R", "set_ascii_mode"},
                        {"Alt_L", "unset_ascii_mode"}, {"Caps_Lock", "append"}};
  config_.english_target = "en";
  config_.style_layout = "horizontal";
  config_.ascii_toggle = {kControlModifier, kVkSpace};
  config_.advanced.aux_code = true;
  AuxCodeFiles files;
  files.base_text = "你\tnh\t\n好\tnz\t\n妈\tnm\t\n";
  AuxCodeTable::set_shared(AuxCodeTable::parse(files));
  ASSERT_TRUE(engine_.apply_runtime_state(state(), true));
  engine_.expand_on_down_allowed = true;
  engine_.set_partial_capability(true);

  // Everything but letters and digits, by virtual-key code.
  constexpr std::pair<uint32_t, uint32_t> kOthers[] = {
      {8, 9},    {13, 13},   {20, 20},   {27, 27},   {32, 40},
      {96, 111}, {151, 153}, {160, 165}, {186, 192}, {219, 222}};
  // The seed is fixed, so a failure comes back at the same key.
  std::mt19937 random(20);
  const auto below = [&random](size_t count) { return random() % count; };
  uint32_t caps = 0;
  for (int i = 0; i < 100'000; ++i) {
    const size_t sort = below(100);
    const auto [first, last] = kOthers[below(std::size(kOthers))];
    // Of 100 keys about 55 are letters, 10 digits and 35 others. The few letters make up the
    // syllables of the small dictionary, so that many inputs find words; u and v open their own
    // mode.
    const uint32_t vk = sort < 55   ? "AEHIMNOUVG"[below(10)]
                        : sort < 65 ? static_cast<uint32_t>('0' + below(10))
                                    : first + static_cast<uint32_t>(below(last - first + 1));
    uint32_t modifiers = below(12) ? 0 : static_cast<uint32_t>(below(8));
    // Caps Lock stays on across keys, and now and then flips without its key, as when another
    // window had the keyboard.
    if (vk == kVkCapsLock || below(50) == 0) caps ^= kCapsLockModifier;
    modifiers |= caps;
    options_.caps_lock = caps != 0;
    if (below(200) == 0) options_.full_shape = !options_.full_shape;
    if (below(200) == 0) options_.auto_pair = options_.caret.readable = !options_.auto_pair;
    if (below(200) == 0) options_.chinese = options_.chinese_punct = !options_.chinese;
    if (below(500) == 0) engine_.voice_capture_active = !engine_.voice_capture_active;
    if (below(500) == 0) {
      engine_.switch_mode(engine_.input_mode() == InputMode::wubi ? InputMode::pinyin
                                                                  : InputMode::wubi);
    }
    if (below(2000) == 0) engine_.apply_runtime_state(state(), true);

    // A quarter of the events are releases, mostly without the matching press.
    const KeyEvent key{vk, modifiers, below(4) == 0};
    const ProcessResult result = engine_.process_key(key, options_, static_cast<int>(below(3) * 4));
    // Taking the text here lets the last check below show that no key leaves a commit behind
    // without saying so in its result.
    if (result == ProcessResult::committed) engine_.take_commit_text_with_source();

    const Context& context = engine_.context();
    const CompositionState& state = context.composition;
    const std::string place = "key " + std::to_string(i) + ", \"" + state.input + "\"";
    ASSERT_LE(state.cursor, state.input.size()) << place;
    ASSERT_LE(state.raw_input_size() + state.aux_suffix().size(), CompositionState::kMaxInput)
        << place;
    ASSERT_LE(state.text_size(), CompositionState::kMaxText) << place;
    ASSERT_GE(context.translation.highlight, -1) << place;
    // With no candidates only -1, no highlight, passes both checks.
    ASSERT_LT(context.translation.highlight, static_cast<int>(candidates().size())) << place;
    ASSERT_EQ(context.commit_text, "") << place;
  }
  // The table is shared by the whole process and would otherwise reach the tests that run later.
  AuxCodeTable::set_shared(nullptr);
}

}  // namespace
}  // namespace mivora
