/*
 * Runs backups against a live service through its control socket and checks the answers, the files
 * on disk and the words that typing yields. The fixture starts the service in SetUp; its helpers
 * send one request each and hand back the raw JSON payload, which the tests match as text. Some
 * tests stop the service, change its folder or files and start it again. Error numbers are those
 * of the wire: 2 is ENOENT, 5 EIO, 13 EACCES and 92 EILSEQ.
 */
#include "protocols/control_client.h"
#include "service/backup/user_backup_archive.h"
#include "service/test_service.h"

namespace kvb {
namespace {

using mivora::ControlMessageType;
using testing::AllOf;
using testing::HasSubstr;

class UserBackupTest : public ServiceTest {
 protected:
  // The parameters have to be set before start(), which brings the service up with them.
  void SetUp() override {
    ServiceTest::SetUp();
    params_.runs_background_workers = true;
    params_.control_channel = "ime";
    params_.control_socket_dir = sockets_.path();
    start();
  }

  // Uses EXPECT because the ASSERT macros cannot be used in a function that returns a value.
  std::string ask(ControlMessageType type, const std::string& json) {
    mivora::ControlMessage answer;
    EXPECT_EQ(
        mivora::send_control_request(core_->control_socket_path(), {}, {}, type, json, -1, &answer),
        0);
    return answer.payload;
  }
  // The path is pasted in unescaped, so it must hold no quotes or backslashes. The component mask
  // goes out in decimal: 0xDF becomes 223.
  std::string backup(const std::string& operation, const std::string& path, int components) {
    return ask(ControlMessageType::userBackupRequest,
               R"({"operation":")" + operation + R"(","path":")" + path + R"(","components":)" +
                   std::to_string(components) + "}");
  }
  // The comma closes the number; without it, error(5) would also match 50.
  static auto error(int code) { return HasSubstr("\"error_code\":" + std::to_string(code) + ","); }

  // Opens a fresh session for each call, so that no composition is left over from an earlier one.
  Words typed(const std::string& keys) {
    const uint32_t session = core_->create_session(0);
    const Words words = texts(type(session, keys));
    core_->end_session(session);
    return words;
  }

  const kolva::platform::TestFolder sockets_;
  const kolva::platform::TestFolder folder_;
};

// Teaches a choice, a lexicon entry, a word list and a candidate order, then expects typing to
// give the same words after a restore into an empty user folder.
TEST_F(UserBackupTest, CarriesEverythingThatWasTaughtToAnotherMachine) {
  const uint32_t session = core_->create_session(0);
  EXPECT_EQ(type(session, "shi3").commit_text, "事");
  core_->end_session(session);
  ask(ControlMessageType::lexiconRequest,
      R"({"kind":"pinyin","operation":"add","resource":"user_lexicon","code":"haoni",)"
      R"("text":"好妮","syllables":"hao:ni"})");
  ask(ControlMessageType::wordListRequest, R"({"operation":"add_words","text":"昊天 hao tian"})");
  const std::string order = ask(ControlMessageType::lexiconRequest,
                                R"({"kind":"pinyin","operation":"query_candidate_order",)"
                                R"("resource":"manual_candidate_order","code":"ni","limit":9})");
  // Skips the 10 characters of "version": so that the digits up to the next comma or brace can be
  // sent back as expected_version.
  const size_t version = order.find("\"version\":") + 10;
  EXPECT_THAT(ask(ControlMessageType::lexiconRequest,
                  R"({"kind":"pinyin","operation":"set_candidate_order",)"
                  R"("resource":"manual_candidate_order","code":"ni","expected_version":)" +
                      order.substr(version, order.find_first_of(",}", version) - version) +
                      R"(,"entries":[{"text":"妮","code":"ni","syllables":"ni"}]})"),
              error(0));
  const auto all = [this] {
    return std::vector{typed("shi"), typed("haoni"), typed("haotian"), typed("ni")};
  };
  const std::vector<Words> before = all();
  // Makes sure the new order took effect before it is exported.
  EXPECT_EQ(before[3].front(), "妮");

  const std::string path = folder_ / "all.zip";
  EXPECT_THAT(backup("export", path, 0xDF), error(0));
  // 95 is 0x5F: of the requested 0xDF the phrases bit 0x80 is missing, because this user has none.
  EXPECT_THAT(backup("inspect", path, 0), AllOf(error(0), HasSubstr("\"components\":95")));
  core_->stop();
  const kolva::platform::TestFolder other;
  params_.user_dir = other.path();
  start();
  // Without this check the equality after the import would prove nothing.
  EXPECT_NE(all(), before);
  // The device settings were not part of the export, so asking for them alone fails.
  EXPECT_THAT(backup("import", path, 0x20), error(2));
  // The phrases bit is asked for again although the archive lacks it, and that is no error.
  EXPECT_THAT(backup("import", path, 0xDF), error(0));
  EXPECT_EQ(all(), before);
}

TEST_F(UserBackupTest, SparesTheUsersOwnFiles) {
  ASSERT_TRUE(kolva::platform::create_directory(user_ / "phrases"));
  ASSERT_TRUE(kolva::platform::write_file_atomically(user_ / "phrases/phrases.ini", "mine"));
  EXPECT_THAT(backup("export", user_ / "phrases/phrases.ini", 1), error(13));
  // Reaches into the user's folder by way of "..", which a plain comparison of path texts would
  // miss. Cutting five characters fits test folders directly below "/tmp/".
  EXPECT_THAT(backup("export", folder_ / "../" + user_.path().substr(5) + "phrases/phrases.ini", 1),
              testing::Not(error(0)));
  EXPECT_EQ(user_file("phrases/phrases.ini"), "mine");
  // A new file in the same folder is fine, as nothing is overwritten.
  EXPECT_THAT(backup("export", user_ / "new.zip", 1), error(0));
}

TEST_F(UserBackupTest, SavesWhatIsLeftOfDamagedFiles) {
  // The files are replaced while the service is down, so that it meets them when it starts.
  core_->stop();
  const char* const names[] = {"user_pinyin.tsv", "learning_pinyin.tsv", "disabled_pinyin.tsv",
                               "candidate_order_pinyin.tsv"};
  for (const char* name : names) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(user_ / name, "\t\xFF\t\n"));
  }
  start();
  EXPECT_THAT(backup("export", folder_ / "all.zip", 0xDF), error(0));
  // The unreadable bytes must survive under a new name instead of being lost.
  for (const char* name : names) EXPECT_EQ(user_file(name + std::string(".damaged")), "\t\xFF\t\n");
}

