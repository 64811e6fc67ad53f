#pragma once

// The two kinds of speech model that the user can install, and where the files of
// an installed one are. See formats/installed_model.h for the folders.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace mivora::voice {

enum class VoiceModel : uint32_t { SenseVoice = 0, Qwen3Asr = 1 };

// The root folders, inside the folder of data that needs no backup.
inline constexpr std::string_view kVoiceDir = "voice";
inline constexpr std::string_view kQwenVoiceDir = "voice-qwen3-asr";
inline constexpr std::string_view kVoiceRecord = "voice.json";

// From the setting `voice.model`: what is not known counts as SenseVoice.
VoiceModel parse_voice_model(std::string_view text);
std::string_view voice_model_name(VoiceModel model);
std::string_view voice_model_dir(VoiceModel model);

// All that a version folder must hold.
std::span<const std::string_view> voice_model_files(VoiceModel model);

struct InstalledModel {
  VoiceModel model = VoiceModel::SenseVoice;
  uint32_t version = 0;
  std::string dir;         // the version folder, with a final "/"
  std::string model_file;  // the recogniser, or its encoder
  std::string tokens;
  std::string vad;  // the speech detector
  // Empty for SenseVoice.
  std::string decoder;
  std::string mel;
  std::string config;
};

struct QwenFiles {
  std::string encoder;
  std::string decoder;
  std::string tokens;
  std::string mel;
  std::string config;
};
QwenFiles qwen_files(const InstalledModel& model);

// False when the model is not there whole; `out`, which may be null, is then left
// as it was. The second form looks below another folder than this machine's.
bool find_installed(VoiceModel model, InstalledModel* out);
bool find_installed(const std::string& local_folder, VoiceModel model, InstalledModel* out);

}  // namespace mivora::voice
