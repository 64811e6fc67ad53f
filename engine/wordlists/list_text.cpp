/*
 * Provides the text helpers with which word lists are read, working on views into the caller's
 * UTF-8 text where nothing has to change. The largest part normalises pinyin: it lowers the
 * letters, turns separators into blanks, cuts at them, and splits a single run by a backtracking
 * search when the word has several characters. The result joins the syllables with ":", which is
 * the form syllable_count counts.
 */
#include "engine/wordlists/list_text.h"

#include <algorithm>

#include "engine/lexicon/text_fields.h"
#include "engine/spelling/pinyin_segmentor.h"

namespace mivora {
namespace {

constexpr std::string_view kIdeographicSpace = "\u3000";
constexpr size_t kMaxNumberLength = 24;
constexpr size_t kMaxSyllableLength = 6;
constexpr size_t kMaxSyllables = 255;  // no word that can be stored has more characters

bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

// Splits letters into an exact number of syllables, longer ones first. What has
// failed once is not tried again: the ways to split grow exponentially.
class ExactSplit {
 public:
  ExactSplit(std::string_view letters, size_t count)
      : letters_(letters), count_(count), failed_((letters.size() + 1) * (count + 1)) {}

  // Tells whether the letters from `at` on make exactly `left` syllables. On success pieces_ holds
  // them all in order; on failure it is as it was before the call.
  bool split(size_t at, size_t left) {
    if (left == 0) return at == letters_.size();
    // One cell for each pair of position and syllables left: `left` runs from 0 to count_, so a
    // row has count_ + 1 cells.
    const size_t mark = at * (count_ + 1) + left;
    if (failed_[mark]) return false;
    // Taking the longest piece first decides between several splits: "fangan" in 2 becomes "fang"
    // and "an", not "fan" and "gan".
    for (size_t length = std::min(kMaxSyllableLength, letters_.size() - at); length > 0; --length) {
      const std::string_view piece = letters_.substr(at, length);
      if (!is_list_syllable(piece)) continue;
      pieces_.push_back(piece);
      if (split(at + length, left - 1)) return true;
      pieces_.pop_back();
    }
    failed_[mark] = true;
    return false;
  }

  const std::vector<std::string_view>& pieces() const { return pieces_; }

 private:
  const std::string_view letters_;
  const size_t count_;
  std::vector<bool> failed_;  // by position and syllables left
  std::vector<std::string_view> pieces_;
};

}  // namespace

std::string_view trim_blanks(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t\r");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

std::vector<std::string_view> tokens(std::string_view text) {
  std::vector<std::string_view> found;
  size_t start = 0;
  size_t at = 0;
  // Pushes nothing when no byte lies between two blanks, so runs of blanks and blanks at the ends
  // give no empty tokens.
  const auto end_token = [&] {
    if (at > start) found.push_back(text.substr(start, at - start));
  };
  while (at < text.size()) {
    size_t blank = 0;
    if (text[at] == ' ' || text[at] == '\t') {
      blank = 1;
    } else if (text.substr(at).starts_with(kIdeographicSpace)) {
      blank = kIdeographicSpace.size();
    }
    if (blank == 0) {
      // Going on by single bytes is enough: the first byte of the ideographic space never occurs
      // inside another UTF-8 character.
      ++at;
      continue;
    }
    end_token();
    at += blank;
    start = at;
  }
  end_token();
  return found;
}

bool is_ascii(std::string_view text) {
  return std::all_of(text.begin(), text.end(),
                     [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

bool has_ascii_letter(std::string_view text) {
  return std::any_of(text.begin(), text.end(), is_letter);
}

size_t character_count(std::string_view text) {
  return static_cast<size_t>(std::count_if(text.begin(), text.end(), [](char c) {
    // Counts the bytes that are not UTF-8 continuation bytes (10xxxxxx), so "你好" with 6 bytes
    // gives 2.
    return (static_cast<unsigned char>(c) & 0xC0) != 0x80;
  }));
}

size_t syllable_count(std::string_view syllables) {
  if (syllables.empty()) return 0;
  return static_cast<size_t>(std::count(syllables.begin(), syllables.end(), ':')) + 1;
}

bool parse_number(std::string_view token, double* value) {
  return token.size() <= kMaxNumberLength && parse_real(token, value);
}

bool is_list_syllable(std::string_view text) {
  return PinyinSegmentor().is_syllable(text) || text == "yo";
}

std::string pinyin_syllables(std::string_view letters, size_t count) {
  std::string plain;
  for (size_t i = 0; i < letters.size(); ++i) {
    const char c = letters[i];
    if (letters.substr(i).starts_with("ü")) {
      plain += 'v';
      // "ü" has two bytes in UTF-8; this skips the second, which would otherwise be refused as no
      // letter.
      ++i;
    } else if (is_letter(c)) {
      plain += static_cast<char>(c | 0x20);
    } else if (c == '\t' || c == ' ' || c == '\'' || c == '-' || c == ':') {
      plain += ' ';
    } else {
      return {};
    }
  }
  std::vector<std::string_view> syllables = tokens(plain);
  for (std::string_view& syllable : syllables) {
    if (syllable == "lue") syllable = "lve";
    if (syllable == "nue") syllable = "nve";
  }
  // Only a single run is split. A count of 0 or 1 leaves it whole, which reading_problem uses to
  // look at the typing as it came apart.
  if (syllables.size() == 1 && count > 1) {
    const std::string_view whole = syllables[0];
    // Bounds the table of failures before it is allocated, and turns away runs that could not fit:
    // 2 syllables hold at most 12 letters.
    if (count > kMaxSyllables || whole.size() > count * kMaxSyllableLength) return {};
    ExactSplit split(whole, count);
    if (!split.split(0, count)) return {};
    // The pieces are views into `plain`, so they outlive `split` but must be joined before this
    // function returns.
    syllables = split.pieces();
  }
  std::string joined;
  for (const std::string_view syllable : syllables) {
    if (syllable.size() > kMaxSyllableLength) return {};
    if (!joined.empty()) joined += ':';
    joined += syllable;
  }
  return joined;
}

}  // namespace mivora
