#pragma once

// The user's own words as a text file: a word on each line, Chinese ones with their
// reading behind a blank. "#" begins a remark.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/words/my_words.h"

namespace kolva::settings::MyWordsFile {

inline constexpr uint64_t maxFileBytes = 64 << 20;

// The oldest words come first, so that an import brings them back in their order. `words`
// begin with the newest, as the input method lists them.
std::string exportText(const std::vector<MyWord>& words, std::string_view header);

// UTF-8, UTF-16 with its mark, or GB 18030; never fails.
std::string text(std::string_view bytes);

// An import in pieces, each small enough for one request.
struct Boxes {
  std::vector<std::string> boxes;
  int64_t tooLong = 0;  // lines that fit into none
};
Boxes boxes(std::string_view text);

}  // namespace kolva::settings::MyWordsFile
