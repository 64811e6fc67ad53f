// What people type all day, on the dictionary as it is shipped.

#include <gmock/gmock.h>

#include "engine/dict/dict.h"
#include "engine/translate/everyday_sentences.h"
#include "engine/translate/pinyin_translator.h"

namespace mivora {
namespace {

// Sets up a translator for full pinyin on the shipped dictionary. Each test gets a fixture of its
// own, so one that binds another layout leaves the others alone.
class ShippedSentences : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(dict_.open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin"));
    ASSERT_NE(pinyin_, nullptr);
    translator_.set_dict(&dict_);
    translator_.bind_pinyin(pinyin_, {});
  }

  static std::shared_ptr<const PinyinResourceSet> spellings(const std::string& file,
                                                            PinyinSchemeKind kind) {
    return PinyinResourceSet::create(file, kind, KOLVA_TEST_DATA "/" + file,
                                     PinyinSpellingRequirement::required);
  }

  // Texts of the first page, at most five asked for. With no candidates it gives one empty string,
  // so callers may read [0] and get a plain mismatch.
  std::vector<std::string> texts(const std::string& typed, bool partial = false) {
    TranslationRequest request;
    request.input = typed;
    request.page_size = 5;
    request.partial = partial;
    std::vector<std::string> texts;
    for (const CandidateEntry& entry : translator_.translate(request).entries) {
      texts.push_back(entry.candidate.text);
    }
    return texts.empty() ? std::vector<std::string>{""} : texts;
  }

  // Declared before the translator, which is given its address, and so destroyed after it.
  Dict dict_{UserDictKind::pinyin};
  const std::shared_ptr<const PinyinResourceSet> pinyin_ =
      spellings("pinyin.spellings.bin", PinyinSchemeKind::full_pinyin);
  PinyinTranslator translator_;
};

TEST_F(ShippedSentences, ComeOutWholeAndFirst) {
  for (const EverydaySentence& sentence : kEverydaySentences) {
    EXPECT_EQ(texts(sentence.typed)[0], sentence.text) << sentence.typed;
  }
}

TEST_F(ShippedSentences, ComeOutFirstInShuangpin) {
  const auto xiaohe =
      spellings("pinyin.xiaohe-shuangpin.spellings.bin", PinyinSchemeKind::shuangpin);
  ASSERT_NE(xiaohe, nullptr);
  // Takes the place of the full pinyin bound in SetUp, which now serves as the bridge.
  translator_.bind_pinyin(xiaohe, {});
  translator_.set_shuangpin_bridge(pinyin_, {});
  for (const bool partial : {false, true}) {
    // Two keys a syllable: jb tm tm qi hf hc are the six of jin tian tian qi hen hao. A finished
    // input must give the same first text whether or not it is called partial.
    EXPECT_EQ(texts("jbtmtmqihfhc", partial)[0], "今天天气很好");
    EXPECT_EQ(texts("womfmktmqubwjkkdhv", partial)[0], "我们明天去北京开会");
    EXPECT_EQ(texts("vegewftiwoyebuvidc", partial)[0], "这个问题我也不知道");
  }
  // Seventeen keys for nine syllables: the last has only its h, and 会 must still come.
  EXPECT_EQ(texts("womfmktmqubwjkkdh", true)[0], "我们明天去北京开会");
}

// The inputs end in a bare j, x and zh, for jing, xin and zhan. The begun syllable must become a
// character, not be dropped or left as letters.
TEST_F(ShippedSentences, StayWholeWhileTheLastSyllableIsBegun) {
  EXPECT_EQ(texts("womenmingtianqubeij")[0], "我们明天去北京");
  EXPECT_EQ(texts("meiguanxibuyongdanx")[0], "没关系不用担心");
  EXPECT_EQ(texts("qingwenchezh")[0], "请问车站");
}

TEST_F(ShippedSentences, SurviveASlipOfTheFinger) {
  // Two letters are swapped, "hoa" for "hao"; here it is enough to be on the first page.
  EXPECT_THAT(texts("jintiantianqihenhoa"), testing::Contains("今天天气很好"));
  // The last letter is wrong, "huu" for "hui", and the sentence must still be first.
  EXPECT_EQ(texts("womenmingtianqubeijingkaihuu")[0], "我们明天去北京开会");
}

}  // namespace
}  // namespace mivora
