/*
 * Gathers candidates for the typed letters from the lexicon, the learned words and the
 * corrections, and merges them into one list without repeated texts. Words that match the letters
 * exactly form a group of their own in front; the rest compete by english_rank. Corrections are
 * looked for only after the exact words are known, because finding some can remove a rare exact
 * word. What the user accepted before lowers the cost of a correction and can reserve it a place.
 */
#include "engine/english/english_pool.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "engine/english/english_learning.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

using kolva::platform::ascii_lower;

// A learned word stands among the common words of the lexicon.
constexpr int32_t kUserWordFrequency = 450;
// A count of 1 gives 450 + 10 = 460, and from 10 uses on the frequency stays at 550.
constexpr int32_t kFrequencyPerUse = 10;
constexpr int32_t kMostUses = 10;
constexpr float kLearnedCorrection = 0.5F;  // taken off the cost of a correction once accepted
constexpr size_t kLettersForCompletion = 5;

bool is_upper(char c) { return c >= 'A' && c <= 'Z'; }
bool is_letter(char c) { return is_upper(c) || (c >= 'a' && c <= 'z'); }
char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

void sort_by_rank(std::vector<EnglishWord>* words) {
  std::stable_sort(words->begin(), words->end(), [](const EnglishWord& a, const EnglishWord& b) {
    return english_rank(a) > english_rank(b);
  });
}

// The correction that leads to a learned word. When the search did not find it,
// it is added, if the lexicon has it at all.
EnglishWord* find_correction(const EnglishLexicon& lexicon, const std::string& typed,
                             const std::string& word, bool completions,
                             std::vector<EnglishWord>* corrections) {
  // The returned pointer leads into `corrections` and holds only until the next word is added
  // there, so the caller must use it at once.
  const auto same = [&](const EnglishWord& other) { return other.text == word; };
  const auto found = std::find_if(corrections->begin(), corrections->end(), same);
  if (found != corrections->end()) return &*found;
  // The minimum of 0 lets in rare words that the search had left out. Only exact matches with the
  // very same text count, not longer words.
  for (EnglishWord& known : lexicon.lookup(word, 4, 0, true)) {
    if (!known.exact || !same(known)) continue;
    known.exact = false;
    known.corrected = true;
    // Measured in the same way as for a search, so that the added word can be ranked with the
    // others.
    known.cost = english_typing_cost(typed, ascii_lower(known.text), completions);
    return &corrections->emplace_back(std::move(known));
  }
  return nullptr;
}

// The best corrections, in the typed case. A word that was accepted twice is
// always among them.
std::vector<EnglishWord> find_corrections(const EnglishLexicon& lexicon,
                                          const EnglishLearning* learning, const std::string& typed,
                                          const Config::EnglishConfig& english,
                                          std::string* preferred) {
  // No corrections for a common word, nor for letters that may still grow into one of the user's
  // words.
  if (!english.correction || english.correction_count < 1) return {};
  if (english_common_word(lexicon, typed, english)) return {};
  if (learning != nullptr && learning->is_user_word_prefix(typed)) return {};

  const std::string letters = ascii_lower(typed);
  // Both conditions are needed: five letters or more, and no word in the lexicon that begins with
  // them.
  const bool completions = letters.size() >= kLettersForCompletion && !lexicon.has_prefix(letters);
  // Two more than will be kept, so that a learned correction just below the cut can still rise
  // above it.
  std::vector<EnglishWord> corrections =
      lexicon.corrections(typed, english.correction_count + 2, english.min_score, completions);
  if (learning != nullptr) {
    for (const auto& [word, count] : learning->corrections_for(typed)) {
      EnglishWord* known = find_correction(lexicon, letters, word, completions, &corrections);
      if (known == nullptr) continue;
      // Taking 0.5 off the cost adds 1.5 to the rank, as much as 150 more of frequency.
      known->cost -= kLearnedCorrection;
      // The first word with a count above 1 is preferred; later ones get the lower cost alone.
      if (count > 1 && preferred->empty()) *preferred = match_typed_case(typed, word);
    }
  }
  sort_by_rank(&corrections);
  // The case is changed only now, because find_correction() compares texts as the lexicon writes
  // them.
  for (EnglishWord& word : corrections) {
    word.text = match_typed_case(typed, std::move(word.text));
  }

  const auto count = static_cast<size_t>(english.correction_count);
  if (corrections.size() > count) {
    const auto end = corrections.begin() + static_cast<ptrdiff_t>(count);
    const auto found =
        std::find_if(corrections.begin(), corrections.end(),
                     [&](const EnglishWord& word) { return word.text == *preferred; });
    // A preferred word beyond the cut moves to the front and pushes the others back by one. If it
    // is within the cut already, it keeps its place by rank.
    if (found >= end && found != corrections.end()) {
      std::rotate(corrections.begin(), found, found + 1);
    }
    corrections.resize(count);
  }
  return corrections;
}

}  // namespace

