/*
 * Builds pinyin dictionaries with the real writer and asks the short code file written beside
 * them, mostly through the Dict that opened it. Covers order and limit, which prefixes are keys,
 * entries flagged as runs, the bit that marks a list complete, and 3000 random words that must
 * each be found by their letters. open() has to run before look_up(), since both use the same
 * dict_.
 */
#include "engine/dict/short_code_cache.h"

#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "engine/dict/dict.h"
#include "platform/little_endian.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class ShortCodes : public testing::Test {
 protected:
  // A failed ASSERT leaves only this function; the test that called it goes on.
  void open(const std::vector<kolva::resources::DictWord>& words) {
    ASSERT_TRUE(kolva::resources::write_pinyin_dict(folder_ / "x", words));
    ASSERT_TRUE(dict_.open_dict(folder_ / "x.dict.bin"));
    ASSERT_TRUE(dict_.short_codes().loaded());
  }
  std::vector<std::string> look_up(const std::string& code, int limit = 10) {
    std::vector<std::string> texts;
    for (const Candidate& c : dict_.short_codes().lookup(code, limit)) texts.push_back(c.text);
    return texts;
  }

  kolva::platform::TestFolder folder_;
  // Destroyed before folder_, being declared after it, so the files are released first.
  Dict dict_{UserDictKind::pinyin};
};

TEST_F(ShortCodes, AnswerWithTheBestWordsOfAKey) {
  open({{"你好", "ni:hao", 900},
        {"内河", "nei:he", 50},
        {"女孩", "nv:hai", 500},
        {"你", "ni", 5000},
        {"中国", "zhong:guo", 9}});
  // All three have the initials n and h, and weight decides: 900, 500, 50.
  EXPECT_THAT(look_up("nh"), ElementsAre("你好", "女孩", "内河"));
  EXPECT_THAT(look_up("nh", 2), ElementsAre("你好", "女孩"));
  EXPECT_THAT(look_up("nihao"), ElementsAre("你好"));
  EXPECT_THAT(look_up("nih"), ElementsAre("你好"));
  EXPECT_THAT(look_up("niha"), ElementsAre("你好"));
  // Only the first four letters of a key are keys themselves.
  for (const char* unknown : {"", "x", "nvha!", "nihaoo", "zhonggu"}) {
    EXPECT_THAT(look_up(unknown), IsEmpty()) << unknown;
  }
  EXPECT_THAT(look_up("nh", 0), IsEmpty());

  const Candidate hello = dict_.short_codes().lookup("nihao", 1).at(0);
  EXPECT_EQ(hello.code, "nihao");
  EXPECT_EQ(hello.syllables, "ni:hao");
  EXPECT_EQ(hello.kind, kShortCode);
  EXPECT_EQ(hello.weight, 900);
}

TEST_F(ShortCodes, LeaveOutRunsOfWordsUnlessTheyAreWordsToo) {
  open({{"充电宝", "chong:dian:bao", 300},
        {"充电宝", "chong:dian:bao", 90, true},
        {"从电报", "cong:dian:bao", 500, true}});
  // The flagged 从电报 is missing despite its weight of 500, and the flagged double of 充电宝 adds no
  // second result.
  EXPECT_THAT(look_up("cdb"), ElementsAre("充电宝"));
}

TEST_F(ShortCodes, PassOnThatAListIsComplete) {
  open({{"你", "ni", 5}, {"啊", "a", 7}});
  // Starts as true so that the lookup is seen to clear it.
  bool authoritative = true;
  ShortCodeCache cache;
  ASSERT_TRUE(cache.load(folder_ / "x.topn.bin", dict_.candidate_store()));
  EXPECT_THAT(cache.lookup("ni", 9, nullptr, &authoritative), testing::SizeIs(1));
  EXPECT_FALSE(authoritative);

  // The mark stands in the highest bit of a key's list.
  std::string bytes;
  ASSERT_TRUE(kolva::platform::read_file(folder_ / "x.topn.bin", 1 << 20, &bytes));
  const auto lists = kolva::platform::load_little<uint32_t>(bytes.data() + 44);
  const auto keys = kolva::platform::load_little<uint32_t>(bytes.data() + 20);
  // Byte 3 of a little-endian number holds bits 24 to 31, so 0x80 there is bit 31.
  for (uint32_t key = 0; key < keys; ++key) bytes[lists + 4 * key + 3] |= static_cast<char>(0x80);
  std::ofstream(folder_ / "marked", std::ios::binary) << bytes;
  ASSERT_TRUE(cache.load(folder_ / "marked", dict_.candidate_store()));
  EXPECT_THAT(cache.lookup("ni", 9, nullptr, &authoritative), testing::SizeIs(1));
  EXPECT_TRUE(authoritative);
  EXPECT_THAT(cache.lookup("nix", 9, nullptr, &authoritative), IsEmpty());
  EXPECT_FALSE(authoritative);
}

TEST_F(ShortCodes, HoldEveryKeyOfALargeDictionary) {
  std::mt19937 random(1);
  const auto letters = [&random] {
    std::string made;
    // The length, 2 to 5, is drawn once, before the loop.
    for (uint32_t length = 2 + random() % 4; made.size() < length;) {
      made += static_cast<char>('a' + random() % 26);
    }
    return made;
  };
  std::vector<kolva::resources::DictWord> words;
  for (int i = 0; i < 3000; ++i) {
    words.push_back({"词" + std::to_string(i), letters() + ":" + letters(), 1 + i});
  }
  open(words);
  for (const auto& word : words) {
    std::string typed = word.code;
    std::erase(typed, ':');
    // Different splits can give the same letters, as ab:cde and abc:de do, so the word need only
    // be among the results.
    EXPECT_THAT(look_up(typed, 64), Contains(word.text)) << typed;
    EXPECT_THAT(look_up(typed + "q"), IsEmpty()) << typed;
  }
}

}  // namespace
}  // namespace mivora
