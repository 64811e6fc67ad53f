/*
 * Prices fuzzy spellings by looking typed letters up in the spellings index under the user's rules
 * and adding up the units of the groups used. The search in spell() is the core: reading_units
 * sums the prices of its parts, and count_commit turns its parts into picks for learning. The
 * prices are a copy taken at construction, so counting a commit does not change the ones used
 * here.
 */
#include "engine/spelling/fuzzy_pinyin.h"

#include <algorithm>
#include <map>
#include <utility>

#include "engine/spelling/fuzzy_picks.h"

namespace mivora {

// A kind that is neither exact nor fuzzy, or a fuzzy one that names no group, costs a flat 1.
double FuzzyPinyin::spelling_units(uint32_t kind, uint16_t fuzzy_groups) const {
  if (kind == kExactSpelling) return 0;
  if (kind != kFuzzySpelling || fuzzy_groups == 0) return 1;
  double units = 0;
  for (size_t group = 0; group < kFuzzyGroupCount; ++group) {
    if (fuzzy_groups >> group & 1) units += units_[group];
  }
  return units;
}

double FuzzyPinyin::syllable_units(std::string_view typed, std::string_view syllable) const {
  const std::string letters = without_separators(typed);
  // Negative means no match yet, since 0 is a real price. When nothing spells the syllable with
  // all the letters, the result is 1.
  double lowest = -1;
  resources_->index().visit_prefixes(letters, true, rules_, [&](const SpellingsIndex::View& match) {
    if (match.end != letters.size() || match.syllable != syllable) return;
    const double units = spelling_units(match.kind, match.fuzzy_groups);
    if (lowest < 0 || units < lowest) lowest = units;
  });
  return lowest < 0 ? 1 : lowest;
}

double FuzzyPinyin::reading_units(std::string_view typed, std::string_view reading) const {
  if (reading.empty()) return 0;
  const std::string letters = without_separators(typed);
  if (resources_->syllabifier().matches_without_fuzzy(letters, reading)) return 0;
  double units = 0;
  for (const FuzzyReading& part : spell(letters, split_syllables(reading))) units += part.units;
  // Getting here means that the letters do not match plainly. A sum of 0, as when spell() finds no
  // way, must not make the reading look exact, so it costs 1.
  return units > 0 ? units : 1;
}

std::vector<FuzzyReading> FuzzyPinyin::spell(std::string_view typed,
                                             const std::vector<std::string>& syllables) const {
  struct Way {
    double total = 0;
    size_t from = 0;
    FuzzyReading last;
  };
  // ways[k]: by the letters used, the cheapest way to spell the first k syllables.
  std::vector<std::map<size_t, Way>> ways(syllables.size() + 1);
  // The one start: no syllables spelled, no letters used, nothing paid.
  ways[0][0] = {};
  for (size_t k = 0; k < syllables.size(); ++k) {
    for (const auto& entry : ways[k]) {
      const size_t position = entry.first;
      const double before = entry.second.total;
      resources_->index().visit_prefixes(
          typed.substr(position), true, rules_, [&](const SpellingsIndex::View& match) {
            // Relies on the order of the kinds: whatever comes after kFuzzySpelling is refused.
            if (match.syllable != syllables[k] || match.kind > kFuzzySpelling) return;
            const double units = spelling_units(match.kind, match.fuzzy_groups);
            const double total = before + units;
            // Inserts only into the next map, never the one being walked. The first way to reach a
            // place is stored; a later one replaces it only if it is strictly cheaper.
            const auto [place, added] = ways[k + 1].try_emplace(position + match.end);
            if (!added && place->second.total <= total) return;
            const uint16_t groups = match.kind == kExactSpelling ? 0 : match.fuzzy_groups;
            place->second = {total, position, {syllables[k], groups, units}};
          });
    }
  }

  std::vector<FuzzyReading> spelled;
  // Only a way that used every letter counts. With no syllables the result is empty whatever was
  // typed.
  size_t position = typed.size();
  if (!ways.back().contains(position)) return spelled;
  // Each way's `from` is a key of the map before it, so at() finds it. The parts come out last
  // first and are reversed below.
  for (size_t k = syllables.size(); k > 0; --k) {
    const Way& way = ways[k].at(position);
    spelled.push_back(way.last);
    position = way.from;
  }
  std::reverse(spelled.begin(), spelled.end());
  return spelled;
}

std::vector<FuzzyReading> FuzzyPinyin::readings(std::string_view syllable) const {
  std::vector<FuzzyReading> readings{{std::string(syllable), 0, 0}};
  resources_->index().visit_prefixes(
      syllable, true, rules_, [&](const SpellingsIndex::View& match) {
        // A match on only some of the letters would stand for a shorter syllable.
        if (match.kind != kFuzzySpelling || match.end != syllable.size()) return;
        const bool known = std::any_of(readings.begin(), readings.end(), [&](const auto& reading) {
          return reading.syllable == match.syllable;
        });
        // Keeps the first match for each syllable. This also drops fuzzy ways back to the typed
        // syllable itself.
        if (known) return;
        readings.push_back({std::string(match.syllable), match.fuzzy_groups,
                            spelling_units(match.kind, match.fuzzy_groups)});
      });
  return readings;
}

std::vector<std::string> FuzzyPinyin::typed_syllables(std::string_view typed) const {
  SegmentResult result = resources_->segment(typed, nullptr, {.with_details = true});
  for (SegmentedPath& path : result.paths) {
    if (path.syllables.size() < 2) continue;
    if (std::any_of(path.kinds.begin(), path.kinds.end(),
                    [](uint8_t kind) { return kind != kExactSpelling; })) {
      continue;
    }
    std::string joined;
    for (const std::string& syllable : path.syllables) joined += syllable;
    // Separators are not part of the syllables, so "ni'zang" does not equal "nizang" and gives
    // nothing.
    if (joined == typed) return std::move(path.syllables);
  }
  return {};
}

bool FuzzyPinyin::count_commit(FuzzyPicks& picks, std::string_view typed,
                               std::string_view reading) const {
  const std::vector<FuzzyReading> spelled =
      spell(without_separators(typed), split_syllables(reading));
  for (const FuzzyReading& part : spelled) {
    uint16_t passed_over = 0;
    // Only a part spelled at no cost speaks against groups: the user could have meant any of the
    // other readings and did not. A part reached by a fuzzy spelling counts its own groups and
    // rejects none.
    if (part.units == 0) {
      for (const FuzzyReading& other : readings(part.syllable)) passed_over |= other.fuzzy_groups;
    }
    // Added part by part, so a group used in two syllables counts twice.
    picks.add(part.fuzzy_groups, passed_over);
  }
  return !spelled.empty();
}

std::vector<std::string> split_syllables(std::string_view reading) {
  std::vector<std::string> syllables;
  while (!reading.empty()) {
    const size_t colon = std::min(reading.find(':'), reading.size());
    syllables.emplace_back(reading.substr(0, colon));
    // Without a colon, colon + 1 would run past the end, so it is cut to the size. "a::b:" gives
    // "a", "" and "b".
    reading.remove_prefix(std::min(colon + 1, reading.size()));
  }
  return syllables;
}

}  // namespace mivora
