#pragma once

// The words of all enabled lists, on their way to the dictionaries.

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "engine/dict/extension_word.h"
#include "engine/wordlists/word_list.h"

namespace mivora {

struct ExtensionWords {
  std::vector<ExtensionWord> pinyin_words;
  std::vector<ExtensionWord> wubi_words;
  std::vector<std::pair<std::string, int32_t>> english_words;  // with their weights
  // English words that the lexicon has anyway.
  std::vector<std::pair<std::string, int32_t>> english_existing_words;
};

void collect_extension_words(const ResolvedWordList& list, ExtensionWords* words);

// Sorts, and keeps the heaviest of equal words.
void deduplicate_extension_words(ExtensionWords* words);

}  // namespace mivora