// Letters are only ever raised, so "iph" leaves "iPhone" as it is. All capitals take at least two
// letters, since a single one may just begin a word; characters that are not letters are not
// counted.
std::string match_typed_case(std::string_view typed, std::string word) {
  if (word.empty() || typed.empty()) return word;
  const auto letters = std::count_if(typed.begin(), typed.end(), is_letter);
  if (letters >= 2 && std::count_if(typed.begin(), typed.end(), is_upper) == letters) {
    std::transform(word.begin(), word.end(), word.begin(), upper);
  } else if (is_upper(typed[0])) {
    word[0] = upper(word[0]);
  }
  return word;
}

bool english_common_word(const EnglishLexicon& lexicon, const std::string& word,
                         const Config::EnglishConfig& english) {
  // Exact words come first in a lookup, so one result is enough to tell.
  const std::vector<EnglishWord> found = lexicon.lookup(word, 1, english.min_score, false);
  return !found.empty() && found[0].exact;
}

EnglishPool build_english_pool(const EnglishLexicon& lexicon, const EnglishLearning* learning,
                               const std::string& typed, const Config::EnglishConfig& english,
                               int32_t limit) {
  const std::string letters = ascii_lower(typed);
  const auto is_typed = [&](const EnglishWord& word) { return ascii_lower(word.text) == letters; };
  std::vector<EnglishWord> exact;
  std::vector<EnglishWord> others;
  // Keeps the typed word even when it is rare, as it is not yet known whether a correction will
  // replace it.
  for (EnglishWord& word : lexicon.lookup(typed, limit, english.min_score, true)) {
    word.text = match_typed_case(typed, std::move(word.text));
    (word.exact ? exact : others).push_back(std::move(word));
  }
  if (learning != nullptr) {
    for (auto& [text, count] : learning->user_words_with_prefix(typed, limit)) {
      EnglishWord word;
      word.text = std::move(text);
      word.frequency = kUserWordFrequency + kFrequencyPerUse * std::min(count, kMostUses);
      word.exact = is_typed(word);
      (word.exact ? exact : others).push_back(std::move(word));
    }
  }

  EnglishPool pool;
  std::vector<EnglishWord> corrections =
      find_corrections(lexicon, learning, typed, english, &pool.preferred_correction);
  if (!corrections.empty()) {
    // A rare word that looks like a slip gives way.
    std::erase_if(exact, [&](const EnglishWord& word) {
      // Only a word spelled with the typed letters gives way; an exact match with another text,
      // such as "don't" for "dont", stays.
      return word.frequency < english.min_score && is_typed(word);
    });
    std::move(corrections.begin(), corrections.end(), std::back_inserter(others));
  }
  sort_by_rank(&others);

  // Matching the case can make two words alike, and a learned word may also be in the lexicon. The
  // first one stays, so an exact word wins over the same text among the others.
  std::unordered_set<std::string> texts;
  for (std::vector<EnglishWord>* group : {&exact, &others}) {
    for (EnglishWord& word : *group) {
      if (texts.insert(word.text).second) pool.words.push_back(std::move(word));
    }
  }
  return pool;
}

}  // namespace mivora
