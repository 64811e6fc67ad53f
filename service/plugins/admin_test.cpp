/*
 * Drives Admin with JSON requests in a test folder and checks the replies, the plugin folders, the
 * recorded patches and the consent file. The fixture plays the surroundings through hooks:
 * settings live in a member, the trash deletes, and questions are answered on the spot. Imports,
 * replacements and confirmations are jobs, so a test polls until one has ended and only then looks
 * at what the hooks recorded. Calling start() again stands for a restart on the same folder and
 * settings. The last tests call the text and id functions directly.
 */
#include "service/plugins/admin.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "formats/zip.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/test_folder.h"
#include "service/plugins/consent_texts.h"
#include "service/plugins/consents.h"
#include "service/plugins/model_roles.h"

namespace mivora::plugin {
namespace {

namespace fs = std::filesystem;
using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;

class PluginAdminTest : public testing::Test {
 protected:
  // The table holds just the texts for a plugin that offers rank and sets no environment. A text
  // that is looked up but not found would keep the question from being ready.
  void SetUp() override {
    fs::create_directories(plugins_ + "/.incoming");
    std::ofstream(folder_ / "ui.en-US.json") << R"({"plugins.consent_title":"May {name} run?",
        "models.consent":"{name} runs {command}: {files} files, {size}. {receives}",
        "models.consent_rank":"It sees candidates.","models.consent_caret_note":"And text."})";
    settings_.ui_language = "en-US";
    start();
  }

  // The new Admin is built before the assignment destroys the old one, so for a moment both exist.
  void start() {
    AdminOptions options;
    options.host.plugins_dir = plugins_;
    options.host.consent_file = folder_ / "consents.json";
    options.host.data_dir = folder_ / "data/plugins";
    options.data_dir = folder_.path();
    options.exit_wait_ms = 50;
    AdminHooks hooks;
    // Each call copies the settings as they are then, so a test may change settings_ between jobs.
    hooks.config = [this] { return std::make_shared<const Config>(settings_); };
    hooks.patch = [this](const std::string& text) {
      // Recorded before the check, so a refused patch counts too. The size is at least 1 here,
      // which is why 0 in failing_patch_ refuses none.
      patches_.push_back(text);
      if (patches_.size() == failing_patch_) return false;
      const json plugins = json::parse(text)["plugins"];
      // Only rank and generation take effect here; other roles and enable show up in patches_
      // alone. Each patch must carry a generation, as a const json can't be indexed by a key it
      // lacks.
      settings_.plugins.rank = plugins.value("rank", settings_.plugins.rank);
      settings_.plugins.generation = plugins["generation"];
      return true;
    };
    hooks.trash = [this](const std::string& path) {
      // Throws once and resets itself, with the folder still in place and nothing recorded, so a
      // later attempt can succeed.
      if (std::exchange(trash_breaks_, false)) throw std::runtime_error("as if killed here");
      trashed_.push_back(fs::path(path).filename());
      return fs::remove_all(path) > 0;
    };
    hooks.ask = [this](const Question& question, const std::function<void(bool)>& answer) {
      message_ = question.message;
      // Runs while the question is open, which lets a test change the plugin between what the user
      // was shown and the answer.
      if (while_asking_) while_asking_();
      answer(says_yes_);
      // The opposite answer comes second and must not count.
      answer(!says_yes_);
      return true;
    };
    admin_ = std::make_unique<Admin>(std::move(options), std::move(hooks), nullptr);
  }

