/*
 * Checks the limits on senses by count, bytes and joined length, with sizes chosen at the edges.
 */
#include "service/translation/plugin_translation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

namespace mivora::plugin {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> texts(const std::vector<mt::Translation>& senses) {
  std::vector<std::string> out;
  for (const mt::Translation& sense : senses) out.push_back(sense.text);
  return out;
}

TEST(PluginTranslation, KeepsThreeDifferentSenses) {
  const std::vector<mt::Item> items = {{"en", "Cat", "en"}, {"en", "b", "en"}, {"en", "c", "en"}};
  // With the 3-byte character this makes 98 bytes, two over the limit; the whole character must go
  // and the dots stay.
  const std::string dots(95, '.');
  // Two answers for three items: the missing third and the nullopt both give an empty list.
  const auto senses = translation_senses(
      items,
      {Translation{
           "cAT", {}, {{"one", {}}, {" one ", {}}, {"two", {}}, {dots + "字", {}}, {"four", {}}}},
       std::nullopt});
  ASSERT_EQ(senses.size(), 3U);
  EXPECT_THAT(texts(senses[0]), ElementsAre("one", "two", dots));
  EXPECT_THAT(senses[1], IsEmpty());
  EXPECT_THAT(senses[2], IsEmpty());
}

TEST(PluginTranslation, ShowsAsManySensesAsFit) {
  const auto sense = [](size_t size) { return mt::Translation{std::string(size, 'x'), {}, false}; };
  // 60 + 1 + 60 = 121; the empty sense adds no separator, and another 60 would pass 126.
  EXPECT_EQ(joined_gloss({sense(60), sense(0), sense(60), sense(60)}, {}).size(), 121U);
  EXPECT_EQ(joined_gloss({sense(60), sense(66)}, {}).size(), 127U);
  EXPECT_EQ(joined_gloss({sense(60), sense(67), sense(1)}, {}).size(), 60U);
  EXPECT_EQ(joined_gloss({}, {}), "");
}

}  // namespace
}  // namespace mivora::plugin
