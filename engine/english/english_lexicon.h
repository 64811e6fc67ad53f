#pragma once

// The English words that the input method knows, sorted by the letters that type
// them: what begins with some letters, how a word is written, and which words a
// mistyped one may have meant.
//
// A lexicon never changes once it is shared; any thread may use it.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace mivora {

// One English candidate.
struct EnglishWord {
  std::string text;
  int32_t frequency = 0;   // 100 times the decimal logarithm of its use
  bool exact = false;      // the typed letters are the whole word
  float cost = 0;          // how far the typed letters are from it
  bool corrected = false;  // it stands for other letters than those typed
};

class EnglishLexicon {
 public:
  struct Entry {
    std::string key;  // the letters that type the word, in lower case
    std::string text;
    int32_t frequency = 0;
    bool extension = false;   // from one of the user's word lists
    bool listed = false;      // ours, and in one of the user's word lists too
    int32_t list_weight = 0;  // its highest weight there
  };
  using WeightedWords = std::vector<std::pair<std::string, int32_t>>;

  // The words of the process, with those of the user's lists; read from the data
  // folder at first use and null when that failed.
  static std::shared_ptr<const EnglishLexicon> shared();
  // Without the user's lists.
  static std::shared_ptr<const EnglishLexicon> builtin();
  // Replaces the words of the user's lists. `known_words` are those that we have
  // anyway: being listed makes them preferred.
  static void set_extension(WeightedWords new_words, WeightedWords known_words);

  // Rows of key, text and frequency between tabs. False when there is no such file.
  bool load(const std::string& path);
  void extend(WeightedWords new_words, WeightedWords known_words);

  // The word itself, then longer words, each group by falling frequency. Rarer
  // words than `min_frequency` are left out, but not the word itself with `keep_exact`.
  std::vector<EnglishWord> lookup(std::string_view typed, int max_count, int min_frequency,
                                  bool keep_exact) const;
  bool contains(std::string_view typed) const;
  bool has_prefix(std::string_view typed) const;

  // How a word is written inside a sentence. The key is in lower case; the
  // results may be null.
  bool sentence_word(std::string_view key, std::string* text, int32_t* weight,
                     bool keep_spaces) const;

  // Words that a slip of the fingers turned into the typed letters, best first;
  // with `allow_completions` also words that only begin so.
  std::vector<EnglishWord> corrections(std::string_view typed, int max_count, int min_frequency,
                                       bool allow_completions) const;

  const std::vector<Entry>& entries() const { return entries_; }

 private:
  using Position = std::vector<Entry>::const_iterator;

  static bool by_key(const Entry& a, const Entry& b);
  Position first_from(std::string_view key) const;

  std::vector<Entry> entries_;  // by key; equal keys as they came
};

// The letters that type an English text: "New York" is "newyork".
std::string english_word_code(std::string_view text);

// For corrections against other words: frequent words that need little correction first.
float english_rank(const EnglishWord& word);

// The highest cost at which letters of this number still count as a slip.
float english_correction_limit(size_t length);

// What it takes to type `typed` for `word`, both in lower case: about 1 for a
// wrong, missing or additional letter, less for a likely slip. With `best_prefix`
// any beginning of the word will do.
float english_typing_cost(std::string_view typed, std::string_view word, bool best_prefix);

}  // namespace mivora
