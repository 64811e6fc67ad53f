// Moves of the user's data folder, as the settings application asks for them.

#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <fstream>
#include <stdexcept>
#include <thread>

#include "bridge/test_bridge.h"
#include "platform/json.h"
#include "service/datamove/data_folder.h"
#include "service/datamove/move_status.h"

namespace kvb {
namespace {

namespace fs = std::filesystem;
using kolva::platform::main_queue;
using kolva::platform::VolumeKind;
using nlohmann::json;
using std::chrono_literals::operator""s;

// Names the data folder as well as the pointer to it: a move to "disk" puts the data into
// "disk/KolvaTest/".
constexpr const char* kName = "KolvaTest";

// Runs a real service on a home folder of its own. Tests ask for moves in JSON, as the settings
// application does, and judge them by the status, the folders on the disk and a learned word,
// which shows whether the engine really uses the data.
class DataFolderMove : public BridgeTest {
 protected:
  // The home folder and the hooks must be in place before the service starts, since the start
  // already looks up the data folder.
  void SetUp() override {
    BridgeTest::SetUp();
    ::setenv("KOLVA_HOME", home_.path().c_str(), 1);
    set_hooks({});
    start_where_the_data_is();
  }
  void TearDown() override {
    // The service goes first, while the hooks and the home folder it works with are still there.
    service_.reset();
    datamove::set_test_hooks({});
    ::unsetenv("KOLVA_HOME");
  }

  // Adds to the hooks of a test the two settings that all of them need, so set_hooks({}) clears a
  // simulated failure and still allows moves in the temporary home folder.
  static void set_hooks(datamove::TestHooks hooks) {
    hooks.allow_temporary = true;
    hooks.volume_kind = [](const std::string&) { return VolumeKind::local; };
    datamove::set_test_hooks(hooks);
  }

  // Looks the folder up again, as a new process would: it follows the pointer if that leads to a
  // usable folder, and else takes the default place.
  void start_where_the_data_is() {
    configuration_.userDataDirectory = KVBService::defaultUserDataDirectoryNamed(kName);
    start();
  }

  json request(const json& request) const {
    std::string reply;
    service_->coreForTesting()->handle_data_folder_request(request.dump(), &reply);
    return json::parse(reply);
  }

  // Takes the folder that is to contain the data folder, and creates it. Returns when the move is
  // over, whether it succeeded or not.
  datamove::Status move_to(const fs::path& folder, const char* mode = "copy") {
    fs::create_directories(folder);
    const json reply =
        request({{"operation", "move"}, {"target", folder.string()}, {"mode", mode}});
    EXPECT_TRUE(reply["accepted"]) << reply;
    return wait();
  }

  static datamove::Status wait() {
    // The move posts its steps to the main queue, so this thread has to run that queue while it
    // waits. A failed move sets its status and restarts the old engine in one task there, so the
    // engine is back when the wait ends.
    EXPECT_TRUE(main_queue().run_until([] { return !datamove::move_active(); }, 30s));
    return datamove::status();
  }

  std::string data_path() const { return service_->coreForTesting()->user_dir(); }

  // 妮 is no common character, and comes first only when it was learned.
  void learn_a_word() {
    const auto session = this->session();
    // The word moves up as it is learned, so its index is looked up anew each time and passed with
    // the revision of the same list.
    for (int i = 0; i < 3; ++i) {
      const KVBKeyResult typed = type(*session, "ni");
      const auto& items = typed.page.items;
      const auto found = std::find_if(items.begin(), items.end(),
                                      [](const KVBCandidate& item) { return item.text == "妮"; });
      ASSERT_NE(found, items.end());
      session->selectCandidateAtIndex(static_cast<int32_t>(found - items.begin()),
                                      typed.candidateRevision);
    }
    // A failed ASSERT leaves only this helper; the test that called it goes on.
    ASSERT_TRUE(knows_the_word());
  }
  bool knows_the_word() const {
    const auto session = this->session();
    return session && type(*session, "ni").page.items.at(0).text == "妮";
  }

