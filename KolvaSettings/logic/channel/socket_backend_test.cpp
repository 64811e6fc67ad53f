// The settings application's end of the control channel, with the real service at the other
// end, and with servers that misbehave.

#include "KolvaSettings/logic/channel/socket_backend.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "KolvaSettings/logic/channel/word_list_requests.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "protocols/control_frame.h"
#include "service/test_service.h"

namespace kolva::settings {
namespace {

using mivora::ControlMessage;
using mivora::ControlMessageType;
using mivora::control_socket::Deadline;
using mivora::control_socket::Fd;
using State = SocketBackendStatus::State;

// The backend hands its results to the main thread, which is also the one that runs the tests, so
// waiting means running the main queue. False when the condition still doesn't hold at the limit
// of 60.
bool until(const std::function<bool()>& done) { return run_main_queue_until(done, 60); }

// Raises the three limits that the tests of the channel depend on and leaves requestTimeout at its
// 30 seconds. The version "1.0" is only the fallback for a server that doesn't tell its own, so a
// test that sees another one knows that it came over the socket.
std::shared_ptr<SocketBackend> backendAt(const std::string& path) {
  SocketBackendOptions patient;  // on a loaded machine
  patient.loadTimeout = patient.connectTimeout = patient.patchTimeout = 60;
  return std::make_shared<SocketBackend>(path, BackendInfo{"1.0", ""}, patient);
}

// Runs the real service with its control socket in a folder of the test's own. The parameters have
// to be set before start(), and control_socket_path() is asked for only afterwards.
class SettingsOfTheServiceTest : public kvb::ServiceTest {
 protected:
  void SetUp() override {
    ServiceTest::SetUp();
    params_.runs_background_workers = true;
    params_.control_channel = "ime";
    params_.version = "2.5";
    params_.control_socket_dir = sockets_.path();
    start();
  }

  // Each call makes a backend of its own, so two models made here are as separate as two running
  // applications: what one of them changes can reach the other only through the service. The model
  // comes back even if it never got ready, with the test marked as failed.
  std::shared_ptr<ConfigModel> openedModel() {
    auto model = std::make_shared<ConfigModel>(backendAt(core_->control_socket_path()));
    model->load();
    model->observeBackend();
    EXPECT_TRUE(until([&] { return model->loadState() == ConfigModel::LoadState::ready; }));
    return model;
  }

  const platform::TestFolder sockets_;
};

// The first session shows 7 texts, the one opened after the patch shows 5. flush() has to finish
// before the second session is made; otherwise that session might still start with the old page
// size.
TEST_F(SettingsOfTheServiceTest, AreObeyedByTheNextKey) {
  const auto model = openedModel();
  const uint32_t session = core_->create_session(0);
  EXPECT_EQ(texts(type(session, "shi")).size(), 7u);
  EXPECT_TRUE(model->set("engine.page_size", 5));
  ASSERT_TRUE(run_until_finished(model->flush()));
  EXPECT_EQ(model->failure(), std::nullopt);
  const uint32_t next = core_->create_session(0);
  EXPECT_EQ(texts(type(next, "shi")).size(), 5u);
}

TEST_F(SettingsOfTheServiceTest, ShowWhatOthersChangeBelowUnsentEdits) {
  const auto model = openedModel();
  const auto other = openedModel();
  // Shares the connection of `model` but waits so long before sending that its own edit stays
  // unsent for the whole test. The theme then comes from `other`, over a different connection.
  const auto slow = std::make_shared<ConfigModel>(
      model->backend(), std::make_shared<MainScheduler>(), ConfigModel::Timing{3600, 3600});
  slow->load();
  slow->observeBackend();
  ASSERT_TRUE(until([&] { return slow->loadState() == ConfigModel::LoadState::ready; }));
  slow->set("engine.page_size", 5);
  other->set("theme", "moon_dark");
  EXPECT_TRUE(until([&] { return slow->string("theme") == "moon_dark"; }));
  // The snapshot with the new theme still carries the old page size. An unsent edit lies on top of
  // it, so 5 has to survive the arrival of "moon_dark".
  EXPECT_EQ(slow->integer("engine.page_size"), 5);
  EXPECT_TRUE(slow->hasUnsavedChanges());
}

TEST_F(SettingsOfTheServiceTest, TellTheVersionOfTheInputMethod) {
  const auto model = openedModel();
  // The model can be ready before it knows the version, hence the wait. "1.0" from backendAt()
  // would mean that the service was never heard.
  EXPECT_TRUE(until([&] { return model->info().version == "2.5"; })) << model->info().version;
}

TEST_F(SettingsOfTheServiceTest, RefusesWhatIsTooLong) {
  const auto backend = backendAt(core_->control_socket_path());
  const auto patched = backend->applyPatch(JSONValue::Object{{"a", std::string(70000, 'a')}});
  ASSERT_TRUE(run_until_finished(patched));
  EXPECT_EQ(patched.result().error(), SettingsError::serverError(wire::Overflow));
}

// A server whose every word a test says itself.
class ScriptedServer {
 public:
  // Clients can connect as soon as this returns. EXPECT and not ASSERT, since a constructor can't
  // return early with a fatal failure.
  explicit ScriptedServer(const std::string& path) {
    EXPECT_EQ(mivora::control_socket::open_listener(path, {}, &listener_), 0);
  }
  ~ScriptedServer() { mivora::control_socket::close_listener(&listener_); }

