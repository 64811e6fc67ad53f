/*
 * Checks how a "view" answer becomes a keyboard picture, how error codes read in two languages,
 * and how the catalog lists packs and their data from folders alone. The keyboard tests feed JSON
 * written in place. The text test resolves against the real finding texts, so changing their
 * wording changes what it expects. The catalog test writes packs into a test folder, loads once,
 * and then asks for choices and status.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/fake_scheme_tool.h"
#include "KolvaSettings/logic/schemes/scheme_catalog.h"
#include "KolvaSettings/logic/schemes/scheme_text.h"
#include "formats/scheme_findings.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;

// Both value() calls throw, on broken JSON and on a refused answer, so a test of a refusal has to
// call read() itself.
SchemeKeyboard keyboardOf(const char* answer) {
  return SchemeKeyboard::read(JSONValue::parsed(answer).value()).value();
}

// With the texts that the build makes.
std::string said(const LocalText& text, const char* language) {
  NamedTexts table;
  for (const auto& one : mivora::scheme_finding_texts()) {
    // Made a std::string so that the characters are compared and not two pointers. Any language
    // but "zh-CN" gets the English texts.
    table.emplace(one.code, language == std::string("zh-CN") ? one.zh : one.en);
  }
  return text.resolve(UIStrings(language, {{language, table}}));
}

TEST(SchemeKeyboard, ShowsWhatTheLetterDoesNotSay) {
  const SchemeKeyboard keyboard = keyboardOf(R"({"ok": true, "keys": [
      {"key": "b", "initials": ["b"], "finals": ["ou"]},
      {"key": "v", "initials": ["zh"], "finals": ["ui", "v"]},
      {"key": "t", "initials": ["t"], "finals": ["ue", "ve"]},
      {"key": "y", "initials": ["y"], "finals": ["uai", "v"]},
      {"key": "a", "initials": [], "finals": ["a"]},
      {"key": "xx", "initials": ["x"], "finals": []}]})");
  // "a" has nothing left once its own letter is taken away, and "xx" is no single key. That leaves
  // b, v, t and y.
  EXPECT_EQ(keyboard.keys.size(), 4U);
  EXPECT_TRUE(keyboard.keys.at("b").initials.empty());
  EXPECT_THAT(keyboard.keys.at("v").finals, ElementsAre("ui"));
  EXPECT_THAT(keyboard.keys.at("t").finals, ElementsAre("ue"));
  // The final "v" is shown as "ü" here, but at the key "v" above it is dropped as the key's own
  // letter.
  EXPECT_THAT(keyboard.keys.at("y").finals, ElementsAre("uai", "ü"));
  EXPECT_FALSE(SchemeKeyboard::read(JSONValue::parsed(R"({"ok": false})").value()));
}

TEST(SchemeKeyboard, FindsTheKeyOfSyllablesWithoutAnInitial) {
  // In the first case all codes begin with "o", even those of "a" and "e", so "o" is the key. In
  // the second the codes begin with different letters. In the third they share the "o", but their
  // syllables begin with it too, so it proves nothing.
  const struct {
    const char* syllables;
    const char* key;
  } cases[] = {
      {R"([["a", ["oa"]], ["ai", ["ol"]], ["e", ["oe"]], ["o", ["oo"]]])", "o"},
      {R"([["a", ["aa"]], ["e", ["ee"]]])", ""},
      {R"([["o", ["oo"]], ["ou", ["ou"]]])", ""},
      {"[]", ""},
  };
  for (const auto& [syllables, key] : cases) {
    const std::string answer = std::string(R"({"ok": true, "keys": [{"key": "a"}, {"key": "o"}],
        "zero_initials": )") + syllables +
                               "}";
    EXPECT_EQ(keyboardOf(answer.c_str()).zeroKey, key) << syllables;
  }
}

// The code ends at the colon and the arguments follow, parted by commas. "not one key" is itself
// an argument that gets worded in each language.
TEST(SchemeText, SaysWhatIsWrongInWordsOfEachLanguage) {
  const LocalText error =
      SchemeText::error("scheme.err_field: /shuangpin/initials/zh, not one key");
  EXPECT_EQ(said(error, "zh-CN"),
            "scheme.json 里有一项要改：/shuangpin/initials/zh 应是引号里的一个键，如 \"v\"");
  EXPECT_THAT(said(error, "en-US"),
              testing::EndsWith("must be one key in quotation marks, like \"v\""));
  // The limit of 256 KB is not in the code passed in; it comes with the finding's words.
  EXPECT_EQ(said(SchemeText::error("scheme.err_too_big: scheme.json 300000 bytes"), "en-US"),
            "Too large: scheme.json 300000 bytes, at most 256 KB.");
}

TEST(SchemeCatalog, ReadsTheFoldersWhenTheToolSaysNothing) {
  const platform::TestFolder folder;
  const auto write = [&](const std::string& name, const std::string& text) {
    const std::string path = folder / name;
    platform::create_directories(path.substr(0, path.rfind('/')));
    // ASSERT_TRUE returns from the lambda only, so the test itself goes on after a failed write.
    ASSERT_TRUE(platform::write_file_atomically(path, text));
  };
  const std::string start = R"({"schema_version": 1, "kind": "aux_code", "name": )";
  // Four packs: "b" has its table, "a" has only the description, "other" gives an ID that differs
  // from its folder, and "Bad" has a capital in its folder's name. The last two must not be
  // offered.
  write("schemes/aux_code/b/scheme.json", start + "\"乙\"}");
  write("schemes/aux_code/b/chars.tsv", "");
  write("schemes/aux_code/a/scheme.json", start + R"("甲", "name_en": "Z"})");
  write("schemes/aux_code/other/scheme.json", start + R"("x", "id": "else"})");
  write("schemes/aux_code/Bad/scheme.json", start + "\"x\"}");
  write("built-in/wubi.scheme.json", "");
  write("built-in/wubi.chars.tsv", "");

  // The null pointer takes the tool's place, so load() has just the folders to go by.
  const auto catalog = std::make_shared<SchemeCatalog>(SchemeCatalog::Parts{
      nullptr, std::make_shared<FixedPhraseFolder>(folder.path()), folder / "built-in"});
  ASSERT_TRUE(run_until_finished(catalog->load()));
  const auto values = [&](bool chinese, const std::string& chosen) {
    std::vector<std::string> all;
    for (const SchemeChoice& choice : catalog->choices(SchemeKind::aux, chosen, chinese)) {
      all.push_back(choice.value);
    }
    // Skips the four choices that come before the packs. With fewer than four in the list this
    // would run past its end.
    return std::vector<std::string>(all.begin() + 4, all.end());
  };
  // In Chinese, 乙 of "b" comes before 甲 of "a". In English "a" goes by its name "Z" and comes
  // first. A chosen pack that no longer exists stays in the list, at the end.
  EXPECT_THAT(values(true, "wubi"), ElementsAre("custom:b", "custom:a"));
  EXPECT_THAT(values(false, "custom:gone"), ElementsAre("custom:a", "custom:b", "custom:gone"));

  // An empty chars.tsv is enough for "ready". "wubi" has both of its files in the built-in folder,
  // "strokes" has none there, and no table of the user was written.
  const struct {
    const char* chosen;
    const char* key;
  } cases[] = {{"custom:b", "scheme.data_imported_ready"},
               {"custom:a", "scheme.data_imported_missing"},
               {"wubi", "scheme.data_builtin_ready"},
               {"strokes", "scheme.data_builtin_missing"},
               {"user", "scheme.data_user_missing"}};
  for (const auto& [chosen, key] : cases) {
    EXPECT_EQ(catalog->auxStatus(chosen),
              LocalText::filled("scheme.data_line", {LocalText::key(key)}))
        << chosen;
  }
}

}  // namespace
}  // namespace kolva::settings
