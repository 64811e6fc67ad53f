/*
 * Checks what a translator bound to xiaohe shuangpin answers, by a small dictionary that is also
 * open to a full pinyin translator. Each test first calls `open_xiaohe` with its words and then
 * queries `shuangpin_`. The tests of keys that stand alone also set `partial` and hand over the
 * full pinyin spellings as a bridge.
 */
#include "engine/translate/test_translator.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

class ShuangpinTranslation : public TranslatorTest {
 protected:
  // Adds "n" and "h" as partial spellings to the full pinyin set, which is what lets a bridge read
  // a single key as "ni" or "hao". The shuangpin spellings come from the test data instead.
  void open_xiaohe(const Words& words) {
    std::vector<SpellingRecord> spellings = exact_spellings();
    spellings.push_back({"n", "ni", kPartialSpelling});
    spellings.push_back({"h", "hao", kPartialSpelling});
    open(words, std::move(spellings));
    xiaohe_ = PinyinResourceSet::create("xiaohe", PinyinSchemeKind::shuangpin,
                                        KOLVA_TEST_DATA "/pinyin.xiaohe-shuangpin.spellings.bin",
                                        PinyinSpellingRequirement::required);
    ASSERT_NE(xiaohe_, nullptr);
    shuangpin_.set_dict(&dict_);
    shuangpin_.bind_pinyin(xiaohe_, {});
  }

  std::shared_ptr<const PinyinResourceSet> xiaohe_;
  PinyinTranslator shuangpin_;
};

// The keys "hc" spell "hao". Scores and learned letters must equal those of "nihao", but the
// consumed length counts the four typed keys. The longer word comes last in spite of its far
// higher weight.
TEST_F(ShuangpinTranslation, GivesWhatFullPinyinGives) {
  open_xiaohe({{"ni:hao", "你好", 1000}, {"ni:hao", "拟好", 10}, {"ni:hao:ma", "你好吗", 900'000}});
  const TranslationResult full = translate("nihao");
  const TranslationResult found = shuangpin_.translate(request("nihc"));
  EXPECT_THAT(texts(found.entries), ElementsAre("你好", "拟好", "你好吗"));
  for (size_t i = 0; i < found.entries.size(); ++i) {
    EXPECT_EQ(found.entries[i].candidate.score, full.entries[i].candidate.score);
    EXPECT_EQ(found.entries[i].candidate.input_code, "nihao");
    EXPECT_EQ(found.entries[i].text_action()->consumed, 4u);
  }
  EXPECT_EQ(found.extent.known_count, 3);
  EXPECT_TRUE(found.extent_complete);
}

TEST_F(ShuangpinTranslation, ReadsAKeyAloneAsAnInitial) {
  open_xiaohe({{"ni:hao", "你好", 1000}, {"ni", "你", 1000}, {"hao", "好", 1000}});
  TranslationRequest mixed = request("nhc");
  mixed.partial = true;
  // Without a bridge, `partial` alone does not make "n" an initial.
  EXPECT_THAT(texts(shuangpin_.translate(mixed).entries), Not(testing::Contains("你好")));

  shuangpin_.set_shuangpin_bridge(pinyin_, {});
  const TranslationResult found = shuangpin_.translate(mixed);
  ASSERT_THAT(found.entries, Not(IsEmpty()));
  const CandidateEntry& first = found.entries[0];
  EXPECT_EQ(first.candidate.text, "你好");
  EXPECT_TRUE(first.candidate.bridged);
  // The lone "n" stays as typed, while "hc" is written out as "hao".
  EXPECT_EQ(first.candidate.input_code, "nhao");
  EXPECT_EQ(first.text_action()->consumed, 3u);
}

// The keys "nh" spell "nang" as one syllable. That reading must win over "n" and "h" as initials,
// even with a weight of 10 against 1,000,000.
TEST_F(ShuangpinTranslation, PrefersASyllableToTwoInitials) {
  open_xiaohe({{"ni:hao", "你好", 1'000'000}, {"nang", "囊", 10}});
  shuangpin_.set_shuangpin_bridge(pinyin_, {});
  TranslationRequest mixed = request("nh");
  mixed.partial = true;
  EXPECT_THAT(texts(shuangpin_.translate(mixed).entries), ElementsAre("囊", "你好"));
}

// The first entry is composed of both words. The second covers only "nihc", so it must report four
// consumed keys and leave "ma" to be typed on.
TEST_F(ShuangpinTranslation, OffersWordsForTheFrontOfTheKeys) {
  open_xiaohe({{"ni:hao", "你好", 1000}, {"ma", "妈", 10}});
  shuangpin_.set_shuangpin_bridge(pinyin_, {});
  TranslationRequest mixed = request("nihcma", 9);
  mixed.partial = true;
  const TranslationResult found = shuangpin_.translate(mixed);
  ASSERT_THAT(texts(found.entries), ElementsAre("你好妈", "你好"));
  EXPECT_EQ(found.entries[1].text_action()->consumed, 4u);
}

}  // namespace
}  // namespace mivora
