/*
 * Checks the bridge's voice side with a fake feature and a fake key reader in place of real
 * devices. Both write into one `Notes` object owned by the fixture, so a test can compare the
 * order of calls across sessions and readers. One test follows a session through its life; the
 * other follows the key reader across stops and restarts of the service.
 */
#include "bridge/kvb_voice.h"

#include "bridge/test_bridge.h"

namespace kvb {
namespace {

constexpr uint32_t kVoiceKey = 61;
constexpr uint32_t kPress = 151;

// Notes what it is told. The voice key starts listening at once.
struct Notes {
  std::vector<std::string> calls;
  int readers = 0;
  // Starts at 99, which no test expects, so a time that never arrives can't pass for a 0.
  uint64_t last_time = 99;
};

class FakeKeys : public VoiceKeys {
 public:
  // Counting in the constructor shows whether a reader was kept or made anew.
  explicit FakeKeys(Notes& notes) : notes_(notes) { ++notes_.readers; }
  void configure(const mivora::Config&) override { notes_.calls.push_back("configure"); }
  bool key_down(uint32_t key, uint32_t, bool, uint64_t time, const Send& send) override {
    notes_.last_time = time;
    // True needs both the right key and a sender that answers 1, so a lost key code or a lost
    // answer fails the test.
    return key == kVoiceKey && send(kPress) == 1;
  }
  void modifier(uint32_t, bool, uint32_t, bool, uint64_t, const Send&) override {}
  void other_key(uint64_t, const Send&) override {}
  void tick(uint64_t, const Held&, const Send&) override {}
  void focus_lost(const Send&) override { notes_.calls.push_back("focus_lost"); }
  bool needs_ticks() const override { return true; }

 private:
  Notes& notes_;
};

class FakeVoice : public VoiceFeature {
 public:
  explicit FakeVoice(Notes& notes) : notes_(notes) {}
  void toggle(uint32_t) override { note("toggle"); }
  void finish(uint32_t) override { note("finish"); }
  void cancel(uint32_t) override { note("cancel"); }
  // The fixed 1 is what must turn up as `voiceState` in a key's result.
  uint32_t state(uint32_t) override { return 1; }
  void focus_in(uint32_t) override { note("focus_in"); }
  void focus_out(uint32_t) override { note("focus_out"); }
  void session_ended(uint32_t) override { note("session_ended"); }
  void start(mivora::SessionManager&, std::shared_ptr<const mivora::Config>,
             mivora::plugin::Host*) override {}
  void stop() override { note("stop"); }
  void update_config(std::shared_ptr<const mivora::Config>) override {}
  uint32_t take_status(uint32_t, std::string* text) override {
    *text = "你好";
    return 3;
  }
  void set_anchor(double, double, double, double, int32_t level) override {
    note("anchor " + std::to_string(level));
  }
  std::unique_ptr<VoiceKeys> make_keys() override { return std::make_unique<FakeKeys>(notes_); }

 private:
  void note(std::string call) { notes_.calls.push_back(std::move(call)); }
  Notes& notes_;
};

class KVBVoiceTest : public BridgeTest {
 protected:
  // `notes_` belongs to this class and is destroyed before the base's `service_`. Stopping here
  // lets the feature write its last note while `notes_` still exists.
  void TearDown() override { service_->stop(); }  // which still notes something
  // Has to come before `start()`, which hands the configuration to the service. The factory runs
  // again for a later start, and its features share the same notes.
  void bring_devices() {
    configuration_.voiceDevices =
        std::make_shared<KVBVoiceDevices>([this] { return std::make_unique<FakeVoice>(notes_); });
  }
  bool press(KVBVoiceKeys& keys, double time = 1) {
    // The sender answers 1, listening, whatever the code.
    return keys.keyDown(kVoiceKey, 0, false, time, [](uint32_t) { return 1u; });
  }

  Notes notes_;
};

TEST_F(KVBVoiceTest, ASessionTellsTheVoiceFeature) {
  bring_devices();
  start();
  const auto session = this->session();
  session->focusIn();
  EXPECT_EQ(session->processKeyCode('A', 0, false, false, 0, false).voiceState, 1u);
  const KVBVoiceStatus status = session->takeVoiceStatus();
  EXPECT_EQ(status.state, 3u);
  EXPECT_EQ(status.text, "你好");
  // The level is 64 bits wide here and 32 in the feature. 2^40 must arrive as the largest 32-bit
  // value, 2147483647, and not be cut to its low bits, which are 0.
  session->setVoiceAnchor(0, 0, 1, 1, int64_t{1} << 40);
  session->cancelVoice();
  session->focusOut();
  session->end();
  // After the end nothing more may reach the feature: no second "cancel" is noted, and the text is
  // empty although the fake would return one.
  session->cancelVoice();
  EXPECT_EQ(session->takeVoiceStatus().text, "");
  // The list must match exactly. "stop" is absent because the service still runs at this point.
  EXPECT_THAT(notes_.calls, testing::ElementsAre("focus_in", "anchor 2147483647", "cancel",
                                                 "focus_out", "session_ended"));
}

TEST_F(KVBVoiceTest, TheKeyIsReadForTheCoreThatRuns) {
  KVBVoiceKeys keys(service_);
  start();
  EXPECT_FALSE(press(keys));  // no devices
  service_->stop();

  bring_devices();
  start();
  // A running core with voice is not enough: the reader is made by the first key event, so until
  // then there are no ticks.
  EXPECT_FALSE(keys.needsTicks());
  keys.focusLost();
  // Neither call above may make or configure a reader.
  EXPECT_TRUE(notes_.calls.empty());
  // Covers rounding down, rounding up from the half, and a negative time that becomes 0.
  for (const auto& [seconds, milliseconds] :
       {std::pair(0.0004, 0u), std::pair(1.2345, 1235u), std::pair(-1.0, 0u)}) {
    EXPECT_TRUE(press(keys, seconds));
    EXPECT_EQ(notes_.last_time, milliseconds) << seconds;
  }
  EXPECT_TRUE(keys.needsTicks());
  // Three presses on one core share one reader.
  EXPECT_EQ(notes_.readers, 1);
  service_->stop();
  // This press finds no core and drops the reader, which is why the next line sees no need for
  // ticks.
  EXPECT_FALSE(press(keys));
  EXPECT_FALSE(keys.needsTicks());
  start();
  EXPECT_TRUE(press(keys));
  // The restarted service has a new core, so a second reader was made.
  EXPECT_EQ(notes_.readers, 2);
}

}  // namespace
}  // namespace kvb
