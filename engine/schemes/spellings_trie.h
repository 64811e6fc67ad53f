#pragma once

// Writes spellings files, which SpellingsIndex reads in place.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace mivora {

struct SpellingRecord {
  std::string spelling;  // the keys typed
  std::string text;      // the syllable
  int32_t kind = 0;      // a SpellingKind
  uint16_t flags = 0;    // fuzzy groups
  float weight = 0;
};

// Records of one spelling keep their order. Empty when the records do not fit
// the format: 255 records a spelling, kinds of one byte, 4 GB.
std::vector<uint8_t> serialize_spellings_trie(const std::vector<SpellingRecord>& records);

// The distinct syllables of a spellings file, sorted. False for a damaged file.
bool read_spellings_syllables(const uint8_t* bytes, size_t size, std::vector<std::string>* texts);

}  // namespace mivora
