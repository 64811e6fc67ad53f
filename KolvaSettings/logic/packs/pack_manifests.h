#pragma once

// The signed lists of what can be downloaded. One wrong entry makes a whole list
// unusable.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/packs/pack_source.h"
#include "KolvaSettings/logic/packs/voice_model_kind.h"

namespace kolva::settings {

struct PackFile {
  std::string file;
  uint64_t size = 0;   // at least 1
  std::string sha256;  // 64 lower-case digits
  bool operator==(const PackFile&) const = default;
};

struct GlossaryPackInfo {
  std::string id;  // "zh-en"
  std::string source;
  std::string target;
  uint32_t version = 0;
  uint32_t format = 0;
  std::string minApp;  // empty: any
  std::string file;
  uint64_t size = 0;
  std::string sha256;
  uint32_t entries = 0;
  std::optional<PackSource> checkedFrom;  // whose list this is from

  PackFile packFile() const { return {file, size, sha256}; }
  bool isUsable(std::string_view appVersion) const;
  bool operator==(const GlossaryPackInfo&) const = default;
};

struct TranslatorManifest {
  uint32_t version = 0;
  std::string name;  // may be empty
  std::string minApp;
  std::string prompt;  // may be empty
  PackFile model;
  std::optional<PackSource> checkedFrom;

  std::string shownVersion() const { return name.empty() ? std::to_string(version) : name; }
  bool operator==(const TranslatorManifest&) const = default;
};

struct VoiceManifest {
  uint32_t version = 0;
  std::string minApp;
  std::vector<PackFile> files;
  std::optional<PackSource> checkedFrom;

  uint64_t totalSize() const;
  bool operator==(const VoiceManifest&) const = default;
};

namespace PackManifests {

// Absent when the bytes are no such list.
std::optional<std::vector<GlossaryPackInfo>> glossary(std::string_view bytes);
std::optional<TranslatorManifest> translator(std::string_view bytes);
std::optional<VoiceManifest> voice(std::string_view bytes, VoiceModelKind kind);

// A plain file name of letters, digits, "-", "_" and ".", that leads nowhere else.
bool isSafeName(std::string_view name, size_t limit = 128);

// A SHA-256 as lists have it: 64 digits, in lower case.
bool isDigest(std::string_view text);

}  // namespace PackManifests
}  // namespace kolva::settings
