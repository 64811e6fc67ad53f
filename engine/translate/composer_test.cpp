/*
 * Builds small dictionaries and checks which sentences PinyinComposer joins from them, in what
 * order and with what scores. The fixture turns lists of syllables into composition paths, hands
 * them over with a deadline and an optional scorer, and keeps the statistics of the latest call. A
 * scorer with a fixed table of preferences stands in for a model, so that a test can turn the
 * dictionary's order around. Each test opens its words first, since the paths are made of ids that
 * come from the dictionary.
 */
#include "engine/translate/composer.h"

#include <map>

#include "engine/translate/span_scorer.h"
#include "engine/translate/test_translator.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Knows what it likes.
class FakeScorer : public SpanScorer {
 public:
  // Assigns and returns in one step, so preparing succeeds for whatever it is given. scored() then
  // stays true until discard().
  bool prepare(const CompositionPath&, std::string_view) override { return scored_ = true; }
  bool score(std::string_view text, size_t, size_t, double* ln_p) const override {
    *ln_p = liked(text);
    return true;
  }
  double word_weight() const override { return 0.1; }
  size_t min_syllables() const override { return 1; }
  bool scored() const override { return scored_; }
  void discard() override { scored_ = false; }
  bool sequential() const override { return sequential_; }
  bool step(const std::vector<std::string_view>& prefixes, size_t) override {
    return !prefixes.empty();
  }
  // Goes through score(), so a character is worth the same whether it is asked for here or as a
  // span.
  bool char_ln_p(size_t, std::string_view character, double* ln_p) const override {
    return score(character, 0, 1, ln_p);
  }
  size_t beam_width() const override { return 4; }
  bool lattice() const override { return true; }

  // The transparent comparison lets a string_view be looked up without making a string of it.
  std::map<std::string, double, std::less<>> likes;
  bool sequential_ = false;

 private:
  double liked(std::string_view text) const {
    const auto known = likes.find(text);
    // Whatever is not in the table gets -9, so a text listed with -1 is far more likely than the
    // rest.
    return known == likes.end() ? -9 : known->second;
  }
  bool scored_ = false;
};

class Composer : public TranslatorTest {
 protected:
  // Over each of the given readings.
  std::vector<Candidate> compose(const std::string& input,
                                 const std::vector<std::vector<std::string>>& readings,
                                 size_t count = 5, SpanScorer* scorer = nullptr) {
    // Both vectors get their full size before the loop, because the paths keep pointers to their
    // elements and growth would move them. They live until compose() returns.
    std::vector<SegmentedPath> segments(readings.size());
    std::vector<std::vector<uint32_t>> ids(readings.size());
    std::vector<CompositionPath> paths;
    for (size_t i = 0; i < readings.size(); ++i) {
      segments[i].syllables = readings[i];
      for (const std::string& s : readings[i]) ids[i].push_back(dict_.syllable_to_id(s));
      paths.push_back({.syllable_ids = &ids[i],
                       .segmented = &segments[i],
                       .spans = &spans_,
                       .ordinal = static_cast<uint16_t>(i)});
    }
    return PinyinComposer(dict_).compose(input, paths, count, budget_.deadline, {}, &stats_, scorer,
                                         nullptr);
  }

  static std::vector<std::string> texts_of(const std::vector<Candidate>& sentences) {
    std::vector<std::string> all;
    for (const Candidate& sentence : sentences) all.push_back(sentence.text);
    return all;
  }

  CompositionStats stats_;
  // Shared by all paths of a call and empty unless a test fills it.
  std::vector<uint16_t> spans_;
};

TEST_F(Composer, JoinsFewFrequentWords) {
  open({{"wo", "我", 9000},
        {"ai", "爱", 900},
        {"ni", "你", 9000},
        {"ni", "泥", 2000},
        {"ai:ni", "艾尼", 10}});
  // Two words, 我 and 艾尼, win over the three of 我爱你, although 艾尼 weighs only 10 and 爱 900.
  const std::vector<Candidate> found = compose("woaini", {{"wo", "ai", "ni"}});
  EXPECT_THAT(texts_of(found), ElementsAre("我艾尼"));
  const std::vector<Candidate> chars = compose("aiwoni", {{"ai", "wo", "ni"}});
  ASSERT_THAT(texts_of(chars), ElementsAre("爱我你", "爱我泥"));
  EXPECT_GT(chars[0].score, chars[1].score);
  // The sentence carries the weight of its rarest word: 爱 has 900, 我 and 你 have 9000 each.
  EXPECT_EQ(chars[0].weight, 900);
  EXPECT_EQ(chars[0].syllables, "ai:wo:ni");
  EXPECT_EQ(stats_.candidates, 2u);
  // One word alone is no sentence.
  EXPECT_THAT(compose("ni", {{"ni"}}), IsEmpty());
}

TEST_F(Composer, PartsWhatCouldBeOneSyllableUnwillingly) {
  open({{"xi", "西", 1000}, {"an", "安", 1000}, {"xian", "先", 1000}, {"hao", "好", 1000}});
  const auto score = [&](const std::string& input, std::vector<uint16_t> spans) {
    spans_ = std::move(spans);
    return compose(input, {{"xi", "an", "hao"}}).at(0).model_value;
  };
  // The apostrophe counts towards the syllable before it: 3 + 2 + 3 are the eight characters of
  // xi'anhao, 2 + 2 + 3 the seven of xianhao. The texts are the same, so the difference comes from
  // the separator alone.
  EXPECT_EQ(score("xi'anhao", {3, 2, 3}) - score("xianhao", {2, 2, 3}), 2303);
}

TEST_F(Composer, GivesTheBestOfEverySegmentation) {
  open({{"fang", "方", 1000},
        {"an", "安", 1000},
        {"fan", "反", 1000},
        {"gan", "干", 900},
        {"le", "了", 1000}});
  // Only one sentence is asked for, yet two are expected: the count holds for each segmentation
  // and not for the whole call.
  const std::vector<Candidate> found =
      compose("fanganle", {{"fang", "an", "le"}, {"fan", "gan", "le"}}, 1);
  EXPECT_THAT(texts_of(found), ElementsAre("方安了", "反干了"));
}

TEST_F(Composer, StopsWhenTimeIsUp) {
  open({{"wo", "我", 9000}, {"ni", "你", 9000}});
  // A deadline one second in the past has run out before the composer starts.
  budget_.deadline = QueryDeadline::after(std::chrono::seconds(-1));
  EXPECT_THAT(compose("woni", {{"wo", "ni"}}), IsEmpty());
  EXPECT_TRUE(stats_.deadline_hit && stats_.truncated);
}

TEST_F(Composer, FollowsAModel) {
  open({{"wo", "我", 9000}, {"wo", "窝", 1000}, {"ni", "你", 9000}, {"ni", "泥", 8000}});
  FakeScorer scorer;
  // Both characters weigh less than their rivals, 1000 against 9000 and 8000 against 9000, so only
  // the scorer can bring them to the front.
  scorer.likes = {{"窝", -1}, {"泥", -1}};
  EXPECT_EQ(compose("woni", {{"wo", "ni"}}, 1, &scorer).at(0).text, "窝泥");
  // The same preferences must lead to the same sentence when the scorer says it works
  // sequentially.
  scorer.sequential_ = true;
  EXPECT_EQ(compose("woni", {{"wo", "ni"}}, 1, &scorer).at(0).text, "窝泥");
}

}  // namespace
}  // namespace mivora
