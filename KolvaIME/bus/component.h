#pragma once

// How the input-method bus knows us.

#include <string>

namespace kolva::component {

inline constexpr const char* name = "org.freedesktop.IBus.Kolva";
inline constexpr const char* engine = "kolva";
inline constexpr const char* engineTitle = "Kolva 柯瓦";
inline constexpr const char* description = "Chinese input method";
inline constexpr const char* language = "zh";
inline constexpr const char* layout = "us";  // the one that keys are read by
inline constexpr const char* modeProperty = "InputMode";
inline constexpr const char* symbol = "柯";

// Says that the daemon started us, and knows us from our component file.
inline constexpr const char* startedByBus = "--ibus";
// Makes us the input method at once. Without a component file that is always so.
inline constexpr const char* select = "--select";

// The component file's text. `command`: what the daemon runs.
std::string file(const std::string& command, const std::string& version);

}  // namespace kolva::component