  Fd accept() const {
    EXPECT_EQ(mivora::control_socket::wait_fd(listener_.fd.get(), POLLIN, -1, soon()), 0);
    return Fd(mivora::control_socket::accept_client(listener_.fd.get(), {}));
  }
  // The outcome of reading is ignored on purpose: a test also calls this just to wait until the
  // client hangs up. A frame that matters is checked by its payload.
  static ControlMessage read(const Fd& fd) {
    ControlMessage message;
    mivora::control_socket::read_frame(fd.get(), -1, soon(), &message);
    return message;
  }
  // The revision is what ties an answer to a snapshot: a patch answered with revision 2 is waiting
  // for the settings of revision 2. Answers to other requests are sent with 0.
  static void say(const Fd& fd, ControlMessageType type, uint64_t revision,
                  const std::string& payload) {
    std::vector<uint8_t> packet;
    EXPECT_TRUE(mivora::build_control_packet(type, {7, revision}, payload, &packet));
    EXPECT_EQ(mivora::control_socket::write_frame(fd.get(), -1, soon(), packet), 0);
  }

 private:
  // Counted anew for every call, so a long script doesn't use up one common limit.
  static Deadline soon() { return Deadline::after_ms(60'000); }
  mivora::control_socket::Listener listener_;
};

// `folder` must stay the first member: members are initialized in the order of their declaration,
// and `path` is built from it.
struct SocketBackendTest : testing::Test {
  const platform::TestFolder folder;
  const std::string path = folder / "kolva-ime.sock";
  const std::string done = mivora::encode_control_mutation_result({1, 0});
};

// The first server takes the patch and dies without an answer; the second one must get the same
// patch once it has sent its snapshot. Its three frames then check that the caller gets the
// settings of its own revision and not simply the latest ones.
TEST_F(SocketBackendTest, SendsAPatchAgainWhenTheServerWasKilled) {
  const auto backend = backendAt(path);
  std::vector<std::string> heard;
  const Subscription subscription =
      backend->changes([&](const JSONValue& document) { heard.push_back(document.serialized()); });
  std::string frame;
  // The script blocks in accept() and read(), while the backend needs the main thread to deliver
  // its results, so the two can't share a thread.
  std::thread server([&] {
    {
      // The end of this block is the death of the server: `client` is closed first and the
      // listener after it, in reverse order of declaration. Only then can the second server listen
      // at the same path.
      const ScriptedServer first(path);
      const Fd client = first.accept();
      ScriptedServer::read(client);
      ScriptedServer::say(client, ControlMessageType::configSnapshot, 1, "{}");
      ScriptedServer::read(client);  // the patch, and nothing after it
    }
    const ScriptedServer second(path);
    const Fd client = second.accept();
    ScriptedServer::read(client);
    ScriptedServer::say(client, ControlMessageType::configSnapshot, 1, "{}");
    frame = ScriptedServer::read(client).payload;
    // The change shows before the answer, and a later one follows at once.
    ScriptedServer::say(client, ControlMessageType::configSnapshot, 2, R"({"a":1})");
    // Sent after the snapshot it refers to. Revision 2 holds {"a":1}, and that is what
    // applyPatch() has to return although revision 3 with {"a":2} is right behind.
    ScriptedServer::say(client, ControlMessageType::mutationResult, 2, done);
    ScriptedServer::say(client, ControlMessageType::configSnapshot, 3, R"({"a":2})");
    // Keeps the connection open until stop() closes it. If the thread ended here, the backend
    // would lose its server while the test is still counting connections.
    ScriptedServer::read(client);
  });
  std::string patched;
  const Task<Result<JSONValue>> patch = backend->applyPatch(JSONValue::Object{{"a", 1}});
  ASSERT_TRUE(until([&] {
    // Looked at before `heard`: if the listener were told of {"a":2} while the patch was
    // unfinished, `patched` would stay empty and the comparison below would fail.
    if (patch.finished() && patched.empty()) patched = patch.result()->serialized();
    return !heard.empty() && heard.back() == R"({"a":2})";
  }));
  EXPECT_EQ(patched, R"({"a":1})");
  // Nobody else hears of snapshots that were on their way to the caller.
  EXPECT_THAT(heard, testing::ElementsAre(R"({"a":2})"));
  EXPECT_EQ(backend->connectionCount(), 2);
  // Must come before join(), because the script's last read() ends when the connection closes.
  // `frame` is written by that thread and may be looked at only after the join.
  backend->stop();
  server.join();
  EXPECT_EQ(frame, R"({"a":1})");
}

TEST_F(SocketBackendTest, SaysWhatIsWrongWithTheConnection) {
  const auto loadError = [](const std::optional<std::string>& at) {
    SocketBackend backend(at, {});
    const auto loaded = backend.loadConfig();
    EXPECT_TRUE(run_until_finished(loaded));
    return loaded.result().error();
  };
  EXPECT_EQ(loadError({}), SettingsError::errnoCode(wire::Invalid));
  EXPECT_EQ(loadError(path), SettingsError::serverUnavailable());
  ASSERT_EQ(::symlink(folder.path().c_str(), (folder / "link").c_str()), 0);
  // The link leads to the very folder that was used just before, so the link alone makes the
  // difference between this error and serverUnavailable().
  EXPECT_EQ(loadError(folder / "link/kolva-ime.sock"), SettingsError::errnoCode(62));
  // Opening the folder to others is enough for a refusal, even though its owner could still
  // connect. This comes last because it changes the folder for every later attempt.
  ASSERT_EQ(::chmod(folder.path().c_str(), 0755), 0);
  EXPECT_EQ(loadError(path), SettingsError::errnoCode(wire::AccessDenied));
}

TEST_F(SocketBackendTest, ChecksTheAnswersOfRequests) {
  const auto backend = backendAt(path);
  // Each answer passes the checks of the ones above it and fails at the next: the type, then the
  // syntax, then the operation, then a required field. So "succeeded":true counts for nothing
  // without "error_code".
  const struct {
    ControlMessageType type;
    const char* answer;
    SettingsError error;
  } cases[] = {
      {ControlMessageType::mutationResult, "{}",
       SettingsError::malformedReply("answer of type 5, expected 13")},
      {ControlMessageType::wordListResult, "{",
       SettingsError::malformedReply("the answer is not JSON")},
      {ControlMessageType::wordListResult, R"({"operation":"import"})",
       SettingsError::malformedReply("the answer is not for \"list\"")},
      {ControlMessageType::wordListResult, R"({"operation":"list","succeeded":true})",
       SettingsError::malformedReply("no \"error_code\"")},
  };
  const ScriptedServer server(path);
  for (const auto& one : cases) {
    const auto lists = backend->wordLists();
    // The main thread blocks here without running its queue, so the backend must connect and send
    // without its help. Each request brings a new connection, hence one accept() per case.
    const Fd client = server.accept();
    EXPECT_EQ(ScriptedServer::read(client).payload, R"({"operation":"list"})");
    ScriptedServer::say(client, one.type, 0, one.answer);
    ASSERT_TRUE(run_until_finished(lists));
    EXPECT_EQ(lists.result().error(), WordListFailure{one.error}) << one.answer;
  }
  std::stop_source stop;
  const auto stopped =
      backend->requestJSON(ControlRequestKind::plugin, JSONValue::Object{}, {}, stop.get_token());
  // Accepted, held open and never answered, so that the request is still waiting when the stop
  // comes. A stopped request ends with the same error as one that ran out of time.
  const Fd silent = server.accept();
  stop.request_stop();
  ASSERT_TRUE(run_until_finished(stopped));
  EXPECT_EQ(stopped.result().error(), SettingsError::timedOut());
}

// The first place that is present decides, even if its value is unusable: the relative "b.sock"
// and the channel "Dev" give nothing, although a valid name follows each of them.
TEST(ControlChannelConfig, TakesTheFirstPlaceThatNamesASocket) {
  const auto path = [](std::vector<std::string> arguments, const char* channel) {
    std::map<std::string, std::string, std::less<>> info;
    if (channel) info.emplace(ControlChannelConfig::infoKey, channel);
    return ControlChannelConfig::socketPath(arguments, info, "/run/x").value_or("none");
  };
  EXPECT_EQ(path({"app", "--control-socket", "/a/b.sock", "--channel", "dev"}, "ime"), "/a/b.sock");
  EXPECT_EQ(path({"app", "--control-socket", "b.sock", "--channel", "dev"}, "ime"), "none");
  EXPECT_EQ(path({"app", "--channel", "dev"}, "ime"), "/run/x/kolva-dev.sock");
  EXPECT_EQ(path({"app", "--channel", "Dev"}, "ime"), "none");
  EXPECT_EQ(path({"app"}, "ime"), "/run/x/kolva-ime.sock");
  EXPECT_EQ(path({"app"}, nullptr), "none");
}

}  // namespace
}  // namespace kolva::settings
