#pragma once

// What the settings application uses of the input method's own folder, in which it
// lies. Every path may be absent.

#include <optional>
#include <string>

namespace kolva::settings {

struct PackApplication {
  std::optional<std::string> builtinGlossaries;
  std::optional<std::string> builtinAuxCodes;
  std::optional<std::string> characterReadings;
  std::optional<std::string> translatorServer;
  std::optional<std::string> voiceWorker;
  std::optional<std::string> onnxRuntime;

  // All absent when the bundle doesn't lie in "X.app/Contents/Helpers".
  static PackApplication around(const std::string& settingsBundle);

  bool translatorServerAvailable() const;
  bool voiceAvailable() const;
};

}  // namespace kolva::settings
