#pragma once

// What each key of a shuangpin layout types, as a picture of the keyboard shows it.

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

struct SchemeKeyboard {
  // Without what the key's own letter says already.
  struct Legend {
    std::vector<std::string> initials;
    std::vector<std::string> finals;
    bool operator==(const Legend&) const = default;
  };

  std::map<std::string, Legend> keys;  // those that have something to show
  std::string zeroKey;                 // begins all syllables without an initial; may be empty

  // Of the scheme tool's answer to "view"; absent when it refused.
  static std::optional<SchemeKeyboard> read(const JSONValue& answer);
  bool operator==(const SchemeKeyboard&) const = default;
};

}  // namespace kolva::settings
