// Dictations with the real recorder, of sound that is made up.

#include "service/voice/voice_service.h"

#include <gmock/gmock.h>

#include <random>

#include "service/plugins/test_host.h"
#include "service/session_manager.h"
#include "service/voice/voice_recorder.h"

namespace mivora {
namespace {

using Message = VoiceUi::Message;
using std::chrono::milliseconds;

// Speaks without a pause, or falls silent.
class TestSource : public voice::AudioSource {
 public:
  explicit TestSource(bool silent) : silent_(silent) {}
  ~TestSource() override { stop(); }
  // The thread opens the sink once before its loop. A silent source opens too and then sends
  // nothing, so the recorder meets a device that works but gives no sound.
  Status start(Sink sink) override {
    thread_ = std::thread([this, sink = std::move(sink)] {
      const std::vector<float> sound(1600, 0.5f);
      sink.on_open();
      while (!stopped_) {
        if (!silent_) sink.on_samples(sound.data(), sound.size());
        std::this_thread::sleep_for(milliseconds(1));
      }
    });
    return Status::ok;
  }
  // The flag is set before the join because the loop ends on nothing else. A second stop(), such
  // as the destructor's, finds no joinable thread and passes.
  void stop() override {
    stopped_ = true;
    if (thread_.joinable()) thread_.join();
  }

 private:
  const bool silent_;
  std::atomic<bool> stopped_{false};
  std::thread thread_;
};

// What the machine has: a microphone, and a detector that takes all for speech.
struct Room {
  // Atomic, because a test changes these while the service's thread and the source's thread read
  // them.
  std::atomic<bool> has_model{true};
  std::atomic<bool> silent{false};
  std::atomic<bool> has_microphone{true};
};

class TestInput : public VoiceInput {
 public:
  explicit TestInput(Room& room) : room_(room) {}
  bool has_detector(const Config&) override { return room_.has_model; }
  bool load_detector(const Config&, std::string*) override {
    recorder_.set_detector(nullptr);
    return true;
  }
  void start(int seconds, VoiceListener listener) override {
    // The listener is changed before it is moved on, so in a silent room the test waits for a
    // limit of 50 ms.
    if (room_.silent) listener.no_audio_ms = 50;
    // The recorder gets a factory, so the room is looked at when the recorder asks for a source. A
    // null source plays the machine without a microphone.
    recorder_.start(
        [this]() -> std::unique_ptr<voice::AudioSource> {
          if (!room_.has_microphone) return nullptr;
          return std::make_unique<TestSource>(room_.silent);
        },
        seconds, std::move(listener));
  }
  std::vector<float> stop(bool* heard) override {
    std::vector<float> samples = recorder_.stop(nullptr);
    if (heard) *heard = !samples.empty();
    return samples;
  }
  std::vector<float> snapshot() override { return recorder_.snapshot(); }
  bool recording() override { return recorder_.recording(); }
  void halt() override { recorder_.halt(); }
  bool stalled() override { return recorder_.stalled(); }
  bool has_samples() override { return recorder_.has_samples(); }

 private:
  Room& room_;
  voice::VoiceRecorder recorder_;
};

class TestUi : public VoiceUi {
 public:
  void start(std::function<void()>) override {}
  void stop() override {}
  void set_look(VoiceLook) override {}
  // Set when a plugin is named as the listener and never cleared, so it tells of some dictation so
  // far, not of the latest.
  void show_listening(const std::string& listener) override {
    if (!listener.empty()) heard_by = true;
  }
  void add_level(float, bool) override { ++levels; }
  void show_partial(const std::string&) override {}
  void show_recognizing() override {}
  void show_waiting(const std::string&, int32_t, bool) override {}
  void show_message(Message message) override { last = static_cast<int>(message); }
  void hide() override {}
  void set_anchor(double, double, double, double, int32_t) override {}

  // The latest message as its number. The messages start at 0, so -1 means that none has come.
  std::atomic<int> last{-1};
  std::atomic<int> levels{0};
  std::atomic<bool> heard_by{false};
};

class TestBackend : public VoiceBackend {
 public:
  // Answers on the calling thread, before it returns. The reason "user" with sound gives "text
  // user", and without sound "text user empty", so one comparison checks both.
  void finish(const VoiceSession& session, std::vector<float> samples, const VoiceDeadline&,
              Done done) override {
    done({"text " + session.reason + (samples.empty() ? " empty" : ""), std::nullopt});
  }
};

class VoiceServiceTest : public plugin::PluginHostTest {
 protected:
  void SetUp() override {
    plugin::PluginHostTest::SetUp();
    config_->voice_enable = true;
  }
  void TearDown() override { service_.stop(); }

