/*
 * Runs both ways of resolving words against two small dictionaries that are written to a test
 * folder for each test. The expected readings, codes and weights can be worked out by hand from
 * the entries in SetUp. Results are compared as short strings, so one line shows all that would be
 * stored of a word. Some tests pass no dictionaries, to show what the words themselves decide.
 */
#include "engine/wordlists/word_list_resolution.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/dict/dict.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

WordListSource chinese(std::vector<WordListWord> words) {
  WordListSource source;
  source.words = std::move(words);
  return source;
}

WordListSource english(std::vector<WordListWord> words) {
  WordListSource source = chinese(std::move(words));
  source.language = WordListLanguage::en;
  return source;
}

// "世界 shi:jie anlw 1000", "?" marking a guessed reading.
std::vector<std::string> show(const std::vector<WordListEntry>& words) {
  // An empty reading or code still leaves its space: an English word shows as "a   400" with
  // three.
  std::vector<std::string> shown;
  for (const WordListEntry& word : words) {
    shown.push_back(word.text + " " + word.syllables + (word.guessed ? "? " : " ") + word.wubi +
                    " " + std::to_string(word.weight));
  }
  return shown;
}

class WordListResolution : public testing::Test {
 protected:
  // 行 has two readings with different weights, 你 and 好 have a short and a full code each, 号 has a
  // reading but no code, and 世界 is in neither dictionary. The tests depend on these gaps.
  void SetUp() override {
    ASSERT_TRUE(
        kolva::resources::write_dict_file(folder / "pinyin.dict.bin", {{"ni", "你", 900},
                                                                       {"hao", "好", 900},
                                                                       {"hao", "号", 100},
                                                                       {"ni:hao", "你好", 500},
                                                                       {"hang", "行", 50},
                                                                       {"xing", "行", 80},
                                                                       {"yin:hang", "银行", 60},
                                                                       {"yin", "银", 10}}));
    ASSERT_TRUE(
        kolva::resources::write_dict_file(folder / "wubi.dict.bin", {{"wq", "你", 900},
                                                                     {"wqiy", "你", 100},
                                                                     {"v", "好", 900},
                                                                     {"vbg", "好", 100},
                                                                     {"tfhh", "行", 100},
                                                                     {"qvey", "银", 100},
                                                                     {"a", "工", 100},
                                                                     {"wqvb", "你好", 100}}));
    ASSERT_TRUE(pinyin.open_dict(folder / "pinyin.dict.bin"));
    ASSERT_TRUE(wubi.open_dict(folder / "wubi.dict.bin"));
  }

  // Declared before the dictionaries and so destroyed after them, while their files are in it.
  kolva::platform::TestFolder folder;
  Dict pinyin{UserDictKind::pinyin};
  Dict wubi{UserDictKind::wubi};
  WordListDictionaries dictionaries{&pinyin, &wubi,
                                    [](const std::string& text) { return text == "hello"; }};
};

TEST_F(WordListResolution, WithoutDictionariesTheFileDecides) {
  // Two of three words have weights, which is enough for ranks: 你好 gets 0 and so 2000, 世界 gets 1
  // and so 500. 再见 has no reading, and without a dictionary none can be guessed.
  const ResolvedWordList list = resolve_word_list(
      chinese({{"你好", "ni:hao", "", 100}, {"世界", "shi:jie", "", 50}, {"再见"}}), {});
  EXPECT_THAT(show(list.words), ElementsAre("你好 ni:hao  2000", "世界 shi:jie  500"));
  EXPECT_EQ(list.invalid, 1u);
}

TEST_F(WordListResolution, GuessesReadingsFromTheFewestPieces) {
  // 银行行 splits into 银行 and 行, where xing with 80 wins over hang with 50. The given yin:xing is
  // made of known syllables but is not in the dictionary for 银行, so it is kept as new and without
  // a "?".
  const ResolvedWordList list = resolve_word_list(
      chinese({{"银行行"}, {"好你"}, {"你好"}, {"世界"}, {"银行", "yin:xing"}, {"你", "ni:hao"}}),
      dictionaries);
  EXPECT_THAT(show(list.words), ElementsAre("银行行 yin:hang:xing? qttf 500",
                                            "好你 hao:ni? vbwq 1000", "银行 yin:xing qvtf 1000"));
  EXPECT_EQ(list.existing, 2u);  // 你好, and 你 without the reading that does not fit
  EXPECT_EQ(list.invalid, 1u);   // 世界: no dictionary knows its characters
  EXPECT_EQ(list.read, list.added + list.existing + list.invalid);
}

