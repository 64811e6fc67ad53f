/*
 * Runs a `ConfigStore` against real files in a temporary folder that also serves as the user data
 * folder. The fixture holds one store and the results of the last call, and a test plays a restart
 * by starting a second store on the same file. The cases cover what a start accepts, what a change
 * may do to the file, how former documents are completed, and how skins behave across builds and
 * restarts. One of them kills a forked child in the middle of saving, so the file needs POSIX
 * processes and pipes.
 */
#include "engine/config/config_store.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "engine/skins/skin_status.h"
#include "engine/skins/test_pictures.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using kolva::platform::read_file;
using kolva::platform::write_file_atomically;
using nlohmann::json;

constexpr char kPackageSettings[] = KOLVA_TEST_DATA "/default.json";
constexpr char kThemes[] = KOLVA_TEST_DATA "/themes.json";

class ConfigStoreTest : public testing::Test {
 protected:
  // The problems log goes there too.
  ConfigStoreTest() { set_user_data_dir(folder.path()); }
  // The body runs before the members are destroyed, so the data folder setting is reset while
  // `folder` still exists.
  ~ConfigStoreTest() override { set_user_data_dir(""); }

  // Takes the store as an argument so that a test can start another one on the same `user_file`.
  // The results land in the fixture's `config`, `error` and `failure`.
  bool start(ConfigStore* started) {
    return started->initialize(kPackageSettings, user_file, kThemes, &config, &error, &failure);
  }
  // Prepares and commits in one step. A change refused while preparing leaves `config` as it was.
  bool change(const std::vector<ConfigMutation>& mutations) {
    PreparedConfigUpdate update;
    if (!store.prepare_update(mutations, &update, &error)) return false;
    config = update.config;
    return store.commit_update(update, &error);
  }
  bool patch(const std::string& text) { return change({{UserConfigMutationKind::Patch, text}}); }
  // Reads up to 1 MiB, well above the store's own limit, so a file that grew too long would show.
  // An unreadable file gives an empty string.
  std::string file_text() const {
    std::string text;
    read_file(user_file, 1 << 20, &text);
    return text;
  }

  // Declared before `user_file`, whose initializer uses it.
  kolva::platform::TestFolder folder;
  std::string user_file = folder / "default.json";
  ConfigStore store;
  std::shared_ptr<const Config> config;
  uint64_t error = 0;
  ConfigStoreFailure failure = ConfigStoreFailure::none;
};

TEST_F(ConfigStoreTest, KeepsTheUsersValueAndUsesOneWithinTheLimits) {
  ASSERT_TRUE(start(&store));
  ASSERT_TRUE(patch(R"({"style":{"font_point":99}})"));
  // The limit applies to the configuration in use, while the file keeps the 99 that the user
  // wrote.
  EXPECT_EQ(json::parse(config->to_runtime_json())["style"]["font_point"], 72);
  // The exact text shows that no package defaults slip into the user's file, and that it ends in a
  // line feed.
  EXPECT_EQ(file_text(), "{\n    \"style\": {\n        \"font_point\": 99\n    }\n}\n");
}

TEST_F(ConfigStoreTest, AppliesChangesInOrder) {
  ASSERT_TRUE(start(&store));
  ASSERT_TRUE(
      change({{UserConfigMutationKind::Replace, R"({"style":{"font_point":20},"theme":"x"})"},
              {UserConfigMutationKind::Patch, R"({"theme":null,"style":{"a":[1]}})"}}));
  // The patch removes the theme through its null and adds to the style object that the replacement
  // had just set.
  EXPECT_EQ(json::parse(file_text()), json::parse(R"({"style":{"font_point":20,"a":[1]}})"));
}

TEST_F(ConfigStoreTest, StartsOnlyWithADocument) {
  const auto settings_of = [](size_t bytes) {
    // The quotes, braces and key take 8 bytes, so the document is exactly `bytes` long: 65536 is
    // the last length that starts, 65537 the first that does not.
    return R"({"a":")" + std::string(bytes - 8, 'x') + R"("})";
  };
  // In the last case the object adds one level to the 64 arrays, which makes 65 and passes the
  // limit by one.
  const struct {
    std::string text;
    int error;
  } cases[] = {
      {R"({ "a" : 1 })", 0},
      {settings_of(65536), 0},
      {settings_of(65537), EFBIG},
      {"[]", EILSEQ},
      {R"({"a":1,})", EILSEQ},
      {"", EILSEQ},
      {R"({"a":)" + std::string(64, '[') + std::string(64, ']') + "}", EILSEQ},
  };
  for (const auto& c : cases) {
    ASSERT_TRUE(write_file_atomically(user_file, c.text));
    // A new store for each case, so nothing accepted earlier can hide a failure.
    ConfigStore fresh;
    EXPECT_EQ(start(&fresh), c.error == 0) << c.text.substr(0, 20);
    EXPECT_EQ(error, static_cast<uint64_t>(c.error)) << c.text.substr(0, 20);
    EXPECT_EQ(failure == ConfigStoreFailure::user_settings, c.error != 0);
  }
  // A path whose folder does not exist counts as no settings yet, whereas a folder in place of the
  // file is an error.
  user_file = folder / "missing/default.json";
  EXPECT_TRUE(start(&store));
  user_file = folder.path();
  EXPECT_FALSE(start(&store));
  EXPECT_EQ(error, static_cast<uint64_t>(EISDIR));
}

