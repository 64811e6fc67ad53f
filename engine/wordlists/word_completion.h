#pragma once

// What the system dictionaries say about words that they may not hold: likely
// readings and wubi codes. The dictionaries stay open as long as it lives.

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace mivora {

class Dict;
class TextIndex;

class WordCompletion {
 public:
  // Either may be null or closed.
  WordCompletion(const Dict* pinyin, const Dict* wubi);

  // From the fewest known pieces, of those the most frequent; "" when there is none.
  std::string guess_reading(std::string_view text) const;
  // One syllable a character, and all of them known.
  bool reading_fits(std::string_view reading, std::string_view text) const;
  bool has_reading(std::string_view text, std::string_view reading) const;

  // Derives the code from those of the characters.
  std::string wubi_code(std::string_view text) const;
  bool has_wubi(std::string_view text) const;

 private:
  struct Weighted {
    std::string_view code;  // empty: none
    int32_t weight = 0;
  };
  Weighted best_reading(std::string_view text) const;
  std::string_view full_wubi(std::string_view character) const;

  const Dict* const pinyin_;
  const Dict* const wubi_;
  const std::shared_ptr<const TextIndex> pinyin_texts_;  // null without the dictionary
  const std::shared_ptr<const TextIndex> wubi_texts_;
};

}  // namespace mivora
