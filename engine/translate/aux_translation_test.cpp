/*
 * Runs the translator on small dictionaries with a few shape codes and checks which candidates
 * come first. The tests also look at the cache flag in the trace, which shows whether the pool of
 * an earlier query was used again, so the order of the queries within a test matters.
 */
#include "engine/aux/aux_code_table.h"
#include "engine/translate/test_translator.h"

namespace mivora {
namespace {

using testing::ElementsAre;

class AuxTranslation : public TranslatorTest {
 protected:
  AuxTranslation() {
    AuxCodeTable::Builder codes;
    codes.add(AuxScheme::components, U'泥', "sn");
    codes.add(AuxScheme::components, U'妮', "nn");
    codes.add(AuxScheme::components, U'海', "sm");
    pack_codes(table_.get(), &codes);
  }

  TranslationResult translate(const std::string& input, const std::string& code) {
    TranslationRequest query = request(input);
    query.aux = {.active = true, .table = table_, .code = code};
    return translator_.translate(query);
  }

  std::shared_ptr<AuxCodeTable> table_ = std::make_shared<AuxCodeTable>();
};

TEST_F(AuxTranslation, PutsWhatFitsTheCodeFirst) {
  open({{"ni", "你", 1000}, {"ni", "妮", 100}, {"ni", "泥", 10}});
  EXPECT_THAT(texts(translate("ni", "").entries), ElementsAre("你", "妮", "泥"));
  EXPECT_FALSE(trace_.cache);
  const TranslationResult found = translate("ni", "s");
  // Only 泥 has a code that starts with "s"; the other two follow in their former order.
  EXPECT_THAT(texts(found.entries), ElementsAre("泥", "你", "妮"));
  EXPECT_EQ(found.aux_match_count, 1);
  EXPECT_TRUE(trace_.cache);
  EXPECT_EQ(translate("ni", "xx").aux_match_count, 0);

  // A new user entry changes the versions, so the cached pool no longer fits and 拟 shows up.
  ASSERT_TRUE(dict_.add_user_entry("拟", "ni", "ni"));
  EXPECT_THAT(texts(translate("ni", "s").entries), ElementsAre("泥", "拟", "你", "妮"));
  EXPECT_FALSE(trace_.cache);
}

TEST_F(AuxTranslation, ReachesTheRarestCharacterOfASyllable) {
  Words words;
  // Far more characters of weight 1000 than the small pool holds, so 泥 with weight 1 can only come
  // in as a homophone.
  for (char32_t c = U'一'; words.size() < 300; ++c) {
    if (c == U'泥') continue;
    // Writes the three bytes of UTF-8, which is right for these code points: U+4E00 becomes E4 B8
    // 80.
    const std::string text{static_cast<char>(0xE0 | c >> 12),
                           static_cast<char>(0x80 | (c >> 6 & 63)),
                           static_cast<char>(0x80 | (c & 63))};
    words.emplace_back("yi", text, 1000);
  }
  words.emplace_back("yi", "泥", 1);
  open(words);
  EXPECT_THAT(texts(translate("yi", "").entries), testing::Not(testing::Contains("泥")));
  EXPECT_EQ(texts(translate("yi", "sn").entries)[0], "泥");
}

TEST_F(AuxTranslation, ComposesTowardsTheCode) {
  // 海 is by far the lightest reading of "hai", so 大海 leads only if the sentence is composed with
  // the code in view.
  open({{"da", "大", 1000},
        {"hai", "还", 100'000},
        {"hai", "孩", 90'000},
        {"hai", "害", 80'000},
        {"hai", "海", 1000}});
  const TranslationResult found = translate("dahai", "s");
  ASSERT_FALSE(found.entries.empty());
  EXPECT_EQ(found.entries[0].candidate.text, "大海");
  EXPECT_EQ(found.aux_match_count, 1);
  // Asking again must give the same order, also when the page comes from the cache.
  EXPECT_EQ(texts(translate("dahai", "s").entries), texts(found.entries));
}

}  // namespace
}  // namespace mivora
