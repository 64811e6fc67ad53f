/*
 * Fits recognised text to its field: Chinese marks become ASCII ones or go through the given
 * table, and the result is then cut to 2047 bytes.
 */
#include "service/voice/voice_text.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "engine/input/punctuation_table.h"

namespace mivora {
namespace {

std::string with_ascii_marks(std::string text) {
  constexpr std::pair<std::string_view, std::string_view> kMarks[] = {
      {"，", ", "}, {"。", ". "}, {"？", "? "}, {"！", "! "},
      {"：", ": "}, {"；", "; "}, {"、", ", "},
  };
  for (const auto& [mark, ascii] : kMarks) {
    for (size_t at = 0; (at = text.find(mark, at)) != text.npos; at += ascii.size()) {
      text.replace(at, mark.size(), ascii);
    }
  }
  // Each ASCII mark brings its own space, so "？ " becomes "?" with two spaces, of which one stays.
  const auto end =
      std::unique(text.begin(), text.end(), [](char a, char b) { return a == ' ' && b == ' '; });
  text.erase(end, text.end());
  text.erase(text.find_last_not_of(' ') + 1);
  return text;
}

}  // namespace

std::string tidy_voice_text(std::string text, const VoicePunctuation& punctuation) {
  constexpr size_t kMostBytes = 2047;
  if (!punctuation.chinese) {
    text = with_ascii_marks(std::move(text));
  } else if (punctuation.table) {
    text = voice_punctuation(text, *punctuation.table, punctuation.full_shape);
  }
  if (text.size() > kMostBytes) {
    // text[end] is the first byte to go. 2046 letters and a three-byte character are cut to 2046
    // bytes, not 2047.
    size_t end = kMostBytes;
    while (end > 0 && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80) --end;
    text.resize(end);
  }
  return text;
}

}  // namespace mivora
