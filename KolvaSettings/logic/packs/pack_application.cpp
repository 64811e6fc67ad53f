/*
 * Works out where the parts of the surrounding application lie, from the path of the settings
 * bundle alone, and tells whether the programs among them can be used. around() doesn't look at
 * the disk; the two availability methods do, at each call.
 */
#include "KolvaSettings/logic/packs/pack_application.h"

#include <unistd.h>

#include <filesystem>

#include "KolvaSettings/logic/packs/pack_files.h"

namespace kolva::settings {
namespace {

bool isProgram(const std::optional<std::string>& path) {
  return path && PackFiles::size(*path) && ::access(path->c_str(), X_OK) == 0;
}

}  // namespace

PackApplication PackApplication::around(const std::string& settingsBundle) {
  namespace fs = std::filesystem;
  // From "/a/K.app/Contents/Helpers/S.app" this gives ".../Helpers" and then ".../Contents". With
  // a slash at the end of the path, the first step removes only the slash, and everything stays
  // absent.
  const fs::path helpers = fs::path(settingsBundle).parent_path();
  const fs::path contents = helpers.parent_path();
  if (helpers.filename() != "Helpers" || contents.filename() != "Contents" ||
      contents.parent_path().extension() != ".app") {
    return {};
  }
  PackApplication found;
  found.builtinGlossaries = contents / "Resources/data/glossary";
  found.builtinAuxCodes = contents / "Resources/data/auxcode";
  found.characterReadings = contents / "Resources/data/uv_chars.tsv";
  found.translatorServer = helpers / "llama-server";
  found.voiceWorker = helpers / "kolva-asr-worker";
  found.onnxRuntime = contents / "Frameworks/libonnxruntime.so";
  return found;
}

bool PackApplication::translatorServerAvailable() const { return isProgram(translatorServer); }

bool PackApplication::voiceAvailable() const {
  // The library is loaded, not run, so it needs no permission to execute.
  return isProgram(voiceWorker) && onnxRuntime && PackFiles::size(*onnxRuntime);
}

}  // namespace kolva::settings
