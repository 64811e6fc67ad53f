#pragma once

// What a person may type for a word, from its full letters to its initials, and
// how well each of these keys stands for it.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace mivora {

struct SpokenWord {
  std::string text;
  std::string letters;                 // "zhongguo"
  std::vector<std::string> syllables;  // "zhong", "guo"
  int32_t weight = 0;
  bool erhua = false;  // 儿 at the end, read as er: a typed r stands for it
};

SpokenWord make_spoken_word(std::string_view text, std::string_view reading, int32_t weight);

// zhongguo, zg, zguo, zhg and zhongg; the full letters first.
std::vector<std::string> word_keys(const SpokenWord& word);

// The beginnings of these keys, up to `longest` letters, that also find the word;
// sorted. A word such as T恤 (t:xu) is found by whole keys only.
std::vector<std::string> key_prefixes(const SpokenWord& word, const std::vector<std::string>& keys,
                                      size_t longest);

class KeyScorer {
 public:
  // A shortened key that could also be read as whole syllables ranks lower.
  explicit KeyScorer(const std::vector<std::string>& syllabary)
      : syllables_(syllabary.begin(), syllabary.end()) {}

  // False when the key cannot stand for the word, not even for its beginning.
  // `is_syllables` belongs to the key: empty at first, and kept from word to word.
  bool score(std::string_view key, const SpokenWord& word, std::optional<bool>* is_syllables,
             int32_t* score) const;

  bool reads_as_syllables(std::string_view key) const;

 private:
  std::unordered_set<std::string> syllables_;
};

}  // namespace mivora
