/*
 * Checks the readers of word files from the outside, mostly by handing bytes and a file name to
 * parse_word_list and comparing the words, the invalid count and the status. Cell dictionaries are
 * put together byte by byte with utf16, sized and put, while show and words_of turn the result
 * into short strings that are easy to compare. One test goes through real files in a temporary
 * folder, and the last one calls pinyin_syllables directly.
 */
#include "engine/wordlists/word_list_source.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/wordlists/list_text.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/little_endian.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using kolva::platform::append_little;
using testing::ElementsAre;
using testing::IsEmpty;

// "你好 ni:hao wqvb 5", with what is there.
std::string show(const WordListWord& word) {
  std::string text = word.text;
  if (!word.syllables.empty()) text += " " + word.syllables;
  if (!word.wubi.empty()) text += " " + word.wubi;
  // A negative weight means none and is left out; others lose their fraction.
  if (word.weight >= 0) text += " " + std::to_string(static_cast<int>(word.weight));
  return text;
}

std::vector<std::string> words_of(const WordListSource& source) {
  std::vector<std::string> words;
  for (const WordListWord& word : source.words) words.push_back(show(word));
  return words;
}

// Adds no byte-order mark, so a test can put one in front or leave the reader to guess.
std::string utf16(std::string_view text, bool big_endian = false) {
  std::string bytes;
  for (const char16_t unit : kolva::platform::utf8_to_utf16(text)) {
    if (big_endian) {
      bytes += {static_cast<char>(unit >> 8), static_cast<char>(unit & 0xFF)};
    } else {
      append_little<uint16_t>(bytes, unit);
    }
  }
  return bytes;
}

// Puts a 16-bit length in front, counted in bytes and not in characters: "ni" in UTF-16 gets a 4.
std::string sized(const std::string& bytes) {
  std::string out;
  append_little<uint16_t>(out, static_cast<uint16_t>(bytes.size()));
  return out + bytes;
}

// Grows the file with zeros when it is too short, then overwrites in place, so parts can be put at
// fixed offsets with gaps between them.
void put(std::string* file, size_t at, const std::string& bytes) {
  if (file->size() < at + bytes.size()) file->resize(at + bytes.size());
  file->replace(at, bytes.size(), bytes);
}

// Words that share one reading. The syllables are indexes into the table of the file, and a test
// may use an index that the table lacks.
struct CellGroup {
  std::vector<uint16_t> syllables;
  std::vector<std::string> words;
};

// Builds a small file with a name, a syllable table and a word area. The letter goes into the
// opening bytes and also decides where the word area starts, 0x2628 for 'D' and 0x26C4 for any
// other, so both layouts can be tested with the same words.
std::string cell_dictionary(char letter, const std::vector<std::string>& syllables,
                            const std::vector<CellGroup>& groups) {
  std::string file;
  append_little<uint32_t>(file, 0x1540);
  put(&file, 4, std::string(1, letter) + "CS");
  put(&file, 0x130, utf16(" 城市 "));
  std::string table;
  for (size_t i = 0; i < syllables.size(); ++i) {
    append_little<uint16_t>(table, static_cast<uint16_t>(i));
    table += sized(utf16(syllables[i]));
  }
  put(&file, 0x1544, table);
  std::string area;
  for (const CellGroup& group : groups) {
    // A group is its number of words, its sized syllable indexes, and then for each word the sized
    // text and a sized block of ten filler bytes.
    append_little<uint16_t>(area, static_cast<uint16_t>(group.words.size()));
    std::string indexes;
    for (const uint16_t index : group.syllables) append_little(indexes, index);
    area += sized(indexes);
    for (const std::string& word : group.words) area += sized(utf16(word)) + sized("0123456789");
  }
  put(&file, letter == 'D' ? 0x2628 : 0x26C4, area + std::string(8, '\0'));
  return file;
}

TEST(WordListSource, TheFileNameMustFit) {
  for (const char* name : {"Words.TXT", "a.Yaml", "x.scel", "a.yml", "a.csv", "a.tsv"}) {
    EXPECT_TRUE(word_list_extension_supported(name)) << name;
  }
  for (const char* name : {"a.txt.bak", "yml", "a.md", ""}) {
    EXPECT_FALSE(word_list_extension_supported(name)) << name;
  }
}

TEST(WordListSource, FilesThatCannotBeReadAreToldApart) {
  const kolva::platform::TestFolder folder;
  // Takes a bare name and gives only the status, with a fresh source for each call.
  const auto read = [&](const std::string& name) {
    WordListSource source;
    return read_word_list(kolva::platform::utf8_to_wide(folder / name), &source);
  };
  EXPECT_EQ(read("词库.txt"), WordListReadStatus::unreadable);
  EXPECT_EQ(read("a.md"), WordListReadStatus::bad_extension);
  kolva::platform::write_file_atomically(folder / "词库.txt", "你好 nihao");
  EXPECT_EQ(read("词库.txt"), WordListReadStatus::ok);
  // One byte above the limit is enough, and resizing avoids writing 64 MB of text.
  std::filesystem::resize_file(folder / "词库.txt", kMaxWordListFileBytes + 1);
  EXPECT_EQ(read("词库.txt"), WordListReadStatus::too_large);
}

