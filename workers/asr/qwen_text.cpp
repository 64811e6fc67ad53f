/*
 * Reads the token list and turns token ids into the text that is shown. A character can be spread
 * over several tokens, so ids are first joined to bytes, and only then is anything cut or judged
 * by characters. The same joining tells how many tokens of a pass can be kept without ending
 * inside a character.
 */
#include "workers/asr/qwen_text.h"

#include <algorithm>

#include "platform/ascii.h"
#include "platform/text_lines.h"

namespace mivora::voice {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

std::string_view trimmed(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  // When all is blank, the text is already empty here, and npos + 1 gives 0.
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

size_t character_length(char lead) {
  const auto byte = static_cast<unsigned char>(lead);
  if (byte >= 0xF0 && byte < 0xF8) return 4;
  if (byte >= 0xE0 && byte < 0xF0) return 3;
  if (byte >= 0xC0 && byte < 0xE0) return 2;
  return 1;
}

bool ends_with_whole_character(std::string_view bytes) {
  // A character that is cut off carries `at` beyond the end: 2 bytes of 3 give 3, not 2.
  size_t at = 0;
  while (at < bytes.size()) at += character_length(bytes[at]);
  return at == bytes.size();
}

// A model that is stuck says the same thing without end.
std::string without_long_runs(std::string_view text) {
  constexpr size_t kLongestRun = 20;
  std::string out;
  while (!text.empty()) {
    const std::string_view character = text.substr(0, character_length(text.front()));
    size_t run = 0;
    while (text.substr(run * character.size(), character.size()) == character) ++run;
    // 20 equal characters in a row stay, 21 become one.
    out += text.substr(0, run > kLongestRun ? character.size() : run * character.size());
    text.remove_prefix(run * character.size());
  }
  return out;
}

}  // namespace

// The place of a line is the id of its token, so a bad line fails the whole list instead of being
// skipped. "6869", a tab and "0" make the plain token "hi".
bool parse_qwen_tokens(std::string_view text, QwenTokens* tokens) {
  for (std::string_view line; kolva::platform::next_line(&text, &line);) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    const size_t tab = line.find('\t');
    if (tab == line.npos || tab % 2 != 0) return false;
    std::string bytes;
    for (size_t i = 0; i < tab; i += 2) {
      const int high = hex_digit(line[i]);
      const int low = hex_digit(line[i + 1]);
      if (high < 0 || low < 0) return false;
      bytes += static_cast<char>(high * 16 + low);
    }
    tokens->bytes.push_back(std::move(bytes));
    // Nothing behind the tab counts as special, like a "1".
    tokens->special.push_back(tab + 1 == line.size() || line[tab + 1] == '1');
  }
  return true;
}

std::string bytes_of(const QwenTokens& tokens, std::span<const int64_t> ids) {
  std::string bytes;
  for (const int64_t id : ids) {
    const auto index = static_cast<size_t>(id);
    // Ids outside the list are passed over, as special tokens are.
    if (id >= 0 && index < tokens.bytes.size() && !tokens.special[index]) {
      bytes += tokens.bytes[index];
    }
  }
  return bytes;
}

std::string text_of(const std::string& bytes, bool language_forced) {
  constexpr std::string_view kMarker = "<asr_text>";
  std::string_view text = bytes;
  // What stands before the marker names the language and is cut off; "language None" there means
  // that there is no text.
  if (const size_t marker = text.find(kMarker); marker != text.npos) {
    const std::string_view before = trimmed(text.substr(0, marker));
    if (kolva::platform::ascii_lower(std::string(before)) == "language none") return {};
    text.remove_prefix(marker + kMarker.size());
  } else if (!language_forced && trimmed(text).starts_with("language")) {
    // Without the marker this is taken for an unfinished heading, not for speech.
    return {};
  }
  return std::string(trimmed(without_long_runs(text)));
}

size_t tokens_to_keep(const QwenTokens& tokens, std::span<const int64_t> last) {
  constexpr size_t kLeastDropped = 5;
  if (last.size() <= kLeastDropped) return 0;
  // Of 12 tokens it tries 7 first, then fewer, until their bytes end with a whole character.
  for (size_t kept = last.size() - kLeastDropped; kept > 0; --kept) {
    if (ends_with_whole_character(bytes_of(tokens, last.first(kept)))) return kept;
  }
  return 0;
}

}  // namespace mivora::voice
