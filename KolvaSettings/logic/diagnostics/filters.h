#pragma once

// Of logs and crash reports only what this version knows is kept: known messages, known
// fields, and what they may hold. The rest is left out and counted. Any thread.

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/diagnostics/redactor.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings::DiagnosticsFilters {

// One of our programs, and how its crash reports are told from those of others.
struct CrashOwner {
  std::string process;
  std::set<std::string> identifiers;
  std::optional<std::string> pathPart;  // of its program
  bool operator==(const CrashOwner&) const = default;
};

// The log of problems: a line each.
std::string problems(std::string_view log, const DiagnosticsRedactor& redactor);
std::string problemMessage(const std::string& message, const DiagnosticsRedactor& redactor);

// The records of how the input method is used: one JSON object a line.
std::string experience(std::string_view records, const DiagnosticsRedactor& redactor);

// A crash report: a head in one line, and a body.
struct Report {
  JSONValue header;
  JSONValue body;
};
bool isReport(std::string_view fileName, std::string_view process);
std::optional<Report> parseReport(std::string_view bytes);
bool belongs(const Report& report, const CrashOwner& owner);
std::string crashReport(const Report& report, const DiagnosticsRedactor& redactor);

// With a member a line, for people.
std::string pretty(const JSONValue& json);

}  // namespace kolva::settings::DiagnosticsFilters