  // Must stay before default_, which is built from it. default_ ends in a slash, so tests can
  // append a file name directly.
  kolva::platform::TestFolder home_;
  const std::string default_ = home_ / "Library/Application Support/KolvaTest/";
};

TEST_F(DataFolderMove, TakesTheWordsAlong) {
  learn_a_word();
  // Held across the move to show that a session of the old engine ends with it.
  auto before = session();
  EXPECT_EQ(data_path(), default_);
  const datamove::Status moved = move_to(home_ / "disk");
  EXPECT_EQ(moved.state, "done") << moved.error;
  EXPECT_EQ(moved.left, 0u);
  EXPECT_GT(moved.copied_bytes, 0u);
  EXPECT_EQ(data_path(), home_ / "disk/KolvaTest/");
  EXPECT_TRUE(before->isEnded());
  before.reset();  // and with it the old engine, which must not write any more
  EXPECT_FALSE(fs::exists(default_));
  EXPECT_TRUE(knows_the_word());

  // The next start finds it, and the way back forgets the place.
  service_->stop();
  start_where_the_data_is();
  EXPECT_EQ(data_path(), home_ / "disk/KolvaTest/");
  EXPECT_TRUE(request({{"operation", "move"}, {"default", true}, {"mode", "copy"}})["accepted"]);
  EXPECT_EQ(wait().state, "done");
  EXPECT_EQ(data_path(), default_);
  // A move to the default place writes an empty pointer instead of the path.
  EXPECT_EQ(datamove::read_pointer(kName), "");
  EXPECT_TRUE(knows_the_word());
}

TEST_F(DataFolderMove, AFailureLeavesEverythingAsItWas) {
  learn_a_word();
  // With three files more there is something left to copy after the second one, so the first case
  // fails in the middle.
  for (const char* name : {"a", "b", "c"}) std::ofstream(default_ + name) << name;
  struct Case {
    datamove::TestHooks hooks;
    const char* error;
  };
  // The first case fails on the move queue during the copy, the second on the main thread after a
  // complete copy. Both use the same target, so the second also needs the first to have cleaned
  // up.
  const Case cases[] = {{{.fail_after_files = 2}, "copy_failed"},
                        {{.fail_pointer_write = true}, "switch_failed"}};
  for (const Case& c : cases) {
    set_hooks(c.hooks);
    const datamove::Status failed = move_to(home_ / "disk");
    EXPECT_EQ(failed.state, "failed");
    EXPECT_EQ(failed.error, c.error);
    EXPECT_TRUE(fs::is_empty(home_ / "disk"));
    EXPECT_EQ(data_path(), default_);
    EXPECT_TRUE(knows_the_word());
  }
}

// The disk fills up behind the second file.
TEST_F(DataFolderMove, AFullDiskLeavesEverythingAsItWas) {
  learn_a_word();
  // The file has 1,048,576 bytes and the limit below is 524,288, so its copy breaks off halfway.
  // With SIGXFSZ ignored, the write returns an error instead of ending the process.
  std::ofstream(default_ + "big") << std::string(1 << 20, 'x');
  ::signal(SIGXFSZ, SIG_IGN);
  const auto limit_files = [](rlim_t size) {
    rlimit limit;
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit changes, because a process without privileges cannot raise its hard
    // limit again.
    limit.rlim_cur = size;
    ::setrlimit(RLIMIT_FSIZE, &limit);
  };
  // The limit holds for the whole process. It is lifted at "undone", which comes before the old
  // engine is started again and has to write.
  set_hooks({.step = [&](const char* step) {
    if (step == std::string("copy_file")) limit_files(1 << 19);
    if (step == std::string("undone")) limit_files(RLIM_INFINITY);
  }});
  const datamove::Status failed = move_to(home_ / "disk");
  EXPECT_EQ(failed.error, "copy_failed");
  EXPECT_TRUE(fs::is_empty(home_ / "disk"));
  EXPECT_TRUE(knows_the_word());
}

TEST_F(DataFolderMove, GoesBackWhenTheEngineDoesNotStartThere) {
  learn_a_word();
  // A settings file that no engine starts with.
  fs::create_directories(home_ / "disk/KolvaTest");
  std::ofstream(home_ / "disk/KolvaTest/default.json") << "{";
  // With use_existing nothing was copied, so takePointerBack marks the run as undone and the
  // user's folder stays untouched.
  EXPECT_EQ(move_to(home_ / "disk", "use_existing").error, "start_failed");
  EXPECT_TRUE(fs::exists(home_ / "disk/KolvaTest/default.json"));
  EXPECT_EQ(datamove::read_pointer(kName), "");
  EXPECT_EQ(data_path(), default_);
  EXPECT_TRUE(knows_the_word());

  EXPECT_EQ(move_to(home_ / "disk", "replace").state, "done");
  EXPECT_TRUE(knows_the_word());
  // Just the data folder is left: the broken one that was set aside for the copy is gone after the
  // successful start.
  EXPECT_EQ(std::distance(fs::directory_iterator(home_ / "disk"), {}), 1);
}

// The engine fails at the new folder, and the pointer cannot be taken back: the next
// start looks where the pointer leads, and must find the words all the same.
TEST_F(DataFolderMove, KeepsTheWordsWhereThePointerLeads) {
  service_->stop();
  bool fails = false;
  // Throws once, when the engine starts at the new folder. By then the pointer is written; from
  // here on writing fails, so it cannot be taken back. The flag is cleared first, so the restart
  // at the old folder succeeds.
  configuration_.voiceDevices = std::make_shared<KVBVoiceDevices>([&] {
    if (!std::exchange(fails, false)) return std::unique_ptr<VoiceFeature>();
    set_hooks({.fail_pointer_write = true});
    throw std::runtime_error("no");
  });
  start_where_the_data_is();
  learn_a_word();
  // The first move leaves from the default place. Its copy can go, because a pointer to a missing
  // folder leads the next start back there. The second leaves from "disk", which no start would
  // find without the pointer, so the copy must stay.
  for (const auto& [folder, copy_stays] : {std::pair("first", false), std::pair("second", true)}) {
    const std::string from = data_path();
    fails = true;
    EXPECT_EQ(move_to(home_ / folder).error, "start_failed");
    EXPECT_EQ(data_path(), from);
    EXPECT_EQ(fs::exists(home_ / folder + "/" + kName), copy_stays);
    service_->stop();
    set_hooks({});
    start_where_the_data_is();
    EXPECT_TRUE(knows_the_word()) << folder;
    if (!copy_stays) {
      // Takes the data out of the default place for the second round. The cleared hooks let the
      // pointer be written again.
      EXPECT_EQ(move_to(home_ / "disk").state, "done");
    }
  }
}

TEST_F(DataFolderMove, CopiesNothingWhileTheOldEngineMayStillWrite) {
  // Stopped before the hook is set, so that this stop cannot use up its single throw.
  service_->stop();
  configuration_.exitStepHookForTesting = [throws = true](const char*) mutable {
    if (std::exchange(throws, false)) throw std::runtime_error("no");
  };
  start();
  learn_a_word();
  const datamove::Status failed = move_to(home_ / "disk");
  EXPECT_EQ(failed.state, "failed");
  // guarded() turns the exception into false, and runDataMove restarts the old engine without ever
  // posting the copy.
  EXPECT_EQ(failed.error, "stopped");
  EXPECT_TRUE(fs::is_empty(home_ / "disk"));
  EXPECT_TRUE(knows_the_word());
}

TEST_F(DataFolderMove, StopsWithTheService) {
  learn_a_word();
  std::atomic<bool> copying{false};
  std::atomic<bool> stopping{false};
  // Holds the move queue inside the copy until the test lets it go, so that the move is surely
  // under way for the checks below.
  set_hooks({.step = [&](const char* step) {
    if (step != std::string("copy_file")) return;
    copying = true;
    while (!stopping) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }});
  fs::create_directories(home_ / "disk");
  request({{"operation", "move"}, {"target", home_ / "disk"}, {"mode", "copy"}});
  EXPECT_EQ(request({{"operation", "check"}, {"default", true}})["error"], "busy");
  main_queue().run_until([&] { return copying.load(); }, 30s);
  // Has to come before stop(): abandonDataMove waits for the move queue, and the hook would hold
  // that queue forever.
  stopping = true;
  service_->stop();
  EXPECT_EQ(datamove::status().state, "failed");
  EXPECT_EQ(datamove::status().error, "stopped");
  // Holds whether the copy noticed the cancel or was finished first: the pointer was not written,
  // so the copy is undone in both cases.
  EXPECT_TRUE(fs::is_empty(home_ / "disk"));
  start_where_the_data_is();
  EXPECT_TRUE(knows_the_word());
}

// Killed at any step, the process leaves all words to the next one.
TEST_F(DataFolderMove, SurvivesAKill) {
  learn_a_word();
  service_.reset();  // its threads would not be there after the fork
  const fs::path kept = user_ / "kept";
  fs::copy(default_, kept, fs::copy_options::recursive);
  // At the first three steps the pointer still leads to the old folder, which is whole. At the
  // last two it leads to the new one, where an engine has already started.
  for (const std::string killing_step : {"stopped", "copy_file", "copied", "started", "deleted"}) {
    // Runs in the child process of EXPECT_EXIT. Its hooks and its service die with it, and only
    // the files reach the parent.
    const auto move_and_die = [&] {
      set_hooks({.step = [&](const char* step) {
        if (step == killing_step) ::raise(SIGKILL);
      }});
      service_ = std::make_shared<KVBService>();
      start_where_the_data_is();
      move_to(home_ / "disk");
    };
    EXPECT_EXIT(move_and_die(), testing::KilledBySignal(SIGKILL), "") << killing_step;
    service_ = std::make_shared<KVBService>();
    start_where_the_data_is();
    EXPECT_TRUE(knows_the_word()) << killing_step;
    service_.reset();
    // Each round starts from the same state: no pointer, no target, and the words back in the
    // default place. The service is gone by now, so nothing writes into these folders.
    datamove::write_pointer(kName, "");
    fs::remove_all(home_ / "disk");
    fs::remove_all(default_);
    fs::copy(kept, default_, fs::copy_options::recursive);
  }
}

// The pointer led to the new place before, while that folder was away.
TEST_F(DataFolderMove, TheNextStartTakesAKilledMoveBack) {
  learn_a_word();
  service_.reset();
  const fs::path disk = home_ / "disk";
  fs::create_directories(disk / kName);
  std::ofstream(disk / kName / "default.json") << "{}";
  std::ofstream(disk / kName / "replaced") << "x";
  const auto move_and_die = [&] {
    int files = 0;
    set_hooks({.step = [&files](const char* step) {
      if (step == std::string("copy_file") && ++files == 2) ::raise(SIGKILL);
    }});
    service_ = std::make_shared<KVBService>();
    start_where_the_data_is();
    // Written after the start, so the engine runs in the default place although the pointer
    // already leads to the target. A kill during the copy then leaves a pointer to an incomplete
    // folder.
    datamove::write_pointer(kName, disk / kName);
    move_to(disk, "replace");
  };
  EXPECT_EXIT(move_and_die(), testing::KilledBySignal(SIGKILL), "");
  // The copy had already set the old content of the target aside when the process died.
  EXPECT_FALSE(fs::exists(disk / kName / "replaced"));

  service_ = std::make_shared<KVBService>();
  start_where_the_data_is();
  EXPECT_EQ(data_path(), default_);
  EXPECT_TRUE(knows_the_word());
  EXPECT_TRUE(fs::exists(disk / kName / "replaced"));
  // The start put the old folder back under its name, and neither the partial copy nor a second
  // folder remains.
  EXPECT_EQ(std::distance(fs::directory_iterator(disk), {}), 1);
  EXPECT_EQ(move_to(disk, "replace").state, "done");
  EXPECT_TRUE(knows_the_word());
}

TEST_F(DataFolderMove, ThePointerOfAnEarlierVersionIsReadAndReplaced) {
  datamove::write_pointer(kName, "/old");
  set_hooks({.pointer_domain = "org.kolva.test"});
  // Nothing is stored under the new domain yet, so the earlier pointer is found. Reading adds the
  // closing slash.
  EXPECT_EQ(datamove::read_pointer(kName), "/old/");
  EXPECT_TRUE(datamove::write_pointer(kName, "/new"));
  EXPECT_EQ(datamove::read_pointer(kName), "/new/");
  set_hooks({});
  // Without the domain the earlier pointer would be read again; it is empty because the write
  // above removed it.
  EXPECT_EQ(datamove::read_pointer(kName), "");
}

TEST_F(DataFolderMove, AnswersTheSettingsApplication) {
  // In turn: no object, a plain string, an unknown operation, no place given, a mode in the wrong
  // case, and values of the wrong type. The whole reply is compared, so it may hold no other
  // field.
  for (const json& bad :
       {json(), json("query"), json{{"operation", "fly"}}, json{{"operation", "check"}},
        json{{"operation", "move"}, {"target", home_.path()}, {"mode", "Copy"}},
        json{{"operation", "check"}, {"target", 7}, {"default", "yes"}}}) {
    EXPECT_EQ(request(bad), (json{{"succeeded", false}, {"error", "bad_request"}})) << bad;
  }
  std::ofstream(default_ + "words") << "你好";
  // The data is in the default place: only a pointer could be in the way.
  const json stay = request({{"operation", "move"}, {"default", true}, {"mode", "copy"}});
  EXPECT_TRUE(stay["accepted"]);
  EXPECT_TRUE(stay["switched_only"]);

  datamove::write_pointer(kName, home_ / "gone");
  const json state = request({{"operation", "query"}});
  // The pointer leads to a folder that does not exist. The reply keeps apart where the data is and
  // where the pointer leads.
  EXPECT_EQ(state["path"], default_);
  EXPECT_TRUE(state["is_default"]);
  EXPECT_TRUE(state["movable"]);
  EXPECT_EQ(state["pointed_path"], home_ / "gone/");
  EXPECT_TRUE(state["pointer_unavailable"]);
  EXPECT_GT(state["size_bytes"], 0);
}

TEST_F(DataFolderMove, AnotherServiceMayStartAfterALostEngine) {
  service_->loseEngineForTesting();
  EXPECT_TRUE(service_->engineLost());
  EXPECT_FALSE(session());
  // Can start because releaseLostEngine gave up the process slot. As a temporary it is gone at the
  // end of this line, before start() needs the slot.
  EXPECT_TRUE(std::make_shared<KVBService>()->startWithConfiguration(configuration_, nullptr));
  start();
  EXPECT_FALSE(service_->engineLost());
}

}  // namespace
}  // namespace kvb
