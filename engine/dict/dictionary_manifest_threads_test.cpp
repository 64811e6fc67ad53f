/*
 * Tests the manifest functions against three small files in a temporary folder. The fixture builds
 * a correct manifest as JSON; a test alters the JSON or the files and calls `check`, which writes
 * the manifest, loads it, validates the given roles and answers with the message. Expected
 * messages are compared word for word, so a change of wording or of the order of the tests in the
 * code shows up here.
 */
#include "engine/dict/dictionary_manifest.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/json.h"
#include "platform/sha256.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using nlohmann::json;

class Manifest : public testing::Test {
 protected:
  Manifest() {
    manifest_["schema"] = 1;
    manifest_["generation"] = "g";
    manifest_["files"] = json::array();
    for (const char* name : {"a", "b", "c"}) {
      // Each text is 13 bytes long, a number the size messages below rely on.
      const std::string text = std::string("contents of ") + name;
      kolva::platform::create_directory(folder_ / "dict");
      kolva::platform::append_file(folder_ / "dict/" + name, text);
      manifest_["files"].push_back({{"role", name},
                                    {"path", std::string("dict\\") + name},
                                    {"size", text.size()},
                                    {"sha256", kolva::platform::sha256_hex(text)}});
    }
  }

  // The message, or "" when the files are as the manifest says.
  std::string check(const std::vector<std::string>& roles, bool keep_open = false) {
    const std::string path = folder_ / "dictionary_manifest.json";
    // The manifest goes through text and is parsed again, which turns the signed numbers set here
    // into the unsigned ones that the loader asks for.
    EXPECT_TRUE(kolva::platform::write_file_atomically(path, manifest_.dump()));
    DictionaryManifest manifest;
    std::string error;
    if (!load_dictionary_manifest(path, &manifest, &error)) return error;
    const bool valid = keep_open ? open_validated_dictionary_files(manifest, roles, &open_, &error)
                                 : validate_dictionary_manifest_files(manifest, roles, &error);
    // A failure has to leave a message, and a success must not touch `error`.
    EXPECT_EQ(valid, error.empty());
    return error;
  }

  kolva::platform::TestFolder folder_;
  json manifest_;
  VerifiedDictionaryFiles open_;
};

TEST_F(Manifest, NamesTheFirstFaultInTheOrderOfTheList) {
  EXPECT_EQ(check({"a", "b", "c"}), "");
  // The new text is again 13 bytes long, so the size test passes and only the hash can tell. The
  // file c grows by 4 to 17 bytes.
  kolva::platform::write_file_atomically(folder_ / "dict/b", "contents of x");
  kolva::platform::append_file(folder_ / "dict/c", "more");
  // Both b and c are bad, and the roles name c first; b is reported because it comes first in the
  // manifest.
  EXPECT_EQ(check({"c", "b", "a"}), "manifest hash mismatch: dict\\b");
  EXPECT_EQ(check({"b", "c"}, true), "manifest hash mismatch: dict\\b");
  // The damaged b goes unnoticed here, as its role is not asked for.
  EXPECT_EQ(check({"a", "c"}), "manifest size mismatch: dict\\c expected=13 actual=17");
  EXPECT_EQ(check({"a"}), "");
  EXPECT_EQ(check({"a", "d"}), "manifest missing d");

  // An upper-case digest is the same, and a later fault of the list waits.
  std::string hash = manifest_["files"][0]["sha256"];
  for (char& c : hash) c = static_cast<char>(std::toupper(c));
  manifest_["files"][0]["sha256"] = hash;
  // The third entry now repeats the role of the first. With a and b required, the bad hash of b
  // comes before that fault; with a alone, nothing stands in its way.
  manifest_["files"][2]["role"] = "a";
  EXPECT_EQ(check({"a", "b"}), "manifest hash mismatch: dict\\b");
  EXPECT_EQ(check({"a"}), "manifest duplicate role: a");
}

