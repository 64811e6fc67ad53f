/*
 * Checks adding, eviction, merging and the exact text of the file in a scratch folder. The
 * constructor loads a file that isn't there yet, which must succeed and leaves the object with a
 * path to save to. A second object loaded from the same path plays the part of a restart.
 */
#include "engine/spelling/typo_suppressions.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

class TypoSuppressionsTest : public testing::Test {
 protected:
  TypoSuppressionsTest() { EXPECT_TRUE(typos_.load(path_)); }
  std::string file() {
    std::string text;
    EXPECT_TRUE(kolva::platform::read_file(path_, 1 << 20, &text));
    return text;
  }

  // Has to come before path_, which is built from it.
  kolva::platform::TestFolder folder_;
  const std::string path_ = folder_ / kTypoLearningFile;
  TypoSuppressions typos_;
};

TEST_F(TypoSuppressionsTest, KeysSurviveARestartInTheirOrder) {
  EXPECT_TRUE(typos_.add("nihoa"));
  EXPECT_TRUE(typos_.add("womne"));
  EXPECT_FALSE(typos_.add("nihoa"));
  EXPECT_TRUE(typos_.save());
  EXPECT_EQ(file(), "s nihoa\ns womne\n");

  TypoSuppressions next;
  EXPECT_TRUE(next.load(path_));
  EXPECT_TRUE(next.contains("womne"));
  next.remove("womne");
  EXPECT_FALSE(next.contains("womne"));
  EXPECT_TRUE(next.save());
  EXPECT_EQ(file(), "s nihoa\n");
  EXPECT_TRUE(next.clear_and_save());
  EXPECT_EQ(file(), "");
}

TEST_F(TypoSuppressionsTest, OnlyShortRunsOfLettersAreKeys) {
  EXPECT_TRUE(typos_.add(std::string(64, 'a')));
  for (const std::string& key : {std::string(65, 'a'), std::string(), std::string("Ab"),
                                 std::string("a1"), std::string("xi'an")}) {
    EXPECT_FALSE(typos_.add(key)) << key;
  }
}

TEST_F(TypoSuppressionsTest, TheOldestKeyGivesWay) {
  std::string first;
  for (int i = 0; i < 2049; ++i) {
    std::string key;
    // Writes i as three base-26 digits, lowest first: 0 gives "aaa" and 27 "bba". With 26^3 =
    // 17576 possible keys, the 2049 are distinct.
    for (int rest = i; key.size() < 3; rest /= 26) key += static_cast<char>('a' + rest % 26);
    if (i == 0) first = key;
    EXPECT_TRUE(typos_.add(key));
  }
  EXPECT_FALSE(typos_.contains(first));
  EXPECT_TRUE(typos_.save());
  // Each line takes six bytes: tag, space, three letters and newline.
  EXPECT_EQ(file().size(), 2048u * 6);
}

TEST_F(TypoSuppressionsTest, MergingRefusesATextWithABadLine) {
  EXPECT_TRUE(typos_.add("abc"));
  size_t merged = 0;
  // The second line has two spaces, so its value begins with one and is no key; the good "xyz"
  // before it must not stay either.
  EXPECT_FALSE(typos_.merge_contents_and_save("s xyz\ns  abc\n", &merged));
  EXPECT_FALSE(typos_.contains("xyz"));
  EXPECT_TRUE(typos_.merge_contents_and_save("s abc\r\n\nx later things\ns d\ns e", &merged));
  // "abc" counts although it is known; the line tagged "x" passes but is neither counted nor
  // saved.
  EXPECT_EQ(merged, 3u);
  EXPECT_EQ(file(), "s abc\ns d\ns e\n");
}

}  // namespace
}  // namespace mivora
