/*
 * Runs the translator against real dictionary files written from lists of words, and the commit
 * rules of WubiInputPolicy against made-up pages. open() must come first in a translator test,
 * since it writes the files and hands dict_ to the translator. The tests cover paging without gaps
 * or repeats, the kept pool after a change of the user's words, and a closed dictionary.
 */
#include "engine/input/wubi_translator.h"

#include <gtest/gtest.h>

#include "engine/config/config.h"
#include "engine/dict/dict.h"
#include "engine/input/wubi_processor.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

class WubiTranslatorTest : public testing::Test {
 protected:
  void open(std::vector<kolva::resources::DictWord> words) {
    ASSERT_TRUE(kolva::resources::write_wubi_dict(folder_ / "w", std::move(words)));
    ASSERT_TRUE(dict_.open_wubi_dict(folder_ / "w.dict.bin", folder_ / "w.prefix.bin"));
    translator_.set_dict(&dict_);
  }

  size_t count(const std::string& code) {
    return translator_.translate_page(code, 0, 5, nullptr, nullptr, 0).candidates.size();
  }

  kolva::platform::TestFolder folder_;
  Dict dict_{UserDictKind::wubi};
  WubiTranslator translator_;
};

TEST_F(WubiTranslatorTest, ReachesEveryWordOfACodeOnce) {
  constexpr int kWords = 3000;
  std::vector<kolva::resources::DictWord> words{{"w7", "aaab", 1}};  // also under a shorter code
  // Falling weights put the words in the order of their numbers, and the second "w7" must not
  // raise the count of 3000.
  for (int i = 0; i < kWords; ++i) words.push_back({"w" + std::to_string(i), "aaaa", kWords - i});
  open(std::move(words));

  TranslationRequest request;
  request.scheme = CompositionScheme::wubi;
  request.input = "aaa";
  request.page_size = 100;
  const QueryBudget budget;
  request.budget = &budget;
  std::vector<std::string> texts;
  for (;; ++request.page) {
    // The offset goes before the page number, so each page follows on what was read so far.
    request.offset = static_cast<int32_t>(texts.size());
    const TranslationResult page = translator_.translate(request);
    for (const CandidateEntry& entry : page.entries) texts.push_back(entry.candidate.text);
    if (page.extent.state == ExtentState::exhausted) break;
    // An empty page that is not the last would otherwise loop for ever.
    ASSERT_FALSE(page.entries.empty());
  }
  ASSERT_EQ(texts.size(), size_t{kWords});
  EXPECT_EQ(texts[1024], "w1024");

  // Read from the start although the request still has the last page's offset; 3000 words leave
  // more than the 1024.
  request.pool_whole_cap = 1024;
  const TranslationResult pool = translator_.translate(request);
  EXPECT_EQ(pool.entries.size(), 1024u);
  EXPECT_EQ(pool.extent.state, ExtentState::has_more);
}

TEST_F(WubiTranslatorTest, FollowsTheUsersWords) {
  open({{"你", "wq", 9}});
  EXPECT_EQ(count("wq"), 1u);
  ASSERT_TRUE(dict_.add_user_entry("您", "wq", ""));
  // The first count filled the pool, so 2 shows that the new word made it out of date.
  EXPECT_EQ(count("wq"), 2u);
  dict_.unload_dict();
  EXPECT_EQ(translator_.translate({}).status, TranslationStatus::nothing);
}

TEST(WubiInputPolicy, CommitsAtTheFourthOrFifthLetter) {
  using WubiInputPolicy::FifthKey;
  // The defaults of Config must have the three commit rules on.
  Config config;
  const auto page = [](int count) {
    CandidatePage words;
    words.candidates.resize(count);
    for (Candidate& word : words.candidates) word.source = CandidateSource::wubi;
    return make_translation_result(std::move(words), 4);
  };
  const auto fifth = [&](const std::string& input, int count) {
    return WubiInputPolicy::fifth_key_action(CompositionScheme::wubi, input, 4, page(count), config,
                                             'A');
  };
  EXPECT_EQ(fifth("aaaa", 2), FifthKey::commit_first);
  EXPECT_EQ(fifth("aaaa", 0), FifthKey::restart);
  EXPECT_EQ(fifth("aaaaa", 2), FifthKey::none);
  const auto commits = [&](int count) {
    return WubiInputPolicy::should_auto_commit(CompositionScheme::wubi, "aaaa", page(count),
                                               config);
  };
  EXPECT_TRUE(commits(1));
  EXPECT_FALSE(commits(2));
}

}  // namespace
}  // namespace mivora