  static std::string manifest(const std::string& version) {
    return R"({"protocol":0,"name":"Weather","version":")" + version +
           R"(","command":["cat"],"capabilities":["rank"]})";
  }
  // The archive holds two files, the manifest and `extra`. A failed ASSERT_TRUE leaves only this
  // helper, not the test that called it.
  void offer(const std::string& name, const std::string& version, const std::string& extra = "x") {
    ZipWriter zip;
    zip.add("plugin.json", manifest(version));
    zip.add(extra, "data");
    ASSERT_TRUE(
        kolva::platform::write_file_atomically(plugins_ + "/.incoming/" + name, zip.finish()));
  }

  json ask(const json& request) { return json::parse(admin_->handle(request.dump())); }
  // Returns a refused request as it is; otherwise the first job reply that is neither running nor
  // waiting. That may also be "exists", whose job number import_commit needs.
  json finished(const json& request) {
    const json started = ask(request);
    if (!started["ok"]) return started;
    json reply;
    do {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      reply = ask({{"op", "job"}, {"job", started["job"]}});
    } while (reply["state"] == "running" || reply["state"] == "waiting");
    return reply;
  }
  std::vector<std::string> folders() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(plugins_)) {
      names.push_back(entry.path().filename());
    }
    // A directory iterator has no fixed order.
    std::sort(names.begin(), names.end());
    return names;
  }

  // Must stay before plugins_, which is built from it.
  const kolva::platform::TestFolder folder_;
  const std::string plugins_ = folder_ / "plugins";
  Config settings_;
  std::vector<std::string> patches_;
  std::vector<std::string> trashed_;
  size_t failing_patch_ = 0;  // counted from 1
  bool trash_breaks_ = false;
  std::string message_;
  bool says_yes_ = true;
  std::function<void()> while_asking_;
  // Declared last so that it is destroyed first: its hooks use the members above.
  std::unique_ptr<Admin> admin_;
};

TEST_F(PluginAdminTest, InstallsAPackageAndAsksWhenItsNameIsTaken) {
  offer("Weather! 2.zip", "1");
  json reply = finished({{"op", "import"}, {"file", "Weather! 2.zip"}});
  EXPECT_EQ(reply["state"], "done") << reply;
  // The id comes from the file name, not from the manifest's name "Weather".
  EXPECT_EQ(reply["result"]["id"], "weather-2");
  EXPECT_EQ(ask({{"op", "list"}})["plugins"][0]["declares"], json::array({"rank"}));

  offer("Weather! 2.zip", "2");
  reply = finished({{"op", "import"}, {"file", "Weather! 2.zip"}});
  EXPECT_EQ(reply["state"], "exists");
  EXPECT_EQ(reply["result"]["installed_version"], "1");
  EXPECT_EQ(reply["result"]["keep_both_id"], "weather-2-2");
  // An unknown mode doesn't use up the held package: the commit that follows names the same job
  // and succeeds.
  EXPECT_EQ(ask({{"op", "import_commit"}, {"job", reply["job"]}, {"mode", "x"}})["error"],
            "bad_request");
  reply = finished({{"op", "import_commit"}, {"job", reply["job"]}, {"mode", "keep_both"}});
  EXPECT_EQ(reply["result"]["id"], "weather-2-2");
  EXPECT_THAT(folders(), ElementsAre(".incoming", "weather-2", "weather-2-2"));
}

TEST_F(PluginAdminTest, ReplacesAPluginAndGivesItsTasksBack) {
  offer("w.zip", "1");
  finished({{"op", "import"}, {"file", "w.zip"}});
  settings_.plugins.enable = true;
  settings_.plugins.rank = "w";
  offer("w.zip", "2");
  json reply = finished({{"op", "import"}, {"file", "w.zip"}});
  reply = finished({{"op", "import_commit"}, {"job", reply["job"]}, {"mode", "replace"}});
  EXPECT_EQ(reply["state"], "done") << reply;
  // The role is emptied before the folders change hands and given back afterwards. The second
  // patch has generation 2 because the hook stored the 1 of the first.
  EXPECT_THAT(patches_, ElementsAre(R"({"plugins":{"rank":"","generation":1}})",
                                    R"({"plugins":{"rank":"w","enable":true,"generation":2}})"));
  EXPECT_THAT(trashed_, ElementsAre("w (old)"));
  EXPECT_EQ(ask({{"op", "list"}})["plugins"][0]["version"], "2");
  EXPECT_THAT(folders(), ElementsAre(".incoming", "w"));

  EXPECT_EQ(finished({{"op", "delete"}, {"id", "w"}})["state"], "done");
  // Deleting a plugin also takes it out of its roles.
  EXPECT_EQ(settings_.plugins.rank, "");
  EXPECT_EQ(finished({{"op", "delete"}, {"id", "w"}})["error"], "not_found");
}