TEST_F(WordListResolution, WhatCannotBeStoredIsInvalid) {
  // A text that begins with "#" would read as a remark in the list's file.
  const ResolvedWordList zh = resolve_word_list(
      chinese({{"#你好", "ni:hao:a"}, {"，。"}, {"好你", "hao:ni"}, {"好你", "hao:ni"}}), {});
  EXPECT_THAT(show(zh.words), ElementsAre("好你 hao:ni  1000"));
  EXPECT_EQ(zh.invalid, 3u);
  // Invalid are the "#", the text without a letter, the one of 65 bytes, the one beyond ASCII and
  // the second "a".
  const ResolvedWordList en = resolve_word_list(
      english({{"#tag"}, {"12"}, {std::string(65, 'a')}, {"caf\xC3\xA9"}, {"hello"}, {"a"}, {"a"}}),
      dictionaries);
  EXPECT_THAT(show(en.words), ElementsAre("a   400"));
  EXPECT_THAT(show(en.existing_words), ElementsAre("hello   400"));
  EXPECT_EQ(en.invalid, 5u);
}

TEST_F(WordListResolution, WeightsFollowTheOrderInTheFile) {
  // Four of five have weights. The equal b and c share the middle rank and keep 400, and so does
  // e, which has no rank.
  const ResolvedWordList en = resolve_word_list(
      english({{"a", "", "", 9}, {"b", "", "", 5}, {"c", "", "", 5}, {"d", "", "", 1}, {"e"}}), {});
  EXPECT_THAT(show(en.words), ElementsAre("a   500", "b   400", "c   400", "d   300", "e   400"));
  // Too few weights say nothing.
  const ResolvedWordList few =
      resolve_word_list(english({{"a", "", "", 9}, {"b"}, {"c"}, {"d", "", "", 1}, {"e"}}), {});
  // Two of five are fewer than half, so even the heaviest word gets the plain weight.
  EXPECT_EQ(few.words[0].weight, 400);
}

TEST_F(WordListResolution, TellsWhatBecomesOfTheUsersOwnWords) {
  std::vector<MyWordLine> lines;
  // Thirteen lines go in and eleven are expected below: "#" and "#tag" are remarks to the parser
  // and give no line.
  ASSERT_TRUE(
      parse_my_words("好你\n好你 hao ni\n你好\n号你\n世界\n银行 yin xyz\n好 yo\n#\n"
                     "New York\nhello\nold\n#tag\n好好 hao hao\n",
                     &lines));
  ResolvedWordList zh_list;
  // 号 has no code, so the key of 号你 is made of the text and the guessed hao:ni alone, and matches
  // this entry. Its weight plays no part.
  zh_list.words = {{"号你", "hao:ni", "", 1000}};
  ResolvedWordList en_list;
  en_list.words = {{"old", "", "", 400}};
  const ResolvedMyWords words = resolve_my_words(lines, dictionaries, &zh_list, &en_list);

  using Status = MyWordStatus;
  // The second 好你 names the reading that was guessed for the first, which makes the keys equal. 银行
  // is refused for its unknown syllable, although a reading could have been guessed for it.
  const std::tuple<const char*, Status, MyWordProblem> expected[] = {
      {"好你", Status::added, MyWordProblem::none},
      {"好你", Status::repeated, MyWordProblem::none},
      {"你好", Status::existing, MyWordProblem::none},
      {"号你", Status::in_list, MyWordProblem::none},
      {"世界", Status::invalid, MyWordProblem::no_reading},
      {"银行", Status::invalid, MyWordProblem::not_pinyin},
      {"好", Status::invalid, MyWordProblem::not_pinyin},
      {"New York", Status::added, MyWordProblem::none},
      {"hello", Status::existing, MyWordProblem::none},
      {"old", Status::in_list, MyWordProblem::none},
      {"好好", Status::added, MyWordProblem::none},
  };
  ASSERT_EQ(words.lines.size(), std::size(expected));
  for (size_t i = 0; i < words.lines.size(); ++i) {
    const MyWordLine& line = words.lines[i];
    EXPECT_EQ(std::tuple(line.text, line.status, line.problem),
              (std::tuple<std::string, Status, MyWordProblem>(expected[i])));
  }
  // Lines are in the order of the table above: 0 is the first 好你, 2 is 你好 and 7 is New York.
  EXPECT_TRUE(words.lines[0].guessed);
  EXPECT_TRUE(words.lines[2].pinyin_known && words.lines[2].wubi_known);
  EXPECT_EQ(words.lines[7].code, "newyork");
  // Only added words are here. The code of 好好 takes "vb" twice from the full code "vbg", not from
  // the short "v".
  EXPECT_THAT(show(words.zh_words),
              ElementsAre("好你 hao:ni? vbwq 1000", "好好 hao:hao vbvb 1000"));
  EXPECT_THAT(show(words.en_words), ElementsAre("New York   400"));
  EXPECT_THAT(show(words.en_existing_words), ElementsAre("hello   400"));
  // Made by hand, since the parser lets no such line through. Four bytes are well within the
  // limit, so the problem is the text and not its length.
  MyWordLine remark;
  remark.text = "#tag";
  remark.language = WordListLanguage::en;
  EXPECT_EQ(resolve_my_words({remark}, {}, nullptr, nullptr).lines[0].problem,
            MyWordProblem::not_text);
}

}  // namespace
}  // namespace mivora