TEST_F(UserBackupTest, RestoresAWordListThatAnEditorHasChanged) {
  ask(ControlMessageType::wordListRequest, R"({"operation":"add_words","text":"昊天 hao tian"})");
  const std::string list = user_ / "wordlists/my-zh.tsv";
  const std::string text = user_file("wordlists/my-zh.tsv");
  // Three changes: a byte order mark in front, the first line gone, and a byte that is not valid
  // UTF-8.
  for (const std::string& changed :
       {"\xEF\xBB\xBF" + text, text.substr(text.find('\n') + 1), "\xFF" + text}) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(list, changed));
    EXPECT_THAT(backup("export", folder_ / "all.zip", 0x40), error(0));
    // With the list gone, the import has to bring the word back from the archive alone.
    ASSERT_TRUE(kolva::platform::remove_file(list));
    EXPECT_THAT(backup("import", folder_ / "all.zip", 0x40), error(0));
    EXPECT_THAT(user_file("wordlists/my-zh.tsv"), HasSubstr("昊天\thao:tian"));
  }
}

TEST_F(UserBackupTest, FailsWhenAFileCannotBeRead) {
  ask(ControlMessageType::wordListRequest, R"({"operation":"add_words","text":"昊天 hao tian"})");
  const std::string path = folder_ / "all.zip";
  // Each mask joins the settings bit 0x01 with the component under test, so the export has
  // something to write even where that part is empty.
  for (const auto& [file, components] :
       {std::pair("wordlists/my-zh.tsv", 0x41), std::pair("phrases/phrases.ini", 0x81)}) {
    EXPECT_THAT(backup("export", path, components), error(0)) << file;
    std::filesystem::remove(user_ / file);
    // A folder in place of the file exists but cannot be read, which must not pass for an empty
    // list.
    ASSERT_TRUE(kolva::platform::create_directories(user_ / file));  // there, but no text
    EXPECT_THAT(backup("export", path, components), error(5)) << file;
  }
}

TEST_F(UserBackupTest, RefusesDamagedBackupsWhole) {
  const std::string path = folder_ / "a.zip";
  ASSERT_THAT(backup("export", path, 0x03), error(0));
  std::string good;
  ASSERT_TRUE(kolva::platform::read_file(path, 1 << 20, &good));
  const std::string settings = core_->runtime_json();
  // Flips one bit in every 37th byte, one damaged copy at a time. The results are ignored; only
  // memory errors and crashes count here.
  for (size_t i = 0; i < good.size(); i += 37) {
    std::string bad = good;
    bad[i] = static_cast<char>(bad[i] ^ 0x40);
    ASSERT_TRUE(kolva::platform::write_file_atomically(path, bad));
    mivora::UserBackupArchive archive;
    mivora::read_user_backup_archive(path, &archive);  // the sanitizers watch
  }
  // Half a file has lost the zip directory, which stands at the end.
  ASSERT_TRUE(kolva::platform::write_file_atomically(path, good.substr(0, good.size() / 2)));
  EXPECT_THAT(backup("import", path, 0x03), error(92));

  // This archive is well formed, so the refusal has to come from the nesting limit for settings.
  std::string deep = "{\"a\":" + std::string(100'000, '[') + std::string(100'000, ']') + "}";
  ASSERT_EQ(mivora::write_user_backup_archive(
                path, {{mivora::kBackupSettings, "config/settings.json", deep}}, nullptr),
            0);
  EXPECT_THAT(backup("import", path, 0x01), error(92));
  EXPECT_EQ(core_->runtime_json(), settings);
}

}  // namespace
}  // namespace kvb
