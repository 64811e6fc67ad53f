// The whole tool, with the syllables and schemes that come with the program.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "formats/zip.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/ordered_json.h"
#include "platform/test_folder.h"
#include "tools/scheme/commands.h"

namespace mivora::scheme_tool {
namespace {

using kolva::platform::OrderedJson;
using testing::ElementsAre;
using testing::HasSubstr;
using Files = std::vector<std::pair<std::string, std::string>>;

// Its id, "my-pack", decides the folder and the ref "custom:my-pack" that the tests look for,
// whatever the archive is called. The zero initials are spelled out as two keys each, such as
// "ang" as "ah".
constexpr char kLayout[] = R"({"schema_version": 1, "kind": "shuangpin", "id": "my-pack",
    "name": "我的", "shuangpin": {"alphabet": "abcdefghijklmnopqrstuvwxyz",
    "initials": {"zh": "v", "ch": "i", "sh": "u"}, "finals": {"ai": "d", "an": "j", "ang": "h",
    "ao": "c", "ei": "w", "en": "f", "eng": "g", "ia": "x", "ian": "m", "iang": "l", "iao": "n",
    "ie": "p", "in": "b", "ing": "k", "iong": "s", "iu": "q", "o": "o", "ong": "s", "ou": "z",
    "ua": "x", "uai": "k", "uan": "r", "uang": "l", "ui": "v", "un": "y", "uo": "o", "v": "v",
    "ve": "t"}, "zero_initials": {"a": "aa", "ai": "ai", "an": "an", "ang": "ah", "ao": "ao",
    "e": "ee", "ei": "ei", "en": "en", "eng": "eg", "er": "er", "o": "oo", "ou": "ou"}}})";
// Names a table, chars.tsv, that must lie beside the manifest; the tests leave it out to get a
// pack that is refused. Codes have at most two keys of "a" and "b", so "ab" and "b" fit.
constexpr char kCodes[] = R"({"schema_version": 1, "kind": "aux_code", "id": "codes",
    "name": "码", "aux_code": {"alphabet": "ab", "max_code_len": 2, "data": "chars.tsv"}})";

// Gives each test a home of its own, so that packs, trash and notes about checks start empty.
// Tests talk to the tool as its user does, by arguments, and look at the printed JSON and at the
// files below folder_.
class SchemeToolTest : public testing::Test {
 protected:
  SchemeToolTest() {
    ::setenv("KOLVA_HOME", folder_.path().c_str(), 1);
    set_data_dir(KOLVA_TEST_DATA);
    set_user_data_dir(user_);
  }
  // The folders and the variable belong to the whole process, so they are reset here; otherwise
  // the next test would look into a folder that is gone.
  ~SchemeToolTest() override {
    set_data_dir("");
    set_user_data_dir("");
    ::unsetenv("KOLVA_HOME");
  }

  // Runs the tool within this process. Both outputs are emptied first, so out_ and err_ hold only
  // what the last call said.
  int run(const std::vector<std::string>& arguments) {
    out_.clear();
    err_.clear();
    return scheme_tool::run(arguments, {[this](const std::string& text) { out_ += text; },
                                        [this](const std::string& text) { err_ += text; }});
  }
  // For commands that print one JSON value. It also checks the rule that the exit status is 0 when
  // "ok" is true and 1 otherwise, so a test that expects a refusal needs no status check of its
  // own.
  OrderedJson answer(const std::vector<std::string>& arguments) {
    const int status = run(arguments);
    OrderedJson value = OrderedJson::parse(out_);
    EXPECT_EQ(status, value["ok"] == true ? 0 : 1) << out_;
    return value;
  }
  // Returns the full path of the archive, ready to be an argument. The files go in with their
  // names as given, even one like "../x".
  std::string zip(const std::string& name, const Files& files) {
    ZipWriter archive;
    for (const auto& [file, text] : files) archive.add(file, text);
    write(name, archive.finish());
    return folder_ / name;
  }
  // Makes the folders on the way first. ASSERT_TRUE leaves only this helper when it fails; the
  // test itself goes on with the failure noted.
  void write(const std::string& name, const std::string& text) {
    const std::string path = folder_ / name;
    kolva::platform::create_directories(path.substr(0, path.rfind('/')));
    ASSERT_TRUE(kolva::platform::write_file_atomically(path, text)) << path;
  }
  // A file that cannot be read fails the test here. That is why comparing the result with "" is
  // enough to show that an empty file exists.
  std::string read(const std::string& name) {
    std::string text;
    EXPECT_TRUE(kolva::platform::read_file(folder_ / name, 1 << 20, &text)) << name;
    return text;
  }
  std::vector<std::string> names_in(const std::string& folder) {
    std::vector<kolva::platform::DirectoryEntry> entries;
    kolva::platform::list_directory(folder_ / folder, &entries);
    std::vector<std::string> names;
    for (const auto& entry : entries) names.push_back(entry.name);
    return names;
  }
  // Asks the tool anew, which overwrites out_ and err_. "missing" is this helper's own word for a
  // ref that is not in the list.
  std::string state(const std::string& kind, const std::string& ref) {
    const OrderedJson all = answer({"list"});
    for (const OrderedJson& entry : all[kind]) {
      if (entry["ref"] == ref) return entry["state"];
    }
    return "missing";
  }

