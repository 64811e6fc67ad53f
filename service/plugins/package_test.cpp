// A plugin's folder: its manifest, digest, program and consent.

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "platform/files.h"
#include "platform/json.h"
#include "platform/test_folder.h"
#include "service/plugins/consents.h"
#include "service/plugins/manifest.h"
#include "service/plugins/package_digest.h"
#include "service/plugins/program_check.h"

namespace mivora::plugin {
namespace {

using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;

// Gives each test a plugin folder "good/" inside its own temporary folder. The methods share
// manifest_: refusal() writes plugin.json and loads it there, so a test that needs a filled
// manifest calls refusal({}) first and then changes fields of the result.
class PluginPackageTest : public testing::Test {
 protected:
  void SetUp() override { std::filesystem::create_directory(folder_); }

  // The ASSERT leaves only this function when it fails; the test that called it goes on.
  void write(const std::string& name, const std::string& text) {
    std::filesystem::create_directories(std::filesystem::path(folder_ + name).parent_path());
    ASSERT_TRUE(kolva::platform::write_file_atomically(folder_ + name, text));
  }

  // Why the manifest is refused when `change` is merged into a good one.
  std::string refusal(const json& change) {
    // The smallest document that these tests treat as good. A change replaces single keys of it,
    // so an error comes from the changed key and not from a missing one.
    json document = {{"protocol", 0},
                     {"name", "N"},
                     {"version", "1"},
                     {"command", {"python3", "main.py"}},
                     {"capabilities", {"rank"}}};
    // refusal({}) passes a JSON null. Merging that would replace the whole document with null,
    // since a patch that is no object takes the place of its target.
    if (change.is_object()) document.merge_patch(change);
    write("plugin.json", document.dump());
    std::string error;
    return load_manifest(plugins_.path(), "good", &manifest_, &error) ? "" : error;
  }

