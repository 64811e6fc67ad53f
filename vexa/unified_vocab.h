#pragma once

// What the numbers of a model mean: units going in, characters coming out, and which
// characters each unit allows.
//
// Any thread may ask. Only the masks are made later, when they are first wanted, and
// they stay.

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "vexa/unit.h"

namespace vexa {

class UnifiedVocab {
 public:
  // Reads "unified_vocab.json"; throws when it is missing or damaged.
  explicit UnifiedVocab(const std::string& path);

  int64_t unit_id(const Unit& unit) const;               // 0 when unknown
  int32_t char_index(std::string_view character) const;  // −1 when unknown

  // One byte a character, 1 when the unit may stand for it.
  const std::vector<uint8_t>& allowed(int64_t unit_id) const;

  std::vector<std::string> units;  // "f:zhong"; a letter's id follows them
  std::string letters;
  std::vector<std::string> chars;
  std::vector<std::vector<std::string>> readings;  // of each character

  // Limits. A negative one in the file counts as 0.
  size_t max_slots = 24;
  size_t max_context_tokens = 160;
  size_t choice_context_tokens = 128;
  size_t choice_candidate_tokens = 16;
  std::string context_prefix = "已输入的上文: ";
  bool ctx_first = false;  // choices stand behind the context
  bool choice_compact = false;

  // File names of the graphs that decode, in the model's folder.
  std::string decoder;
  std::string decoder_memory;
  std::string decoder_step;

 private:
  std::unordered_map<std::string, int64_t> unit_table_;
  std::unordered_map<std::string, int32_t> char_table_;
  mutable std::mutex allowed_lock_;
  mutable std::unordered_map<int64_t, std::vector<uint8_t>> allowed_cache_;
};

}  // namespace vexa
