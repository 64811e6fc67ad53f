#include "engine/translate/typo_spellings.h"

#include <algorithm>

namespace mivora {

namespace {

constexpr size_t kMostRemembered = 65536;

uint32_t pack(std::string_view letters) {
  uint32_t packed = 0;
  for (const char letter : letters) packed = packed << 5 | static_cast<uint32_t>(letter - 'a' + 1);
  return packed;
}

}  // namespace

const TypoSpellings::Lengths& TypoSpellings::at(std::string_view input, size_t position) {
  const std::string_view window = input.substr(position, kWindow);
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

bool TypoSpellings::starts_syllable(std::string_view text) {
  if (text.empty() || text.size() > kWindow) return false;
  const auto [known, added] = starts_.try_emplace(pack(text), false);
  if (!added) return known->second;
  pinyin_->index().visit_completions(
      text, policy_.fuzzy, policy_.fuzzy_groups, [&](const SpellingsIndex::View& match) {
        if (match.kind != kPartialSpelling && !is_letter_unit(match.syllable)) known->second = true;
      });
  return known->second;
}

void TypoSpellings::trim() {
  if (readings_.size() + starts_.size() <= kMostRemembered) return;
  readings_.clear();
  starts_.clear();
}

}  // namespace mivora
