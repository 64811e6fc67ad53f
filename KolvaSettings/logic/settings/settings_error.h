#pragma once

// Every failure that the settings application shows. Error numbers are those of the
// wire (platform/wire_errno.h), whichever side met the error.

#include <cstdint>
#include <optional>
#include <string>

#include "KolvaSettings/logic/state/result.h"

namespace kolva::settings {

struct SettingsError {
  enum class Kind {
    errnoCode,           // code; path of the file, absent when the control socket failed
    fileWrite,           // path
    malformedReply,      // text: what was wrong with an answer
    serverError,         // code with which the input method refused or failed
    recordsUnreachable,  // path of the folder of input records
    cannotOpen,          // path
    timedOut,            // also for a wait that was cancelled
    serverUnavailable,
    rejected,  // by the input method, without a code
  };

  Kind kind = Kind::rejected;
  int32_t code = 0;
  std::optional<std::string> text;  // the path, or what was wrong

  bool operator==(const SettingsError&) const = default;

  // `wire` is a number of the wire, `system` one of this system.
  static SettingsError errnoCode(int32_t wire, std::optional<std::string> path = {}) {
    return {Kind::errnoCode, wire, std::move(path)};
  }
  static SettingsError systemErrno(int system, std::optional<std::string> path = {});
  static SettingsError fileWrite(std::string path) { return {Kind::fileWrite, 0, path}; }
  static SettingsError malformedReply(std::string text) { return {Kind::malformedReply, 0, text}; }
  static SettingsError serverError(int32_t wire) { return {Kind::serverError, wire, {}}; }
  static SettingsError recordsUnreachable(std::string path) {
    return {Kind::recordsUnreachable, 0, path};
  }
  static SettingsError cannotOpen(std::string path) { return {Kind::cannotOpen, 0, path}; }
  static SettingsError timedOut() { return {Kind::timedOut, 0, {}}; }
  static SettingsError serverUnavailable() { return {Kind::serverUnavailable, 0, {}}; }
  static SettingsError rejected() { return {Kind::rejected, 0, {}}; }
};

// Numbers of the wire that the settings application itself names.
namespace wire {
inline constexpr int32_t NoEntry = 2, InputOutput = 5, AccessDenied = 13, Busy = 16, NotFolder = 20,
                         IsFolder = 21, Invalid = 22, TooLarge = 27, NoSpace = 28,
                         ReadOnlyVolume = 30, BrokenPipe = 32, ConnectionReset = 54,
                         NameTooLong = 63, Quota = 69, Overflow = 84, IllegalSequence = 92;
}

}  // namespace kolva::settings
