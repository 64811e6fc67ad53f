/*
 * Tests the list readers and the order of release versions. The lists are built as JSON objects,
 * written out as text and read back through the public functions, so parsing is covered too.
 * Faulty glossary entries differ from a good one in a single field, which ties each refusal to
 * that field.
 */
#include "KolvaSettings/logic/packs/pack_manifests.h"

#include <gtest/gtest.h>

#include "KolvaSettings/logic/packs/release_version.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {
namespace {

// Has the form of a digest, which is all the readers look at; no file is hashed.
const std::string digest(64, 'a');

JSONValue with(const JSONValue& object, const std::string& key, const JSONValue& value) {
  // The key goes in as a sequence of one element, made from its address and a length of 1.
  return object.setting({&key, 1}, value);
}

TEST(PackManifests, OneWrongGlossaryMakesTheListUnusable) {
  const JSONValue good =
      JSONValue::Object{{"source", "zh"}, {"target", "en"},   {"id", "zh-en"},
                        {"version", 3},   {"format", 1},      {"file", "zh-en.v3.gloss"},
                        {"size", 1000},   {"sha256", digest}, {"entries", 12}};
  // The entry under test comes second, after a good one. A refusal then shows that one bad entry
  // takes the good one with it, and at(1) is the entry under test.
  const auto read = [&](const JSONValue& second) {
    return PackManifests::glossary(
        JSONValue(JSONValue::Object{{"packs", JSONValue::Array{good, second}}}).serialized());
  };
  ASSERT_TRUE(read(good));
  EXPECT_EQ(read(good)->at(1).packFile(), (PackFile{"zh-en.v3.gloss", 1000, digest}));
  EXPECT_EQ(read(good)->at(1).entries, 12u);
  // Some of these are close misses: 3.0 is no integer, "v03" is not how version 3 is spelled in
  // the file name, and 64 capital letters have the right length but the wrong case.
  const std::pair<const char*, JSONValue> faults[] = {{"version", 0},
                                                      {"version", 3.0},
                                                      {"size", 0},
                                                      {"sha256", "A"},
                                                      {"file", "zh-en.v03.gloss"},
                                                      {"id", "zh_en"},
                                                      {"source", "ZH"},
                                                      {"min_app", "1.2"},
                                                      {"min_app", "1.2.3+build"},
                                                      {"format", nullptr},
                                                      {"sha256", std::string(64, 'A')}};
  for (const auto& [key, value] : faults) {
    EXPECT_FALSE(read(with(good, key, value))) << key << value.serialized();
  }
  EXPECT_EQ(read(with(good, "entries", -5))->at(1).entries, 0u);

  GlossaryPackInfo info = read(with(good, "min_app", "9.0.0"))->at(1);
  EXPECT_FALSE(info.isUsable("1.0.0"));
  EXPECT_TRUE(info.isUsable("9.0.0"));
  // An empty application version is not held back by any minApp here.
  EXPECT_TRUE(info.isUsable(""));
  // A pre-release as minApp does not count as newer, so even 1.0.0 may use the pack.
  info.minApp = "9.0.0-beta.1";
  EXPECT_TRUE(info.isUsable("1.0.0"));
  // Format 1 was usable above and 2 is not, which ties this test to the present value of
  // kGlossaryFormat.
  info.format = 2;
  EXPECT_FALSE(info.isUsable("1.0.0"));
  EXPECT_FALSE(PackManifests::glossary("<html>"));
}

TEST(PackManifests, ModelsHaveTheFilesThatTheyNeed) {
  const auto file = [](const std::string& name) {
    return JSONValue(JSONValue::Object{{"file", name}, {"size", 5}, {"sha256", digest}});
  };
  const auto translator = [&](const std::string& model, const std::string& name) {
    return PackManifests::translator(
        JSONValue(JSONValue::Object{{"version", 2}, {"name", name}, {"model", file(model)}})
            .serialized());
  };
  // A name of 32 bytes is the longest that is shown; with 33 it is dropped and the version, 2,
  // appears instead.
  ASSERT_TRUE(translator("m.gguf", std::string(32, 'n')));
  EXPECT_EQ(translator("m.gguf", std::string(32, 'n'))->shownVersion(), std::string(32, 'n'));
  EXPECT_EQ(translator("m.gguf", std::string(33, 'n'))->shownVersion(), "2");
  // In turn: nothing before the ending, an ending in the wrong case, a way out of the folder, a
  // leading dot, a subfolder, and a letter outside ASCII.
  for (const char* name : {".gguf", "m.GGUF", "../m.gguf", ".m.gguf", "a/m.gguf", "模.gguf"}) {
    EXPECT_FALSE(translator(name, "")) << name;
  }

  const auto voice = [&](const std::vector<std::string>& names, VoiceModelKind kind) {
    JSONValue::Array files;
    for (const std::string& name : names) files.push_back(file(name));
    const auto read = PackManifests::voice(
        JSONValue(JSONValue::Object{{"version", 1}, {"files", files}}).serialized(), kind);
    return read.has_value();
  };
  std::vector<std::string> names = requiredFiles(VoiceModelKind::senseVoice);
  names.push_back("LICENSE-MIT.txt");
  EXPECT_TRUE(voice(names, VoiceModelKind::senseVoice));
  EXPECT_FALSE(voice(names, VoiceModelKind::qwen));
  // 8 + 53 + 4 makes 65 characters, one more than a licence name may have.
  names.push_back("LICENSE-" + std::string(53, 'x') + ".txt");
  EXPECT_FALSE(voice(names, VoiceModelKind::senseVoice));
  // This replaces the long name and is refused either way: as a repetition if it is required, else
  // as a name that is neither required nor a licence.
  names.back() = "tokens.txt";
  EXPECT_FALSE(voice(names, VoiceModelKind::senseVoice));
  names = {"model.int8.onnx", "silero_vad.onnx"};
  EXPECT_FALSE(voice(names, VoiceModelKind::senseVoice));
}

TEST(ReleaseVersion, ComparesAsPeopleCount) {
  // Sorted from lowest to highest, so the indexes give the expected result: -1, 0 or 1 for each
  // pair in both directions. Comparing as text would put beta.11 before beta.2 and 1.10.0 before
  // 1.9.9.
  const char* rising[] = {"0.9.0",        "1.0.0-alpha",   "1.0.0-alpha.1", "1.0.0-alpha.beta",
                          "1.0.0-beta.2", "1.0.0-beta.11", "1.0.0",         "1.9.9",
                          "1.10.0"};
  for (size_t i = 0; i < std::size(rising); ++i) {
    for (size_t j = 0; j < std::size(rising); ++j) {
      EXPECT_EQ(ReleaseVersion::compare(rising[i], rising[j]), (i > j) - (i < j))
          << rising[i] << " " << rising[j];
    }
  }
  EXPECT_EQ(ReleaseVersion::compare("01.2.3", "1.2.3"), 0);
  for (const char* text :
       {"", "1.2", "1.2.3.4", "1.2.3+b", "1.-2.3", "1.2.3-", "1.2.3-a..b", "v1.2.3"}) {
    EXPECT_FALSE(ReleaseVersion::isRelease(text)) << text;
  }
  EXPECT_TRUE(ReleaseVersion::isNewerRelease("1.0.1", "1.0.0-beta"));
  // Although 2.0.0-rc.1 sorts above 1.0.0, a pre-release is not reported as a newer release.
  EXPECT_FALSE(ReleaseVersion::isNewerRelease("2.0.0-rc.1", "1.0.0"));
  EXPECT_FALSE(ReleaseVersion::isNewerRelease("1.0.0", "1.0.0"));
}

}  // namespace
}  // namespace kolva::settings
