#pragma once

// How the characters of the Chinese titles are read, so that pinyin finds them. Plain
// values; any thread.

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace kolva::settings {

struct PinyinTable {
  static constexpr size_t mostSpellings = 8;  // of one text

  // One way to write a text in letters. The sources tell, for each letter, from which
  // character of the text it comes.
  struct Spelling {
    std::string full;
    std::vector<int> fullSource;
    std::string initials;
    std::vector<int> initialSource;
    bool operator==(const Spelling&) const = default;
  };

  std::map<char32_t, std::vector<std::string>> readings;

  // Only the wanted characters are kept. Empty when the file can't be read.
  static PinyinTable load(const std::string& path, const std::set<char32_t>& wanted);
  static PinyinTable parse(std::string_view bytes, const std::set<char32_t>& wanted);
  static bool isHan(char32_t character);

  std::vector<Spelling> spellings(std::string_view text) const;
};

}  // namespace kolva::settings
