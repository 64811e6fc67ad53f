/*
 * Checks the speech frames by parsing payloads that the writers made, whole, cut short or with
 * bytes added, and by looking at answers around the size limit. Two smaller tests cover the choice
 * of the thread count and the numbers of the trial sound. No worker is started.
 */
#include "protocols/speech_frame.h"

#include <gtest/gtest.h>

#include <cmath>

#include "protocols/speech_worker.h"
#include "protocols/trial_sound.h"

namespace kolva::asr {
namespace {

// The payload has 16 bytes of numbers, then 4 + length for each path.
std::string paths(uint32_t count, size_t length) {
  return load_payload({0, 1, -1, std::vector<std::string>(count, std::string(length, 'p'))});
}

TEST(SpeechFrame, TakesExactlyOneRequest) {
  const std::vector<float> two{0.5f, -1};
  struct Case {
    const char* what;
    Kind kind;
    std::string payload;
    bool good;
  };
  // The cuts remove as little as they can: one path of 2 bytes makes 22 bytes, cut to 21, and two
  // samples make 20, cut to 19. The four bytes added to the partial request are one whole sample,
  // so only the count can give them away.
  const Case cases[] = {
      {"no paths", Kind::load, paths(0, 0), true},
      {"longest path", Kind::load, paths(8, 4096), true},
      {"path too long", Kind::load, paths(1, 4097), false},
      {"too many paths", Kind::load, paths(9, 0), false},
      {"bytes behind the paths", Kind::load, paths(1, 1) + "x", false},
      {"cut path", Kind::load, paths(1, 2).substr(0, 21), false},
      {"no sound", Kind::transcribe, transcribe_payload(1, true, {}), true},
      {"cut sound", Kind::transcribe, transcribe_payload(1, true, two).substr(0, 19), false},
      {"sound", Kind::finish, samples_payload(two), true},
      {"more sound than said", Kind::partial, samples_payload(two) + "0000", false},
      {"less sound than said", Kind::partial, samples_payload(two).substr(0, 8), false},
      {"language", Kind::start, start_payload(7), true},
      {"two languages", Kind::start, start_payload(7) + start_payload(7), false},
      {"nothing", Kind::start, "", false},
  };
  for (const Case& c : cases) {
    LoadRequest load;
    SpeechRequest speech;
    EXPECT_EQ(c.kind == Kind::load ? parse_load(c.payload, &load)
                                   : parse_speech(c.kind, c.payload, &speech),
              c.good)
        << c.what;
  }
  SpeechRequest speech;
  ASSERT_TRUE(parse_speech(Kind::transcribe, transcribe_payload(2, true, two), &speech));
  EXPECT_EQ(speech.language, 2u);
  EXPECT_TRUE(speech.itn);
  // The samples travel bit for bit, so they are compared without a tolerance.
  EXPECT_EQ(speech.samples, two);
}

TEST(SpeechFrame, CarriesAnswers) {
  Result result;
  ASSERT_TRUE(parse_reply(reply_payload({true, "你好", ""}), &result));
  EXPECT_TRUE(result.ok);
  EXPECT_EQ(result.text, "你好");

  // With the 9 fixed bytes this is one byte over the limit; the text one byte shorter, below,
  // fills it exactly.
  const std::string too_long = reply_payload({true, std::string(kMaxReplyBytes - 8, 'x'), ""});
  ASSERT_TRUE(parse_reply(too_long, &result));
  EXPECT_EQ(result.error, "the text is too long");
  EXPECT_EQ(reply_payload({true, std::string(kMaxReplyBytes - 9, 'x'), ""}).size(), kMaxReplyBytes);

  // 11 bytes: ok, then twice a length and one letter. Cutting at 9 falls inside the second length.
  std::string odd = reply_payload({true, "a", "b"});
  EXPECT_FALSE(parse_reply(odd + "c", &result));
  EXPECT_FALSE(parse_reply(odd.substr(0, 9), &result));
  odd[0] = 2;
  EXPECT_FALSE(parse_reply(odd, &result));
  EXPECT_FALSE(parse_reply("", &result));
}

TEST(SpeechWorker, UsesHalfOfTheProcessors) {
  // Half is rounded down, never below 1 and never above 4; 0 stands for an unknown number of
  // processors.
  const std::pair<unsigned, int> cases[] = {{0, 1}, {1, 1}, {3, 1}, {4, 2}, {6, 3}, {64, 4}};
  for (const auto& [processors, threads] : cases) EXPECT_EQ(cpu_threads(processors), threads);
}

TEST(TrialSound, IsTheSameEverywhere) {
  const std::vector<float> sound = mivora::voice::trial_sound();
  ASSERT_EQ(sound.size(), 80'000u);
  // Single samples pin the beginning; peak and root mean square below cover the whole sound.
  EXPECT_NEAR(sound[0], 0.00217, 0.00001);
  EXPECT_NEAR(sound[3], 0.04891, 0.00001);
  double peak = 0;
  double power = 0;
  for (const double sample : sound) {
    peak = std::max(peak, std::abs(sample));
    power += sample * sample;
  }
  EXPECT_NEAR(peak, 0.2693, 0.0001);
  EXPECT_NEAR(std::sqrt(power / 80'000), 0.0970, 0.0001);
}

}  // namespace
}  // namespace kolva::asr
