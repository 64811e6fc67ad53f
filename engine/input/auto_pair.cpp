/*
 * Decides what a typed bracket or quotation mark does to the text around the caret. auto_pair
 * first looks for a closing symbol to step over, and then whether a pair may be put in; without a
 * result the caller gets no pair at all.
 */
#include "engine/input/auto_pair.h"

#include <algorithm>
#include <utility>

#include "engine/input/output_composer.h"
#include "platform/characters.h"

namespace mivora {
namespace {

// A straight quotation mark is its own partner, so it counts as opening and closing alike.
constexpr std::pair<std::string_view, std::string_view> kPairs[] = {
    {"“", "”"},   {"‘", "’"},   {"《", "》"}, {"〈", "〉"}, {"（", "）"}, {"【", "】"},
    {"「", "」"}, {"『", "』"}, {"〔", "〕"}, {"〖", "〗"}, {"｛", "｝"}, {"［", "］"},
    {"(", ")"},   {"[", "]"},   {"{", "}"},   {"\"", "\""}, {"'", "'"},
};

bool is_closing(std::string_view text) {
  return std::any_of(std::begin(kPairs), std::end(kPairs),
                     [&](const auto& pair) { return pair.second == text; });
}

bool is_character(std::string_view text, char32_t code_point) {
  size_t pos = 0;
  // The position has to reach the end, so a text of two characters does not match by its first.
  return !text.empty() && utf8_code_point_at(text, &pos) == code_point && pos == text.size();
}

}  // namespace

std::string_view closing_symbol(std::string_view opening) {
  for (const auto& [open, close] : kPairs) {
    if (open == opening) return close;
  }
  return {};
}

bool is_word_unit(char32_t c) {
  constexpr std::pair<char32_t, char32_t> kWordRanges[] = {
      {'0', '9'},       {'A', 'Z'},       {'a', 'z'},       {0xC0, 0x24F},
      {0x370, 0x52F},   {0x3040, 0x30FF}, {0x3400, 0x4DBF}, {0x4E00, 0x9FFF},
      {0xAC00, 0xD7AF}, {0xD800, 0xDFFF}, {0xF900, 0xFAFF},
  };
  // Both lie inside the range from 0xC0 to 0x24F and have to be taken out before the search.
  if (c == 0xD7 || c == 0xF7) return false;  // × and ÷
  return std::any_of(std::begin(kWordRanges), std::end(kWordRanges),
                     [c](const auto& range) { return c >= range.first && c <= range.second; });
}

std::optional<AutoPair> auto_pair(std::string_view text, std::string_view closing, bool after_word,
                                  char32_t next) {
  if (next != 0) {
    const std::string_view closes = !closing.empty()   ? closing
                                    : is_closing(text) ? text
                                                       : std::string_view();
    // The caret moves by one UTF-16 unit, so a longer closing symbol is not stepped over. Typing ）
    // in front of ） gives a move of 1 and no text.
    if (is_character(closes, next) && utf16_length(closes) == 1) return AutoPair{{}, {}, 1};
  }
  // A closing symbol given by the caller and typed itself needs no partner.
  if (closing == text) return std::nullopt;
  if (closing.empty()) closing = closing_symbol(text);
  // No pair goes in front of a word, as with ( before "a". A symbol that closes itself stays
  // single after a word, as in an apostrophe.
  if (closing.empty() || is_word_unit(next) || (closing == text && after_word)) {
    return std::nullopt;
  }
  // The move is negative because the caret goes back between the two: -1 for （ and ）.
  return AutoPair{std::string(text), std::string(closing),
                  -static_cast<int32_t>(utf16_length(closing))};
}

}  // namespace mivora
