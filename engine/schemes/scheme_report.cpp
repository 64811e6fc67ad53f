/*
 * Gathers errors and warnings in one list and turns them into text. Only errors raise error_count,
 * so a caller can compare the count before and after a step to learn whether it failed.
 */
#include "engine/schemes/scheme_report.h"

#include <algorithm>
#include <utility>

namespace mivora {

void SchemeReport::error(std::string code, std::vector<std::string> args, std::string path) {
  issues.push_back({true, std::move(code), std::move(args), std::move(path)});
  ++error_count;
}

void SchemeReport::warning(std::string code, std::vector<std::string> args, std::string path) {
  issues.push_back({false, std::move(code), std::move(args), std::move(path)});
}

// Gives the first match, error or warning. The pointer leads into the list, so adding another
// issue may invalidate it.
const SchemeIssue* SchemeReport::find(std::string_view code) const {
  const auto found = std::find_if(issues.begin(), issues.end(),
                                  [&](const SchemeIssue& issue) { return issue.code == code; });
  return found == issues.end() ? nullptr : &*found;
}

size_t SchemeReport::count(std::string_view code) const {
  return std::count_if(issues.begin(), issues.end(),
                       [&](const SchemeIssue& issue) { return issue.code == code; });
}

// An empty report gives an empty string; a warning without path or arguments gives "\n  warning "
// and its code.
std::string SchemeReport::summary() const {
  std::string text;
  for (const SchemeIssue& issue : issues) {
    text += issue.error ? "\n  error " : "\n  warning ";
    text += issue.code;
    if (!issue.path.empty()) text += " [" + issue.path + "]";
    for (const std::string& arg : issue.args) text += " | " + arg;
  }
  return text;
}

}  // namespace mivora
