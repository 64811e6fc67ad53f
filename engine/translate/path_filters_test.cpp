#include "engine/translate/path_filters.h"

#include "engine/translate/test_translator.h"

namespace mivora::pinyin_internal {
namespace {

// "xi:3 an:2", with "*" behind a fuzzy and "~" behind a partial syllable.
SegmentedPath path_of(const std::string& described) {
  SegmentedPath path;
  std::istringstream pieces(described);
  for (std::string piece; pieces >> piece;) {
    const char mark = piece.back();
    path.kinds.push_back(mark == '*'   ? kFuzzySpelling
                         : mark == '~' ? kPartialSpelling
                                       : kExactSpelling);
    const size_t colon = piece.find(':');
    path.spans.push_back(static_cast<uint16_t>(std::stoi(piece.substr(colon + 1))));
    path.syllables.push_back(piece.substr(0, colon));
  }
  return path;
}

TEST(PathFilters, TellWhichPathsAreComposed) {
  struct Case {
    const char* input;
    const char* path;
    bool normal;
    bool complete;
    bool repeated;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"xi'an", "xi:3 an:2", true, true, false},
           {"lveyi", "lue:3 yi:2", true, true, false},
           {"lueyi", "lve:3 yi:2", true, true, false},
           {"sueyi", "sve:3 yi:2", false, true, false},
           {"sihao", "shi:2* hao:3", true, false, false},
           {"nihao", "ni:2 hao:2", false, false, false},
           {"nihao", "nihao:5", false, false, false},
           {"nih", "ni:2 hao:1~", false, false, false},
           {"ggg", "ge:1~ ge:1~ ge:1~", false, false, true},
           {"nihaoxx", "ni:2 hao:3 xi:1~ xi:1~", false, false, true},
           {"nihaoxy", "ni:2 hao:3 xi:1~ xi:1~", false, false, false},
       }) {
    const SegmentedPath path = path_of(c.path);
    EXPECT_EQ(is_normal_composition_path(c.input, path), c.normal) << c.path;
    EXPECT_EQ(is_complete_normal_path(c.input, path), c.complete) << c.path;
    EXPECT_EQ(is_repeated_short_code_path(c.input, path), c.repeated) << c.path;
  }
}

TEST(PathFilters, KeepApostrophesBetweenSyllables) {
  struct Case {
    const char* input;
    const char* reading;
    bool respected;
  };
  for (const Case& c : std::initializer_list<Case>{{"xi'an", "xi:an", true},
                                                   {"xi'an", "xian", false},
                                                   {"xian", "xi:an", true},
                                                   {"ni'h", "ni:hao", true},
                                                   {"zh'ang", "zhang", false},
                                                   {"zh'g", "zhong:guo", true},
                                                   {"hua'r", "hua:er", true},
                                                   {"'nihao", "ni:hao", false},
                                                   {"ni'hao", "", true}}) {
    EXPECT_EQ(respects_separators(c.input, c.reading), c.respected) << c.input << " " << c.reading;
  }
}

using LetterWords = TranslatorTest;

TEST_F(LetterWords, LettersStandAloneOnlyWhereAWordNeedsThem) {
  open({{"t:xu", "T恤", 10}, {"xu", "许", 10}, {"ni", "你", 10}});
  const auto kept = [this](std::vector<std::string> described) {
    std::vector<SegmentedPath> paths;
    for (const std::string& path : described) paths.push_back(path_of(path));
    keep_letter_word_readings(dict_, &paths);
    std::vector<size_t> sizes;
    for (const SegmentedPath& path : paths) sizes.push_back(path.syllables.size());
    return sizes;
  };
  EXPECT_THAT(kept({"t:1 xu:2", "xu:2"}), testing::ElementsAre(2u));
  EXPECT_THAT(kept({"ni:2 t:1 xu:2", "t:1 ni:2"}), testing::ElementsAre(3u));
  EXPECT_THAT(kept({"b:1 xu:2", "xu:2"}), testing::ElementsAre(1u));
}

}  // namespace
}  // namespace mivora::pinyin_internal
