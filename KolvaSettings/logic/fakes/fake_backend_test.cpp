/*
 * Checks the fake backend directly and through ConfigModel and PluginClient, so that answers their
 * code can't read show up here. Each test has its own folder and backend. Results are read right
 * after a call, which works because the fake only waits when a test holds it.
 */
#include "KolvaSettings/logic/fakes/fake_backend.h"

#include <gmock/gmock.h>

#include "KolvaSettings/logic/channel/backup_requests.h"
#include "KolvaSettings/logic/models/plugin_client.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;

JSONValue json(std::string_view text) { return JSONValue::parsed(text).value(); }

struct FakeBackendTest : testing::Test {
  const platform::TestFolder folder;
  std::shared_ptr<FakeBackend> backend = std::make_shared<FakeBackend>();
  // Must stay below the backend, which it gets when the members are initialized in their order.
  PluginClient plugins{backend};

  JSONValue words(const std::string& request) {
    return *backend->requestJSON(ControlRequestKind::wordList, json(request)).result();
  }
  // Polling is what moves a job on, so the number of polls decides which states are seen.
  std::vector<std::string> states(int64_t job, int polls) {
    std::vector<std::string> seen;
    for (int i = 0; i < polls; ++i) seen.push_back(plugins.job(job).result()->state);
    return seen;
  }
};

TEST_F(FakeBackendTest, AppliesHeldPatchesOnTopOfEachOther) {
  backend->hold();
  const auto first = backend->applyPatch(json(R"({"x":{"a":1}})"));
  const auto second = backend->applyPatch(json(R"({"x":{"b":2}})"));
  EXPECT_EQ(backend->heldCount(), 2);
  EXPECT_FALSE(first.finished());
  backend->release();
  // The second answer also holds "a" from the first patch: each is merged into the config as it is
  // at its release.
  EXPECT_EQ(*second.result()->member("x"), json(R"({"a":1,"b":2})"));
  // Two failures for three patches, so the third one goes through.
  backend->failNextPatches({SettingsError::rejected(), SettingsError::timedOut()});
  EXPECT_FALSE(backend->applyPatch(json("{}")).result());
  EXPECT_FALSE(backend->applyPatch(json("{}")).result());
  EXPECT_TRUE(backend->applyPatch(json("{}")).result());
}

TEST_F(FakeBackendTest, BringsABackupBackLikeAChangeFromOutside) {
  const auto model = std::make_shared<ConfigModel>(backend);
  model->load();
  model->observeBackend();
  // The folder "none" doesn't exist, so the file can't be written.
  EXPECT_EQ(backend->exportBackup(folder / "none/x").result().error(),
            SettingsError::serverError(2));
  ASSERT_TRUE(backend->exportBackup(folder / "x").result());
  model->set("theme", "moon_dark");
  model->flush();
  // The model isn't loaded again after this. It sees the old theme only because the import is
  // announced to those who observe the backend.
  EXPECT_EQ(backend->importBackup(folder / "x").result()->importedCount, 1);
  EXPECT_EQ(model->string("theme"), "moon_light");
}

TEST_F(FakeBackendTest, ReadsWordLists) {
  const std::string path = folder / "WORDS.TXT";
  platform::write_file_atomically(path, "hello\nworld\n");
  const auto english = backend->previewWordList(path);
  EXPECT_EQ(english.result()->format, "english_text");
  EXPECT_EQ(english.result()->read, 2);
  // One line that isn't ASCII turns the whole list from English to Chinese.
  platform::write_file_atomically(path, "hello\nworld\n~你好\n");
  EXPECT_EQ(backend->previewWordList(path).result()->language, "zh");
  const auto lists = backend->importWordList(path);
  ASSERT_TRUE(lists.result());
  EXPECT_THAT(*backend->guessedReadings(lists.result()->front().id).result(),
              ElementsAre(GuessedReading{"你好", "a li"}));
  // The file name is already in the store, and the refusal names the list that has it.
  const auto again = backend->importWordList(path);
  EXPECT_EQ(again.result().error().refusal()->code, 0x20000007);
  EXPECT_EQ(again.result().error().refusal()->existingName, "WORDS");
}

