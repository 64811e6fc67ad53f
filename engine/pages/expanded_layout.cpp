// How wide candidates are in the grid. Whole numbers from tables, not from fonts, so
// that every client gets the same rows.

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include "engine/pages/expanded_panel.h"
#include "platform/characters.h"

namespace mivora {
namespace {

// Thousandths of an em, from the space to "~".
constexpr int16_t kAdvances[] = {
    346, 363, 486, 688, 636, 940, 920,  306, 384, 384,  505, 792, 291,
    483, 291, 477,                                                       // !"#$%&'()*+,-./
    636, 636, 636, 636, 636, 636, 636,  636, 636, 636,                   // 0-9
    291, 291, 792, 792, 792, 533, 1081,                                  // :;<=>?@
    754, 677, 719, 812, 600, 581, 794,  823, 344, 446,  685, 563, 1027,  // A-M
    863, 865, 662, 865, 703, 627, 623,  797, 726, 1068, 695, 654, 670,   // N-Z
    384, 466, 384, 792, 498, 345,                                        // [\]^_`
    603, 689, 551, 690, 617, 397, 690,  666, 316, 317,  594, 316, 987,   // a-m
    666, 686, 689, 690, 432, 513, 423,  666, 575, 840,  557, 579, 542,   // n-z
    384, 319, 384, 792};                                                 // {|}~
// Lookups subtract the space from the character, so a missing or extra number would shift the
// widths after it.
static_assert(std::size(kAdvances) == '~' - ' ' + 1);

constexpr int kMiddleDotAdvance = 291;
constexpr int kOtherAdvance = 1050;

// Vowels with tone marks are as wide as without.
constexpr std::pair<std::u32string_view, char> kMarkedVowels[] = {
    {U"àáāǎ", 'a'}, {U"èéēě", 'e'}, {U"ìíīǐ", 'i'}, {U"òóōǒ", 'o'}, {U"ùúüūǔǖǘǚǜ", 'u'}};

// Both ends of each range belong to it.
constexpr std::pair<char32_t, char32_t> kWideRanges[] = {
    {0x1100, 0x115F}, {0x2600, 0x27BF}, {0x2E80, 0xA4CF}, {0xAC00, 0xD7A3},   {0xF900, 0xFAFF},
    {0xFE30, 0xFE4F}, {0xFF00, 0xFF60}, {0xFFE0, 0xFFE6}, {0x1F000, 0x1FAFF}, {0x20000, 0x3FFFD}};

bool is_wide(char32_t c) {
  return std::any_of(std::begin(kWideRanges), std::end(kWideRanges),
                     [c](const auto& range) { return c >= range.first && c <= range.second; });
}

template <typename Width>
int total_width(std::string_view text, Width width) {
  int total = 0;
  // utf8_code_point_at moves pos on past the character it reads, which is what ends the loop.
  for (size_t pos = 0; pos < text.size();) total += width(utf8_code_point_at(text, &pos));
  return total;
}

}  // namespace

// Tone marks have to be looked up before the fallback, or "ǎ" would count 1050 instead of the 603
// of "a". Every "ü" form takes the width of "u".
int expanded_hint_advance(char32_t code_point) {
  for (const auto& [marked, vowel] : kMarkedVowels) {
    if (marked.find(code_point) != marked.npos) return kAdvances[vowel - ' '];
  }
  if (code_point >= ' ' && code_point <= '~') return kAdvances[code_point - ' '];
  return code_point == U'·' ? kMiddleDotAdvance : kOtherAdvance;
}

int expanded_hint_units(std::string_view hint) {
  if (hint.empty()) return 0;
  // Hints are set smaller than candidates.
  constexpr int kUnitsNumerator = 74, kUnitsDenominator = 50'000;
  // The space and the brackets count too. For "ma" the sum is 346 + 384 + 987 + 603 + 384 = 2704.
  const int advance = total_width(" (" + std::string(hint) + ")", expanded_hint_advance);
  // Rounds up in whole numbers: 2704 * 74 is 200096, slightly over four times 50000, so the hint
  // takes 5 units.
  return (advance * kUnitsNumerator + kUnitsDenominator - 1) / kUnitsDenominator;
}

// Wide characters count 2 units and others 1, without the finer table that hints use. "你好" with
// the hint "ma" makes 4 + 5 = 9 units, and 11 when recommended.
int expanded_candidate_units(std::string_view text, std::string_view hint, bool recommended) {
  return total_width(text, [](char32_t c) { return is_wide(c) ? 2 : 1; }) +
         expanded_hint_units(hint) + (recommended ? 2 : 0);
}

}  // namespace mivora