  // The host must be set before the service starts. The base class has a config_ of its own,
  // hidden by the one here, hence the qualified name.
  void start() {
    if (host_) {
      service_.set_plugin_host(host_.get());
      config_->plugins = PluginHostTest::config_;
    }
    service_.start({.capture = [](uint32_t, bool) { return true; },
                    .capabilities = [](uint32_t) { return uint64_t{kClientVoice}; },
                    .plugin_allowed = [](uint32_t session) { return session != kPrivate; }},
                   config_);
  }
  // A failed ASSERT_LT leaves only this function, so after 60 seconds the test is marked as failed
  // but its caller goes on.
  void until(const std::function<bool()>& done) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!done()) {
      ASSERT_LT(std::chrono::steady_clock::now(), end);
      std::this_thread::sleep_for(milliseconds(1));
    }
  }
  // The dictation must be over by the time its message is shown. Clearing `last` lets the same
  // message be awaited twice in a row, as with microphoneFailed.
  void until_message(Message message) {
    until([&] { return ui_->last == static_cast<int>(message); });
    EXPECT_EQ(service_.active_session(), 0u);
    ui_->last = -1;
  }
  // Waits for at least four new levels, which shows that sound is flowing in this dictation and
  // not in an earlier one.
  void speak() {
    const int before = ui_->levels;
    until([&] { return ui_->levels > before + 3; });
  }
  std::string text_of(uint32_t session) {
    std::string text;
    // The poll that sees `done` also takes the text, since the service hands it over once.
    until([&] { return service_.take_status(session, &text) == VoiceState::done; });
    return text;
  }

  static constexpr uint32_t kPrivate = 9;
  Room room_;
  // Comes before service_, whose initializer takes ownership of it. The pointer is good for as
  // long as the service lives.
  TestUi* const ui_ = new TestUi;  // the service's
  const std::shared_ptr<Config> config_ = std::make_shared<Config>();
  // Declared last and so destroyed first, while room_, to which the input holds a reference, still
  // exists.
  VoiceService service_{std::unique_ptr<VoiceUi>(ui_), std::make_unique<TestInput>(room_),
                        std::make_unique<TestBackend>()};
};

TEST_F(VoiceServiceTest, HandsTheTextToItsSessionOnce) {
  start();
  service_.toggle(1);
  speak();
  EXPECT_EQ(service_.state(1), VoiceState::listening);
  EXPECT_EQ(service_.state(2), VoiceState::idle);
  service_.toggle(1);
  until([&] { return service_.state(1) == VoiceState::done; });
  std::string text;
  // Asking for another session must not use up the text that waits for session 1.
  EXPECT_EQ(service_.take_status(2, &text), VoiceState::idle);
  EXPECT_EQ(text_of(1), "text user");
  EXPECT_EQ(service_.take_status(1, &text), VoiceState::idle);

  service_.toggle(1);
  speak();
  service_.focus_in(2);
  EXPECT_EQ(service_.active_session(), 0u);
}

TEST_F(VoiceServiceTest, SaysWhyNothingIsHeard) {
  start();
  room_.has_model = false;
  service_.toggle(1);
  until_message(Message::noModel);
  room_.has_model = true;
  room_.silent = true;
  service_.toggle(1);
  until_message(Message::microphoneFailed);
  room_.has_microphone = false;
  service_.toggle(1);
  until_message(Message::microphoneFailed);
  // A copy is changed, since the service shares the old configuration and may be reading it on its
  // own thread.
  const auto off = std::make_shared<Config>(*config_);
  off->voice_enable = false;
  service_.update_config(off);
  service_.toggle(1);
  until_message(Message::disabled);
}

TEST_F(VoiceServiceTest, APluginHearsAndIsCancelledAtAnyMoment) {
  choose("good");
  start();
  service_.toggle(kPrivate);
  until_message(Message::pluginPrivate);
  // Five of ten dictations are cancelled, in an order that differs from run to run.
  std::vector<bool> cancelled(10);
  std::fill_n(cancelled.begin(), 5, true);
  std::mt19937 dice(std::random_device{}());
  std::shuffle(cancelled.begin(), cancelled.end(), dice);
  for (size_t i = 0; i < cancelled.size(); ++i) {
    const auto session = static_cast<uint32_t>(1 + i % 2);
    // Toggles again until a dictation is accepted. The state is read right after each toggle,
    // because one more toggle would end a dictation that listens.
    until([&] {
      service_.toggle(session);
      return service_.state(session) == VoiceState::listening;
    });
    // A dictation that is to give text needs sound. The others get it half of the time, so some
    // are cancelled before anything was heard.
    if (dice() % 2 == 0 || !cancelled[i]) speak();
    if (!cancelled[i]) {
      service_.finish(session);
      EXPECT_THAT(text_of(session), testing::StartsWith("heard "));
      EXPECT_TRUE(ui_->heard_by);
    } else if (dice() % 2 == 0) {
      service_.cancel(session);
    } else {
      // Here the dictation is dropped after its recording was asked to end. 3 - session is the
      // other of the two sessions: 1 gives 2, and 2 gives 1.
      service_.finish(session);
      service_.focus_in(3 - session);
    }
    EXPECT_EQ(service_.active_session(), 0u);
  }
}

}  // namespace
}  // namespace mivora