TEST_F(PluginAdminTest, GivesTasksBackAfterACrash) {
  offer("w.zip", "1");
  finished({{"op", "import"}, {"file", "w.zip"}});
  settings_.plugins.enable = true;
  // Written by hand, as a replacement would leave it when it stopped between emptying the roles
  // and giving them back.
  const std::string note = R"({"id":"w","enable":true,"roles":["rank","next"]})";
  ASSERT_TRUE(kolva::platform::write_file_atomically(folder_ / "plugin_roles.json", note));
  settings_.plugins.next = "other";  // chosen since
  start();
  // No job was started, so this must be done by the time the constructor returns. Only rank comes
  // back; next already has another plugin.
  EXPECT_THAT(patches_, ElementsAre(R"({"plugins":{"rank":"w","enable":true,"generation":1}})"));
  EXPECT_FALSE(kolva::platform::file_exists(folder_ / "plugin_roles.json"));
}

TEST_F(PluginAdminTest, FinishesABrokenReplacementAtTheNextStart) {
  for (const bool patch_fails : {true, false}) {
    SCOPED_TRACE(patch_fails);
    offer("w.zip", "1");
    finished({{"op", "import"}, {"file", "w.zip"}});
    settings_.plugins.rank = "w";
    // failing_patch_ is compared with the size of this list, so each round has to count from an
    // empty one.
    patches_.clear();
    trashed_.clear();
    // Patch 1 empties the role and patch 2, which gives it back, is refused. Those after the
    // restart come later than number 2 and pass.
    failing_patch_ = patch_fails ? 2 : 0;
    trash_breaks_ = !patch_fails;
    offer("w.zip", "2");
    json reply = finished({{"op", "import"}, {"file", "w.zip"}});
    reply = finished({{"op", "import_commit"}, {"job", reply["job"]}, {"mode", "replace"}});
    EXPECT_EQ(reply["error"], patch_fails ? "patch_failed" : "failed") << reply;
    EXPECT_EQ(settings_.plugins.rank, "");
    start();
    EXPECT_EQ(settings_.plugins.rank, "w");
    EXPECT_THAT(trashed_, ElementsAre("w (old)"));
    EXPECT_EQ(ask({{"op", "list"}})["plugins"][0]["version"], "2");
    EXPECT_FALSE(kolva::platform::file_exists(folder_ / "plugin_roles.json"));
  }
}

TEST_F(PluginAdminTest, StartsWithADamagedNoteOfAReplacement) {
  // No JSON, JSON that is no object, and an id of the wrong type. The start must survive each and
  // remove the note.
  for (const char* note : {"", "[]", R"({"id":1,"enable":true,"roles":[]})"}) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(folder_ / "plugin_roles.json", note));
    start();
    EXPECT_FALSE(kolva::platform::file_exists(folder_ / "plugin_roles.json")) << note;
  }
}

TEST_F(PluginAdminTest, RefusesBadPackagesAndLeavesNothing) {
  // Two folders with a manifest each leave no single plugin to install.
  ZipWriter two;
  two.add("a/plugin.json", manifest("1"));
  two.add("b/plugin.json", manifest("1"));
  kolva::platform::write_file_atomically(plugins_ + "/.incoming/two.zip", two.finish());
  EXPECT_EQ(finished({{"op", "import"}, {"file", "two.zip"}})["error"], "no_manifest");
  // The entry would land outside the folder it is unpacked to; the whole package is refused for
  // it.
  offer("up.zip", "1", "../x");
  const json up = finished({{"op", "import"}, {"file", "up.zip"}});
  EXPECT_EQ(up["error"], "zip");
  EXPECT_THAT(up["detail"].get<std::string>(), HasSubstr("unsafe path"));
  EXPECT_EQ(finished({{"op", "import"}, {"file", "none.zip"}})["error"], "bad_file");
  // A name with a path in it is turned down in the reply to the request itself, without a job.
  EXPECT_EQ(ask({{"op", "import"}, {"file", "../w.zip"}})["error"], "bad_file");
  EXPECT_THAT(folders(), ElementsAre(".incoming"));
  EXPECT_TRUE(fs::is_empty(plugins_ + "/.incoming"));
}

