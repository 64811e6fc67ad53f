#pragma once

// Why a pack could not be checked, fetched, installed or removed.

#include <cerrno>
#include <optional>
#include <string>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/result.h"

namespace kolva::settings {

struct PackError {
  enum class Kind {
    disk,             // code: the errno value of this system
    needsApp,         // text: the version of this application that the pack asks for
    stateUnreadable,  // text: path of the glossaries' state file
    notFound,         // the sources, or their list, don't have it
    network,          // no source could deliver
    invalid,          // what came is not genuine, or not what was asked for
    unreadable,       // a file is there and cannot be read whole
    ambiguous,        // a folder holds packages of several kinds
    cancelled,
    unsupportedModel,
    moving,    // the folder of the user's data is being moved, or was
    busy,      // somebody else is writing the same file or folder
    noSource,  // this copy of the program was built without a source of packs
    other,     // error
  };

  Kind kind = Kind::invalid;
  int code = 0;
  std::string text;
  std::optional<SettingsError> error;

  explicit PackError(Kind kind) : kind(kind) {}
  static PackError notFound() { return PackError(Kind::notFound); }
  static PackError network() { return PackError(Kind::network); }
  static PackError invalid() { return PackError(Kind::invalid); }
  static PackError unreadable() { return PackError(Kind::unreadable); }
  static PackError ambiguous() { return PackError(Kind::ambiguous); }
  static PackError cancelled() { return PackError(Kind::cancelled); }
  static PackError unsupportedModel() { return PackError(Kind::unsupportedModel); }
  static PackError moving() { return PackError(Kind::moving); }
  static PackError busy() { return PackError(Kind::busy); }
  static PackError noSource() { return PackError(Kind::noSource); }
  static PackError disk(int code) {
    PackError made(Kind::disk);
    made.code = code;
    return made;
  }
  static PackError lastDisk() { return disk(errno); }
  static PackError needsApp(std::string version) {
    return with(Kind::needsApp, std::move(version));
  }
  static PackError stateUnreadable(std::string path) {
    return with(Kind::stateUnreadable, std::move(path));
  }
  static PackError other(SettingsError error) {
    PackError made(Kind::other);
    made.error = std::move(error);
    return made;
  }

  bool operator==(const PackError&) const = default;

 private:
  static PackError with(Kind kind, std::string text) {
    PackError made(kind);
    made.text = std::move(text);
    return made;
  }
};

template <typename T>
using PackResult = Result<T, PackError>;

}  // namespace kolva::settings
