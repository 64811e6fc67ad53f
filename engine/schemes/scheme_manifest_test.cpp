/*
 * Feeds JSON text to parse_scheme_manifest and compares the report, and at times the manifest,
 * with what is expected. Two builders give small manifests, one of each kind, which a test alters
 * one field at a time so that a single error arises. The fixture keeps the manifest and the report
 * of the last parse, so both can be looked at after the helper has returned its message.
 */
#include "engine/schemes/scheme_manifest.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;

class SchemeManifestTest : public testing::Test {
 protected:
  // Each call builds a new document, so a test may change it freely. It has only two finals, so an
  // alias to a final such as "ve" finds no key.
  json shuangpin() {
    return json::parse(R"({"schema_version": 1, "kind": "shuangpin", "id": "my", "name": "我的",
        "shuangpin": {"alphabet": "abcdefghijklmnopqrstuvwxyz;",
                      "initials": {"zh": "v", "ch": "i", "sh": "u"},
                      "finals": {"ang": "h", "uo": ["o", ";"]},
                      "zero_initials": {"a": "aa"}}})");
  }
  // Without data_sha256 this passes as an imported scheme but not as a built-in one.
  json aux() {
    return json::parse(R"({"schema_version": 1, "kind": "aux_code", "id": "my", "name": "我的",
        "aux_code": {"alphabet": "abc", "max_code_len": 4, "data": "chars.tsv"}})");
  }
  // The parser adds to the report it is given, so the report is emptied first; otherwise the error
  // count would include earlier calls.
  bool parse(const std::string& text, const SchemeParseOptions& options) {
    report_ = {};
    return parse_scheme_manifest(text, options, &manifest_, &report_);
  }
  // "path: message" of the one error.
  std::string problem(const json& document,
                      const SchemeParseOptions& options = {SchemeOrigin::imported}) {
    // An empty string means the text was accepted. The default options are those of an imported
    // scheme, while a plain {} gives a built-in one.
    if (parse(document.dump(), options)) return "";
    EXPECT_EQ(report_.error_count, 1u) << report_.summary();
    // The error must be the last issue raised, since a warning after it would be taken in its
    // place. The common code scheme.err_field is left out of the text; another code is shown, as
    // in "/schema_version: scheme.err_version 2".
    const SchemeIssue& issue = report_.issues.back();
    return issue.path + ": " + (issue.code == "scheme.err_field" ? "" : issue.code + " ") +
           issue.args.back();
  }

  SchemeManifest manifest_;
  SchemeReport report_;
};

TEST_F(SchemeManifestTest, ReadsALayout) {
  json document = shuangpin();
  // An unknown key must warn and still let the text pass. The warning's only argument repeats the
  // path, which is why "/later" appears twice in the summary.
  document["later"] = true;
  EXPECT_EQ(problem(document), "");
  EXPECT_EQ(report_.summary(), "\n  warning scheme.warn_unknown_field [/later] | /later");
  // The fixture gives no license, short name or English name, so this line and the next one check
  // what takes their place.
  EXPECT_EQ(manifest_.license, "用户自备");
  EXPECT_EQ(manifest_.menu_name(false), "我的");
  EXPECT_EQ(manifest_.shuangpin.initials["zh"], 'v');
  // A final takes one key or a list of them, and a single code such as "aa" becomes a list of one.
  EXPECT_THAT(manifest_.shuangpin.finals["uo"], ElementsAre('o', ';'));
  EXPECT_THAT(manifest_.shuangpin.zero_initials["a"], ElementsAre("aa"));
}

TEST_F(SchemeManifestTest, RefusesWhatIsNoPlainJsonFile) {
  const auto deep = [](int levels) { return std::string(levels, '[') + std::string(levels, ']'); };
  // Sizes and depths sit right at the limits: 262145 is one byte over 256 * 1024, 33 levels are
  // one too many, and 32 levels pass the depth check and fail only because the text is an array.
  // The JSON library by itself would accept a repeated key, so the reader has to find it.
  const struct {
    std::string text;
    const char* problem;
  } cases[] = {
      {std::string(262145, ' '), "262145 bytes | 256 KB"},
      {"\xEF\xBB\xBF", "| 1 | "},
      {"{\n\n x}", "| 3 | "},
      {deep(33), "| 1 | nested more than 32 levels"},
      {deep(32), "| / | the file must be one JSON object"},
      {R"({"a": {"id": 1, "id": 2}})", "| ? | the key \"id\" appears twice"},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(parse(c.text, {}));
    // Only part of the summary is compared, because these errors carry a line number or a size
    // rather than a field's path.
    EXPECT_THAT(report_.summary(), HasSubstr(c.problem));
  }
}

