/*
 * Writes words out as text and turns a file's bytes back into pieces for import. text() decodes
 * the bytes and evens out the line ends, and boxes() relies on that, as it splits at "\n" alone.
 */
#include "KolvaSettings/logic/words/my_words_file.h"

#include <algorithm>

#include "platform/encodings.h"

namespace kolva::settings::MyWordsFile {
namespace {

constexpr std::string_view kMark = "\xEF\xBB\xBF";
constexpr std::string_view kLineEnd = "\r\n";

// Up to "\n", which is taken too.
std::string_view takeLine(std::string_view* text) {
  // Without a "\n" the rest is the line. "a\n\nb" gives "a", "" and "b"; a final "\n" adds no
  // empty line.
  const size_t end = text->find('\n');
  const std::string_view line = text->substr(0, end);
  text->remove_prefix(end == text->npos ? text->size() : end + 1);
  return line;
}

std::string decoded(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF")) {
    const bool isBigEndian = bytes.front() == '\xFE';
    bytes.remove_prefix(2);
    return platform::utf16_to_utf8(
        platform::utf16_from_bytes(bytes.data(), bytes.size(), isBigEndian));
  }
  if (bytes.starts_with(kMark)) bytes.remove_prefix(kMark.size());
  std::u16string units;
  std::string text;
  // Strict UTF-8 goes before GB 18030, because UTF-8 bytes can often be read as GB 18030 too, with
  // wrong characters. `units` serves the check alone.
  if (platform::utf8_to_utf16_strict(bytes, &units)) return std::string(bytes);
  if (platform::decode_gb18030_strict(bytes, &text)) return text;
  return platform::utf16_to_utf8(platform::utf8_to_utf16(bytes));
}

}  // namespace

std::string exportText(const std::vector<MyWord>& words, std::string_view header) {
  std::string text;
  while (!header.empty()) {
    std::string_view line = takeLine(&header);
    // kLineEnd brings its own "\r", which would otherwise be doubled.
    if (line.ends_with('\r')) line.remove_suffix(1);
    text += line.empty() ? "#" : "# ";
    text += line;
    text += kLineEnd;
  }
  for (const std::string_view language : {"zh", "en"}) {
    for (auto word = words.rbegin(); word != words.rend(); ++word) {
      if (word->language != language || word->text.empty()) continue;
      text += word->text;
      if (language == "zh" && !word->syllables.empty()) text += " " + word->syllables;
      text += kLineEnd;
    }
  }
  return text;
}

std::string text(std::string_view bytes) { return MyWordOps::boxText(decoded(bytes)); }

Boxes boxes(std::string_view text) {
  Boxes result;
  int lines = 0;  // in the last box
  while (!text.empty()) {
    const std::string_view line = takeLine(&text);
    if (MyWordOps::wordLineCount(line) == 0) continue;
    // The 1 is for the "\n" added below: a line of 32767 bytes just fills a box, and a longer one
    // is counted, not cut.
    if (line.size() + 1 > MyWordOps::maxTextBytes) {
      ++result.tooLong;
      continue;
    }
    // 250 short words make boxes of 100, 100 and 50 lines. A box is opened only for a line that
    // goes into it, so none is empty.
    if (result.boxes.empty() || lines == MyWordOps::maxLines ||
        result.boxes.back().size() + line.size() + 1 > MyWordOps::maxTextBytes) {
      result.boxes.emplace_back();
      lines = 0;
    }
    result.boxes.back().append(line) += '\n';
    ++lines;
  }
  return result;
}

}  // namespace kolva::settings::MyWordsFile
