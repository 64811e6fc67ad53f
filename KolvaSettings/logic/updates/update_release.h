#pragma once

// A release of the program as its signed list announces it, what is remembered about
// updates, and the folder to which they are downloaded. The folders block: any thread.

#include <cstdint>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"

namespace kolva::settings {

struct UpdateRelease {
  std::string version;
  std::string file;  // of the package
  uint64_t size = 0;
  std::string sha256;
  std::string published;                     // as the list has it; may be empty
  std::map<std::string, std::string> notes;  // by language

  // Absent unless everything in the list holds. `base` is the address of the releases.
  static std::optional<UpdateRelease> parse(std::string_view bytes, const std::string& base,
                                            const std::string& product);
  static std::string fileName(const std::string& product, const std::string& version);

  std::string tag() const;   // of the release at its source
  std::string path() const;  // of the package, below the address
  PackFile packFile() const { return {file, size, sha256}; }
  // In this language, else in English, else in any.
  std::string notesFor(const std::string& language) const;

  bool operator==(const UpdateRelease&) const = default;
};

// Versions; empty when there is none.
struct UpdateState {
  std::string skipped;  // the user doesn't want to hear of it
  std::string pending;  // handed over to be installed
  bool operator==(const UpdateState&) const = default;
};

struct UpdateFolders {
  std::string stateFile;
  std::string downloads;

  static std::optional<UpdateFolders> standard(const std::string& bundleIdentifier);

  UpdateState readState() const;  // empty when it can't be read
  bool writeState(const UpdateState& state) const;

  // Makes room for the package and says where it goes.
  PackResult<std::string> prepare(const UpdateRelease& release, const std::string& product,
                                  std::stop_token stop) const;
  // Removes packages and parts of them, but for the one named.
  void clean(const std::string& product, const std::string& keeping) const;
  // Those of versions up to this one.
  void cleanInstalled(const std::string& product, const std::string& current) const;
};

}  // namespace kolva::settings
