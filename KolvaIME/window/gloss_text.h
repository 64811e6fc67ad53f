#pragma once

// Fits candidate texts and their translations into the room they have.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/window/text_measuring.h"

namespace kolva {

// A candidate's gloss is a list of senses, each behind U+001E; a sense may begin
// with a label and U+001F.
struct GlossPart {
  std::string label;
  std::string text;  // never empty

  bool operator==(const GlossPart&) const = default;
};

std::vector<GlossPart> decodeCandidateGloss(std::string_view gloss);

// The first `count` senses, on one line.
std::string glossDisplayText(std::string_view gloss, size_t count);
// All of them, with every label bound to its sense, for `wrapGlossLines`.
std::string glossAllSenses(std::string_view gloss);

std::vector<std::string> wrapGlossLines(std::string_view text, double width,
                                        const std::function<double(std::string_view)>& measure);

// Puts "…" in place of the middle when the text is too wide. `keepLast`: rather
// shorten the front than lose the last character.
std::string truncateMiddle(const std::string& text, const FontSpec& font, double availableWidth,
                           const RoundedMeasurer& measurer, bool keepLast = false);

}  // namespace kolva
