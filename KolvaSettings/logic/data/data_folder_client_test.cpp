/*
 * Checks the data folder client against scripted answers, and the removal of experience records
 * against real files in a test folder. The client tests queue JSON or errors in a fake transport,
 * call the client, and compare the parsed results, the requests sent and the progress lines. The
 * records test builds two data folders and names a third that does not exist, then looks at what
 * is left on disk.
 */
#include "KolvaSettings/logic/data/data_folder_client.h"

#include <gmock/gmock.h>

#include <deque>
#include <filesystem>

#include "KolvaSettings/logic/data/experience_records.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using State = DataFolderMoveStatus::State;

// Stands in for the input method: keeps the payloads in order and gives out the queued answers
// first to last.
struct Transport : DataFolderTransport {
  std::vector<std::string> asked;
  std::deque<Result<std::string>> answers;

  Task<Result<std::string>> dataFolderRequest(std::string payload, double,
                                              std::stop_token) override {
    asked.push_back(payload);
    // front() on an empty deque is undefined, so a test must queue an answer for each request it
    // causes.
    const auto answer = answers.front();
    answers.pop_front();
    co_return answer;
  }
};

struct DataFolderClientTest : testing::Test {
  std::shared_ptr<Transport> transport = std::make_shared<Transport>();
  DataFolderClient client{transport};

  // The transport answers without suspending, so the result can be read right after the call.
  SettingsError moveError(const char* answer) {
    transport->answers.emplace_back(answer);
    return client.move("/x", DataFolderMode::replace).result().error();
  }
};

TEST_F(DataFolderClientTest, ReadsWhatItIsTold) {
  // Odd values on purpose: a fraction is cut, the number 1 is no boolean, a state without a match
  // becomes unknown, and a negative count becomes 0.
  transport->answers.emplace_back(
      R"({"succeeded":true,"path":"/a","size_bytes":1500.9,"movable":1,)"
      R"("last_move":{"id":7,"state":"dancing","total_bytes":-5}})");
  const auto query = client.query();
  const DataFolderInfo& info = *query.result();
  EXPECT_EQ(info.path, "/a");
  EXPECT_EQ(info.sizeBytes, 1500u);
  EXPECT_FALSE(info.movable);
  EXPECT_EQ(info.lastMove.state, State::unknown);
  EXPECT_FALSE(info.lastMove.isOver());
  EXPECT_EQ(info.lastMove.totalBytes, 0u);

  transport->answers.emplace_back(R"({"succeeded":true,"ok":false,"error":"no_space"})");
  const auto check = client.check(std::nullopt);
  EXPECT_EQ(check.result()->error, "no_space");
  // The keys are serialized in sorted order: "default" comes first although about() puts
  // "operation" in before it.
  EXPECT_THAT(transport->asked, testing::ElementsAre(R"({"operation":"query"})",
                                                     R"({"default":true,"operation":"check"})"));
}

TEST_F(DataFolderClientTest, SaysWhatIsWrongWithAnAnswer) {
  // The cases go from the outside in: the parser, then "succeeded", then the reader of move
  // answers. In the last one "accepted" is missing, which reads as a refusal.
  const std::pair<const char*, const char*> cases[] = {
      {"", "the answer is not JSON"},
      {R"({"succeeded":"yes"})", "no \"succeeded\" in the answer"},
      {R"({"succeeded":false,"error":"busy"})", "busy"},
      {R"({"succeeded":false})", "refused"},
      {R"({"succeeded":true,"accepted":true})", "an accepted move without an id"},
      {R"({"succeeded":true})", "a refusal without a reason"},
  };
  for (const auto& [answer, text] : cases) {
    EXPECT_EQ(moveError(answer), SettingsError::malformedReply(text));
  }
}

TEST_F(DataFolderClientTest, FollowsAMoveWhileTheInputMethodIsAway) {
  transport->answers.emplace_back(
      R"({"succeeded":true,"last_move":{"id":7,"state":"copying","total_bytes":5000000,)"
      R"("copied_bytes":1500000}})");
  // A reset connection counts as being away, so the wait goes on and progress gets nullptr.
  transport->answers.emplace_back(SettingsError::errnoCode(wire::ConnectionReset));
  transport->answers.emplace_back(R"({"succeeded":true,"last_move":{"id":7,"state":"done"}})");
  std::vector<ErrorMessage> shown;
  const auto moved = client.waitForMove(
      7,
      [&](const DataFolderMoveStatus* status) {
        shown.push_back(DataFolderText::progress(status));
      },
      {}, 0);
  ASSERT_TRUE(run_until_finished(moved));
  EXPECT_EQ(moved.result()->lastMove.state, State::done);
  // Three answers but two lines: the finished move returns before progress is called. 1500000 and
  // 5000000 bytes round down to 1 and 4.
  EXPECT_THAT(shown, testing::ElementsAre(ErrorMessage{"general.data_progress", {"1", "4"}},
                                          ErrorMessage{"general.data_moving", {}}));
}

TEST(ExperienceRecords, AreRemovedInEveryDataFolder) {
  namespace fs = std::filesystem;
  const platform::TestFolder folder;
  const auto touch = [&](const std::string& name) {
    fs::create_directories(fs::path(folder / name).parent_path());
    platform::write_file_atomically(folder / name, "x");
  };
  // "input-.jsonl" is the shortest name that counts as an input log; "input.jsonl" lacks the dash
  // and must stay.
  for (const char* name : {"a/logs/experience.jsonl", "a/logs/input-2026.jsonl", "a/logs/other.log",
                           "b/logs/input-.jsonl", "a/logs/input.jsonl"}) {
    touch(name);
  }
  // A folder with the name of a record must be left alone, and a link must go without its target.
  fs::create_directories(folder / "b/logs/experience.jsonl");
  fs::create_symlink(folder / "a/logs/other.log", folder / "a/logs/input-link.jsonl");
  DataFolderInfo info;
  info.path = folder / "a/";
  info.defaultPath = folder / "b";
  info.pointedPath = folder / "gone";
  const auto found = ExperienceRecords::folders(info);
  ASSERT_TRUE(found);
  // The missing folder is reported, yet the records in the other two are gone.
  EXPECT_EQ(ExperienceRecords::remove(*found).error(),
            SettingsError::recordsUnreachable(folder / "gone"));
  EXPECT_FALSE(fs::exists(folder / "a/logs/experience.jsonl"));
  EXPECT_FALSE(fs::exists(folder / "a/logs/input-2026.jsonl"));
  EXPECT_FALSE(fs::exists(folder / "b/logs/input-.jsonl"));
  EXPECT_FALSE(fs::is_symlink(folder / "a/logs/input-link.jsonl"));
  EXPECT_TRUE(fs::exists(folder / "a/logs/other.log"));
  EXPECT_TRUE(fs::exists(folder / "a/logs/input.jsonl"));
  EXPECT_TRUE(fs::exists(folder / "b/logs/experience.jsonl"));

  info.lastMove.state = State::copying;
  EXPECT_EQ(ExperienceRecords::folders(info).error(),
            SettingsError::errnoCode(wire::Busy, info.path));
}

}  // namespace
}  // namespace kolva::settings
