// What people type all day, on the dictionary as it is shipped.

#include <gmock/gmock.h>

#include "engine/dict/dict.h"
#include "engine/translate/everyday_sentences.h"
#include "engine/translate/pinyin_translator.h"

namespace mivora {
namespace {

TEST(ShippedSentences, ComeOutWholeAndFirst) {
  Dict dict(UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(KOLVA_TEST_DATA "/pinyin.dict.bin"));
  const auto pinyin = PinyinResourceSet::create("full_pinyin", PinyinSchemeKind::full_pinyin,
                                                KOLVA_TEST_DATA "/pinyin.spellings.bin",
                                                PinyinSpellingRequirement::required);
  ASSERT_NE(pinyin, nullptr);
  PinyinTranslator translator;
  translator.set_dict(&dict);
  translator.bind_pinyin(pinyin, {});
  for (const EverydaySentence& sentence : kEverydaySentences) {
    TranslationRequest request;
    request.input = sentence.typed;
    request.page_size = 5;
    const TranslationResult found = translator.translate(request);
    ASSERT_FALSE(found.entries.empty()) << sentence.typed;
    EXPECT_EQ(found.entries[0].candidate.text, sentence.text) << sentence.typed;
  }
}

}  // namespace
}  // namespace mivora
