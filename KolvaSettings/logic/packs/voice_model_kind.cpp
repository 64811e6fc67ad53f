/*
 * Turns a kind into its stored name, has the voice library parse that, and derives the folder, the
 * manifest and the file list from the resulting model, so that they agree with the library.
 */
#include "KolvaSettings/logic/packs/voice_model_kind.h"

#include "formats/voice_model.h"

namespace kolva::settings {
namespace {

mivora::voice::VoiceModel modelOf(VoiceModelKind kind) {
  return mivora::voice::parse_voice_model(storedName(kind));
}

}  // namespace

std::string folderName(VoiceModelKind kind) {
  return std::string(mivora::voice::voice_model_dir(modelOf(kind)));
}

std::string manifestName(VoiceModelKind kind) { return folderName(kind) + ".json"; }

std::vector<std::string> requiredFiles(VoiceModelKind kind) {
  const auto files = mivora::voice::voice_model_files(modelOf(kind));
  return {files.begin(), files.end()};
}

}  // namespace kolva::settings