TEST(WordListSource, ReadsCellDictionaries) {
  // Two entries are meant to fail: "你好吗" has three characters for two syllables, and "你们" uses
  // index 9 in a table of three. The others also show that "Hao" is lowered and "lue" becomes
  // "lve".
  const std::vector<CellGroup> groups = {
      {{0, 1}, {"你好", "你好吗"}}, {{2}, {"略"}}, {{0, 9}, {"你们"}}, {{1}, {"好", "号"}}};
  for (const char letter : {'D', 'E'}) {
    WordListSource source;
    // The name ends in .txt, so only the content can reveal the format.
    const std::string file = cell_dictionary(letter, {"ni", "Hao", "lue"}, groups);
    ASSERT_EQ(parse_word_list(file, "a.txt", &source), WordListReadStatus::ok);
    EXPECT_EQ(source.format, WordListFormat::scel);
    EXPECT_EQ(source.name, "城市");
    EXPECT_THAT(words_of(source), ElementsAre("你好 ni:hao", "略 lve", "好 hao", "号 hao"));
    EXPECT_EQ(source.invalid, 2u);
  }
}

TEST(WordListSource, ADamagedCellDictionaryKeepsWhatCameBefore) {
  WordListSource source;
  const std::string file = cell_dictionary('E', {"ni"}, {{{0}, {"你", "尼"}}});
  // The word area starts at 0x26C4, which is 9924, and holds 46 bytes, so the file has 9970. The
  // cuts run through the words, then through the gap before them, down to 9769 bytes. Whatever is
  // left, no more than the two real words may come out.
  for (size_t size = file.size(); size >= 9769; --size) {
    // A copy of its own, so that the sanitizer sees a read behind the end.
    const std::string cut = file.substr(0, size);
    parse_word_list(cut, "a.scel", &source);
    EXPECT_LE(source.words.size(), 2u);
  }
  EXPECT_EQ(parse_word_list(file.substr(0, 9768), "a.scel", &source),
            WordListReadStatus::bad_format);
  // Long enough at 0x2628 + 8 = 9776 bytes, but it has neither syllables nor words.
  EXPECT_EQ(parse_word_list(cell_dictionary('D', {}, {}), "a.scel", &source),
            WordListReadStatus::bad_format);
  // Good text does not help when the name promises a cell dictionary.
  EXPECT_EQ(parse_word_list("你好 nihao", "a.scel", &source), WordListReadStatus::bad_format);
}

TEST(WordListSource, FindsOutTheEncoding) {
  const std::string text = "hello\nworld\n";
  const std::string chinese = "你好 ni hao 5\n";
  // 0xC4 opens a two-byte sequence in UTF-8 and 0xE3 cannot continue it, so the strict check fails
  // and GBK gets its turn.
  const std::string gbk = "\xC4\xE3\xBA\xC3 ni hao 5\n";
  // The same line in each encoding, with and without a mark. "ab" is shorter than the four bytes
  // that the search for zeros needs and goes straight to the UTF-8 check.
  const std::pair<std::string, std::string> cases[] = {
      {"\xEF\xBB\xBF" + chinese, "你好 ni:hao 5"},
      {"\xFF\xFE" + utf16(chinese), "你好 ni:hao 5"},
      {"\xFE\xFF" + utf16(chinese, true), "你好 ni:hao 5"},
      {utf16(chinese), "你好 ni:hao 5"},
      {utf16(chinese, true), "你好 ni:hao 5"},
      {gbk, "你好 ni:hao 5"},
      {chinese, "你好 ni:hao 5"},
      {utf16("word"), "word"},
      {"ab", "ab"},
  };
  for (const auto& [bytes, word] : cases) {
    WordListSource source;
    EXPECT_EQ(parse_word_list(bytes, "a.txt", &source), WordListReadStatus::ok) << word;
    EXPECT_THAT(words_of(source), ElementsAre(word));
  }
}

