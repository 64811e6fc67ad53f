#pragma once

// Packs that somebody brings along: a folder or a zip file with a signed list and the
// files that it names. Checked like a download. Blocking; any thread but the main one.

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "KolvaSettings/logic/packs/pack_downloader.h"
#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"
#include "KolvaSettings/logic/packs/pack_trust.h"

namespace kolva::settings {

struct PackageKind {
  enum class Kind { voice, translator, glossary };
  Kind kind = Kind::glossary;
  VoiceModelKind model = VoiceModelKind::senseVoice;  // of `voice`

  static const std::vector<PackageKind>& all();
  std::string manifestName() const;
  bool operator==(const PackageKind&) const = default;
};

struct OfflinePackage {
  PackageKind kind;
  std::string location;  // the folder, or the zip file
  bool isZip = false;
  std::optional<TranslatorManifest> translator;
  std::optional<VoiceManifest> voice;
  std::vector<GlossaryPackInfo> glossaries;  // those whose files are there

  // A folder, a zip file, or the list itself.
  static PackResult<OfflinePackage> open(const std::string& path, const PackTrust& trust);

  // Copies a file to `destination`, whole and checked, or leaves that as it was.
  PackResult<void> extract(const PackFile& file, const std::string& destination,
                           const PackProgress& progress,
                           const std::function<std::optional<uint64_t>(const std::string&)>& free,
                           std::stop_token stop) const;
};

}  // namespace kolva::settings
