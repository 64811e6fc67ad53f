/*
 * Decides which texts, codes and readings a user's word may have, and tells words and emoji from
 * mere symbols. The checks keep no state and walk the text by code point, with bad UTF-8 seen as a
 * one-byte replacement character. The test for ordinary text runs the validity check first, so its
 * own loop meets only well-formed text.
 */
#include "engine/candidates/entry_checks.h"

#include <algorithm>

#include "engine/candidates/candidate.h"
#include "engine/candidates/symbol_ranges.h"
#include "engine/candidates/text_limit.h"
#include "platform/characters.h"

namespace mivora {
namespace {

constexpr size_t kLongestCode = 64;

constexpr char32_t kTextStyle = 0xFE0E;
constexpr char32_t kEmojiStyle = 0xFE0F;
constexpr char32_t kJoiner = 0x200D;
constexpr char32_t kKeycap = 0x20E3;

bool is_lowercase_letter(char c) { return c >= 'a' && c <= 'z'; }

// These change or join the characters around them and do not count as content, so a text of
// nothing else is not ordinary.
bool is_neutral(char32_t c) {
  return c == kTextStyle || c == kEmojiStyle || c == kJoiner || c == kKeycap ||
         (c >= 0xE0020 && c <= 0xE007F);
}

// The code point at `pos`, or 0 behind the end.
char32_t peek(std::string_view text, size_t pos) {
  return pos < text.size() ? utf8_code_point_at(text, &pos) : 0;
}

// The end of the keycap emoji whose digit ends at `pos`, or `pos`.
size_t keycap_end(std::string_view text, size_t pos) {
  // The style selector is optional, the keycap mark is not: "1" with the mark alone passes, "1"
  // with only the selector returns `pos`.
  size_t end = pos;
  if (peek(text, end) == kEmojiStyle) utf8_code_point_at(text, &end);
  if (peek(text, end) != kKeycap) return pos;
  utf8_code_point_at(text, &end);
  return end;
}

}  // namespace

bool is_valid_user_dict_text(std::string_view text) {
  if (text.empty() || text.size() > kMaxCandidateText) return false;
  for (size_t pos = 0; pos < text.size();) {
    const size_t start = pos;
    const char32_t c = utf8_code_point_at(text, &pos);
    if (c < 0x20 || c == 0x7F) return false;
    // A replacement character that the text really holds takes three bytes.
    if (c == 0xFFFD && pos - start == 1) return false;
  }
  return true;
}

bool is_valid_user_dict_code(std::string_view code) {
  return !code.empty() && code.size() <= kLongestCode &&
         std::all_of(code.begin(), code.end(), is_lowercase_letter);
}

bool is_valid_user_dict_syllables(std::string_view syllables) {
  size_t letters = 0;
  // Starting as if after a colon lets one test refuse both ":ni" and "ni::hao".
  char before = ':';
  for (const char c : syllables) {
    if (is_lowercase_letter(c)) {
      ++letters;
    } else if (c != ':' || before == ':') {
      return false;
    }
    before = c;
  }
  // An empty reading needs its own way out, since `before` is still a colon then. Colons do not
  // count towards the limit.
  return syllables.empty() || (before != ':' && letters <= kLongestCode);
}

bool is_valid_user_dict_entry(std::string_view text, std::string_view code,
                              std::string_view syllables) {
  return is_valid_user_dict_text(text) && is_valid_user_dict_code(code) &&
         is_valid_user_dict_syllables(syllables);
}

bool is_ordinary_candidate_text(std::string_view text) {
  if (!is_valid_user_dict_text(text)) return false;
  bool emoji = false;
  bool text_symbol = false;
  for (size_t pos = 0; pos < text.size();) {
    const char32_t c = utf8_code_point_at(text, &pos);
    if (c >= '0' && c <= '9') {
      const size_t end = keycap_end(text, pos);
      // A plain digit is ordinary text, so "3" passes at once.
      if (end == pos) return true;
      emoji = true;
      pos = end;
    } else if (is_neutral(c)) {
      continue;
    } else if (!is_symbol(c)) {
      // One character that is no symbol settles it, which is why "好!" passes.
      return true;
    } else if (is_shown_as_emoji(c) || (is_emoji(c) && peek(text, pos) == kEmojiStyle)) {
      emoji = true;
    } else {
      text_symbol = true;
    }
  }
  // A single text symbol spoils a row of emoji.
  return emoji && !text_symbol;
}

}  // namespace mivora
