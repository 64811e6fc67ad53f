#pragma once

// What punctuation keys type in Chinese mode. Read from punctuation.json, laid
// over with the user's own keys, and then never changed: a reload makes a new
// table.

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/config/punctuation.h"

namespace mivora {

inline constexpr std::string_view kDefaultJoinCode = "~@#$%^&*_+{}|";

struct PunctMapping {
  using Table = std::unordered_map<std::string, PunctEntry>;  // by the key's character

  Table half;  // while shapes are half width
  Table full;
  std::string join_code{kDefaultJoinCode};  // keys that may be typed into a composition

  const PunctEntry* find(char key, bool full_shape) const;  // null for none
};

std::optional<PunctMapping> parse_punctuation_json(const std::string& text);
std::shared_ptr<const PunctMapping> load_punctuation_file(const std::string& path);  // or null
PunctMapping apply_punctuation_config(PunctMapping mapping,
                                      const std::vector<PunctuationKeyConfig>& keys);

// The first text that the key types; empty for an entry without any.
std::string punctuation_entry_text(const PunctEntry& entry);

// Puts the user's marks in place of those that speech recognition wrote.
std::string voice_punctuation(const std::string& text, const PunctMapping& mapping,
                              bool full_shape);

}  // namespace mivora