TEST_F(Manifest, AnOptionalFileMayBeAbsentUnlessItIsNeeded) {
  // A folder exists under the path but is not a regular file, so it counts as not found.
  kolva::platform::create_directories(folder_ / "dict/folder");
  manifest_["files"][0]["path"] = "dict/folder";
  EXPECT_EQ(check({"a"}), "manifest file not found: dict/folder");
  EXPECT_EQ(check({"a"}, true), "manifest file not found: dict/folder");
  manifest_["files"][0]["required"] = false;
  EXPECT_EQ(check({"b"}), "");
  // The absent file itself is no fault once it is optional; requiring its role is.
  EXPECT_EQ(check({"a"}), "manifest required role marked optional: a");
}

TEST_F(Manifest, RefusesBadLists) {
  const json good = manifest_;
  // Each case changes one value of the good manifest, where /files/1 is the entry of b. No role is
  // required, so no dictionary file is read and the message comes from the list alone.
  const struct {
    const char* pointer;
    json value;
    const char* error;
  } cases[] = {
      {"/schema", 2, "unsupported dictionary manifest schema"},
      {"/schema", nullptr, "unsupported dictionary manifest schema"},
      {"/files", json::object(), "manifest files must be an array"},
      {"/files/1", 3, "manifest file entry must be an object"},
      {"/files/1/role", "", "manifest file entry missing role or path"},
      {"/files/1/size", 0, "manifest file entry missing size or sha256"},
      {"/files/1/size", -1, "manifest file entry has a wrong type: size"},
      {"/files/1/sha256", std::string(63, 'a'), "manifest sha256 is invalid: dict\\b"},
      {"/files/1/sha256", std::string(64, 'g'), "manifest sha256 is invalid: dict\\b"},
      {"/files/1/path", "DICT\\A", "manifest duplicate path: DICT\\A"},
  };
  for (const auto& c : cases) {
    manifest_ = good;
    manifest_[json::json_pointer(c.pointer)] = c.value;
    EXPECT_EQ(check({}), c.error);
  }
  for (const char* path : {"../a", "/a", "C:/a", "a//b", "a/./b", "a/", "x:y", "a\\..\\b"}) {
    manifest_ = good;
    manifest_["files"][1]["path"] = path;
    EXPECT_EQ(check({}), std::string("manifest file path is not relative: ") + path);
  }

  DictionaryManifest manifest;
  std::string error;
  EXPECT_FALSE(load_dictionary_manifest(folder_ / "none", &manifest, &error));
  EXPECT_EQ(error, "manifest not found: " + (folder_ / "none"));
  kolva::platform::append_file(folder_ / "broken", "{");
  EXPECT_FALSE(load_dictionary_manifest(folder_ / "broken", &manifest, &error));
  // The rest of the message is the JSON library's own text, so only the beginning is compared.
  EXPECT_TRUE(error.starts_with("manifest parse failed: ")) << error;
  kolva::platform::append_file(folder_ / "list", "[]");
  EXPECT_FALSE(load_dictionary_manifest(folder_ / "list", &manifest, &error));
}

TEST_F(Manifest, VerifiedFilesKeepWhatWasHashed) {
  ASSERT_EQ(check({"a"}, true), "");
  const std::string path = folder_ / "dict/a";
  // From here the path leads to other contents, while `open_` still holds the descriptor of the
  // file that was hashed.
  kolva::platform::write_file_atomically(path, "something else");
  const char* data = nullptr;
  size_t size = 0;
  // Without a guard the open set is not consulted, whatever it holds.
  EXPECT_EQ(map_verified_dictionary_file(path, &data, &size), 0);
  {
    const VerifiedDictionaryFiles none;
    const ScopedVerifiedDictionaryFiles outer(open_);
    // The inner guard lists nothing, so the search has to go on to the outer one.
    const ScopedVerifiedDictionaryFiles inner(none);
    ASSERT_EQ(map_verified_dictionary_file(path, &data, &size), 1);
  }
  // Read after both guards are gone: the region does not depend on them and has to be unmapped
  // separately.
  EXPECT_EQ(std::string(data, size), "contents of a");
  kolva::platform::MappedRegion region{data, size};
  kolva::platform::unmap_file(&region);
  EXPECT_EQ(map_verified_dictionary_file(path, &data, &size), 0);

  // The file now has 14 bytes instead of 13. The failed check also empties `open_`, which held the
  // earlier descriptor.
  EXPECT_NE(check({"a"}, true), "");
  EXPECT_FALSE(open_.has_path(path));
}

}  // namespace
}  // namespace mivora
