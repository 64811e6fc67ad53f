#pragma once

// Takes out of texts who the user is and where their files lie: the names of the account
// and of the computer, folders of homes and of data, names of disks. Any thread.

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"
#include "platform/pattern.h"

namespace kolva::settings {

class DiagnosticsRedactor {
 public:
  // Of two replacements for one folder the first counts.
  using Folders = std::vector<std::pair<std::string, std::string>>;
  DiagnosticsRedactor(const Folders& folders, const std::vector<std::string>& names);

  // When a text can't be searched, nothing of it is left.
  std::string redact(const std::string& text) const;
  JSONValue redactJSON(const JSONValue& json) const;  // its texts, not its keys

 private:
  struct Rule {
    platform::Pattern pattern;
    std::string with;
  };
  std::vector<Rule> rules_;
};

}  // namespace kolva::settings
