#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kolva::settings {

// The speech models that can be downloaded.
enum class VoiceModelKind { senseVoice, qwen };

inline constexpr std::array allVoiceModelKinds = {VoiceModelKind::senseVoice, VoiceModelKind::qwen};

// As "voice.model" stores it.
constexpr std::string_view storedName(VoiceModelKind kind) {
  return kind == VoiceModelKind::qwen ? "qwen3-asr" : "sensevoice";
}
// Everything that isn't Qwen reads as SenseVoice.
constexpr VoiceModelKind namedVoiceModel(std::optional<std::string_view> stored) {
  return stored == storedName(VoiceModelKind::qwen) ? VoiceModelKind::qwen
                                                    : VoiceModelKind::senseVoice;
}

// The model's folder in the user's data, its signed list at the sources, and the files
// without which it doesn't work.
std::string folderName(VoiceModelKind kind);
std::string manifestName(VoiceModelKind kind);
std::vector<std::string> requiredFiles(VoiceModelKind kind);

}  // namespace kolva::settings