TEST(WordListSource, ReadsRimeTables) {
  const struct {
    const char* text;
    std::vector<std::string> words;
    uint64_t invalid;
    const char* name;
  } cases[] = {
      {"# remark\n---  \nname: 'my list'\nversion: 1\n...\n你好\tni hao\t30%\n# x\n南京\tnan "
       "jing\n世界\n"
       "坏\tb4d\nabc\tabc\n",
       {"你好 ni:hao 30", "南京 nan:jing", "世界"},
       2,
       "my list"},
      {"---\ncolumns:\n  - text\n\n  - weight\nsort: x\n  - code\n...\n你好\t5\n",
       {"你好 5"},
       0,
       ""},
      {"---\n...\n你好\twqvb\n世界\tanlw\n你\twqvbx\n", {"你好 wqvb", "世界 anlw"}, 1, ""},
      {"---\n...\nhello\t\t5\nworld\n你好\tni hao\n", {"hello 5", "world"}, 1, ""},
  };
  // The name is a.txt, so it is the "---" that leads to the Rime reader. In the first table "b4d"
  // is no pinyin and "abc" is no Chinese word, which makes 2 invalid rows.
  for (const auto& c : cases) {
    WordListSource source;
    EXPECT_EQ(parse_word_list(c.text, "a.txt", &source), WordListReadStatus::ok) << c.text;
    EXPECT_EQ(source.format, WordListFormat::rime);
    EXPECT_EQ(words_of(source), c.words) << c.text;
    EXPECT_EQ(source.invalid, c.invalid) << c.text;
    EXPECT_EQ(source.name, c.name);
  }
  WordListSource source;
  // No "..." ends the header, so the row is swallowed as part of it.
  EXPECT_EQ(parse_word_list("---\nname: x\n你好\tni hao\n", "a.yaml", &source),
            WordListReadStatus::no_words);
  EXPECT_EQ(parse_word_list("---\ncolumns:\n - code\n...\na\n", "a.yaml", &source),
            WordListReadStatus::bad_format);
  // The extension alone is enough here, and the columns are the default ones.
  EXPECT_EQ(parse_word_list("你好\tni hao\n", "a.yml", &source), WordListReadStatus::ok);
}

TEST(WordListSource, ReadsChineseText) {
  WordListSource source;
  ASSERT_EQ(
      parse_word_list("# remark\n你好 ni hao 100\r\n世界　shijie\n西安 xi'an\n女 nü\n"
                      "南京 nan jing\n拟好 'ni'hao\n你好 ni3 hao3\n好\n好 hao 坏\nhello\n100\n",
                      "a.txt", &source),
      WordListReadStatus::ok);
  EXPECT_EQ(source.format, WordListFormat::pinyin_text);
  EXPECT_THAT(words_of(source), ElementsAre("你好 ni:hao 100", "世界 shi:jie", "西安 xi:an",
                                            "女 nv", "南京 nan:jing", "拟好 ni:hao"));
  // The line with tone digits, "好" without pinyin, the line with two texts, "hello" and "100".
  EXPECT_EQ(source.invalid, 5u);
  // Neither line yields a word, and "你好" has no pinyin beside it, so the status names the readings
  // as what is missing.
  EXPECT_EQ(parse_word_list("你好\npingguo,苹果\n", "a.txt", &source),
            WordListReadStatus::no_readings);
  // A number counts for neither language, and the other line is a remark.
  EXPECT_EQ(parse_word_list("100\n#你好 ni hao\n", "a.txt", &source), WordListReadStatus::no_words);
}

TEST(WordListSource, ReadsEnglishText) {
  WordListSource source;
  ASSERT_EQ(parse_word_list("hello\nhello 5\nhello,5\nhello\t5\nhello,world\ngood morning\n"
                            "apple,苹果\n你好\n12\n",
                            "a.csv", &source),
            WordListReadStatus::ok);
  // Seven lines count as English against one Chinese line; "12" counts for neither. "你好" and "12"
  // are then the two invalid lines.
  EXPECT_EQ(source.language, WordListLanguage::en);
  EXPECT_THAT(words_of(source), ElementsAre("hello", "hello 5", "hello 5", "hello 5", "hello",
                                            "good morning", "apple"));
  EXPECT_EQ(source.invalid, 2u);
}

TEST(PinyinSyllables, SplitsToTheNumberOfCharacters) {
  // The count picks among the ways to split: "xian" is xi:an for two characters and xian for one.
  // Spaces in the input win over it, so "ni hao ma" keeps three syllables although two were asked
  // for.
  const struct {
    const char* letters;
    size_t count;
    const char* syllables;
  } cases[] = {
      {"xian", 2, "xi:an"},
      {"xian", 1, "xian"},
      {"Ni-Hao", 2, "ni:hao"},
      {"lue", 1, "lve"},
      {"yoyo", 2, "yo:yo"},
      {"nihao", 3, "ni:ha:o"},
      {"ni hao ma", 2, "ni:hao:ma"},
      {"ni1", 1, ""},
      {"zhuangg", 1, ""},
      {"", 1, ""},
  };
  for (const auto& c : cases) EXPECT_EQ(pinyin_syllables(c.letters, c.count), c.syllables);
  // Exponentially many ways, none of which fits.
  std::string letters;
  // Each "xian" can be one syllable or two, which makes 2^40 splits, and the final q fits none of
  // them. A search that tried them one by one would not finish in useful time.
  for (int i = 0; i < 40; ++i) letters += "xian";
  EXPECT_EQ(pinyin_syllables(letters + "q", 80), "");
}

}  // namespace
}  // namespace mivora
