#pragma once

// The composition as the client shows it: marked text with styled runs, and what
// the candidate window shows beside it. Pure functions of engine results.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/values/engine_values.h"
#include "KolvaIME/values/text_range.h"
#include "KolvaIME/values/window_content.h"

namespace kolva {

struct MarkedText {
  enum class Style {
    plain,
    converted,  // already its final text
    focused,    // being converted now
    error,      // a shape code that fits nothing
    corrected,  // a typing mistake that the engine mended
  };
  struct Segment {
    TextRange range;
    Style style = Style::plain;

    bool operator==(const Segment&) const = default;
  };

  // Stands in for an empty preedit.
  static constexpr std::u16string_view placeholder = u"\u3000";

  std::u16string text;
  std::vector<Segment> segments;  // cover the text in order, without gaps
  int cursor = 0;

  bool operator==(const MarkedText&) const = default;
};

struct Presentation {
  MarkedText marked;
  std::optional<CandidateWindowContent> window;

  bool operator==(const Presentation&) const = default;
};

namespace Utf16Offsets {

// The offset inside the text, moved back off the middle of a surrogate pair.
int64_t boundary(int64_t offset, std::u16string_view text);
// Bytes before that place in UTF-8.
int utf8Offset(int64_t offset, std::u16string_view text);

}  // namespace Utf16Offsets

namespace MarkedTextBuilder {

// Afterwards 0 <= converted <= cursor <= length, and
// converted <= focusedStart <= focusedEnd <= length.
PreeditUnits normalized(PreeditUnits preedit);

// `preeditType` is "composition" or "preview" (the text that a selection would
// give).
Presentation present(const KeyOutput& output, std::string_view preeditType,
                     bool pinyinInCandidates);

std::optional<CandidateWindowContent> presentNextWords(const KeyOutput& output);

}  // namespace MarkedTextBuilder

}  // namespace kolva