TEST_F(ConfigStoreTest, RefusesWhatTheNextStartCouldNotRead) {
  ASSERT_TRUE(start(&store));
  // With 40000 bytes saved, the 30000 of the first case below exceed the limit together, though
  // each would fit alone.
  ASSERT_TRUE(patch(R"({"theme":"moon_dark","filler":")" + std::string(40000, 'x') + "\"}"));
  const std::string saved = file_text();

  // These 64000 brackets stay below the length limit, so it is the depth that gets them refused.
  const std::string deep = std::string(32000, '[') + std::string(32000, ']');
  // In the last case a line feed is expected right after the bracket, which shows that the rest of
  // the parser's message, and with it the user's text, stays out of the log.
  const struct {
    ConfigMutation change;
    int error;
    const char* problem;
  } cases[] = {
      {{UserConfigMutationKind::Patch, R"({"more":")" + std::string(30000, 'x') + "\"}"},
       EFBIG,
       "the new settings are longer than 65536 bytes"},
      {{UserConfigMutationKind::Patch, "{\"deep\":" + deep + "}"},
       EILSEQ,
       "the new settings are nested too deeply"},
      {{UserConfigMutationKind::Replace, "[]"}, EILSEQ, "the new settings are not a JSON object"},
      {{UserConfigMutationKind::Patch, R"({"secret")"},
       EILSEQ,
       "the new settings are not valid JSON: [json.exception.parse_error.101]\n"},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(change({c.change}));
    EXPECT_EQ(error, static_cast<uint64_t>(c.error)) << c.problem;
    std::string log;
    // The log grows from case to case. Each case expects a different message, so a match cannot
    // come from an earlier one.
    EXPECT_TRUE(read_file(folder / "logs/problems.log", 1 << 20, &log));
    EXPECT_NE(log.find(c.problem), std::string::npos) << log;
  }
  EXPECT_EQ(file_text(), saved);
  ConfigStore next;
  ASSERT_TRUE(start(&next));
  EXPECT_EQ(config->theme, "moon_dark");
}

TEST_F(ConfigStoreTest, CarriesFormerDocumentsForward) {
  Config defaults;
  // The 77 expected below can then be traced to `defaults`, the argument.
  defaults.context.rank = 77;
  // `added` is what the engine gets on top of the document. An empty context object already counts
  // as a choice, and so does a length under one of the former names.
  const struct {
    const char* document;
    const char* added;  // as a merge patch
  } cases[] = {
      {R"({"schema":{"version":"1.2"},"context":{}})", "{}"},
      {R"({"schema":{"version":"1.2"},"learning":{"translator_context_chars":1}})", "{}"},
      {R"({"schema":{"version":"1.2"}})",
       R"({"context":{"rank":77,"compose":128,"next":256,"translate":32}})"},
      {R"({"vexa":{"context_chars":9}})", R"({"schema":{"version":"1.4"},"learning":{}})"},
      {R"({"schema":3})", R"({"schema":{"version":"1.4"},"learning":{},
           "context":{"rank":77,"compose":128,"next":256,"translate":32}})"},
  };
  for (const auto& c : cases) {
    json expected = json::parse(c.document);
    expected.merge_patch(json::parse(c.added));
    EXPECT_EQ(json::parse(ConfigStore::engine_user_json(defaults, c.document)), expected);
  }
  EXPECT_EQ(ConfigStore::engine_user_json(defaults, "[1"), "[1");
}

TEST_F(ConfigStoreTest, AKillDuringASaveLeavesAWholeFile) {
  ASSERT_TRUE(start(&store));
  // Both are prepared from the same starting document, so each holds one filler and the two texts
  // differ throughout.
  PreparedConfigUpdate updates[2];
  for (const char letter : {'a', 'b'}) {
    const std::string filler(50000, letter);
    ASSERT_TRUE(
        store.prepare_update({{UserConfigMutationKind::Patch, "{\"filler\":\"" + filler + "\"}"}},
                             &updates[letter - 'a'], &error));
  }
  // Puts one of the two known texts in place before the first kill.
  ASSERT_TRUE(store.commit_update(updates[0], &error));

  for (int kills = 0; kills < 200; ++kills) {
    int saving[2];
    ASSERT_EQ(pipe(saving), 0);
    const pid_t child = fork();
    if (child == 0) {
      // Each child inherits a store that holds `updates[0]`. Starting with index 1 makes its first
      // commit a real write, where index 0 would compare as equal and write nothing.
      for (int i = 1;; ++i) {
        // `_exit` ends the child without running the test program's own cleanup. The parent sees a
        // normal exit instead of a signal, so a failed save fails the test.
        if (write(saving[1], "x", 1) != 1 || !store.commit_update(updates[i % 2], &error)) _exit(1);
      }
    }
    close(saving[1]);
    char byte = 0;
    // Waits until the child is about to save, so the kill does not fall into its start.
    ASSERT_EQ(read(saving[0], &byte, 1), 1);
    // The pauses run 0, 37, 74 and so on up to 1998 microseconds, then wrap to 35. As 37 and 2000
    // share no factor, all 200 differ.
    usleep(kills * 37 % 2000);  // another moment of the save each time
    kill(child, SIGKILL);
    int status = 0;
    waitpid(child, &status, 0);
    close(saving[0]);
    ASSERT_TRUE(WIFSIGNALED(status)) << status;
    // Read after `waitpid`, when the child can no longer write.
    const std::string left = file_text();
    ASSERT_TRUE(left == updates[0].user_settings + "\n" || left == updates[1].user_settings + "\n")
        << left.size();
  }
  ConfigStore next;
  EXPECT_TRUE(start(&next));
}

