/*
 * Checks the text forms a client can receive: widened characters, swapped case, bracket pairs and
 * punctuation from tables. The pair cases run through one loop that folds each result into a
 * string. The table tests build a table from JSON or from user keys and then query it, and the
 * last one applies such a table to dictated text.
 */
#include <gtest/gtest.h>

#include "engine/input/auto_pair.h"
#include "engine/input/output_composer.h"
#include "engine/input/punctuation_table.h"
#include "platform/characters.h"

namespace mivora {
namespace {

TEST(OutputComposer, WidensAndSwapsTheCaseOfPlainText) {
  EXPECT_EQ(OutputComposer::to_full_width(' ') + OutputComposer::to_full_width('!') +
                OutputComposer::to_full_width('~'),
            "　！～");
  OutputOptions english;
  english.chinese = false;
  english.full_shape = true;
  std::string text;
  EXPECT_TRUE(OutputComposer::intercept_key({'5'}, english, &text));
  EXPECT_EQ(text, "５");
  // Shift turns the digit key into a mark, so it is not taken as a digit.
  EXPECT_FALSE(OutputComposer::intercept_key({'5', kShiftModifier}, english, &text));
  english.caps_lock = true;
  EXPECT_EQ(OutputComposer::transform("aB你1", english, CommitSource::plain), "Ab你1");
  EXPECT_EQ(OutputComposer::transform("aB", english, CommitSource::direct), "aB");
  // The emoji lies outside the basic plane and takes two UTF-16 units, the other two characters
  // one each: 1 + 1 + 2.
  EXPECT_EQ(utf16_length("a你😀"), 4u);
}

TEST(AutoPair, ClosesBracketsOnlyWhereTheyCanHoldSomething) {
  struct Case {
    const char* text;
    const char* closing;
    bool after_word;
    char32_t next;
    const char* result;  // opening, closing and caret move; "" for no pair
  };
  // "（）-1" inserts both brackets and moves the caret back between them; "1" inserts nothing and
  // steps over a closing mark that is already there. A following 你 prevents the pair, and a
  // preceding word does so for the straight quote but not for “.
  for (const Case& c : {Case{"（", "", false, 0, "（）-1"},
                        {"（", "", false, U'你', ""},
                        {"\"", "", false, 0, "\"\"-1"},
                        {"\"", "", true, 0, ""},
                        {")", "", true, U')', "1"},
                        {"）", "", true, 0, ""},
                        {"“", "”", true, 0, "“”-1"},
                        {"“", "”", true, U'”', "1"},
                        {"”", "”", false, 0, ""},
                        {"x", "", false, 0, ""}}) {
    const auto pair = auto_pair(c.text, c.closing, c.after_word, c.next);
    EXPECT_EQ(pair ? pair->opening + pair->closing + std::to_string(pair->caret_move) : "",
              c.result)
        << c.text;
  }
}

TEST(PunctuationTable, ReadsUsableEntriesAndWidensTheRest) {
  const auto table = parse_punctuation_json(R"({
    "half_shape": {",": {"commit": "，"}, "<": {"pair": ["《", 1]}, ">": {"alternatives": []},
                   "/": {"alternatives": ["、", "/"]}, "?": {"pair": ["a", "b"], "commit": "？"}},
    "full_shape": {".": {"commit": "。"}}})");
  ASSERT_TRUE(table);
  // The comma, slash and question mark remain. "<" is dropped for the number in its pair, ">" for
  // its empty alternatives.
  EXPECT_EQ(table->half.size(), 3u);
  EXPECT_EQ(punctuation_entry_text(*table->find('/', false)), "、");
  EXPECT_EQ(table->find('?', false)->kind, PunctEntry::kCommit);
  EXPECT_EQ(table->find('.', true)->text, "。");
  // The full_shape part has no entry for "<", so the widened character is the answer; a letter
  // such as 'a' gets none.
  EXPECT_EQ(table->find('<', true)->text, "＜");
  EXPECT_EQ(table->find('a', true), nullptr);
  EXPECT_EQ(table->join_code, kDefaultJoinCode);
  // Empty text, a top-level array, an unclosed object and a trailing comment each make the parse
  // fail.
  for (const char* bad : {"", "[]", "{\"half_shape\": {}", "{} // comment"}) {
    EXPECT_FALSE(parse_punctuation_json(bad)) << bad;
  }
}

TEST(PunctuationTable, TakesTheUsersKeys) {
  const auto commit = [](const char* text) {
    PunctEntry entry;
    entry.text = text;
    return entry;
  };
  const PunctMapping table = apply_punctuation_config({}, {{'.', commit("."), commit("．"), true},
                                                           {'~', {}, {}, false},
                                                           {'a', commit("b"), {}, true},
                                                           {',', commit("123456789"), {}, {}}});
  // Of the four keys, just '.' yields an entry; its second text serves full shape, and its true
  // flag puts it into the join codes below.
  EXPECT_EQ(table.half.size(), 1u);
  EXPECT_EQ(table.find('.', true)->text, "．");
  EXPECT_EQ(table.join_code, "@#$%^&*_+{}|.");
}

TEST(PunctuationTable, PutsTheUsersMarksIntoVoiceText) {
  const auto table = parse_punctuation_json(R"({"half_shape": {
    ",": {"commit": ","}, ".": {"commit": "."}, "\"": {"pair": ["«", "»"]}}})");
  ASSERT_TRUE(table);
  // The comma gains a space because text follows, while the final stop ends the string without
  // one. The quotes take the two halves of the pair.
  EXPECT_EQ(voice_punctuation("你好，“世界”。", *table, false), "你好, «世界».");
  // The table has no entry for ！, and the text, with its two spaces, comes back unchanged.
  EXPECT_EQ(voice_punctuation("好！  吗", *table, false), "好！  吗");
}

}  // namespace
}  // namespace mivora