TEST_F(PluginAdminTest, AllowsOnlyWhatTheUserHasSeen) {
  // Without a machine id each hash is empty, and no consent can be granted.
  if (consent_hash("x", "y").empty()) GTEST_SKIP() << "this machine has no id";
  offer("w.zip", "1");
  finished({{"op", "import"}, {"file", "w.zip"}});
  says_yes_ = false;
  EXPECT_EQ(finished({{"op", "confirm"}, {"id", "w"}})["error"], "declined");
  // The question shows the program's full path, not the "cat" of the manifest. The two files are
  // plugin.json and x; together they are under 1024 bytes, which is rounded up to 1 KB.
  EXPECT_EQ(message_,
            "Weather runs \"/usr/bin/cat\": 2 files, 1 KB. It sees candidates.\nAnd text.");
  says_yes_ = true;
  // The user says yes, but to files that are different by then, so nothing may be stored.
  while_asking_ = [this] { std::ofstream(plugins_ + "/w/x") << "changed"; };
  EXPECT_EQ(finished({{"op", "confirm"}, {"id", "w"}})["error"], "changed");
  EXPECT_TRUE(read_consents(folder_ / "consents.json").empty());
  while_asking_ = nullptr;
  EXPECT_EQ(finished({{"op", "confirm"}, {"id", "w"}})["result"]["asked"], true);
  // The consent just given still fits, so the user isn't asked again.
  EXPECT_EQ(finished({{"op", "confirm"}, {"id", "w"}})["result"]["asked"], false);
  EXPECT_EQ(finished({{"op", "inspect"}, {"id", "w"}})["result"]["consent"], "granted");
  EXPECT_EQ(finished({{"op", "confirm_voice"}, {"id", "w"}})["error"], "not_voice");
  admin_->stop();
  EXPECT_EQ(ask({{"op", "status"}})["error"], "stopped");
}

// A missing text would keep the question from being asked.
TEST(PluginQuestions, AreWrittenInBothLanguages) {
  for (const bool chinese : {true, false}) {
    for (const VoiceMode mode : {VoiceMode::final, VoiceMode::stream}) {
      Manifest manifest;
      manifest.name = "Weather";
      manifest.command = {"cat"};
      manifest.env = {{"A", "1"}};
      // With all capabilities, a variable and the cloud flag set, the two voice modes together
      // look up every text the two questions can use.
      manifest.offers.fill(true);
      manifest.voice.mode = mode;
      manifest.voice.cloud = true;
      Question question;
      question.chinese = chinese;
      EXPECT_EQ(write_consent_question(KOLVA_TEST_DATA, manifest, {"/bin/cat", 1, 1}, &question),
                QuestionTexts::ready);
      EXPECT_THAT(question.message, HasSubstr("Weather"));
      EXPECT_THAT(question.message, HasSubstr("\"/bin/cat\""));
      // No value here contains a brace, so one that is left belongs to a placeholder nobody filled
      // in.
      EXPECT_EQ(question.message.find('{'), std::string::npos);
      EXPECT_EQ(write_voice_question(KOLVA_TEST_DATA, manifest, &question), QuestionTexts::ready);
    }
  }
}

TEST(PluginIds, ComeFromNames) {
  using settings::models::derive_plugin_id;
  EXPECT_EQ(derive_plugin_id("My Plugin 2.0"), "my-plugin-2.0");
  EXPECT_EQ(derive_plugin_id("天气 Weather! 2"), "weather-2");
  // Underscores are dropped at the start but kept at the end.
  EXPECT_EQ(derive_plugin_id("__x__"), "x__");
  EXPECT_EQ(derive_plugin_id("天气"), "plugin");
  // COM3 is a reserved device name on Windows, even with something after a dot, and gets the same
  // fallback as a name with no usable character.
  EXPECT_EQ(derive_plugin_id("COM3.zip-x"), "plugin");
  const auto taken = [](const std::string& id) { return id == std::string(64, 'a'); };
  // The id is cut to 62 characters so that it still has 64 with the "-2".
  EXPECT_EQ(settings::models::unused_plugin_id(std::string(64, 'a'), taken),
            std::string(62, 'a') + "-2");
  EXPECT_EQ(size_text(1536), "2 KB");
  EXPECT_EQ(size_text(1572864), "1.5 MB");
}

}  // namespace
}  // namespace mivora::plugin
