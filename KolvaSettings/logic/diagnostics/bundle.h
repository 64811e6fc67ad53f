#pragma once

// What goes into a package for somebody who helps: gathered in memory, with nothing
// personal in it. Nothing is sent anywhere. Blocks: any thread but the main one.

#include <array>
#include <ctime>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "KolvaSettings/logic/diagnostics/filters.h"
#include "KolvaSettings/logic/diagnostics/redactor.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

struct DiagnosticsEntry {
  enum class Kind { readme, info, files, problems, experience, crash };
  std::string name;  // path in the archive
  Kind kind = Kind::info;
  std::string data;

  const char* textKey() const;  // what it is, for the user
  bool operator==(const DiagnosticsEntry&) const = default;
};

struct DiagnosticsBundle {
  std::vector<DiagnosticsEntry> entries;
  std::time_t madeAt = 0;

  std::optional<std::string> zip() const;  // absent when it is too large for one
  bool operator==(const DiagnosticsBundle&) const = default;
};

// What to gather, and from where.
struct DiagnosticsInput {
  std::string appBundle;  // whose files are listed
  std::vector<std::string> logFolders;
  std::vector<std::string> crashFolders;
  std::vector<DiagnosticsFilters::CrashOwner> crashOwners;
  JSONValue::Object info;
  DiagnosticsRedactor redactor{{}, {}};
  std::time_t now = 0;
};

namespace DiagnosticsCollector {

inline constexpr size_t logLimit = 2 << 20;     // bytes from the end of each log
inline constexpr size_t reportLimit = 8 << 20;  // a larger crash report is left out
inline constexpr int reportsPerProcess = 10;
inline constexpr size_t fileLimit = 20000;

// Absent when stopped.
std::optional<DiagnosticsBundle> collect(const DiagnosticsInput& input, std::stop_token stop);

}  // namespace DiagnosticsCollector
}  // namespace kolva::settings
