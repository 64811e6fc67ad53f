#pragma once

// What a scheme looks like to the person who types with it: which key types which sounds,
// and which codes its characters have.

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "tools/scheme/pack_store.h"

namespace mivora::settings::scheme_manager {

struct KeyCell {
  char key = 0;
  std::vector<std::string> initials;  // typed as the first key of a syllable
  std::vector<std::string> finals;    // typed as the second
};

struct KeyMap {
  using Codes = std::map<std::string, std::vector<std::string>>;  // of syllables

  bool ok = false;
  std::string error;
  std::vector<KeyCell> keys;  // as on the keyboard, row by row
  Codes zero_initials;
  Codes exceptions;  // that the layout lists by themselves
  std::vector<std::string> single_key_codes;
  char erhua_key = 0;
};

struct TableSummary {
  bool ok = false;
  std::string error;
  uint64_t lines_read = 0;
  uint64_t skipped = 0;
  uint64_t characters = 0;
  uint64_t common_total = 0;    // characters that everybody knows,
  uint64_t common_covered = 0;  // and how many of them have a code
  uint64_t max_code_len = 0;
  std::vector<std::pair<std::string, std::vector<std::string>>> samples;
};

KeyMap key_map(const Entry& entry, const std::vector<std::string>& syllables);
TableSummary table_summary(const Entry& entry, const Places& places, size_t sample_count);

}  // namespace mivora::settings::scheme_manager