TEST_F(ConfigStoreTest, DressesTheWindowAndKeepsTheLookOfASkinThatBreaks) {
  const std::string skin = folder / "skins/ink";
  std::filesystem::create_directories(skin);
  // The temporary stream closes at the end of the statement, so the next build finds the complete
  // file.
  const auto write = [&](const char* color) {
    std::ofstream(skin + "/skin.json") << R"({"schema_version":1,"name":"墨","candidate":)"
                                       << R"({"colors":{"text":")" << color << "\"}}}";
  };
  const auto text_color = [&] { return config->color_schemes.at(config->theme).text_color; };
  const auto status = [&] {
    std::string text;
    read_file(local_data_path("skin_status.json"), 1 << 20, &text);
    return json::parse(text);
  };
  write("#010203");
  ASSERT_TRUE(start(&store));
  ASSERT_TRUE(patch(R"({"skin":"ink"})"));
  EXPECT_TRUE(config->skin_applied);
  // The scheme stores blue in the high byte and red in the low one, so #010203 reads as 0x030201.
  EXPECT_EQ(text_color(), 0x030201);
  EXPECT_TRUE(status()["ok"]);

  write("no colour");
  // An empty patch leaves the document alone, but preparing it still builds a configuration and so
  // reads the broken skin.
  ASSERT_TRUE(patch("{}"));
  EXPECT_EQ(text_color(), 0x030201);
  EXPECT_FALSE(status()["ok"]);
  EXPECT_TRUE(status()["using_last_good"]);

  ASSERT_TRUE(patch(R"({"skin":""})"));
  EXPECT_FALSE(config->skin_applied);
  EXPECT_EQ(status()["id"], "");
}

TEST_F(ConfigStoreTest, LeavesOutThePicturesThatEndedTheProgram) {
  const std::string skin = folder / "skins/ink/";
  std::filesystem::create_directories(skin);
  std::ofstream(skin + "a.png") << plain_png(3, 2, "1234");
  std::ofstream(skin + "skin.json") << R"({"schema_version":1,"name":"墨","candidate":{
      "colors":{"background":"#00000080"},"background_image":{"src":"a.png","slice":[0,0,0,0]}}})";
  std::string checked;
  // Clears `checked` first, so that an empty string afterwards means the image check was not
  // called.
  const auto restart = [&](ConfigStore* started) {
    checked.clear();
    started->set_skin_image_check([&](const SkinPackage& package, std::string*) {
      checked = package.image_signature;
      return true;
    });
    return start(started);
  };
  std::ofstream(user_file) << R"({"skin":"ink"})";
  ASSERT_TRUE(restart(&store));
  ASSERT_NE(checked, "");
  EXPECT_TRUE(config->skin_package->horizontal.background_image);

  const std::string marker = local_data_path("skin_loading");
  // Stands in for a program that ended while it loaded these pictures: the marker still names
  // their signature.
  std::ofstream(marker) << checked;
  ConfigStore after_crash;
  ASSERT_TRUE(restart(&after_crash));
  EXPECT_EQ(checked, "");
  const SkinPackage& bare = *config->skin_package;
  EXPECT_TRUE(bare.images_disabled);
  EXPECT_FALSE(bare.horizontal.background_image);
  // Without its picture the half transparent black becomes opaque, as if laid over white: 255 *
  // (255 - 128) / 255 = 127.
  EXPECT_EQ(bare.horizontal.colors.background, (SkinColor{127, 127, 127, 255}));
  SkinStatus status;
  ASSERT_TRUE(read_skin_status(local_data_path("skin_status.json"), &status));
  EXPECT_TRUE(status.ok && status.images_disabled);

  // The bytes stay the same and just the write time moves, which is enough for the pictures to be
  // tried again. A full hour rules out two equal time stamps.
  std::filesystem::last_write_time(
      skin + "a.png", std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
  ConfigStore after_repair;
  ASSERT_TRUE(restart(&after_repair));
  EXPECT_NE(checked, "");
  EXPECT_FALSE(config->skin_package->images_disabled);
}

}  // namespace
}  // namespace mivora
