// Model files come from outside: whatever they hold, nothing may be read past their end.

#include <gtest/gtest.h>

#include <random>

#include "platform/files.h"
#include "platform/test_folder.h"
#include "vexa/ngram.h"
#include "vexa/tokenizer.h"

namespace vexa {
namespace {

using kolva::platform::read_file;
using kolva::platform::write_file_atomically;

// A token's id is its place in the list, so ▁ is 5, 你 is 6, 好 is 7 and 你好 is 8.
constexpr char kJson[] = R"({"model": {"type": "Unigram", "unk_id": 4, "vocab": [["<pad>", 0],
    ["<bos>", 0], ["<eos>", 0], ["<mask>", 0], ["<unk>", 0], ["▁", -2], ["你", -3], ["好", -3],
    ["你好", -4]]}, "added_tokens": [{"id": 2, "content": "<eos>"}, {"id": 3, "content": "<mask>"}]})";

TEST(DamagedFiles, ABadTokenizerImageIsMadeAnew) {
  const kolva::platform::TestFolder folder;
  ASSERT_TRUE(write_file_atomically(folder / "tokenizer.json", kJson));
  // ▁, then 你好 as one piece, since -4 beats -3 + -3 = -6, then the unknown id 4 for 吗.
  const std::vector<int64_t> wanted = {5, 8, 4};
  const std::string path = folder / "cache/tokenizer.bin";
  // This first use also writes the image that is read back below.
  EXPECT_EQ(BpeTokenizer(folder / "tokenizer.json", path).encode("你好吗"), wanted);
  std::string good;
  ASSERT_TRUE(read_file(path, 1 << 20, &good));
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::string bad = good;
    // Spares the first 8 bytes and overwrites up to eight later ones. The ids that come out are
    // not compared; the calls only have to return.
    for (int i = 0; i < 8; ++i) bad[8 + random() % (bad.size() - 8)] = static_cast<char>(random());
    ASSERT_TRUE(write_file_atomically(path, bad));
    BpeTokenizer(folder / "tokenizer.json", path).encode("你好 <eos>吗");
  }
  // A cut image must still give the right ids, which the JSON beside it can supply.
  ASSERT_TRUE(write_file_atomically(path, good.substr(0, 2199)));
  EXPECT_EQ(BpeTokenizer(folder / "tokenizer.json", path).encode("你好吗"), wanted);
  EXPECT_EQ(BpeTokenizer(folder / "tokenizer.json", "").without_special("a<eos>b"), "a b");
}

TEST(DamagedFiles, ABadTrigramFileStillAnswers) {
  const kolva::platform::TestFolder folder;
  const std::string path = folder / "zh.ngram";
  std::mt19937 random(2);
  for (int round = 0; round < 300; ++round) {
    // One word, one pair, one triple.
    std::string file("KVNGRAM1\1\0\0\0\1\0\0\0\1\0\0\0\0\0\0\0", 24);
    file += std::string("\0\0\0\0\3\0\0\0", 8) + "喝" + std::string(5, '\0');
    file += std::string(16, '\0') + std::string("\0\0\0\0\1\0\0\0", 8) + std::string(24, '\0');
    file += std::string("\0\0\0\0\1\0\0\0", 8) + std::string(16, '\0');
    // Round 0 keeps the file whole and must open; later rounds overwrite one byte past the first
    // 24, and opening may then fail.
    if (round > 0) file[24 + random() % (file.size() - 24)] = static_cast<char>(random());
    ASSERT_TRUE(write_file_atomically(path, file));
    Ngram ngram;
    const bool opened = ngram.open(path);
    EXPECT_TRUE(opened || round > 0);
    // One score for each candidate is due even when the file did not open.
    EXPECT_EQ(ngram.score("喝", {"喝", "水喝"}).size(), 2);
    ngram.next_words("喝喝", 5);
  }
}

}  // namespace
}  // namespace vexa
