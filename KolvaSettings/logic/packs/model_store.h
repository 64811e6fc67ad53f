#pragma once

// One downloaded model in the folder of the user's data: the translator, or one for
// speech. A small record names the folder of the version in use; the input method
// follows it. A new version is put together beside the old one, so that one of them
// always works. Blocking; any thread but the main one.

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/packs/pack_downloader.h"
#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

struct InstalledModelRecord {
  uint32_t version = 0;
  std::string name;    // may be empty
  std::string folder;  // path of the version's folder

  std::string shownVersion() const { return name.empty() ? std::to_string(version) : name; }
  bool operator==(const InstalledModelRecord&) const = default;
};

struct ModelStore {
  // The only style of prompt that this application can speak.
  static constexpr std::string_view knownPrompt = "kolva-mt-1";

  std::string dataFolder;
  std::optional<VoiceModelKind> voice;  // absent: the translator

  std::string root() const;
  std::string recordFile() const;
  std::string downloads() const { return root() + "/download"; }
  static bool isVersionFolder(std::string_view name);  // "v3", "v3.new", "v3.old"

  // Absent unless all its files are there.
  std::optional<InstalledModelRecord> installed() const;
  struct TranslatorModel {
    std::string file;
    std::string prompt;  // may be empty
  };
  std::optional<TranslatorModel> translatorModel() const;

  struct Installation {
    uint32_t version = 0;
    std::vector<PackFile> files;
    JSONValue::Object extra;  // for the record
    PackProgress progress;
    // Leaves the whole file, checked, at the path.
    std::function<PackResult<void>(const PackFile& file, const std::string& to,
                                   const PackProgress& progress)>
        fetch;
    std::function<PackResult<void>()> beforeCommit;  // may be empty
  };
  PackResult<void> install(const Installation& wanted, std::stop_token stop) const;

  // Of an installation that didn't come to its end.
  bool hasLeftovers() const;
  PackResult<void> removeLeftovers() const;
  PackResult<void> remove() const;
};

}  // namespace kolva::settings
