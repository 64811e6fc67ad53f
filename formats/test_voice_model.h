#pragma once

// For tests: a small speech model that is installed like a real one. It says 你好。
// whatever it hears; see workers/asr/stand_ins/make.py.

#include <filesystem>
#include <fstream>
#include <string>

#include "formats/voice_model.h"
#include "platform/little_endian.h"

namespace mivora::voice {

// The build puts them here; tests start in its folder.
inline const std::filesystem::path kStandIns = "speech_stand_ins";

// False on machines that the library for models doesn't exist for. A test that loads a
// model is skipped there.
inline bool models_can_run() {
  return std::filesystem::exists("KolvaIME.app/Contents/Frameworks/libonnxruntime.so");
}
inline constexpr char kNoModels[] = "no library for neural models on this machine";

inline void write_test_file(const std::filesystem::path& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
}

// The files of the larger model that are not neural networks.
inline void write_qwen_data(const std::filesystem::path& folder) {
  std::string tokens = "\t1\ne4bda0\t0\ne5a5bd\t0\ne38082\t0\n\t1\ne59d8f\t0\n";  // 你好。 and 坏
  constexpr int kTokens = 151'936;
  for (int i = 6; i < kTokens; ++i) tokens += "\t1\n";
  write_test_file(folder / "qwen3-asr-tokens.txt", tokens);

  std::string filters;
  for (int band = 0; band < 128; ++band) {
    for (int bin = 0; bin < 201; ++bin) {
      kolva::platform::append_little<float>(filters, bin == band + 1 ? 1 : 0);
    }
  }
  write_test_file(folder / "qwen3-asr-mel.bin", filters);
  write_test_file(folder / "qwen3-asr.json",
                  R"({"prefix":[6,7],"suffix":[8],"audio_pad":9,"eos":[4],)"
                  R"("languages":{"zh":[10],"en":[11],"yue":[12]}})");
}

inline InstalledModel install_stand_in(const std::string& local_folder, VoiceModel model) {
  namespace fs = std::filesystem;
  const fs::path root = fs::path(local_folder) / voice_model_dir(model);
  const fs::path folder = root / "v1";
  fs::create_directories(folder);
  const auto copy = [&](const char* from, const char* to) {
    fs::copy_file(kStandIns / from, folder / to, fs::copy_options::overwrite_existing);
  };
  if (model == VoiceModel::Qwen3Asr) {
    copy("qwen_encoder.onnx", "qwen3-asr-encoder.onnx");
    copy("qwen_decoder.onnx", "qwen3-asr-decoder.onnx");
    write_qwen_data(folder);
  } else {
    copy("sense_voice.onnx", "model.int8.onnx");
    copy("sense_voice.tokens.txt", "tokens.txt");
  }
  write_test_file(folder / "silero_vad.onnx", "");
  write_test_file(root / kVoiceRecord, R"({"dir":"v1","version":1})");
  InstalledModel installed;
  find_installed(local_folder + "/", model, &installed);
  return installed;
}

}  // namespace mivora::voice
