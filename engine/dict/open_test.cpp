/*
 * Writes a small pinyin and a small wubi dictionary for each test, then opens them whole, with
 * single header numbers changed, or with random damage. The tests read a good file, change a copy
 * of its bytes in memory and put that back under the same path before opening it again. Refusals
 * are checked by the return value and by is_open(), while random damage only has to be survived.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "engine/dict/dict.h"
#include "platform/little_endian.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

using kolva::resources::DictWord;
using kolva::resources::write_pinyin_dict;
using kolva::resources::write_wubi_dict;

constexpr int kRounds = 300;  // of random damage to each file

class DictFiles : public testing::Test {
 protected:
  void SetUp() override {
    const std::vector<DictWord> words = {
        {"你好", "ni:hao", 90}, {"你", "ni", 200},  {"好", "hao", 150},
        {"拟好", "ni:hao", 95}, {"是", "shi", 300}, {"世界", "shi:jie", 80},
        {"T恤", "t:xu", 120},
    };
    ASSERT_TRUE(write_pinyin_dict(pinyin_, words));
    ASSERT_TRUE(
        write_wubi_dict(wubi_, {{"一", "g", 900}, {"王", "gggg", 80}, {"中国", "khlg", 70}}));
  }

  static std::string read(const std::string& path) {
    std::string bytes;
    EXPECT_TRUE(kolva::platform::read_file(path, 1 << 20, &bytes)) << path;
    return bytes;
  }
  static void write(const std::string& path, const std::string& bytes) {
    // An open Dict keeps its short code file mapped, and ofstream truncates the file it finds
    // under the path. The old one is therefore moved aside first.
    MappedFile::rename_away(path);
    std::ofstream(path, std::ios::binary) << bytes;
  }
  // Puts four bytes over the old ones, so the size and all other fields stay: offset 8 and value 3
  // turn bytes 8 to 11 into 03 00 00 00.
  static std::string with_number(std::string bytes, size_t offset, uint32_t value) {
    std::string number;
    kolva::platform::append_little(number, value);
    return bytes.replace(offset, number.size(), number);
  }

  // Whatever the files hold, reading them must be safe.
  void use_files() const {
    Dict pinyin(UserDictKind::pinyin);
    // Either result is fine: a refused dictionary stays closed, and the lookups below must cope
    // with that too.
    pinyin.open_dict(pinyin_ + ".dict.bin");
    std::vector<uint32_t> ids{pinyin.syllable_to_id("ni"), pinyin.syllable_to_id("hao")};
    for (size_t length = 1; length <= ids.size(); ++length) {
      pinyin.lookup_by_ids(std::span(ids).first(length), 10);
    }
    pinyin.lookup_by_syllables({"ni", "hao"}, 10);
    for (const char* code : {"n", "nh", "nihao", "shi", "txu"})
      pinyin.short_codes().lookup(code, 10);
    pinyin.reverse_lookup("世界");

    Dict wubi(UserDictKind::wubi);
    wubi.open_wubi_dict(wubi_ + ".dict.bin", wubi_ + ".prefix.bin");
    for (const char* code : {"g", "gg", "khlg"}) wubi.lookup(code, 10);
  }

  kolva::platform::TestFolder folder_;
  const std::string pinyin_ = folder_ / "pinyin";
  const std::string wubi_ = folder_ / "wubi";
};

TEST_F(DictFiles, OpensTheFilesThatLieBesideADictionary) {
  Dict dict(UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(pinyin_ + ".dict.bin"));
  EXPECT_TRUE(dict.short_codes().loaded());
  EXPECT_EQ(dict.candidate_store().entry_count, 7u);

  // An index of another version is built anew instead, a stale one of short codes left out.
  write(pinyin_ + ".dict.idx", with_number(read(pinyin_ + ".dict.idx"), 8, 2));
  // Offset 52 holds the low half of the fingerprint, which then no longer matches the dictionary,
  // so ShortCodeCache::check() refuses the file.
  write(pinyin_ + ".topn.bin", with_number(read(pinyin_ + ".topn.bin"), 52, 1));
  ASSERT_TRUE(dict.open_dict(pinyin_ + ".dict.bin"));
  EXPECT_FALSE(dict.short_codes().loaded());
  const std::vector<uint32_t> ids{dict.syllable_to_id("ni"), dict.syllable_to_id("hao")};
  // Both words of ni:hao get the same bonus for an exact match, so 95 against 90 decides, now
  // through the rebuilt index.
  EXPECT_EQ(dict.lookup_by_ids(ids, 1).at(0).text, "拟好");

  // Named outright, both must be good.
  EXPECT_TRUE(dict.open_bundle(pinyin_ + ".dict.bin", folder_ / "user.tsv", "", ""));
  // The index still carries the changed version. A failed open_bundle also closes what the call
  // before had opened.
  EXPECT_FALSE(
      dict.open_bundle(pinyin_ + ".dict.bin", folder_ / "user.tsv", pinyin_ + ".dict.idx", ""));
  EXPECT_FALSE(dict.is_open());
  EXPECT_FALSE(
      dict.open_bundle(pinyin_ + ".dict.bin", folder_ / "user.tsv", "", pinyin_ + ".topn.bin"));
  EXPECT_FALSE(dict.is_open());
}

TEST_F(DictFiles, OpensOnlyTheKindItIsFor) {
  Dict wubi(UserDictKind::wubi);
  EXPECT_FALSE(wubi.open_bundle(pinyin_ + ".dict.bin", folder_ / "user.tsv", "", ""));
  EXPECT_FALSE(wubi.open_wubi_dict(wubi_ + ".dict.bin", ""));
  EXPECT_FALSE(wubi.is_open());
  ASSERT_TRUE(wubi.open_wubi_dict(wubi_ + ".dict.bin", wubi_ + ".prefix.bin"));
  EXPECT_TRUE(wubi.has_wubi_prefix_index());
  EXPECT_FALSE(
      Dict(UserDictKind::pinyin).open_wubi_dict(wubi_ + ".dict.bin", wubi_ + ".prefix.bin"));
}

TEST_F(DictFiles, RefusesADictionaryThatContradictsItself) {
  const std::string path = pinyin_ + ".dict.bin";
  const std::string good = read(path);
  const uint32_t pool_size = kolva::platform::load_little<uint32_t>(good.data() + 16);
  // Each case alters one thing in an intact copy. Offsets below 28 lie in the header; the first
  // entry begins at 28, so 28 + 4 is its second number. UINT32_MAX as a place catches sums done in
  // 32 bits: with a length of 6 it would wrap to 5 and look valid.
  const std::pair<const char*, std::string> cases[] = {
      {"shorter than its header", good.substr(0, 27)},
      {"magic", "X" + good.substr(1)},
      {"version", with_number(good, 8, 3)},
      {"entry count", with_number(good, 12, UINT32_MAX)},
      {"pool size", with_number(good, 16, pool_size + 1)},
      {"place of the entries", with_number(good, 20, UINT32_MAX)},
      {"a text behind the pool", with_number(good, 28 + 4, pool_size)},
      {"a text that wraps around", with_number(good, 28 + 4, UINT32_MAX)},
      {"an empty reading", with_number(good, 28 + 8, 0)},
      {"an empty text", with_number(good, 28 + 12, 0)},
  };
  for (const auto& [what, bytes] : cases) {
    write(path, bytes);
    Dict dict(UserDictKind::pinyin);
    EXPECT_FALSE(dict.open_dict(path)) << what;
    EXPECT_FALSE(dict.is_open()) << what;
  }
}

TEST_F(DictFiles, ReadsDamagedFilesSafely) {
  // A fixed seed makes each run damage the files alike.
  std::mt19937 random(1);
  for (const std::string& path :
       {pinyin_ + ".dict.bin", pinyin_ + ".dict.idx", pinyin_ + ".topn.bin", wubi_ + ".dict.bin",
        wubi_ + ".prefix.bin"}) {
    const std::string good = read(path);
    for (int round = 0; round < kRounds; ++round) {
      std::string bad = good;
      if (round % 4 == 0) {
        bad.resize(random() % good.size());
      } else {
        // One to four bytes are drawn. Counting down from 3, the changes numbered 3 and 1 fall
        // into the first 200 bytes and 2 anywhere.
        for (uint32_t changes = 1 + random() % 4; changes != 0; --changes) {
          // Half of them in the header and the first tables, where numbers lie.
          const size_t range = changes % 2 == 0 ? good.size() : std::min<size_t>(good.size(), 200);
          bad[random() % range] = static_cast<char>(random() % 3 == 0 ? 0xFF : random());
        }
      }
      write(path, bad);
      use_files();
    }
    // Only one file is damaged at a time, so each is read beside good neighbours.
    write(path, good);
  }
}

TEST_F(DictFiles, KeepsItsContentsWhenTheFileIsReplaced) {
  Dict dict(UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(pinyin_ + ".dict.bin"));
  // The new dictionary has only 新, so an answer for 世界 can come only from the contents opened
  // before.
  ASSERT_TRUE(write_pinyin_dict(pinyin_, {{"新", "xin", 1}}));
  EXPECT_TRUE(dict.contains_system_entry("世界", "shi:jie"));
}

}  // namespace
}  // namespace mivora
