#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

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

}  // namespace kolva::settings
