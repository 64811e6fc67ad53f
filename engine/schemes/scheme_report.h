#pragma once

// What a check of a scheme pack found. Every check adds to one report and goes
// on, so that one run names all problems of a pack. Texts for people are made
// from the stable codes ("scheme.err_…", "scheme.warn_…") and their arguments.

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct SchemeIssue {
  bool error = false;  // false: a warning
  std::string code;
  std::vector<std::string> args;  // by position in the code's text
  std::string path;               // a field ("/shuangpin/initials/zh"), a file, or empty
};

struct SchemeReport {
  std::vector<SchemeIssue> issues;  // in the order raised
  size_t error_count = 0;

  void error(std::string code, std::vector<std::string> args = {}, std::string path = {});
  void warning(std::string code, std::vector<std::string> args = {}, std::string path = {});

  const SchemeIssue* find(std::string_view code) const;
  size_t count(std::string_view code) const;

  // A line for each issue, each after a line break.
  std::string summary() const;
};

}  // namespace mivora
