#pragma once

// Turns the description of a shuangpin layout into a spellings file, and checks
// the layout as a whole: syllables that cannot be typed, codes that collide.

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "engine/schemes/scheme_manifest.h"

namespace mivora {

enum class SpellingOrder : uint8_t { as_compiled = 0, by_syllable = 1 };

struct ShuangpinCompileOptions {
  // Built-in layouts must type every syllable; imported ones may miss a few.
  SchemeOrigin origin = SchemeOrigin::builtin;
  SpellingOrder order = SpellingOrder::as_compiled;
};

struct ShuangpinCompiled {
  std::vector<uint8_t> spellings;  // the file; empty unless the compile succeeded
  bool uses_semicolon = false;
  std::vector<std::string> single_key_codes;
  char erhua_key = 0;  // types the initial r; 0 for none
  std::map<std::string, std::vector<std::string>> syllable_codes;
  std::map<std::string, std::vector<std::string>>
      fuzzy_codes;  // of spellings that are no syllables
  size_t spelling_count = 0;
  std::vector<std::string> zero_initial_fallbacks;  // syllables that the layout forgot
  std::vector<std::string> dropped_aliases;         // "j:u>v", dropped to avoid collisions
};

// `syllabary` lists every syllable of full pinyin. True when no error was added to
// the report. The manifest reader must have passed the layout.
bool compile_shuangpin(const ShuangpinSpec& spec, const std::vector<std::string>& syllabary,
                       const ShuangpinCompileOptions& options, ShuangpinCompiled* compiled,
                       SchemeReport* report);

}  // namespace mivora