  // Must stay the first member: user_ is built from it, and members are initialized in the order
  // of their declaration.
  const kolva::platform::TestFolder folder_;
  const std::string user_ = folder_ / "user";
  // Relative to folder_, because write, read and names_in put folder_ in front themselves.
  const std::string packs_ = "user/schemes/shuangpin";
  std::string out_;
  std::string err_;
};

TEST_F(SchemeToolTest, ImportsUnderAnotherNameOrInPlaceOfTheOldPack) {
  // The archive's name differs from the id on purpose, and a/b.txt is a file that a layout has no
  // use for: it is reported, not refused.
  const std::string file = zip("my-pack (1).zip", {{"scheme.json", kLayout}, {"a/b.txt", ""}});
  OrderedJson result = answer({"import", file});
  EXPECT_EQ(result["ref"], "custom:my-pack");
  EXPECT_EQ(result["ignored_files"], OrderedJson({"a/b.txt"}));
  EXPECT_EQ(state("shuangpin", "custom:my-pack"), "ok");

  // The same id again, without a word on what to do about it: nothing is installed, and the answer
  // offers the next free id.
  result = answer({"import", file});
  EXPECT_EQ(result["id_taken"], true);
  EXPECT_EQ(result["error_key"], "scheme.import_exists");
  EXPECT_EQ(result["free_id"], "my-pack-2");

  // The option may stand before or after the file. The first call takes "my-pack-2", so the second
  // finds that taken too and goes on to 3.
  EXPECT_EQ(answer({"import", "--rename", file})["id"], "my-pack-2");
  EXPECT_EQ(answer({"import", file, "--rename"})["id"], "my-pack-3");
  // The number also goes into the name inside the stored manifest, so that the copies can be told
  // apart in a list.
  EXPECT_THAT(read(packs_ + "/my-pack-3/scheme.json"), HasSubstr("\"name\": \"我的 (3)\""));

  // An extra file marks the old pack. Where it turns up afterwards shows which of the two folders
  // went to the trash.
  write(packs_ + "/my-pack/old", "");
  EXPECT_EQ(answer({"import", "--replace", file})["replaced"], true);
  EXPECT_THAT(names_in(packs_), ElementsAre("my-pack", "my-pack-2", "my-pack-3"));
  EXPECT_EQ(read(".local/share/Trash/files/my-pack/old"), "");
  // The trash must note the place where the pack was installed, not the staging folder through
  // which it passed. The line break in the expected text makes sure that the path ends there.
  EXPECT_THAT(read(".local/share/Trash/info/my-pack.trashinfo"),
              HasSubstr("/user/schemes/shuangpin/my-pack\n"));
}

