/*
 * Maps each voice model to its name, folder and files, and finds an installed copy on disk. The
 * record in the model's folder names the subfolder and version in use; a model counts as found
 * only when all its files are there. The file lists serve both for that check and, by position,
 * for filling in the paths.
 */
#include "formats/voice_model.h"

#include <utility>

#include "formats/installed_model.h"
#include "platform/data_folders.h"
#include "platform/files.h"

namespace mivora::voice {
namespace {

constexpr std::string_view kVad = "silero_vad.onnx";
// The order matters: find_installed takes the model file from index 0 and kVad from the last
// place, and reads those between by fixed index.
constexpr std::string_view kSenseFiles[] = {"model.int8.onnx", "tokens.txt", kVad};
constexpr std::string_view kQwenFiles[] = {"qwen3-asr-encoder.onnx", "qwen3-asr-decoder.onnx",
                                           "qwen3-asr-tokens.txt",   "qwen3-asr-mel.bin",
                                           "qwen3-asr.json",         kVad};

}  // namespace

VoiceModel parse_voice_model(std::string_view text) {
  // Any text other than the Qwen name, even an empty one, selects SenseVoice.
  return text == voice_model_name(VoiceModel::Qwen3Asr) ? VoiceModel::Qwen3Asr
                                                        : VoiceModel::SenseVoice;
}

std::string_view voice_model_name(VoiceModel model) {
  return model == VoiceModel::Qwen3Asr ? "qwen3-asr" : "sensevoice";
}

std::string_view voice_model_dir(VoiceModel model) {
  return model == VoiceModel::Qwen3Asr ? kQwenVoiceDir : kVoiceDir;
}

std::span<const std::string_view> voice_model_files(VoiceModel model) {
  if (model == VoiceModel::Qwen3Asr) return kQwenFiles;
  return kSenseFiles;
}

QwenFiles qwen_files(const InstalledModel& model) {
  return {model.model_file, model.decoder, model.tokens, model.mel, model.config};
}

bool find_installed(VoiceModel model, InstalledModel* out) {
  return find_installed(local_data_dir(), model, out);
}

bool find_installed(const std::string& local_folder, VoiceModel model, InstalledModel* out) {
  // An empty folder would turn the paths below into relative ones.
  if (local_folder.empty()) return false;
  // Nothing is put between the two parts, so local_folder must already end in a slash.
  const std::string root = local_folder + std::string(voice_model_dir(model)) + "/";
  const auto record = read_voice_record(root + std::string(kVoiceRecord));
  if (!record) return false;

  InstalledModel found;
  found.model = model;
  found.version = record->version;
  found.dir = root + record->dir + "/";
  const auto files = voice_model_files(model);
  const auto path = [&](size_t index) { return found.dir + std::string(files[index]); };
  for (size_t i = 0; i < files.size(); ++i) {
    kolva::platform::FileInfo info;
    // One file that is absent or not a regular file rejects the whole installation.
    if (!kolva::platform::get_file_info(path(i), &info) || !info.is_regular_file) return false;
  }
  found.model_file = path(0);
  // The last place is index 2 for SenseVoice and 5 for Qwen.
  found.vad = path(files.size() - 1);
  if (model == VoiceModel::Qwen3Asr) {
    found.decoder = path(1);
    found.tokens = path(2);
    found.mel = path(3);
    found.config = path(4);
  } else {
    found.tokens = path(1);
  }
  // Written only on success, so a failed search leaves the caller's value alone; a null `out` just
  // asks whether the model is installed.
  if (out) *out = std::move(found);
  return true;
}

}  // namespace mivora::voice
