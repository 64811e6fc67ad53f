/*
 * Gathers the words of resolved lists into one set per dictionary and then removes repeats.
 * Collecting appends, so it can run once for each list; deduplication belongs after the last of
 * them, since equal words may come from different lists. English words go by text alone, Chinese
 * ones by text and code.
 */
#include "engine/wordlists/extension_words.h"

#include <algorithm>
#include <tuple>

namespace mivora {
namespace {

void deduplicate(std::vector<ExtensionWord>* words) {
  std::sort(words->begin(), words->end(), [](const ExtensionWord& a, const ExtensionWord& b) {
    // The weights are swapped between the two sides, so the heaviest of equal words comes first.
    // std::unique keeps the first of each run, which is why this order matters.
    return std::tie(a.text, a.code, b.weight) < std::tie(b.text, b.code, a.weight);
  });
  const auto same = [](const ExtensionWord& a, const ExtensionWord& b) {
    return a.text == b.text && a.code == b.code;
  };
  words->erase(std::unique(words->begin(), words->end(), same), words->end());
}

void deduplicate(std::vector<std::pair<std::string, int32_t>>* words) {
  std::sort(words->begin(), words->end(), [](const auto& a, const auto& b) {
    return std::tie(a.first, b.second) < std::tie(b.first, a.second);
  });
  const auto same = [](const auto& a, const auto& b) { return a.first == b.first; };
  words->erase(std::unique(words->begin(), words->end(), same), words->end());
}

}  // namespace

void collect_extension_words(const ResolvedWordList& list, ExtensionWords* words) {
  if (list.language == WordListLanguage::en) {
    for (const WordListEntry& word : list.existing_words) {
      words->english_existing_words.emplace_back(word.text, word.weight);
    }
    for (const WordListEntry& word : list.words) {
      words->english_words.emplace_back(word.text, word.weight);
    }
    return;
  }
  // A word with both codes goes into both sets, and one with neither goes nowhere.
  for (const WordListEntry& word : list.words) {
    if (!word.syllables.empty()) {
      words->pinyin_words.push_back({word.text, word.syllables, word.weight});
    }
    if (!word.wubi.empty()) words->wubi_words.push_back({word.text, word.wubi, word.weight});
  }
}

void deduplicate_extension_words(ExtensionWords* words) {
  deduplicate(&words->pinyin_words);
  deduplicate(&words->wubi_words);
  deduplicate(&words->english_words);
  deduplicate(&words->english_existing_words);
}

}  // namespace mivora