TEST_F(SchemeToolTest, RefusesWhatIsNoSoundPackAndLeavesNothingBehind) {
  // An archive of 51 entries is refused as a whole, before it matters that none of them is a
  // manifest.
  Files many;
  for (int i = 0; i < 51; ++i) many.emplace_back(std::to_string(i), "");
  const Files codes = {{"scheme.json", kCodes}};
  // An empty error stands for a pack that was unpacked and then failed its check; such an answer
  // carries a list of issues in place of a key.
  const struct {
    Files files;
    const char* error;
  } cases[] = {
      {{{"../x", ""}}, "scheme.err_zip"},
      {many, "scheme.err_zip"},
      {{{"skin.json", "{}"}}, "scheme.err_is_skin"},
      {{{"manifest.json", "{}"}}, "scheme.err_is_offline_pack"},
      {{{"a/scheme.json", kLayout}, {"b", ""}}, "scheme.err_not_package"},
      {{{"scheme.json", std::string(262145, ' ')}}, "scheme.err_too_big"},
      {{{"other/scheme.json", kLayout}}, ""},  // the folder has another id
      {codes, ""},                             // without its table
  };
  for (const auto& [files, error] : cases) {
    const OrderedJson result = answer({"import", zip("x.zip", files)});
    EXPECT_EQ(result["ok"], false) << files[0].first;
    EXPECT_EQ(result["error_key"], error) << files[0].first;
    // Exactly one of the two is filled: with a key such as "scheme.err_zip" the issues must be
    // empty, and with "" they must not be.
    EXPECT_EQ(result["issues"].empty(), *error != 0) << out_;
  }
  // Runs after all the cases, so one refused import that left a file or its staging folder is
  // enough to fail. Empty folders for the packs may remain.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(user_)) {
    EXPECT_TRUE(entry.is_directory()) << entry;
    EXPECT_NE(entry.path().filename(), ".staging");
  }
}

TEST_F(SchemeToolTest, GivesBackAPackThatAKilledImportHadSetAside) {
  // The names have the form that Staging gives to a pack set aside: "old-", a process number and a
  // time. "kept" has no folder among the packs any more, while "my-pack" has one.
  write(packs_ + "/.staging/old-1-2/kept/scheme.json", kLayout);
  write(packs_ + "/.staging/old-1-3/my-pack/old", "");
  write(packs_ + "/my-pack/scheme.json", kLayout);
  // The answer is not looked at, since the id is taken and the import itself is refused. It is
  // called because an import first settles what earlier ones left.
  answer({"import", zip("x.zip", {{"scheme.json", kLayout}})});
  // "kept" is back under the name of its folder, although its manifest has another id. For
  // "my-pack" the installed pack wins and the one set aside goes to the trash.
  EXPECT_THAT(names_in(packs_), testing::IsSupersetOf({"kept", "my-pack"}));
  EXPECT_EQ(read(packs_ + "/my-pack/scheme.json"), kLayout);
  EXPECT_EQ(read(".local/share/Trash/files/my-pack/old"), "");
}

TEST_F(SchemeToolTest, KeepsTheOldPackWhenTheTrashTakesNothing) {
  const std::string file = zip("x.zip", {{"scheme.json", kLayout}});
  answer({"import", file});
  // A file where the trash needs a folder: .local/share/Trash cannot be made, so moving anything
  // there fails.
  write(".local", "in the way");
  EXPECT_EQ(answer({"remove", "shuangpin", "custom:my-pack"})["error_key"], "scheme.err_delete");
  EXPECT_EQ(state("shuangpin", "custom:my-pack"), "ok");
  write(packs_ + "/my-pack/old", "");
  // Replacing succeeds all the same. The old pack waits in the staging folder until a later import
  // can put it into the trash.
  EXPECT_EQ(answer({"import", "--replace", file})["replaced"], true);

  std::filesystem::remove(folder_ / ".local");
  // This import is refused too, as the id is taken, but the pack that waited is dealt with first.
  answer({"import", file});  // tries again
  EXPECT_EQ(read(".local/share/Trash/files/my-pack/old"), "");
}

