#pragma once

// The glossaries in the folder of the user's data: one file for each pair of languages,
// and a small file that remembers which of the shipped ones the user has removed.
// Blocking; any thread but the main one.

#include <cstdint>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"

namespace kolva::settings {

struct InstalledGlossary {
  uint32_t version = 0;
  uint32_t entries = 0;
  uint64_t size = 0;
  bool operator==(const InstalledGlossary&) const = default;
};

struct GlossaryStore {
  std::string dataFolder;
  std::optional<std::string> builtinFolder;  // of the shipped glossaries

  std::string directory() const { return dataFolder + "/glossary"; }
  std::string stateFile() const { return directory() + "/state.json"; }
  std::string path(const std::string& source, const std::string& target) const;
  std::string downloadPath(const GlossaryPackInfo& info) const;

  // The folder of the data must be there; that of the glossaries is made.
  PackResult<void> prepare() const;

  std::optional<InstalledGlossary> installed(const std::string& source,
                                             const std::string& target) const;
  std::optional<uint32_t> builtinVersion(const std::string& source,
                                         const std::string& target) const;
  PackResult<std::set<std::string>> removedBuiltins() const;

  // Copies the shipped glossaries that are missing or newer, but for those that the user
  // has removed and those in `except`. Gives the ids of those copied.
  PackResult<std::vector<std::string>> seedBuiltins(const std::set<std::string>& except,
                                                    std::stop_token stop) const;
  // Takes a file that was checked before. One of another pair is deleted.
  PackResult<void> install(const std::string& file, const std::string& source,
                           const std::string& target) const;
  PackResult<void> restoreBuiltin(const std::string& source, const std::string& target,
                                  std::stop_token stop) const;
  PackResult<void> remove(const std::string& source, const std::string& target) const;
};

}  // namespace kolva::settings
