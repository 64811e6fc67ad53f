#pragma once

// What the system dictionaries say about words that they may not hold: likely
// readings and wubi codes.
//
// Made for one import and thrown away. Each dictionary is walked once. Keeps views
// into the dictionaries and into the texts given to `prepare_readings`.

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace mivora {

class Dict;

class WordCompletion {
 public:
  // Either may be null or closed.
  WordCompletion(const Dict* pinyin, const Dict* wubi);

  // Before the readings of these texts are guessed.
  void prepare_readings(const std::vector<std::string_view>& texts);
  // From the fewest known pieces, of those the most frequent; "" when there is none.
  std::string guess_reading(std::string_view text) const;
  // One syllable a character, and all of them known.
  bool reading_fits(std::string_view reading, std::string_view text) const;
  bool has_reading(std::string_view text, std::string_view reading) const;

  // Derives the code from those of the characters.
  void prepare_wubi();
  std::string wubi_code(std::string_view text) const;
  bool has_wubi(std::string_view text) const { return wubi_texts_.contains(text); }

 private:
  struct Weighted {
    std::string_view code;
    int32_t weight = 0;
  };

  const Dict* const pinyin_;
  const Dict* const wubi_;
  std::unordered_map<std::string_view, Weighted> readings_;  // of pieces of the texts
  std::unordered_map<std::string_view, Weighted> wubi_char_codes_;
  std::unordered_set<std::string_view> wubi_texts_;
};

}  // namespace mivora