TEST_F(SchemeToolTest, KnowsWhetherAPackHasChangedSinceItsCheck) {
  answer({"import", zip("x.zip", {{"scheme.json", kLayout}})});
  // The content stays the same; another modification time alone makes the noted result out of
  // date.
  kolva::platform::set_modification_time(folder_ / packs_ + "/my-pack/scheme.json", 1);
  EXPECT_EQ(state("shuangpin", "custom:my-pack"), "changed");
  // A new check notes the new time, so the state is "ok" again without a new import.
  EXPECT_EQ(answer({"check", "shuangpin", "custom:my-pack"})["ok"], true);
  EXPECT_EQ(state("shuangpin", "custom:my-pack"), "ok");

  // Checked at once after the change, so the state is "failed" and not "changed".
  write(packs_ + "/my-pack/scheme.json", "{");
  EXPECT_EQ(answer({"check", "shuangpin", "custom:my-pack"})["ok"], false);
  EXPECT_EQ(state("shuangpin", "custom:my-pack"), "failed");

  // Without syllables a layout cannot be checked. The import still installs it, under its second
  // name, and the list says that no check took place; the destructor puts the folder back.
  set_data_dir(folder_ / "no syllables");
  answer({"import", zip("y.zip", {{"scheme.json", kLayout}}), "--rename"});
  EXPECT_EQ(state("shuangpin", "custom:my-pack-2"), "not_checked");
  EXPECT_EQ(state("shuangpin", "shoudao_shuangpin"), "failed");
  EXPECT_EQ(state("aux", "wubi"), "no_data");
}

TEST_F(SchemeToolTest, ExportsWhatCanBeImportedAgain) {
  const std::string file = folder_ / "out.zip";
  // The pack lies in a folder of the archive, which must have the same name as the id. A tab parts
  // each character from its code.
  const Files pack = {{"codes/scheme.json", kCodes}, {"codes/chars.tsv", "好\tab\n国\tb\n"}};
  answer({"import", zip("codes.zip", pack)});
  EXPECT_EQ(answer({"export", "aux", "custom:codes", file})["ok"], true);
  // The answer names the scheme that is used once this one is gone.
  EXPECT_EQ(answer({"remove", "aux", "custom:codes"})["fallback"], "components");
  EXPECT_EQ(answer({"import", file})["ok"], true);
  // The samples do not follow the table: 国 (U+56FD) comes before 好 (U+597D), although the table
  // has them the other way round. Equal codes show that the table survived the way out and in.
  EXPECT_EQ(answer({"view", "aux", "custom:codes"})["samples"].dump(),
            R"([["国",["b"]],["好",["ab"]]])");

  // With its table gone the pack is still named in the call but has nothing whole to write. The
  // same goes for "user" here, as this home has no codes of the user's own.
  std::filesystem::remove(folder_ / "user/schemes/aux_code/codes/chars.tsv");
  for (const char* ref : {"custom:codes", "user"}) {
    EXPECT_EQ(answer({"export", "aux", ref, file})["error_key"], "scheme.err_nothing_to_export");
  }
  EXPECT_EQ(answer({"remove", "aux", "wubi"})["error_key"], "scheme.err_builtin_delete");
  // A built-in scheme cannot be removed but can be exported, here over the out.zip from before.
  EXPECT_EQ(answer({"export", "aux", "wubi", file})["ok"], true);
}

TEST_F(SchemeToolTest, ShowsWhatEachKeyTypes) {
  const OrderedJson map = answer({"view", "shuangpin", "xiaohe_shuangpin"});
  EXPECT_EQ(map["keys"].size(), 26u);
  // Keys come row by row as on the keyboard: ten from q to p are 0 to 9, nine from a to l are 10
  // to 18, then z, x and c are 19 to 21, which makes v number 22.
  EXPECT_EQ(map["keys"][22].dump(), R"({"key":"v","initials":["zh"],"finals":["ui","v"]})");
  EXPECT_EQ(map["erhua_key"], "r");
  // Each pair is a syllable and its codes; they are sorted by syllable, so "a" is first.
  EXPECT_EQ(map["zero_initials"][0].dump(), R"(["a",["aa"]])");
}

