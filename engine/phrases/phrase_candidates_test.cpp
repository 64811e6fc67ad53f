#include "engine/phrases/phrase_candidates.h"

#include <gtest/gtest.h>

#include "engine/config/config.h"

namespace mivora {
namespace {

TEST(PhraseCandidates, DateBelongsToWhatIsTypedAlsoOverMidnight) {
  std::tm now{};
  now.tm_year = 126;
  now.tm_mon = 11;
  now.tm_mday = 30;
  PhraseCandidates phrases([&now] { return now; });
  const Config settings;
  const auto first = [&](uint64_t revision) {
    return phrases.requests("rq", revision, settings, true).at(0).entry.candidate.text;
  };
  const std::string evening = first(7);
  EXPECT_NE(evening.find("30"), std::string::npos) << evening;
  now.tm_mday = 31;
  EXPECT_EQ(first(7), evening) << "somebody is looking at it";
  const std::string morning = first(8);
  EXPECT_NE(morning.find("31"), std::string::npos) << morning;
  EXPECT_EQ(phrases.time_categories("/rq", 9).at(0).candidates.at(0), morning);
}

}  // namespace
}  // namespace mivora
