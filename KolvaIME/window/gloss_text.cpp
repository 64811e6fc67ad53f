/*
 * Decodes the glosses of candidates, joins their senses for display, and fits text into a given
 * width. A gloss is a list of records, each with an optional label before its text. Wrapping cuts
 * the joined text into tokens, fills lines with them and splits a token only when it is too wide
 * for a line. Truncation is separate: it keeps the two ends of a text and puts an ellipsis between
 * them. Both work on graphemes, so no visible character is torn apart.
 */
#include "KolvaIME/window/gloss_text.h"

#include <algorithm>
#include <cmath>

#include "platform/characters.h"
#include "platform/graphemes.h"

namespace kolva {
namespace {

constexpr char recordSeparator = '\x1E';
constexpr char unitSeparator = '\x1F';
constexpr std::string_view ellipsis = "…";
constexpr std::string_view senseSeparator = " · ";
constexpr std::string_view noBreakSpace = "\u00A0";

std::string joinSenses(const std::vector<GlossPart>& parts, size_t count,
                       std::string_view afterLabel) {
  std::string text;
  for (size_t i = 0; i < std::min(count, parts.size()); i++) {
    if (i > 0) text += senseSeparator;
    if (!parts[i].label.empty()) text.append(parts[i].label).append(afterLabel);
    text += parts[i].text;
  }
  return text;
}

// Only the first code point counts. The ranges include kana and full-width punctuation, which may
// thus also end a line; Hangul is outside them and breaks at spaces.
bool isIdeographic(std::string_view character) {
  size_t at = 0;
  const char32_t c = mivora::utf8_code_point_at(character, &at);
  return (c >= 0x3000 && c <= 0x30FF) || (c >= 0x3400 && c <= 0x9FFF) ||
         (c >= 0xF900 && c <= 0xFAFF) || (c >= 0xFF00 && c <= 0xFFEF);
}

// The pieces that stay on one line: a word with the space after it, or a single
// ideographic character. A lone space, and the dot between two senses, stay with
// what stands before them.
std::vector<std::string> breakableTokens(std::string_view text) {
  std::vector<std::string> tokens;
  std::string current;
  const auto close = [&] {
    tokens.push_back(std::move(current));
    current.clear();
  };
  for (std::string_view character : platform::graphemes(text)) {
    if (isIdeographic(character)) {
      // After a no-break space the token stays open, so a label is not parted from the first
      // character of its text.
      if (!current.empty() && !current.ends_with(noBreakSpace)) close();
      current += character;
      close();
      continue;
    }
    current += character;
    if (character != " ") continue;
    // For "red · 红色" the tokens are "red · ", "红" and "色": the dot with its space joins the word
    // before it, so no line starts with a dot.
    if (!tokens.empty() && (current == " " || current == "· ")) {
      tokens.back() += current;
      current.clear();
    } else {
      close();
    }
  }
  if (!current.empty()) close();
  return tokens;
}

std::string withoutTrailingSpaces(std::string text) {
  // For a text of spaces only, the search gives npos, and npos + 1 wraps to 0, which erases
  // everything.
  text.erase(text.find_last_not_of(' ') + 1);
  return text;
}

}  // namespace

std::vector<GlossPart> decodeCandidateGloss(std::string_view gloss) {
  std::vector<GlossPart> parts;
  while (!gloss.empty()) {
    const std::string_view record = gloss.substr(0, gloss.find(recordSeparator));
    // The separator goes with its record. The last record may have none, hence the limit.
    gloss.remove_prefix(std::min(record.size() + 1, gloss.size()));
    const size_t unit = record.find(unitSeparator);
    GlossPart part;
    if (unit != record.npos) part.label = record.substr(0, unit);
    part.text = record.substr(unit == record.npos ? 0 : unit + 1);
    // A record without text is dropped even if it has a label.
    if (!part.text.empty()) parts.push_back(std::move(part));
  }
  return parts;
}

std::string glossDisplayText(std::string_view gloss, size_t count) {
  return joinSenses(decodeCandidateGloss(gloss), count, " ");
}

std::string glossAllSenses(std::string_view gloss) {
  // The no-break space keeps each label with its text when wrapGlossLines() breaks the result.
  return joinSenses(decodeCandidateGloss(gloss), std::string_view::npos, noBreakSpace);
}

std::vector<std::string> wrapGlossLines(std::string_view text, double width,
                                        const std::function<double(std::string_view)>& measure) {
  std::vector<std::string> lines;
  std::string line;
  const auto fits = [&](std::string candidate) {
    // Spaces at the end do not count, since endLine() removes them anyway.
    return measure(withoutTrailingSpaces(std::move(candidate))) <= width;
  };
  const auto endLine = [&] {
    std::string ended = withoutTrailingSpaces(std::move(line));
    if (!ended.empty()) lines.push_back(std::move(ended));
    line.clear();
  };

  for (const std::string& token : breakableTokens(text)) {
    if (fits(line + token)) {
      line += token;
      continue;
    }
    endLine();
    if (fits(token)) {
      line = token;
      continue;
    }
    for (std::string_view character : platform::graphemes(token)) {
      // A line takes at least one character however narrow the width is, so the loop moves on even
      // when nothing fits.
      if (!line.empty() && !fits(line + std::string(character))) endLine();
      line += character;
    }
  }
  endLine();
  return lines;
}

std::string truncateMiddle(const std::string& text, const FontSpec& font, double availableWidth,
                           const RoundedMeasurer& measurer, bool keepLast) {
  const auto width = [&](std::string_view piece) { return measurer.width(piece, font); };
  if (width(text) <= availableWidth) return text;

  const std::vector<std::string_view> characters = platform::graphemes(text);
  const size_t n = characters.size();
  const auto prefix = [&](size_t count) {
    return count == 0 ? std::string_view()
                      : std::string_view(text.data(), characters[count - 1].end());
  };
  const auto suffix = [&](size_t count) {
    return count == 0 ? std::string_view()
                      : std::string_view(characters[n - count].data(), text.data() + text.size());
  };
  // The most characters that `piece` may have within the budget.
  const auto largest = [&](const auto& piece, double budget) {
    size_t low = 0;
    size_t high = n;
    while (low < high) {
      // Rounding up is needed: with low 3 and high 4, rounding down would try 3 again without end.
      // The search relies on longer pieces not being narrower.
      const size_t middle = (low + high + 1) / 2;
      if (width(piece(middle)) <= budget) {
        low = middle;
      } else {
        high = middle - 1;
      }
    }
    return low;
  };

  const double available = std::max(availableWidth - width(ellipsis), 0.0);
  // The head gets 70 percent of the room and the tail the rest: 100 splits into 70 and 30.
  const double headBudget = std::floor(available * 7 / 10);
  size_t head = largest(prefix, headBudget);
  size_t tail = largest(suffix, available - headBudget);

  if (keepLast) {
    // The last character may be too wide for the tail's share. It then takes room from the head,
    // which gives up one character, unless it has no more than one itself.
    if (tail == 0 && n > 1) {
      tail = 1;
      if (available < width(suffix(1)) + width(prefix(head))) {
        if (head > 1) {
          head--;
        } else {
          tail = 0;
        }
      }
    }
    // Room that the tail left unused goes to the head.
    const double tailWidth = width(suffix(tail));
    while (head + tail < n && width(prefix(head + 1)) + tailWidth <= available) head++;
  }

  // If the two ends already cover the text, an ellipsis would replace nothing.
  if (head + tail >= n) return text;
  return std::string(prefix(head)).append(ellipsis).append(suffix(tail));
}

}  // namespace kolva
