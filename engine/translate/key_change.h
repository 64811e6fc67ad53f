#pragma once

// What one slip of the finger does to typed letters, put right: two keys the wrong way
// round, the key beside the right one, a key too many or one too few.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/translate/typo_edit.h"

namespace mivora {

struct KeyChange {
  enum Kind : uint8_t { swap, replace, remove, insert } kind;
  char letter;  // replaced by or inserted
  size_t position;

  size_t end() const { return position + (kind == swap ? 2 : kind == remove ? 0 : 1); }
  int32_t length_change() const { return kind == remove ? 1 : kind == insert ? -1 : 0; }
  size_t first_touched() const { return kind == insert ? position - 1 : position; }
  size_t last_touched() const { return kind == swap ? position + 1 : first_touched(); }

  // The letter that then stands there; 0 behind the last one.
  char letter_after(const std::string& input) const {
    if (kind == replace || kind == insert) return letter;
    return position + 1 < input.size() ? input[position + 1] : '\0';
  }
  // `text` may be a part of the input that starts at `start`.
  std::string apply(std::string text, size_t start = 0) const;
  TypoEdit edit(const std::string& input) const;
};

// Changes at or behind `first`, and never of the first letter. No two give the same
// text.
std::vector<KeyChange> key_changes(const std::string& input, size_t first);

}  // namespace mivora
