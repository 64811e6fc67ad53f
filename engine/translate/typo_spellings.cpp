/*
 * Looks up which syllables a run of letters can start with and which letters can carry it on. Both
 * answers come from the spelling index under one fuzzy policy and are kept by packed letters, so
 * the many edits of a search share them. Trimming empties both maps, so it belongs before a
 * search, not inside one.
 */
#include "engine/translate/typo_spellings.h"

#include <algorithm>

namespace mivora {

namespace {

constexpr size_t kMostRemembered = 65536;

// Five bits a letter, counting a as 1 so that length matters: "a" gives 1, "aa" gives 33. Six
// letters take 30 bits; a seventh would not fit, so both callers keep to kWindow.
uint32_t pack(std::string_view letters) {
  uint32_t packed = 0;
  for (const char letter : letters) packed = packed << 5 | static_cast<uint32_t>(letter - 'a' + 1);
  return packed;
}

}  // namespace

const TypoSpellings::Lengths& TypoSpellings::at(std::string_view input, size_t position) {
  const std::string_view window = input.substr(position, kWindow);
  // Later insertions leave this entry in place, since unordered_map keeps references valid when it
  // rehashes.
  const auto [known, added] = readings_.try_emplace(pack(window));
  Lengths& lengths = known->second;
  if (!added) return lengths;
  pinyin_->index().visit_prefixes(
      window, policy_.fuzzy, policy_.fuzzy_groups, [&](const SpellingsIndex::View& match) {
        if (is_letter_unit(match.syllable) || match.end > kWindow) return;
        const auto bit = static_cast<LengthSet>(1u << match.end);
        if (match.kind == kPartialSpelling) {
          lengths.initial_ends |= bit;
          return;
        }
        lengths.ends |= bit;
        // A match that is not fuzzy and whose syllable differs from the typed letters counts in
        // ends alone.
        if (match.kind == kFuzzySpelling || match.syllable == window.substr(0, match.end)) {
          lengths.strict_ends |= bit;
        }
        const std::pair<size_t, std::string_view> spelling{match.end, match.syllable};
        if (match.kind == kExactSpelling &&
            std::find(lengths.spellings.begin(), lengths.spellings.end(), spelling) ==
                lengths.spellings.end()) {
          lengths.spellings.push_back(spelling);
        }
      });
  std::stable_sort(lengths.spellings.begin(), lengths.spellings.end(),
                   [](const auto& a, const auto& b) { return a.first > b.first; });
  return lengths;
}

uint32_t TypoSpellings::next_letters(std::string_view text) {
  if (text.empty() || text.size() > kWindow) return 0;
  const auto [known, added] = next_letters_.try_emplace(pack(text), 0);
  if (!added) return known->second;
  for (char letter = 'a'; letter <= 'z'; ++letter) {
    const std::string longer = std::string(text) + letter;
    bool begins = false;
    const auto visit = [&begins](const SpellingsIndex::View& match) {
      begins = begins || (match.kind != kPartialSpelling && !is_letter_unit(match.syllable));
    };
    pinyin_->index().visit_completions(longer, policy_.fuzzy, policy_.fuzzy_groups, visit);
    // A prefix match must use up the added letter too; a shorter one says nothing about it.
    pinyin_->index().visit_prefixes(longer, policy_.fuzzy, policy_.fuzzy_groups,
                                    [&](const SpellingsIndex::View& match) {
                                      if (match.end == longer.size()) visit(match);
                                    });
    if (begins) known->second |= 1u << (letter - 'a');
  }
  return known->second;
}

void TypoSpellings::trim() {
  if (readings_.size() + next_letters_.size() <= kMostRemembered) return;
  readings_.clear();
  next_letters_.clear();
}

}  // namespace mivora
