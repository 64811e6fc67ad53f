#pragma once

// What the skin tool prints: for people both languages in one line, Chinese first, and for
// programs one JSON value.

#include <functional>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

#include "engine/skins/skin_package.h"

namespace mivora::skin_tool {

inline constexpr int kWarnings = 1;  // exit status, with --strict
inline constexpr int kError = 2;

struct Environment {
  std::function<void(const std::string&)> out;
  std::function<void(const std::string&)> err;
  std::string socket;  // of the running input method; may be empty
};

// A failure in both languages.
struct Problem {
  std::string zh;
  std::string en;
};

class Output {
 public:
  explicit Output(const Environment& environment) : environment_(environment) {}

  void line(const std::string& text) const;
  void problem(const std::string& text) const;
  int fail(const std::string& text) const;  // kError
  int fail(const Problem& problem) const { return fail(problem.zh + " / " + problem.en); }
  void diagnostics(const std::vector<SkinDiagnostic>& list) const;

  void json(const nlohmann::ordered_json& value) const;
  // The object with the member "ok"; returns the exit status.
  int json_result(nlohmann::ordered_json object, bool ok) const;

 private:
  const Environment& environment_;
};

// "1 个错误、…"
std::string summary(size_t errors, size_t warnings);
size_t count_errors(const std::vector<SkinDiagnostic>& list);

nlohmann::ordered_json message_json(const Problem& problem);
nlohmann::ordered_json diagnostics_json(const std::vector<SkinDiagnostic>& list, bool errors);

}  // namespace mivora::skin_tool
