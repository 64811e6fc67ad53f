#pragma once

// The English words offered while letters are typed: words that begin with them,
// the user's own, and what the letters may have been meant for.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/config.h"
#include "engine/english/english_lexicon.h"

namespace mivora {

class EnglishLearning;

struct EnglishPool {
  std::vector<EnglishWord> words;    // best first, no text twice
  std::string preferred_correction;  // accepted at least twice for these letters
};

// `learning` may be null.
EnglishPool build_english_pool(const EnglishLexicon& lexicon, const EnglishLearning* learning,
                               const std::string& typed, const Config::EnglishConfig& english,
                               int32_t limit);

// Whether the lexicon holds this very word as a common one.
bool english_common_word(const EnglishLexicon& lexicon, const std::string& word,
                         const Config::EnglishConfig& english);

// "hello" for "Hel" is "Hello", for "HEL" it is "HELLO".
std::string match_typed_case(std::string_view typed, std::string word);

}  // namespace mivora
