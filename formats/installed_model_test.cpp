#include "formats/installed_model.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "formats/voice_model.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using kolva::platform::TestFolder;
using kolva::platform::write_file_atomically;
using voice::VoiceModel;

TEST(InstalledModel, KnowsSafeFileNames) {
  for (const char* good : {"a", "Model-1.int8_x.onnx", "1"}) EXPECT_TRUE(safe_file_name(good));
  EXPECT_TRUE(safe_file_name(std::string(128, 'a')));
  for (const std::string& bad :
       {std::string(), std::string(129, 'a'), std::string(".hidden"), std::string(".."),
        std::string("a/b"), std::string("a b"), std::string("模型"), std::string("a\0b", 3)}) {
    EXPECT_FALSE(safe_file_name(bad)) << bad;
  }
  EXPECT_FALSE(safe_file_name("v100", 3));
}

TEST(InstalledModel, ReadsTheTranslatorsRecord) {
  const TestFolder folder;
  const std::string file = folder / "translator.json";
  const auto read = [&](const std::string& text) {
    EXPECT_TRUE(write_file_atomically(file, text));
    return read_translator_record(file);
  };
  EXPECT_FALSE(read_translator_record(file));
  const auto full = read(
      R"({"dir":"v7","model":"m.gguf","version":7,"name":"Small","prompt":"kolva-mt-1","x":0})");
  ASSERT_TRUE(full);
  EXPECT_EQ(full->dir + "/" + full->model, "v7/m.gguf");
  EXPECT_EQ(full->version, 7u);
  EXPECT_EQ(full->name, "Small");
  EXPECT_EQ(full->prompt, kStudentPrompt);

  const auto odd = read(R"({"dir":"v7","model":"m.gguf","version":"7","prompt":1})");
  ASSERT_TRUE(odd);
  EXPECT_EQ(odd->version, 0u);
  for (const char* bad :
       {R"([])", R"({"dir":"v7"})", R"({"dir":"v7","model":"../m.gguf"})",
        R"({"dir":"/etc","model":"m.gguf"})", R"({"dir":"v7","model":"m.gguf","prompt":"other"})",
        R"({"dir":"v7","model":"m.gguf","prompt":""})"}) {
    EXPECT_FALSE(read(bad)) << bad;
  }
}

TEST(InstalledModel, ReadsAVoiceRecord) {
  const TestFolder folder;
  const std::string file = folder / "voice.json";
  struct Case {
    std::string record;
    int64_t version;  // -1: refused
  };
  const Case cases[] = {
      {R"({"dir":"v3"})", 0},
      {R"({"dir":"v3","version":3})", 3},
      {R"({"dir":"v3","version":4294967295})", 4294967295},
      {R"({"dir":"v3","version":4294967296})", -1},
      {R"({"dir":"v3","version":-1})", -1},
      {R"({"dir":"v3","version":3.0})", -1},
      {R"({"dir":"v3","version":"3"})", -1},
      {R"({"dir":"."})", 0},
      {R"({"dir":"1.2.3"})", 0},
      {R"({"dir":"1..2"})", -1},
      {R"({"dir":""})", -1},
      {R"({"dir":"a:b"})", -1},
      {R"({"dir":"a\\b"})", -1},
      {R"({"dir":"a\u0000b"})", -1},
      {R"({"dir":")" + std::string(32, 'v') + R"("})", 0},
      {R"({"dir":")" + std::string(33, 'v') + R"("})", -1},
      {R"({"dir":"v3"} // mine)", -1},
      {R"({"version":3})", -1},
  };
  for (const Case& c : cases) {
    ASSERT_TRUE(write_file_atomically(file, c.record));
    const auto record = read_voice_record(file);
    EXPECT_EQ(record ? int64_t{record->version} : -1, c.version) << c.record;
  }
}

TEST(InstalledModel, FindsAVoiceModelThatIsThereWhole) {
  const TestFolder folder;
  for (const VoiceModel model : {VoiceModel::SenseVoice, VoiceModel::Qwen3Asr}) {
    EXPECT_EQ(voice::parse_voice_model(voice::voice_model_name(model)), model);
    const std::string root = folder / std::string(voice::voice_model_dir(model)) + "/";
    ASSERT_TRUE(kolva::platform::create_directories(root + "v2"));
    ASSERT_TRUE(write_file_atomically(root + "voice.json", R"({"dir":"v2","version":2})"));
    voice::InstalledModel found;
    found.version = 99;
    for (const std::string_view file : voice::voice_model_files(model)) {
      EXPECT_FALSE(voice::find_installed(folder.path(), model, &found)) << file;
      ASSERT_TRUE(write_file_atomically(root + "v2/" + std::string(file), "x"));
    }
    EXPECT_EQ(found.version, 99u);
    ASSERT_TRUE(voice::find_installed(folder.path(), model, &found));
    EXPECT_EQ(found.version, 2u);
    EXPECT_EQ(found.vad, root + "v2/silero_vad.onnx");
    const bool qwen = model == VoiceModel::Qwen3Asr;
    EXPECT_EQ(found.model_file, found.dir + (qwen ? "qwen3-asr-encoder.onnx" : "model.int8.onnx"));
    EXPECT_EQ(found.config, qwen ? found.dir + "qwen3-asr.json" : "");

    // A folder is no file; a link to a file is.
    std::filesystem::remove(found.tokens);
    std::filesystem::create_directory(found.tokens);
    EXPECT_FALSE(voice::find_installed(folder.path(), model, nullptr));
    std::filesystem::remove(found.tokens);
    std::filesystem::create_symlink(found.vad, found.tokens);
    EXPECT_TRUE(voice::find_installed(folder.path(), model, nullptr));
  }
  EXPECT_EQ(voice::parse_voice_model("Qwen3-ASR"), VoiceModel::SenseVoice);
}

}  // namespace
}  // namespace mivora
