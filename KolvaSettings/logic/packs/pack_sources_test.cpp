/*
 * Tests the four decisions about sources: reading a range, classifying an answer, calling a source
 * slow and choosing the first. They work on plain values, with time set by hand, so no network or
 * clock is involved.
 */
#include "KolvaSettings/logic/packs/pack_sources.h"

#include <gtest/gtest.h>

namespace kolva::settings {
namespace {

TEST(PackSources, ReadRanges) {
  using Range = PackContentRange;
  EXPECT_EQ(Range::parse(" BYTES  100-199/1000 "), (Range{false, 100, 199, 1000}));
  EXPECT_EQ(Range::parse("bytes */1000"), (Range{true, 0, 0, 1000}));
  // The last one has 20 digits. It would still fit in 64 bits, so it is the limit on digits that
  // refuses it.
  for (const char* text :
       {"", "bytes", "bytes0-9/10", "bytes 0-10/10", "bytes 5-4/10", "bytes 0-9/*", "bytes -9/10",
        "bytes 0-9", "bytes +0-9/10", "bytes 0-9/10000000000000000000"}) {
    EXPECT_FALSE(Range::parse(text)) << text;
  }
}

TEST(PackSources, TellWhatAnAnswerIsGoodFor) {
  using R = PackReply;
  const auto range = [](uint64_t first, uint64_t last, uint64_t total) {
    return PackContentRange{false, first, last, total};
  };
  const PackContentRange refused{true, 0, 0, 1000};
  // Each row gives status, range, length and, where set, the HTML flag, then the bytes already
  // there and the expected reply. The file has 1000 bytes throughout.
  const struct {
    PackAnswer answer;
    uint64_t done;
    R reply;
  } cases[] = {
      {{200, {}, 1000}, 400, R::restart},
      {{200, {}, {}}, 400, R::restart},
      {{200, {}, 999}, 0, R::wrongFile},
      {{200, {}, 1000, true}, 0, R::badSource},
      {{206, range(500, 999, 1000), 500}, 500, R::resume},
      {{200, range(500, 999, 1000), 500}, 500, R::resume},
      {{206, range(500, 999, 1000), 500}, 400, R::againFromZero},
      {{206, range(0, 999, 1000), 1000}, 400, R::restart},
      {{206, range(500, 999, 1001), 500}, 500, R::wrongFile},
      {{206, range(500, 999, 1000), 499}, 500, R::badSource},
      {{206, {}, 1000}, 0, R::badSource},
      {{416, refused, {}}, 1000, R::complete},
      {{416, refused, {}}, 700, R::againFromZero},
      {{416, refused, {}}, 0, R::badSource},
      {{503, {}, {}, true}, 0, R::busy},
      {{429, {}, {}}, 0, R::busy},
      {{302, {}, {}}, 0, R::badSource},
      {{404, {}, {}, true}, 0, R::missing},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(classify(test.answer, test.done, 1000), test.reply)
        << test.answer.status << " " << test.done;
  }
}

TEST(PackSources, SlowIsWhatAChangeIsWorth) {
  const PackTuning tuning;
  // Takes one sample a second, from 0 up to and including the given second.
  const auto source = [&](double seconds, uint64_t perSecond) {
    PackCandidate source{PackSource::gitHub, ""};
    for (int i = 0; i <= seconds; ++i) {
      source.time = i;
      source.bytes = i * perSecond;
      source.sample(tuning.slowWindow);
    }
    return source;
  };
  // Warm-up and window make 15 seconds, before which even a source that sends nothing is not slow.
  EXPECT_FALSE(source(14, 0).tooSlow(1, tuning));
  EXPECT_TRUE(source(15, 0).tooSlow(1, tuning));
  EXPECT_TRUE(source(20, 200'000).tooSlow(7'000'000, tuning));
  EXPECT_FALSE(source(20, 200'000).tooSlow(5'000'000, tuning));
  // Above the limit of 262,144 bytes a second, the amount remaining makes no difference.
  EXPECT_FALSE(source(20, 300'000).tooSlow(1'000'000'000, tuning));
  // Only the last seconds count.
  PackCandidate tired = source(20, 1'000'000);
  // Time goes on while bytes stand still. By second 31 the oldest sample kept is from second 21,
  // so the measured rate is 0, although the average of the whole run is still above the limit.
  for (int i = 21; i <= 31; ++i) {
    tired.time = i;
    tired.sample(tuning.slowWindow);
  }
  EXPECT_TRUE(tired.tooSlow(1, tuning));
}

TEST(PackSources, TheLastGoodOneGoesFirst) {
  using S = PackSource;
  const auto first = [](std::optional<S> last, std::optional<S> checked) {
    return PackCandidate::order("a", "b", last, checked).front().source;
  };
  EXPECT_EQ(first({}, {}), S::gitHub);
  EXPECT_EQ(first({}, S::modelScope), S::modelScope);
  // The source that delivered last outranks the one the list came from.
  EXPECT_EQ(first(S::gitHub, S::modelScope), S::gitHub);
  EXPECT_EQ(first(S::modelScope, S::gitHub), S::modelScope);
  // Without a mirror there is one candidate, even if the mirror delivered last.
  EXPECT_EQ(PackCandidate::order("a", {}, S::modelScope, {}).size(), 1u);
}

}  // namespace
}  // namespace kolva::settings
