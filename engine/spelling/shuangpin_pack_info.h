#pragma once

// The facts of a loaded shuangpin scheme pack. Made once for each load and never
// changed; the resource set and everyone who reads it share it.

#include <string>
#include <vector>

#include "formats/scheme_ref.h"

namespace mivora {

struct ShuangpinPackInfo {
  SchemeRef ref;
  std::string display_name;
  std::string display_name_en;
  std::string menu_name;
  std::string menu_name_en;
  std::string pack_key;  // differs once the pack's scheme.json has changed
  bool uses_semicolon = false;
  std::vector<std::string> single_key_codes;  // syllables typed with one key
  char erhua_key = 0;                         // 0 for none
  std::string requested;  // the reference that failed to load, when this pack stands in for it
};

}  // namespace mivora