  // Must stay above folder_, whose initializer uses it; members are built in the order of their
  // declaration.
  const kolva::platform::TestFolder plugins_;
  // The slash at the end is needed, because write() joins the folder and the name as plain
  // strings.
  const std::string folder_ = plugins_ / "good/";
  Manifest manifest_;
};

TEST_F(PluginPackageTest, ReadsAManifestOrSaysWhatIsWrong) {
  const std::string covered = "does not cover";
  // Two of the commands below point into this folder, which the digest leaves out. They have to be
  // refused, since the program could change without changing the digest.
  write("__pycache__/x.pyc", "");
  // Each pair holds a change and a part of the expected error; an empty text means that the
  // manifest is accepted.
  std::pair<json, std::string> cases[] = {
      {{}, ""},
      {{{"protocol", 0.0}}, "\"protocol\" must be 0"},
      {{{"name", ""}}, "\"name\" is empty or too long"},
      {{{"name", std::string(257, 'a')}}, "\"name\" is empty or too long"},
      {{{"description", ""}}, ""},
      {{{"command", json::array()}}, "\"command\" must be a list of strings"},
      {{{"command", {""}}}, "\"command\" names no program"},
      {{{"command", {"python3", "__pycache__/x.pyc"}}}, covered},
      {{{"command", {"python3", "./a/../__pycache__"}}}, covered},
      {{{"command_macos", "x"}}, "\"command_macos\" must be a list of strings"},
      {{{"capabilities", {"rank", "sing"}}}, "\"capabilities\" must list"},
      {{{"capabilities", {"voice"}}}, "\"voice\" must be an object"},
      {{{"capabilities", {"voice"}}, {"voice", {{"mode", "stream"}, {"max_seconds", 30.0}}}},
       "\"voice.max_seconds\" must be a whole number from 5 to 300"},
      {{{"capabilities", {"voice"}}, {"voice", {{"mode", "final"}, {"rtf", 3.01}}}},
       "\"voice.rtf\" must be a number from 0 to 3"},
      {{{"capabilities", {"translate"}}, {"translate", {{"sources", {"ZH"}}}}},
       "\"translate.sources\" must list"},
      {{{"combine", "ADD"}}, "\"combine\" must be"},
      {{{"env", {{"A", 1}}}}, "\"env\" must be an object of strings"},
      {{{"env", {{"LD_PRELOAD", "x"}}}}, "\"env\" must not set LD_ variables"},
      {{{"env", {{"A", std::string(2000, 'x')}}}}, "too long to show whole"}};
  for (const auto& [change, expected] : cases) {
    // HasSubstr("") matches any error, so this line alone would let a refused manifest pass where
    // none is expected. The comparison of emptiness below catches that case.
    EXPECT_THAT(refusal(change), HasSubstr(expected)) << change;
    EXPECT_EQ(refusal(change).empty(), expected.empty()) << change;
  }
  // Only "mode" is given for the voice, so the timeout and the rtf checked next are the defaults.
  EXPECT_EQ(refusal({{"capabilities", {"voice", "rank"}}, {"voice", {{"mode", "stream"}}}}), "");
  EXPECT_EQ(manifest_.voice.timeout_ms, 10000);
  EXPECT_EQ(manifest_.voice.rtf, 0.5);
  // One flag for each known capability at a fixed place, whatever the order in the manifest:
  // "voice" and "rank" set two of the five.
  EXPECT_THAT(manifest_.offers, ElementsAre(false, true, false, false, true));

  // The length is passed because the text contains zero bytes, at which a plain C string would
  // end.
  write("plugin.json", std::string("{\0}\0", 4));
  std::string error;
  EXPECT_FALSE(load_manifest(plugins_.path(), "good", &manifest_, &error));
  EXPECT_THAT(error, HasSubstr("looks like UTF-16"));
  // The byte C4 opens a two-byte character in UTF-8, but E3 cannot continue it, so the file is no
  // valid UTF-8.
  write("plugin.json", "{\"name\":\"\xC4\xE3\"}");
  EXPECT_FALSE(load_manifest(plugins_.path(), "good", &manifest_, &error));
  EXPECT_THAT(error, HasSubstr("legacy code page"));
  // Puts a good manifest back, so that the link made next leads to a folder that loads under its
  // own name and fails only for being a link.
  EXPECT_EQ(refusal({}), "");
  std::filesystem::create_directory_symlink(folder_, plugins_ / "linked");
  EXPECT_FALSE(load_manifest(plugins_.path(), "linked", &manifest_, &error));
  EXPECT_THAT(list_plugin_ids(plugins_.path()), ElementsAre("good"));
}

TEST(PluginCommandLine, ShowsArgumentsAsTheyAreTold) {
  // The first argument "x" gives way to the program's path. Quotes appear where an argument is
  // empty or has a blank, a quote or a backslash, and the last two get a backslash in front.
  EXPECT_EQ(command_line("/a", {"x", "b", "c d", "", "e\"f", "g \\"}),
            R"("/a" b "c d" "" "e\"f" "g \\")");
}

TEST_F(PluginPackageTest, DigestsWhatCountsAndNothingElse) {
  write("a", "");
  // The fixed digest of a folder with one empty file "a". It pins the format: a digest that came
  // out differently would no longer match consents given earlier.
  const std::string one_file = "7b771da26f8c94f907df04fea75b0529881e98710a09363a15483f352a571620";
  EXPECT_EQ(plugin_package_digest(folder_).sha256, one_file);
  write("__pycache__/x", "x");
  write(".DS_Store", "x");
  EXPECT_EQ(plugin_package_digest(folder_).sha256, one_file);
  write("b/c", "x");
  const std::string two_files = plugin_package_digest(folder_).sha256;
  EXPECT_NE(two_files, one_file);
  // The name and the size stay the same here, so only the content can make the difference.
  write("b/c", "y");
  EXPECT_NE(plugin_package_digest(folder_).sha256, two_files);
  write("plugin.json", "{}");
  EXPECT_EQ(plugin_package_digest(folder_).manifest_text, "{}");
  // The callback answers true at its first call, so the digest ends early and says so.
  EXPECT_TRUE(plugin_package_digest(folder_, [] { return true; }).stopped);

  // The name only begins like one that is left out. The refusal shows that ".DS_Store" is compared
  // whole and not as a prefix.
  std::filesystem::create_symlink("a", folder_ + ".DS_Store2");
  EXPECT_THAT(plugin_package_digest(folder_).error, HasSubstr("a symbolic link is not allowed"));
  EXPECT_EQ(plugin_package_digest(plugins_ / "none").error, "the folder does not exist");
}

TEST_F(PluginPackageTest, RunsOnlyProgramsOfThisSystem) {
  // Fills manifest_, whose command is then replaced in memory for each case; the file on disk
  // keeps the good one.
  EXPECT_EQ(refusal({}), "");
  std::string program;
  std::string error;
  write("run", "#!/bin/sh\n");
  manifest_.command = {"./run"};
  EXPECT_FALSE(resolve_command(manifest_, "", &program, &error));
  EXPECT_THAT(error, HasSubstr("the program is not executable"));
  // With the permission in place the script is still refused, now for its "#!" line: the manifest
  // has to name the interpreter as the program.
  ASSERT_EQ(::chmod((folder_ + "run").c_str(), 0755), 0);
  EXPECT_FALSE(resolve_command(manifest_, "", &program, &error));
  EXPECT_THAT(error, HasSubstr("name the interpreter"));
  manifest_.command = {"cat"};
  EXPECT_TRUE(resolve_command(manifest_, "", &program, &error));
  EXPECT_EQ(program, "/usr/bin/cat");
  EXPECT_TRUE(resolve_command(manifest_, "/usr/bin/", &program, &error));
  EXPECT_EQ(program, "/bin/cat");
  manifest_.command = {"no-such-program"};
  EXPECT_FALSE(resolve_command(manifest_, "", &program, &error));
  EXPECT_EQ(error, "program not found: no-such-program");
  EXPECT_EQ(program_signature("/bin/cat").state, "apple");
}

TEST_F(PluginPackageTest, NeedsANewConsentForEachChange) {
  // All three inputs are given, the machine's id among them, so the result is the same everywhere
  // and can be compared with a fixed value.
  EXPECT_EQ(consent_hash("7b771da26f8c94f907df04fea75b0529881e98710a09363a15483f352a571620",
                         "/usr/bin/python3", "00112233-4455-6677-8899-aabbccddeeff"),
            "21dba7a8230cf71f7bbeb945f5d6ffdc49a73778336e74e8171908fdab4cb8a6");
  // Without the third argument the hash depends on this machine's id, and the rest of the test
  // cannot work where there is none.
  if (consent_hash("x", "y").empty()) GTEST_SKIP() << "this machine has no id";
  EXPECT_EQ(refusal({}), "");
  const std::string file = plugins_ / "consents.json";
  std::string program;
  std::string reason;
  // No consent file exists yet; revoking what was never granted counts as success.
  EXPECT_TRUE(revoke_consent(file, "good"));
  EXPECT_FALSE(consent_granted(file, manifest_, &program, &reason));
  ASSERT_TRUE(grant_consent(file, manifest_, "/bin/cat"));
  EXPECT_TRUE(consent_granted(file, manifest_, &program, &reason));
  EXPECT_EQ(program, "/bin/cat");

  const std::string hash = read_consents(file)["good"].hash;
  // An acknowledgement is tied to the hash of the consent, so one for another hash is turned down.
  EXPECT_FALSE(grant_voice_ack(file, "good", "other"));
  EXPECT_TRUE(grant_voice_ack(file, "good", hash));
  EXPECT_TRUE(voice_acknowledged(file, "good", hash));
  // Granting the same content and program again gives the same hash, and the acknowledgement
  // outlives it.
  ASSERT_TRUE(grant_consent(file, manifest_, "/bin/cat"));
  EXPECT_TRUE(voice_acknowledged(file, "good", hash));

  write("main.py", "changed");
  // consent_may_match() still says yes after the change to main.py, while consent_granted()
  // notices it. A yes from the first is therefore no permission to run.
  EXPECT_TRUE(consent_may_match(file, manifest_, &reason));
  EXPECT_FALSE(consent_granted(file, manifest_, &program, &reason));

  // A file that can't be understood may still hold the consent.
  std::string text;
  ASSERT_TRUE(kolva::platform::read_file(file, 1 << 20, &text));
  // The comma behind the document makes it invalid JSON. Revoking must then report failure instead
  // of claiming that the consent is gone.
  ASSERT_TRUE(kolva::platform::write_file_atomically(file, text + ","));
  EXPECT_FALSE(revoke_consent(file, "good"));
  ASSERT_TRUE(kolva::platform::write_file_atomically(file, text));
  EXPECT_TRUE(revoke_consent(file, "good"));
  EXPECT_TRUE(read_consents(file).empty());
}

}  // namespace
}  // namespace mivora::plugin
