// The host with real plugins under the real guard.

#include "service/plugins/host.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "platform/files.h"
#include "platform/json.h"
#include "platform/test_folder.h"
#include "protocols/plugin_guard.h"
#include "service/plugins/consents.h"
#include "service/plugins/host_ranking.h"
#include "service/plugins/test_host.h"
#include "service/translation/machine_translator.h"

namespace mivora::plugin {
namespace {

using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST_F(PluginHostTest, RanksAndSuggests) {
  choose("good");
  EXPECT_FALSE(host_->configure(config_));
  const RankResult ranked = rank();
  EXPECT_EQ(ranked.status, Status::ok);
  EXPECT_THAT(ranked.scores, ElementsAre(0.0, 1.0));
  const NextResult next = host_->next_blocking({"zh", "你好", 5, 0.001});
  EXPECT_THAT(next.words, ElementsAre("世界", "大家"));
  EXPECT_THAT(wait_for_status("\"calls\":2"), HasSubstr("\"running\""));

  HostRanking ranking(*host_, Capability::rank);
  const PluginRankQuery query{"pinyin", "shi", "shi", "", {{"是"}, {"时"}, {"事"}}};
  EXPECT_TRUE(ranking.active());
  // ask leaves its scores in the cache, one for each of the three candidates; a new generation
  // then makes cached return nothing.
  EXPECT_TRUE(ranking.ask(query));
  EXPECT_EQ(ranking.cached(query)->scores.size(), 3u);
  ++config_.generation;
  host_->configure(config_);
  EXPECT_FALSE(ranking.cached(query));
}

TEST_F(PluginHostTest, TranslatesCandidates) {
  choose("good");
  const MachineTranslator::Provider plugin{"", 60, "good"};
  // set_value throws on a second call, so the test also relies on the translator reporting once:
  // the first request is replaced and tells nothing.
  std::promise<std::vector<std::pair<std::string, std::string>>> told;
  MachineTranslator translator;
  translator.set_plugin_host(host_.get());
  translator.set_callback([&](const auto& glosses) { told.set_value(glosses); });
  translator.request({{"en", "early", "zh"}}, "", plugin, {});  // the next page replaces it
  translator.request({{"en", "cat", "zh"}, {"en", "none", "zh"}}, "", plugin, {});
  // Written as two literals because a hex escape takes in the hex digits that follow it: \x1E and
  // the a of "a cat" would be read as one number.
  const std::string gloss =
      "n.\x1Fmy cat\x1E"
      "a cat";
  EXPECT_THAT(told.get_future().get(), ElementsAre(std::pair("cat", gloss)));

  const auto cached = [&](const char* text) -> std::optional<std::string> {
    std::string found;
    if (!translator.cached("en", "", text, {}, "good", &found)) return std::nullopt;
    return found;
  };
  // Three different results: a gloss, an empty string for a word that was asked about and has
  // none, and nullopt for one whose request was replaced.
  EXPECT_EQ(cached("cat"), gloss);
  EXPECT_EQ(cached("none"), "");
  EXPECT_EQ(cached("early"), std::nullopt);
  ++config_.generation;
  host_->configure(config_);
  EXPECT_EQ(cached("cat"), std::nullopt);
}

TEST_F(PluginHostTest, StartsNothingThatHasChanged) {
  choose("good");
  EXPECT_EQ(rank().status, Status::ok);
  // The temporary stream is closed at the end of the statement, so the file is in the plugin's
  // folder before the new generation is applied.
  std::ofstream(folder_ / "plugins/good/more") << "x";
  ++config_.generation;
  host_->configure(config_);
  EXPECT_THAT(wait_for_status("needs_consent"), HasSubstr("needs_consent"));
  EXPECT_EQ(rank().status, Status::unavailable);
  EXPECT_FALSE(host_->usable(Capability::rank));
}

TEST_F(PluginHostTest, GivesUpOnAPluginThatKeepsCrashing) {
  choose("crash");
  // With the call after this loop, three crashes reach the limit. The next call is then
  // unavailable instead of an error, as the plugin is disabled.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(rank().status, Status::error);
  EXPECT_EQ(rank().status, Status::error);
  EXPECT_THAT(wait_for_status("disabled"),
              HasSubstr("the program exited (code 1); stopped after 3 failures, reload to try "
                        "again"));
  EXPECT_EQ(rank().status, Status::unavailable);
}

TEST_F(PluginHostTest, EndsSilence) {
  options_.answer_timeout_ms = 100;
  choose("silent");
  EXPECT_EQ(rank().status, Status::error);
  // The limit of 100 ms shows up as 1 s in the message.
  EXPECT_THAT(wait_for_status("no answer"), HasSubstr("no answer within 1 s"));
}

TEST_F(PluginHostTest, EndsFloods) {
  choose("flood");
  EXPECT_EQ(rank().status, Status::error);
  EXPECT_THAT(wait_for_status("an output line"), HasSubstr("an output line over 1048576 bytes"));
}

TEST_F(PluginHostTest, AsksAgainAfterABrokenAnswer) {
  choose("bad");
  // The caller sees just the good answer; the broken one leaves its trace in the status.
  EXPECT_EQ(rank().status, Status::ok);
  EXPECT_THAT(host_->status_json(), HasSubstr("sent again"));
}

TEST_F(PluginHostTest, LeavesNoProcessBehind) {
  choose("fork");
  EXPECT_EQ(rank().status, Status::ok);
  // Stays 0 while the file is missing or empty, so the loop waits until a process id can be read.
  int away = 0;
  while (away == 0) std::ifstream(folder_ / "plugins/fork/away") >> away;
  EXPECT_NE(plugin_guard::process_start_time(away), 0u);
  host_->stop();
  // Signal 0 is not delivered; it just tests whether the process exists.
  EXPECT_EQ(::kill(away, 0), -1);
  EXPECT_EQ(rank().status, Status::unavailable);
  EXPECT_FALSE(host_->has_process("fork"));
}

TEST_F(PluginHostTest, HearsAStreamAndForgetsACancelledOne) {
  options_.zombie_grace_ms = 50;
  choose("good");
  VoiceManifest manifest;
  // hold returns 0 until there is a voice manifest to give out, so the loop asks again.
  uint64_t hold = 0;
  while (hold == 0) hold = host_->hold(&manifest);
  EXPECT_EQ(manifest.id, "good");
  while (host_->hold_state(hold).state == HoldState::waiting) std::this_thread::yield();
  ASSERT_EQ(host_->hold_state(hold).state, HoldState::ready);

  const std::vector<float> sound(20'000, 0.5F);
  const auto begin = [&](std::promise<VoiceResult>* heard) {
    uint64_t token = 0;
    const SteadyTime soon = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    EXPECT_TRUE(host_->voice_stream_begin(
        {hold, "zh", {}, 2, soon},
        [heard](VoiceResult result) { heard->set_value(std::move(result)); }, &token));
    host_->voice_stream_audio(token, sound.data(), sound.size(), true);
    return token;
  };
  for (int i = 0; i < 5; ++i) {
    std::promise<VoiceResult> heard;
    host_->abandon(begin(&heard));
    // Waiting for the answer keeps the promise alive until the callback, which holds a pointer to
    // it, has set its value.
    EXPECT_EQ(heard.get_future().get().status, Status::cancelled);
  }
  std::promise<VoiceResult> heard;
  const uint64_t token = begin(&heard);
  // Makes 40,000 samples in all; 32,000 of them, two seconds at 16,000 a second, are heard.
  host_->voice_stream_audio(token, sound.data(), sound.size(), true);  // over two seconds
  host_->voice_stream_end(token, std::chrono::steady_clock::now(), 60'000, "key");
  const VoiceResult result = heard.get_future().get();
  EXPECT_EQ(result.status, Status::ok);
  EXPECT_EQ(result.text, "heard 32000");
  EXPECT_THAT(host_->status_json(), testing::Not(HasSubstr("restarted")));
  host_->release(hold);
  // release removed the entry, so this is the default HoldStatus.
  EXPECT_EQ(host_->hold_state(hold).state, HoldState::broken);
}

// Samples beyond -1 and 1 are clamped and NaN becomes silence. 0.5 times 32767 is 16383.5, which
// rounds to 16384. The four samples make eight bytes, so twelve characters with one for padding.
TEST(PluginSound, TravelsAsNumbersOf16Bits) {
  const float samples[] = {1.5F, -1, std::numeric_limits<float>::quiet_NaN(), 0.5F};
  EXPECT_EQ(pcm_base64(samples, 4), "/38BgAAAAEA=");
}

}  // namespace
}  // namespace mivora::plugin