TEST_F(SchemeManifestTest, NamesTheFieldThatIsWrong) {
  // One character over the limit of 40.
  const std::string long_name(41, 'a');
  // The field is a JSON pointer, so "x~1y" names the key "x/y", and the report must give the path
  // in the same escaped form. A null problem means that the text must be refused, whatever the
  // message is.
  const struct {
    const char* field;
    json value;
    const char* problem;
  } cases[] = {
      {"/schema_version", 2, "/schema_version: scheme.err_version 2"},
      {"/schema_version", 1.0, "/schema_version: not a whole number"},
      {"/schema_version", -1, "/schema_version: must be 1"},
      {"/kind", "wubi", "/kind: must be shuangpin or aux_code"},
      {"/id", "My", "/id: not a valid id (a-z 0-9 . _ -, up to 64, no trailing .)"},
      {"/name", "\u200b", "/name: empty"},
      {"/name", long_name, "/name: longer than 40 characters"},
      {"/source_url", "http://x", "/source_url: only https:// links"},
      {"/converted_from", {{"file", "a/b"}}, "/converted_from/file: a file name without folders"},
      {"/aux_code", 1, "/aux_code: a shuangpin scheme has no aux_code"},
      {"/shuangpin/alphabet", "aba", "/shuangpin/alphabet: keys a-z and ;, each once"},
      {"/shuangpin/initials/zh", ";", nullptr},
      {"/shuangpin/initials/x~1y", "a", "/shuangpin/initials/x~1y: not an initial"},
      {"/shuangpin/initials/b", "A", "/shuangpin/initials/b: a key must be a-z or ;"},
      {"/shuangpin/finals/ang", {"l", "l"}, "/shuangpin/finals/ang: the same key twice"},
      {"/shuangpin/finals/ang", json::array(),
       "/shuangpin/finals/ang: not a key or a list of 1-4 keys"},
      {"/shuangpin/zero_initial",
       {{"mode", "explicit"}, {"also", "explicit"}},
       "/shuangpin/zero_initial/also: another mode"},
      {"/shuangpin/zero_initial",
       {{"mode", "explicit"}, {"Mode", 1}},
       "/shuangpin/zero_initial/Mode: not a field of zero_initial"},
      {"/shuangpin/syllables",
       {{"zhuangg", "aa"}},
       "/shuangpin/syllables/zhuangg: not a pinyin spelling"},
      {"/shuangpin/syllables", {{"ê", "abc"}}, "/shuangpin/syllables/ê: scheme.err_code_len abc"},
      {"/shuangpin/syllables", {{"a", {"a", "a"}}}, "/shuangpin/syllables/a: the same code twice"},
      {"/shuangpin/expected_collisions",
       {{"aa", {"ma"}}},
       "/shuangpin/expected_collisions/aa: a list of 2-8 syllables"},
      {"/shuangpin/final_aliases_by_initial",
       {{"j", {{"ue", "ve"}}}},
       "/shuangpin/final_aliases_by_initial/j/ue: the final ve has no key"},
      {"/shuangpin/example",
       {{"text", "你"}, {"keys", "A"}},
       "/shuangpin/example/keys: keys a-z and ;"},
  };
  for (const auto& c : cases) {
    json document = shuangpin();
    // Assigning through a pointer replaces the value or adds the field if the fixture has none, as
    // with /source_url.
    document[json::json_pointer(c.field)] = c.value;
    if (c.problem) {
      EXPECT_EQ(problem(document), c.problem);
    } else {
      // This parse uses the options of a built-in scheme, unlike problem() in the other branch.
      EXPECT_FALSE(parse(document.dump(), {}));
    }
  }
}

TEST_F(SchemeManifestTest, TheIdIsTheFoldersName) {
  json document = shuangpin();
  EXPECT_EQ(problem(document, {.folder_id = "other"}), "/id: differs from the folder's name other");
  document.erase("id");
  // Neither a folder nor a fallback is given here, so no id can be found.
  EXPECT_EQ(problem(document), "/id: missing");
  // With both given, the folder's name wins over the fallback.
  EXPECT_EQ(problem(document, {.folder_id = "folder", .fallback_id = "file"}), "");
  EXPECT_EQ(manifest_.id, "folder");
}

TEST_F(SchemeManifestTest, BuiltInAuxCodesGiveTheirHash) {
  json document = aux();
  // The same document is parsed twice, first as imported and then as built-in; only the second
  // needs the hash.
  EXPECT_EQ(problem(document), "");
  EXPECT_EQ(problem(document, {}),
            "/aux_code/data_sha256: a built-in scheme must give its data's hash");
  document["aux_code"]["data_sha256"] = std::string(64, 'a');
  document["aux_code"]["root_initial_keys"] = {{"zh", "v"}};
  // An example given as a bare string fills the Chinese text.
  document["aux_code"]["example"] = "例";
  EXPECT_EQ(problem(document, {}), "");
  EXPECT_EQ(manifest_.aux_code.root_initial_keys["zh"], 'v');
  EXPECT_EQ(manifest_.aux_code.example_zh, "例");
  document["aux_code"]["max_code_len"] = 25;
  EXPECT_EQ(problem(document), "/aux_code/max_code_len: a whole number 1-24");
}

}  // namespace
}  // namespace mivora
