#include "formats/phrase_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/encodings.h"

namespace mivora {

void PrintTo(const CustomPhrase& phrase, std::ostream* out) {
  *out << phrase.code << ',' << phrase.position << '=' << phrase.text;
}

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::SizeIs;

using Phrases = std::vector<CustomPhrase>;

TEST(PhraseFile, ReadsHeadsRemarksAndTextsOfSeveralLines) {
  struct Case {
    const char* file;
    Phrases phrases;
  };
  const Case cases[] = {
      {"ABC,1=hello", {{"abc", 1, "hello"}}},
      {"a,0=x\na,15=y\r\na,000000000000000000007=z\n",
       {{"a", 1, "x"}, {"a", 9, "y"}, {"a", 7, "z"}}},
      {"sig,1=\nLine one\n;remark\n\nLine two  \n\n", {{"sig", 1, "Line one\n\nLine two"}}},
      {"lost\nabc,1=x\nabc,=x\nabc,1x=y\n,1=x\nabc,12\n abc,1=y",
       {{"abc", 1, "x\nabc,=x\nabc,1x=y\n,1=x\nabc,12\n abc,1=y"}}},
      {"a,1= \nb,2=\n\n", {}},
  };
  for (const Case& c : cases) EXPECT_EQ(parse_custom_phrases(c.file), c.phrases) << c.file;
}

TEST(PhraseFile, DropsWhatIsTooLong) {
  const std::string text(kMaxPhraseBytes, 'x');
  EXPECT_THAT(parse_custom_phrases("a,1=" + text + "\nb,1=" + text + "x\n" + std::string(33, 'c') +
                                   ",1=x\nsecond line"),
              ElementsAre(CustomPhrase{"a", 1, text}));
  std::string many;
  for (size_t i = 0; i <= kMaxPhrases; ++i) many += "a,1=x\n";
  EXPECT_THAT(parse_custom_phrases(many), SizeIs(kMaxPhrases));
}

TEST(PhraseFile, ReadsTheEncodingsOfOtherPrograms) {
  const Phrases phrases = {{"nh", 1, "你好"}};
  std::string utf16 = "\xFF\xFE";
  for (const char16_t unit : kolva::platform::utf8_to_utf16("nh,1=你好")) {
    utf16 += static_cast<char>(unit & 0xFF);
    utf16 += static_cast<char>(unit >> 8);
  }
  EXPECT_EQ(parse_custom_phrases(utf16), phrases);
  EXPECT_EQ(parse_custom_phrases("\xEF\xBB\xBFnh,1=你好"), phrases);
  EXPECT_EQ(parse_custom_phrases("nh,1=\xC4\xE3\xBA\xC3"), phrases);  // GBK
}

TEST(PhraseFile, WritesWhatItReadsBack) {
  const Phrases phrases = {
      {"a", 1, "one line"},    {"b", 2, "a\nb"},      {"c", 3, ";x\ny"},
      {"d", 4, "abc,1=;x\ny"}, {"e", 9, "x\n\ny\tz"}, {"f", 5, "#$year年"},
  };
  const std::string text = serialize_custom_phrases(phrases);
  EXPECT_EQ(parse_custom_phrases(text), phrases);
  EXPECT_EQ(serialize_custom_phrases({}).size(), 207u);
  EXPECT_THAT(serialize_custom_phrases({{"b", 2, "a\nb"}}), EndsWith("日\r\nb,2=\r\na\r\nb\r\n"));
}

TEST(PhraseFile, RanksTheRowsOfARimeTableByWeight) {
  EXPECT_THAT(parse_rime_custom_phrases("# Rime table\n你好\tnh\t5\nfirst\tzz\n您好\tnh\t7x\n"
                                        "hi\tN H\nno tab\n\tnh\nx\tni3\nlow\tnh\t-99999999999\n"),
              ElementsAre(CustomPhrase{"nh", 1, "您好"}, CustomPhrase{"nh", 2, "你好"},
                          CustomPhrase{"nh", 3, "hi"}, CustomPhrase{"nh", 4, "low"},
                          CustomPhrase{"zz", 1, "first"}));
}

TEST(PhraseFile, CountsWhatARimeTableCannotHold) {
  size_t skipped = 0;
  const std::string text = serialize_rime_custom_phrases(
      {{"a", 1, "x"}, {"b", 9, "y z"}, {"c", 1, "x\ny"}, {"d", 1, "#x"}, {"e", 1, "x\ty"}},
      &skipped);
  EXPECT_EQ(skipped, 3u);
  EXPECT_EQ(text.substr(149), "x\ta\t9\ny z\tb\t1\n");
}

}  // namespace
}  // namespace mivora
