#pragma once

// What a plugin says of itself in the "plugin.json" of its folder. The folder's name is
// the plugin's id. Always read fresh from the disk; any thread. Errors are for the user.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace mivora::plugin {

enum class Capability : int32_t { next = 0, rank = 1, compose = 2, translate = 3, voice = 4 };
inline constexpr size_t kCapabilities = 5;
inline constexpr std::array kAllCapabilities = {Capability::next, Capability::rank,
                                                Capability::compose, Capability::translate,
                                                Capability::voice};

enum class VoiceMode : int32_t {
  final = 0,   // gets the whole recording at its end
  stream = 1,  // gets it while the user speaks
};

struct VoiceOptions {
  VoiceMode mode = VoiceMode::final;
  std::vector<std::string> languages{"auto", "zh", "en", "yue"};
  bool itn = false;
  bool hotwords = false;
  bool punctuated = true;
  int32_t max_seconds = 300;
  int32_t timeout_ms = 15000;
  double rtf = 1.0;
  int32_t load_timeout_ms = 30000;
  bool cloud = false;
};

struct TranslateOptions {
  std::vector<std::string> sources{"zh", "en"};
  std::vector<std::string> targets{"en", "ja", "ko", "fr", "de", "es", "ru", "zh"};
  bool pos = false;
  bool alternatives = false;
  int32_t timeout_ms = 10000;
  bool cloud = false;
};

using Environment = std::vector<std::pair<std::string, std::string>>;

struct Manifest {
  std::string id;
  std::string name;
  std::string version;
  std::string description;
  std::vector<std::string> command;  // the program and its arguments
  std::array<bool, kCapabilities> offers{};
  VoiceOptions voice;
  TranslateOptions translate;
  bool combine_add = false;
  bool generate = false;  // composes sentences of its own
  Environment env;
  std::string folder;
  std::string json_text;  // the file as it was read
};

// On failure `manifest` stays as it was. `error` may be null.
bool load_manifest(const std::string& plugins_folder, const std::string& id, Manifest* manifest,
                   std::string* error);

bool valid_plugin_id(std::string_view id);
std::string plugin_folder(const std::string& plugins_folder, const std::string& id);
std::vector<std::string> list_plugin_ids(const std::string& plugins_folder);  // sorted

// How the user sees the program and its arguments, and how long that text is with the
// environment, in UTF-16 units. The first argument is the program again.
std::string command_line(const std::string& program, const std::vector<std::string>& arguments);
size_t shown_units(const std::vector<std::string>& command, const Environment& env);

const char* capability_name(Capability capability);
const char* voice_mode_name(VoiceMode mode);
bool voice_mode_supported(VoiceMode mode);
bool translate_supported();

// The language to ask the plugin for, when the user speaks `wanted`.
std::optional<std::string> voice_language_for(const VoiceOptions& options,
                                              const std::string& wanted);

}  // namespace mivora::plugin
