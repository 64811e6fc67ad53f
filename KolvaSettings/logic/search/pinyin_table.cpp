/*
 * Reads a tab-separated table of how characters are pronounced and spells texts in letters with
 * it. Loading keeps just the wanted characters; spellings() then walks a text by graphemes and
 * branches wherever a character has several readings. Each spelling holds the full letters and the
 * initials, both with the position of the grapheme they come from, so that a match in letters can
 * be traced back to characters.
 */
#include "KolvaSettings/logic/search/pinyin_table.h"

#include <algorithm>

#include "platform/characters.h"
#include "platform/files.h"
#include "platform/graphemes.h"
#include "platform/text_lines.h"

namespace kolva::settings {
namespace {

// 64 MiB, the limit handed to read_file.
constexpr uint64_t kMostBytes = 64u << 20;

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  // Runs up to and including the end of the text, so empty parts are kept and field numbers hold:
  // "a\t\tb" gives three parts, and an empty text gives one. The parts are views into the text.
  for (size_t at = 0; at <= text.size();) {
    const size_t end = std::min(text.find(separator, at), text.size());
    parts.push_back(text.substr(at, end - at));
    at = end + 1;
  }
  return parts;
}

// Keeps letters and sources equally long. After "shu" at 0 and "ru" at 1, full is "shuru" with 0 0
// 0 1 1, and initials is "sr" with 0 1. The reading must not be empty, as its first letter is
// taken.
void append(PinyinTable::Spelling* spelling, std::string_view reading, int source) {
  spelling->full += reading;
  spelling->fullSource.insert(spelling->fullSource.end(), reading.size(), source);
  spelling->initials += reading[0];
  spelling->initialSource.push_back(source);
}

}  // namespace

PinyinTable PinyinTable::load(const std::string& path, const std::set<char32_t>& wanted) {
  std::string bytes;
  if (path.empty() || !platform::read_file(path, kMostBytes, &bytes)) return {};
  return parse(bytes, wanted);
}

PinyinTable PinyinTable::parse(std::string_view bytes, const std::set<char32_t>& wanted) {
  PinyinTable table;
  std::string_view line;
  while (platform::next_line(&bytes, &line)) {
    if (line.empty() || line[0] == '#') continue;
    size_t end = 0;
    const char32_t character = mivora::utf8_code_point_at(line, &end);
    // The first field must be exactly one code point. Unwanted characters are passed over before
    // the line is split, which spares the work for them.
    if (end >= line.size() || line[end] != '\t' || !wanted.contains(character)) continue;
    const std::vector<std::string_view> fields = split(line, '\t');
    if (fields.size() < 4) continue;
    std::vector<std::string> found;
    for (const std::string_view reading : split(fields[3], ',')) {
      if (!reading.empty()) found.emplace_back(reading);
    }
    // A later line for the same character replaces the earlier one.
    if (!found.empty()) table.readings[character] = std::move(found);
  }
  return table;
}

// Covers two ranges below U+10000; rarer characters beyond that don't count and get no reading.
bool PinyinTable::isHan(char32_t c) {
  return (c >= 0x3400 && c <= 0x9FFF) || (c >= 0xF900 && c <= 0xFAFF);
}

std::vector<PinyinTable::Spelling> PinyinTable::spellings(std::string_view text) const {
  // One empty spelling to start from, since the loop extends what is there and could not grow from
  // nothing.
  std::vector<Spelling> result(1);
  int position = -1;
  for (const std::string_view character : platform::graphemes(text)) {
    // Counts graphemes that add no letters too, so a position is an index into the text's
    // graphemes.
    ++position;
    size_t end = 0;
    const char32_t first = mivora::utf8_code_point_at(character, &end);
    const auto found =
        end == character.size() && isHan(first) ? readings.find(first) : readings.end();
    if (found != readings.end()) {
      std::vector<Spelling> longer;
      for (const Spelling& spelling : result) {
        // Each spelling goes on at least once, else a text of many readings would end early.
        bool isFirst = true;
        for (const std::string& reading : found->second) {
          if (!isFirst && longer.size() >= mostSpellings) break;
          isFirst = false;
          append(&longer.emplace_back(spelling), reading, position);
        }
      }
      // Eight spellings and a character with two readings: the first four give two each, the other
      // four one each, which makes 12, cut back to 8.
      if (longer.size() > mostSpellings) longer.resize(mostSpellings);
      result = std::move(longer);
    } else if (end == character.size() && first < 0x80) {
      const char letter = static_cast<char>(first >= 'A' && first <= 'Z' ? first + 32 : first);
      if ((letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9')) {
        // A letter or digit is its own initial. Spaces and punctuation add nothing, so letters
        // join across them: "A B" is spelled "ab".
        for (Spelling& spelling : result) append(&spelling, {&letter, 1}, position);
      }
    }
  }
  // A text without any letters still has the empty spelling from the start; dropping it leaves no
  // spellings.
  std::erase_if(result, [](const Spelling& spelling) { return spelling.full.empty(); });
  return result;
}

}  // namespace kolva::settings