// Goes through the exit statuses: 0 for success, 1 for a pack with errors, 2 for a command that
// cannot be carried out as given.
TEST_F(SchemeToolTest, ChecksAndCompilesForAuthors) {
  const std::string pack = folder_ / "my-pack";
  write("my-pack/scheme.json", kLayout);
  write("codes/scheme.json", kCodes);
  // Only a comment and an empty line, so it holds no syllable and counts as unreadable. The line
  // ends of Windows are in both lists to show that they are accepted.
  write("none.txt", "# none\r\n\r\n");
  write("few.txt", "ni\r\nhao\r\n");
  // Spells whole syllables in place of initials and finals. Two syllables with one code each, "ni"
  // and "hc", make the "spellings 2" expected below.
  write("few/scheme.json", R"({"schema_version": 1, "kind": "shuangpin", "name": "x",
      "shuangpin": {"alphabet": "nihcr", "syllables": {"ni": "ni", "hao": "hc"}}})");
  // The folder "new" does not exist yet; compiling has to make it.
  const std::string output = folder_ / "new/x.bin";
  const std::string few = folder_ / "few.txt";
  const struct {
    std::vector<std::string> arguments;
    int status;
    const char* said;
  } cases[] = {
      {{}, 2, "usage:"},
      {{"validate"}, 2, "usage:"},
      {{"compile", pack, "--syllables", few}, 2, "usage:"},
      {{"validate", pack, "--order", "any"}, 2, "usage:"},
      {{"list", "x"}, 2, "usage:"},
      {{"import", "a.zip", "--replace", "--rename"}, 2, "usage:"},
      {{"view", "keys", "xiaohe_shuangpin"}, 2, "usage:"},
      {{"validate", folder_ / "none"}, 1, "error scheme.err_not_package: no folder"},
      {{"validate", pack, "--syllables", folder_ / "none.txt"}, 2, "cannot read the syllables"},
      {{"validate", pack}, 0, "spellings "},
      {{"compile", folder_ / "few", "--syllables", few, "--output", output}, 0, "spellings 2 "},
      {{"validate", folder_ / "few", "--syllables", output}, 0, "spellings 2 "},
      {{"compile", folder_ / "codes", "--syllables", few, "--output", output}, 2, "for shuangpin"},
      {{"validate", folder_ / "codes"}, 1, "error scheme.err_not_package chars.tsv\n"},
  };
  // The order of the cases matters: one compiles to `output`, and the next reads that file as its
  // list of syllables.
  for (const auto& [arguments, status, said] : cases) {
    EXPECT_EQ(run(arguments), status) << testing::PrintToString(arguments) << out_ << err_;
    // Both outputs are joined, so a case does not say which of them carries the text.
    EXPECT_THAT(out_ + err_, HasSubstr(said)) << testing::PrintToString(arguments);
  }
}

TEST_F(SchemeToolTest, TellsAuthorsWhatToDo) {
  // Left open on purpose: a case adds its own "shuangpin" object and the closing brace.
  const std::string layout = R"({"schema_version": 1, "kind": "shuangpin", "name": "x", )";
  const std::string codes = R"({"schema_version": 1, "kind": "aux_code", "name": "x", "aux_code":
      {"alphabet": "ab", "max_code_len": 2, "data": "chars.tsv"}})";
  const struct {
    std::string manifest;
    std::string table;
    const char* said;
  } cases[] = {
      {"{\n\"name\": \"x\",\n}", "", "第 3 行"},
      {R"({"name": "x", "name": "y"})", "", "“name” is there twice"},
      {layout + R"("shuangpin": {"alphabet": "ab", "initials": {"zh": "v"}}})", "",
       "/shuangpin/initials/zh uses the key “v”"},
      {layout + R"("shuangpin": {"alphabet": "ab", "initials": {"zh": 1}}})", "",
       "/shuangpin/initials/zh must be one key in quotation marks"},
      {layout + R"("shuangpin": {"alphabet": "ab", "finals": {"b": "ing"}}})", "",
       "前面写韵母，后面写键"},
      {codes, "好\tab\n国 b\n", "(between it and its codes belongs a tab, no blank); 2: 国 b"},
      {codes, "\xBA\xC3\tab\n", "Line 1 of chars.tsv is not in UTF-8"},
  };
  // Both files are written anew each time, the table even for layouts, so that nothing of the case
  // before is left.
  for (const auto& [manifest, table, said] : cases) {
    write("x/scheme.json", manifest);
    write("x/chars.tsv", table);
    run({"validate", folder_ / "x"});
    // What authors read must be on the error output; the other one is shown only to explain a
    // failure.
    EXPECT_THAT(err_, HasSubstr(said)) << out_;
  }
}

}  // namespace
}  // namespace mivora::scheme_tool