TEST_F(FakeBackendTest, KeepsOwnWords) {
  // JSON turns each \n into a line break. The second line repeats the first, and the third gives
  // one syllable for two characters.
  const JSONValue added = words(R"({"operation":"add_words","text":"你好\n你好\n你好 ni"})");
  std::vector<std::string> statuses;
  for (const JSONValue& line : *added.member("lines")->arrayValue()) {
    statuses.push_back(line.text("status"));
  }
  EXPECT_THAT(statuses, ElementsAre("added", "repeated", "invalid"));
  EXPECT_EQ(backend->myWordStore.front().syllables, "x x");
  std::string many;
  // The doubled backslash leaves \n for the JSON parser, which makes 101 lines of it, more than
  // are taken at once.
  for (int i = 0; i < 101; ++i) many += "a\\n";
  EXPECT_EQ(words(R"({"operation":"preview_words","text":")" + many + "\"}")
                .member("error_code")
                ->intValue(),
            0x2000000A);
  const std::string word = R"("word":{"language":"zh","text":"你好","syllables":"x x"})";
  words(R"({"operation":"set_reading","pinyin":"ni hao",)" + word + "}");
  // The query matches the start of "nihao", the new reading without its space.
  EXPECT_EQ(
      words(R"({"operation":"query_words","query":"niha","limit":9})").member("total")->intValue(),
      1);
}

TEST_F(FakeBackendTest, AsksForConsentAndForgetsADeletedPlugin) {
  FakePlugin plugin;
  plugin.id = "mine";
  backend->pluginStore.plugins = {plugin};
  backend->pluginStore.waits = 2;
  const auto confirm = plugins.start("confirm", {{"id", "mine"}});
  EXPECT_THAT(states(*confirm.result(), 4), ElementsAre("waiting", "waiting", "done", "done"));
  // The plugin is chosen in the settings first, to show that deleting it also clears that choice.
  backend->config = backend->config.setting(ConfigKey("plugins.rank").path, "mine");
  EXPECT_TRUE(plugins.start("delete", {{"id", "mine"}}).result());
  EXPECT_EQ(*backend->config.value(ConfigKey("plugins.rank").path), JSONValue(""));
  EXPECT_EQ(*plugins.job(99).result().error().refusal(), (PluginError{"no_job", ""}));
}

TEST_F(FakeBackendTest, PluginClientReadsAllPagesAndChecksAnswers) {
  const auto script = [&](const char* answer) {
    backend->scriptAnswer(ControlRequestKind::plugin, json(answer));
  };
  script(R"({"ok":true,"plugins":[{"id":"a"}],"more":true,"next":1})");
  script(
      R"({"ok":true,"plugins":[{"name":"x"},{"id":"b","declares":["voice",3]}],"more":true,"next":3})");
  // This page promises more but names the same next position as the one before. The client has to
  // stop here instead of asking forever. Of the four rows, the one without an id is dropped, which
  // leaves three.
  script(R"({"ok":true,"plugins":[{"id":"c"}],"more":true,"next":3})");
  const auto rows = plugins.list();
  ASSERT_TRUE(rows.result());
  EXPECT_EQ(rows.result()->size(), 3u);
  EXPECT_EQ(backend->requests.size(), 3u);
  script(R"({"ok":"yes"})");
  EXPECT_EQ(*plugins.ask("reload").result().error().error(),
            SettingsError::malformedReply("no \"ok\" in the answer"));
  script(R"({"ok":false})");
  EXPECT_EQ(*plugins.ask("reload").result().error().refusal(), (PluginError{"failed", ""}));
  // No scripted answer is left, so this one comes from the fake itself.
  EXPECT_EQ(*plugins.start("reload", {}).result().error().error(),
            SettingsError::malformedReply("no job in the answer"));
}

}  // namespace
}  // namespace kolva::settings
