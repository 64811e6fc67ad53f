/*
 * Checks which proposed sentences survive against the full pinyin spellings and a small dictionary
 * of character readings. A helper turns texts into plugin sentences and returns just the readings
 * found, so a rejected text shows up as a missing element.
 */
#include "engine/pages/plugin_sentences.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "engine/schemes/spellings_trie.h"
#include "resources/make/spellings_writer.h"

namespace mivora {
namespace {

using testing::ElementsAre;

TEST(PluginSentences, MustBeSpelledByTheLetters) {
  const auto pinyin = PinyinResourceSet::create_from_bytes(
      "full_pinyin", PinyinSchemeKind::full_pinyin,
      serialize_spellings_trie(kolva::resources::pinyin_spellings()), nullptr);
  ASSERT_TRUE(pinyin);
  const std::map<std::string_view, std::set<std::string_view>> dictionary = {
      {"你", {"ni"}},   {"好", {"hao"}}, {"花", {"hua"}}, {"儿", {"er"}},
      {"先", {"xian"}}, {"西", {"xi"}},  {"安", {"an"}},  {"行", {"xing", "hang"}}};
  const CharacterCheck check = [&](std::string_view character, std::string_view syllable) {
    const auto found = dictionary.find(character);
    return found != dictionary.end() && found->second.contains(syllable);
  };
  const auto readings = [&](const std::string& input, std::vector<std::string> texts) {
    std::vector<PluginSentence> sentences;
    for (std::string& text : texts) sentences.push_back({std::move(text), 1.0});
    std::vector<std::string> found;
    for (const ReadSentence& read : read_plugin_sentences(*pinyin, {}, check, input, sentences)) {
      found.push_back(read.reading);
    }
    return found;
  };
  // Only the first text passes: the others repeat it, leave "hao" unread, reverse the order, are
  // empty, end inside a character, or need more letters than there are.
  EXPECT_THAT(readings("nihao", {"你好", "你好", "你", "好你", "", "你\xE5\xA5", "你好好"}),
              ElementsAre("ni:hao"));
  EXPECT_THAT(readings("xian", {"先", "西安"}), ElementsAre("xian", "xi:an"));
  // The apostrophe forces a syllable boundary, so 先 can no longer take all the letters.
  EXPECT_THAT(readings("xi'an", {"先", "西安"}), ElementsAre("xi:an"));
  EXPECT_THAT(readings("huar'", {"花儿", "花"}), ElementsAre("hua:er"));
  // The lone "h" can grow into any syllable its character allows.
  EXPECT_THAT(readings("nih", {"你好", "你行"}), ElementsAre("ni:hao", "ni:hang"));
}

}  // namespace
}  // namespace mivora
