/*
 * Tests moving the data folder, exporting and importing backups, and the texts for both.
 * MovingData runs a DataFolderFlow against a Transport with scripted JSON answers; Backups runs a
 * BackupController against a FakeBackend and real files in a test folder. The tests drive the
 * asynchronous work themselves, with run_until_finished or waitFor, and then look at the phase,
 * notice or prompt that is left. The last two tests call the text functions directly.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "KolvaSettings/logic/data/backup_controller.h"
#include "KolvaSettings/logic/data/data_folder_flow.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/texts/user_file_messages.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;

// Answers in turn, and the last one for ever.
struct Transport : DataFolderTransport {
  std::vector<std::string> asked;
  std::deque<Result<std::string>> answers;

  Task<Result<std::string>> dataFolderRequest(std::string payload, double,
                                              std::stop_token) override {
    asked.push_back(payload);
    const auto answer = answers.front();
    // The last answer stays, because a flow that follows a move may ask more often than the script
    // is long. There has to be at least one, so answer comes before any request.
    if (answers.size() > 1) answers.pop_front();
    co_return answer;
  }
};

class MovingData : public testing::Test {
 protected:
  using Kind = DataFolderFlow::Phase::Kind;

  // An empty text: the input method can't be reached.
  void answer(const std::vector<std::string>& texts) {
    // What is left of the earlier script goes, including the answer that would repeat. The
    // requests in asked are kept.
    transport->answers.clear();
    for (const std::string& text : texts) {
      if (text.empty()) {
        transport->answers.emplace_back(SettingsError::errnoCode(wire::ConnectionReset));
      } else {
        transport->answers.emplace_back(text);
      }
    }
  }
  bool waitFor(Kind kind) {
    return run_main_queue_until([&] { return flow->phase().kind == kind; }, 60);
  }

  const std::string idle =
      R"({"succeeded":true,"path":"/a/kolva","is_default":true,"movable":true})";
  std::shared_ptr<Transport> transport = std::make_shared<Transport>();
  std::shared_ptr<DataFolderFlow> flow =
      std::make_shared<DataFolderFlow>(transport, DataFolderFlow::Timing{0.001, 0.001, 60, 0.001});
};

TEST_F(MovingData, IsConfirmedFollowedAndTold) {
  // The first request fails and refresh has to ask again before it gets the idle answer.
  answer({"", idle});
  ASSERT_TRUE(run_until_finished(flow->refresh({})));
  ASSERT_TRUE(flow->canChange());
  // The folder is the default one already.
  EXPECT_FALSE(flow->canChooseDefault());

  answer({R"({"succeeded":true,"ok":true,"target":"/b/kolva/","existing":true,"size_bytes":5})"});
  // No waiting is needed: Transport answers without suspending, so the new phase is there when
  // choose returns.
  flow->choose("/b");
  // The target holds data already ("existing"), so the user has to say what becomes of it before
  // confirming.
  ASSERT_EQ(flow->phase().kind, Kind::chooseMode);
  flow->chooseMode(DataFolderMode::replace);
  ASSERT_EQ(flow->phase().kind, Kind::confirm);
  // The move is accepted as 7, is seen copying, loses the connection once and is then done. The
  // lost connection must not end it.
  answer({R"({"succeeded":true,"accepted":true,"move_id":7})",
          R"({"succeeded":true,"last_move":{"id":7,"state":"copying"}})", "",
          R"({"succeeded":true,"path":"/b/kolva","movable":true,)"
          R"("last_move":{"id":7,"state":"done","left":3}})"});
  flow->confirm();
  // The request names the folder that was chosen, "/b", not the "/b/kolva/" of the check. Contains
  // is used because asked also holds the other requests.
  EXPECT_THAT(transport->asked,
              testing::Contains(R"({"mode":"replace","operation":"move","target":"/b"})"));
  ASSERT_TRUE(waitFor(Kind::idle));
  EXPECT_EQ(flow->info()->path, "/b/kolva");
  // "left":3 in the last answer becomes the argument of the notice.
  EXPECT_EQ(flow->notice(), (ErrorMessage{"general.data_left", {"3"}}));
}

TEST_F(MovingData, AMoveThatRunsAlreadyIsTakenUp) {
  answer({R"({"succeeded":true,"last_move":{"id":7,"state":"copying"}})"});
  std::stop_source stop;
  // The task is kept so that the flow can be looked at while it follows a move that it didn't
  // start. The copying answer repeats, so only the stop ends this visit.
  const auto visit = flow->refresh(stop.get_token());
  EXPECT_TRUE(flow->isMoving());
  stop.request_stop();
  ASSERT_TRUE(run_until_finished(visit));
  EXPECT_EQ(flow->phase().kind, Kind::idle);
  // A later visit takes up the same move again and this time sees it fail.
  answer({R"({"succeeded":true,"last_move":{"id":7,"state":"copying"}})",
          R"({"succeeded":true,"last_move":{"id":7,"state":"failed"}})"});
  ASSERT_TRUE(run_until_finished(flow->refresh({})));
  EXPECT_EQ(flow->notice()->key, "general.data_copy_failed");
}

TEST_F(MovingData, ARefusalLeavesEverythingAsItWas) {
  answer({idle});
  ASSERT_TRUE(run_until_finished(flow->refresh({})));
  // The request succeeds but the folder is refused, so there is a notice and the user can still
  // choose another.
  answer({R"({"succeeded":true,"ok":false,"error":"not_writable"})"});
  flow->choose("/b");
  EXPECT_EQ(flow->notice()->key, "general.data_not_writable");
  EXPECT_TRUE(flow->canChange());
  // Without a transport, refresh still has to finish, and nothing can be changed.
  const auto nobody = std::make_shared<DataFolderFlow>(nullptr);
  ASSERT_TRUE(run_until_finished(nobody->refresh({})));
  EXPECT_FALSE(nobody->canChange());
}

class Backups : public testing::Test {
 protected:
  using Kind = BackupController::Prompt::Kind;

  Backups() {
    platform::create_directory(folder / "staging");
    staging = std::make_shared<StagingArea>(folder / "staging");
    model = std::make_shared<ConfigModel>(backend);
    // EXPECT, as ASSERT returns from the function and can't be used in a constructor.
    EXPECT_TRUE(run_until_finished(model->load()));
    backup = std::make_shared<BackupController>(BackupController::Parts{
        backend, staging, std::make_shared<InMemoryFolderMemory>(), model, {}, folder.path()});
  }
  std::optional<Kind> prompt() {
    return backup->prompt() ? std::optional(backup->prompt()->kind) : std::nullopt;
  }
  // Needs an open prompt; prompt() is the one to use when there may be none.
  std::string key() { return backup->prompt()->text.textKey().value_or(""); }

  // Declared before file, whose path is built from it.
  platform::TestFolder folder;
  std::shared_ptr<FakeBackend> backend = std::make_shared<FakeBackend>();
  std::shared_ptr<StagingArea> staging;
  std::shared_ptr<ConfigModel> model;
  std::shared_ptr<BackupController> backup;
  const std::string file = folder / "a.kolva-backup";
};

TEST_F(Backups, GoOutAndComeBack) {
  const JSONValue before = model->document();
  ASSERT_TRUE(run_until_finished(backup->exportTo(file)));
  ASSERT_EQ(prompt(), Kind::exported);
  // Delivery has to use up the staging slot, as write doesn't discard it on success.
  EXPECT_EQ(staging->liveCount(), 0);

  // The saved settings now differ from those in the archive.
  model->set("engine.emoji_candidates", false);
  ASSERT_TRUE(run_until_finished(model->flush()));
  ASSERT_TRUE(run_until_finished(backup->beginImport(file)));
  ASSERT_EQ(prompt(), Kind::confirmImport);
  backup->confirmImport();
  ASSERT_EQ(prompt(), Kind::backupFirst);
  // Another file than the imported one, so the backup is written and the import follows in the
  // same task.
  ASSERT_TRUE(run_until_finished(backup->backUpFirst(folder / "b.kolva-backup")));
  EXPECT_EQ(prompt(), Kind::imported);
  EXPECT_TRUE(platform::file_exists(folder / "b.kolva-backup"));
  EXPECT_EQ(staging->liveCount(), 0);
}

TEST_F(Backups, AreNotWrittenOverTheOneThatIsImported) {
  ASSERT_TRUE(run_until_finished(backup->exportTo(file)));
  std::string before, after;
  platform::read_file(file, 1 << 20, &before);
  ASSERT_TRUE(run_until_finished(backup->beginImport(file)));
  backup->confirmImport();
  // A hard link has another path but the same device and inode, so comparing paths would miss it.
  ASSERT_EQ(::link(file.c_str(), (folder / "same").c_str()), 0);
  const size_t asked = backend->requests.size();
  ASSERT_TRUE(run_until_finished(backup->backUpFirst(folder / "same")));
  EXPECT_EQ(prompt(), Kind::failed);
  EXPECT_EQ(key(), "backup.export_failed");
  // No new request: the target is refused before write is reached, so the backend never starts an
  // export.
  EXPECT_EQ(backend->requests.size(), asked);
  platform::read_file(file, 1 << 20, &after);
  EXPECT_EQ(before, after);
}

TEST_F(Backups, OtherFilesAreRefusedAndLeaveNothingBehind) {
  platform::write_file_atomically(file, "my shopping list");
  // Staging accepts any small file; the inspection is what refuses this one, and its copy has to
  // be discarded.
  backend->failNextRequests({SettingsError::serverError(92)});
  ASSERT_TRUE(run_until_finished(backup->beginImport(file)));
  EXPECT_EQ(key(), "backup.import_invalid");
  // Extends the file to one byte over the limit, 83,886,081 bytes.
  ASSERT_EQ(::truncate(file.c_str(), BackupController::largestBackup + 1), 0);
  const size_t asked = backend->requests.size();
  ASSERT_TRUE(run_until_finished(backup->beginImport(file)));
  EXPECT_EQ(key(), "backup.import_invalid");
  // The size is refused while staging, so no inspection is asked for, though the message is the
  // same.
  EXPECT_EQ(backend->requests.size(), asked);
  EXPECT_EQ(staging->liveCount(), 0);

  // The rejected patch makes the flush raise failedSaves, and write stops before it takes a slot
  // or delivers anything.
  backend->failNextPatches({SettingsError::rejected()});
  model->set("engine.emoji_candidates", false);
  ASSERT_TRUE(run_until_finished(backup->exportTo(folder / "c")));
  EXPECT_EQ(key(), "mac.backup.export_unsaved");
  EXPECT_FALSE(platform::file_exists(folder / "c"));
}

TEST(BackupTexts, NamesAndTimes) {
  std::vector<std::string> tried;
  // Says taken for the first and second names and free for the third, so the name ends in " (3)".
  const std::string name = BackupNaming::name("b ", 0, [&](const std::string& candidate) {
    tried.push_back(candidate);
    return tried.size() < 3;
  });
  const std::string stamp = "b " + BackupNaming::stamp(0);
  EXPECT_THAT(tried, ElementsAre(stamp + ".kolva-backup", stamp + " (2).kolva-backup",
                                 stamp + " (3).kolva-backup"));
  EXPECT_EQ(name, tried.back());
  const std::string local = BackupText::localTime("1970-01-01T00:00:42Z");
  EXPECT_EQ(local.size(), 16u);
  // Hour and minute of both texts have to agree: "HH" and "MM" around the colon against "HHMM"
  // after the date and dash. This holds in any time zone.
  EXPECT_EQ(local.substr(11, 2) + local.substr(14), BackupNaming::stamp(0).substr(9));
  // A date alone, an offset and a fraction of a second aren't the expected form and come back
  // unchanged.
  for (const char* text : {"2024-03-05", "2024-03-05T01:07:42+08:00", "2024-03-05T01:07:42.5Z"}) {
    EXPECT_EQ(BackupText::localTime(text), text);
  }
  // 1.5 times 1,048,576 bytes.
  EXPECT_EQ(BackupText::size(1'572'864), "1.5 MB");
  EXPECT_EQ(BackupText::size(1025), "2 KB");
}

TEST(UserFileMessages, TellWhatTheInputMethodSays) {
  using namespace UserFileMessages;
  // Code 48 has a text of its own; 5 and a rejection fall back to the general one.
  EXPECT_EQ(importFailure(SettingsError::serverError(48)).textKey(), "backup.import_hotkey");
  EXPECT_EQ(importFailure(SettingsError::serverError(5)).textKey(), "backup.import_failed");
  EXPECT_EQ(importFailure(SettingsError::rejected()).textKey(), "backup.import_failed");
  EXPECT_EQ(exportFailure(SettingsError::timedOut()).textKey(), "error.save_timeout");
  const WordListFailure tooMany{WordListRefusal{WordListOps::errorTooMany, "", "en", ""}};
  // The language of the refusal picks the text: "en" leads to the key that ends in "_en".
  // wordListFailure uses the key it is given for the same refusal.
  EXPECT_EQ(wordListImportFailure(tooMany).textKey(), "wordlists.error_too_many_en");
  EXPECT_EQ(wordListFailure(tooMany, "x").textKey(), "x");
}

}  // namespace
}  // namespace kolva::settings
