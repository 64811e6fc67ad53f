#pragma once

// What a punctuation key types, as the user sets it key by key. The engine lays
// these over its own punctuation table.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct PunctEntry {
  enum Kind : int { kCommit = 0, kPair = 1, kAlternatives = 2 };

  int kind = kCommit;                     // says which of the members counts
  std::string text;                       // kCommit
  std::vector<std::string> pair;          // kPair: the opening and the closing text
  std::vector<std::string> alternatives;  // kAlternatives; never in the user's settings

  bool operator==(const PunctEntry&) const = default;
};

// What is absent stays as the engine's table has it.
struct PunctuationKeyConfig {
  char key = 0;
  std::optional<PunctEntry> half;  // while shapes are half width
  std::optional<PunctEntry> full;  // while shapes are full width
  std::optional<bool> join_code;   // the key may be typed into a composition

  bool operator==(const PunctuationKeyConfig&) const = default;
};

// ASCII punctuation but for the slash, which starts symbols.
bool is_custom_punctuation_key(char key);

// 1 to 8 characters without controls.
bool valid_punctuation_text(std::string_view text);
bool valid_punctuation_entry(const PunctEntry& entry);

}  // namespace mivora
