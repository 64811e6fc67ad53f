#pragma once

// One typing mistake put right: a letter changed, swapped, left out or added.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace mivora {

enum class TypoStep : int32_t {
  whole_input = 0,   // the letters cannot be read; make them readable
  within_input = 1,  // they can; offer only what reads much better
};

struct TypoEdit {
  std::string input;              // the whole input after the edit
  size_t start = 0;               // the edited stretch in it
  size_t end = 0;                 // exclusive
  int32_t length_change = 0;      // the typed length minus the edited one
  std::vector<size_t> positions;  // the touched bytes of the typed input
};

}  // namespace mivora
