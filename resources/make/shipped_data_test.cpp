// The files of the data folder as the build makes them.

#include <gmock/gmock.h>

#include "engine/dict/dict.h"
#include "engine/dict/dictionary_manifest.h"
#include "engine/dict/reading.h"
#include "formats/glossary.h"

namespace mivora {
namespace {

// The macro must be a string literal, as it is joined to "/" by standing next to it.
const std::string kData = KOLVA_TEST_DATA "/";

// Texts of the best `count` words for a reading such as "ni:hao", which is cut into syllables
// first because the lookup takes them one by one.
std::vector<std::string> first_words(const Dict& dict, const std::string& reading, int count) {
  std::vector<std::string> syllables;
  for_each_syllable(reading, [&](std::string_view syllable) { syllables.emplace_back(syllable); });
  std::vector<std::string> texts;
  for (const Candidate& word : dict.lookup_by_syllables(syllables, count))
    texts.push_back(word.text);
  return texts;
}

TEST(ShippedData, EverydayWordsComeFirst) {
  Dict dict(UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(kData + "pinyin.dict.bin"));
  EXPECT_TRUE(dict.short_codes().loaded());
  // A floor, not the exact count, so that the word lists can change while a table that lost much
  // of its content is noticed.
  EXPECT_GE(dict.candidate_store().entry_count, 250'000u);
  const std::pair<const char*, const char*> cases[] = {
      {"ni:hao", "你好"},        {"zhong:guo", "中国"},      {"shi:jie", "世界"},
      {"xie:xie", "谢谢"},       {"jin:tian", "今天"},       {"wo:men", "我们"},
      {"shen:me", "什么"},       {"peng:you", "朋友"},       {"dian:nao", "电脑"},
      {"shou:ji", "手机"},       {"gong:zuo", "工作"},       {"xi:huan", "喜欢"},
      {"dan:yuan:ge", "单元格"}, {"shui:bu:zhao", "睡不着"}, {"zuo:fei:ji", "坐飞机"},
  };
  for (const auto& [reading, text] : cases) {
    EXPECT_THAT(first_words(dict, reading, 1), testing::ElementsAre(text)) << reading;
    // The short codes are an index of their own and must agree with the lookup by syllables. at(0)
    // throws when nothing is found, which fails the test instead of reading past the end.
    EXPECT_EQ(dict.short_codes().lookup(letters_of(reading), 1).at(0).text, text);
  }
  // Many words share this syllable, so six common ones must be among the first ten, in whatever
  // order.
  EXPECT_THAT(first_words(dict, "shi", 10),
              testing::IsSupersetOf({"是", "事", "十", "时", "使", "市"}));
}

TEST(ShippedData, MatchesItsManifest) {
  DictionaryManifest manifest;
  std::string error;
  ASSERT_TRUE(load_dictionary_manifest(kData + "dictionary_manifest.json", &manifest, &error))
      << error;
  std::vector<std::string> roles;
  // The roles come from the manifest itself and go back into the validation below, so each file it
  // lists is checked, also those not named in this test.
  for (const DictionaryManifestFile& file : manifest.files) roles.push_back(file.role);
  // A superset, since layouts other than xiaohe may be listed too.
  EXPECT_THAT(roles, testing::IsSupersetOf({"pinyin_dict", "pinyin_idx", "pinyin_topn", "wubi_dict",
                                            "wubi_prefix_index", "pinyin_spellings",
                                            "pinyin_spellings_xiaohe_shuangpin"}));
  EXPECT_TRUE(validate_dictionary_manifest_files(manifest, roles, &error)) << error;
}

TEST(ShippedData, WubiTypesByCode) {
  Dict dict(UserDictKind::wubi);
  ASSERT_TRUE(dict.open_wubi_dict(kData + "wubi86.dict.bin", kData + "wubi86.prefix.bin"));
  // Two codes of full length, four keys, and one of a single key.
  const std::pair<const char*, const char*> cases[] = {
      {"khlg", "中国"}, {"wqvb", "你好"}, {"g", "一"}};
  for (const auto& [code, text] : cases) EXPECT_EQ(dict.lookup(code, 1).at(0).text, text) << code;
}

TEST(ShippedData, TellsWhatWordsMean) {
  // The first sense, or an empty string for an unknown word, which then fails the comparison.
  // EXPECT is used for opening because ASSERT cannot stand in a function that returns a value.
  const auto meaning = [](const char* pair, const char* word, const char* reading) {
    Glossary glossary;
    EXPECT_TRUE(glossary.open(kData + "glossary/" + pair + ".gloss"));
    const std::vector<GlossSense> senses = glossary.lookup(word, reading);
    return senses.empty() ? std::string() : senses.front().text;
  };
  EXPECT_EQ(meaning("zh-en", "你好", "ni:hao"), "hello");
  // The reading writes ü as v.
  EXPECT_EQ(meaning("zh-en", "女儿", "nv:er"), "daughter");
  // Without a reading the word alone must be enough.
  EXPECT_EQ(meaning("zh-en", "时间", ""), "time");
  // The capital letter is part of the test.
  EXPECT_EQ(meaning("en-zh", "Computer", ""), "电脑");
}

}  // namespace
}  // namespace mivora
