// Reads shuangpin keys as full pinyin: two keys as their syllable, and a key that
// stands alone as an initial.

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/translate/pinyin_translator.h"

namespace mivora {

namespace {

constexpr std::string_view kKeys = "abcdefghijklmnopqrstuvwxyz;";
// Half of the maximum, so that single keys can be added to it without overflow.
constexpr int32_t kUnreadable = std::numeric_limits<int32_t>::max() / 2;
constexpr size_t kMostSplits = 48;
constexpr size_t kReadingsOfSplit = 3;
constexpr size_t kMostReadings = 6;
constexpr size_t kMostReadLetters = 64;  // keys times readings
constexpr size_t kShortInput = 7;        // from here on nobody types initials only

// Gives "zh", "ch" or "sh" where the syllable starts so, otherwise its first letter, also for a
// vowel: "an" gives "a". An empty syllable gives an empty view.
std::string_view initial_of(std::string_view syllable) {
  const bool two = syllable.size() > 1 && syllable[1] == 'h' &&
                   (syllable[0] == 'c' || syllable[0] == 's' || syllable[0] == 'z');
  return syllable.substr(0, two ? 2 : 1);
}

// Every syllable that exactly these two keys spell.
std::vector<std::string> bridge_pair_syllables(const PinyinResourceSet& pinyin, const Dict& dict,
                                               std::string_view keys) {
  std::vector<std::string> syllables;
  // The visit also reports matches that end earlier or are not exact, so the end and the kind are
  // checked. Syllables unknown to the dictionary are dropped, as they could lead to no word.
  pinyin.index().visit_prefixes(keys, false, 0, [&](const SpellingsIndex::View& match) {
    if (match.end == keys.size() && match.kind == kExactSpelling &&
        dict.syllable_to_id(match.syllable) != Dict::kUnknownSyllable &&
        std::find(syllables.begin(), syllables.end(), match.syllable) == syllables.end()) {
      syllables.emplace_back(match.syllable);
    }
  });
  return syllables;
}

// What the keys can be, by position.
struct KeyUnits {
  std::vector<std::vector<std::string>> pairs;     // syllables of this key and the next
  std::vector<std::vector<std::string>> initials;  // of this key alone
  std::vector<std::string> letters;                // this key as a syllable of its own
  std::vector<int32_t> fewest;                     // single keys needed from here on
};

// Where the units of an input end.
using Split = std::vector<size_t>;

// Every way to read the input with as few single keys as possible, pairs first.
void find_splits(const KeyUnits& units, size_t position, int32_t singles, Split* split,
                 std::vector<Split>* splits) {
  // Gives up a branch as soon as its single keys plus the fewest still needed exceed the optimum
  // of the whole input. So each split that reaches the end uses exactly that optimum, and the
  // search stops at kMostSplits.
  if (splits->size() == kMostSplits || units.fewest[position] + singles > units.fewest[0]) return;
  if (position == units.pairs.size()) {
    splits->push_back(*split);
    return;
  }
  // The shared split is extended for the deeper call and restored after it, so the next choice
  // starts from the same state.
  const auto descend = [&](size_t keys) {
    split->push_back(position + keys);
    find_splits(units, position + keys, singles + (keys == 1 ? 1 : 0), split, splits);
    split->pop_back();
  };
  if (!units.pairs[position].empty()) descend(2);
  if (!units.initials[position].empty()) descend(1);
}

// Puts splits first whose neighbouring pairs are words.
void rank_splits(const Dict& dict, const KeyUnits& units, std::vector<Split>* splits) {
  const size_t size = units.pairs.size();
  // Holds, by the key where two neighbouring pairs start, the logarithm of the weight of their
  // best word. Only the first syllable of each pair is looked up.
  std::vector<double> words(size);
  for (size_t i = 0; i + 3 < size; ++i) {
    if (units.pairs[i].empty() || units.pairs[i + 2].empty()) continue;
    const uint32_t ids[] = {dict.syllable_to_id(units.pairs[i][0]),
                            dict.syllable_to_id(units.pairs[i + 2][0])};
    for (const Candidate& word : dict.lookup_by_ids(ids, 1, nullptr, nullptr, true)) {
      words[i] = std::max(words[i], std::log1p(std::max(word.weight, 0)));
    }
  }
  std::vector<std::pair<double, Split>> ranked;
  for (Split& split : *splits) {
    double score = 0;
    size_t start = 0;
    // `start` is where unit i begins and moves on together with i. For the split 2, 4, 5 the first
    // step sees two pairs from 0 and adds words[0]; the second sees a pair and a single key and
    // adds nothing.
    for (size_t i = 0; i + 1 < split.size(); start = split[i++]) {
      if (split[i] == start + 2 && split[i + 1] == start + 4) score += words[start];
    }
    ranked.emplace_back(score, std::move(split));
  }
  // Stable, so that splits with equal scores keep the order of the search, which tries pairs
  // first.
  std::stable_sort(ranked.begin(), ranked.end(),
                   [](const auto& a, const auto& b) { return a.first > b.first; });
  for (size_t i = 0; i < ranked.size(); ++i) (*splits)[i] = std::move(ranked[i].second);
}

}  // namespace

void PinyinTranslator::set_shuangpin_bridge(std::shared_ptr<const PinyinResourceSet> full_pinyin,
                                            PinyinQueryPolicy policy) {
  // The old bridge goes first, so unsuitable arguments leave none behind. A bridge needs a
  // dictionary, shuangpin here and full pinyin in the given resources.
  bridge_.reset();
  bridge_keys_.clear();
  if (full_pinyin == nullptr || full_pinyin->kind() != PinyinSchemeKind::full_pinyin ||
      dict_ == nullptr || pinyin_scheme() != PinyinSchemeKind::shuangpin) {
    return;
  }
  // Tries all 27 times 27 pairs of keys and notes for the first key the initials of the syllables
  // they spell. These are what that key can stand for when it is alone.
  for (const char first : kKeys) {
    for (const char second : kKeys) {
      for (const std::string& syllable :
           bridge_pair_syllables(*pinyin_, *dict_, std::string{first, second})) {
        std::vector<std::string>& initials = bridge_keys_[first];
        const std::string_view initial = initial_of(syllable);
        if (std::find(initials.begin(), initials.end(), initial) == initials.end()) {
          initials.emplace_back(initial);
        }
      }
    }
  }
  // A second translator that reads full pinyin with the same dictionary. The two settings are
  // copied as they stand at this call, and typo correction is off whatever this translator uses.
  bridge_ = std::make_unique<PinyinTranslator>();
  bridge_->set_dict(dict_);
  bridge_->bind_pinyin(std::move(full_pinyin), policy);
  bridge_->sentence_composition_enabled_ = sentence_composition_enabled_;
  bridge_->candidate_learning_enabled_ = candidate_learning_enabled_;
  bridge_->typo_correction_enabled_ = false;
}

// Finds the units possible at each key, works out the fewest single keys, then turns the best
// splits into readings. The count is -1 without a bridge, for empty input or when the keys can't
// be read. A count of 0 with no readings is possible too: the input is then made of pairs alone.
std::vector<PinyinTranslator::ShuangpinBridgeReading> PinyinTranslator::shuangpin_bridge_readings(
    const std::string& input, int* fewest_single_keys) const {
  *fewest_single_keys = -1;
  const size_t size = input.size();
  if (bridge_ == nullptr || size == 0) return {};

  KeyUnits units;
  units.fewest.assign(size + 1, kUnreadable);
  units.fewest[size] = 0;
  for (size_t i = 0; i < size; ++i) {
    const char key = input[i];
    units.pairs.push_back(
        i + 1 < size ? bridge_pair_syllables(*pinyin_, *dict_, std::string_view(input).substr(i, 2))
                     : std::vector<std::string>());
    const auto known = bridge_keys_.find(key);
    units.initials.push_back(known != bridge_keys_.end() ? known->second
                                                         : std::vector<std::string>());
    const std::vector<std::string>& initials = units.initials.back();
    const std::string letter(1, key);
    // The letter counts as a syllable of its own only if it isn't already an initial of this key,
    // since both would give the same text.
    const bool syllable = !initials.empty() && is_letter_unit(letter) &&
                          dict_->syllable_to_id(letter) != Dict::kUnknownSyllable &&
                          std::find(initials.begin(), initials.end(), letter) == initials.end();
    units.letters.push_back(syllable ? letter : std::string());
  }
  // Works from the end, as each position builds on those behind it. A pair costs nothing and a
  // single key costs 1. With three keys, pairs at 0 and 1 and initials everywhere, the values from
  // the end are 0, 1, 0 and 1.
  for (size_t i = size; i-- > 0;) {
    if (!units.pairs[i].empty()) units.fewest[i] = units.fewest[i + 2];
    if (!units.initials[i].empty()) {
      units.fewest[i] = std::min(units.fewest[i], units.fewest[i + 1] + 1);
    }
  }
  if (units.fewest[0] >= kUnreadable) return {};
  *fewest_single_keys = units.fewest[0];

  std::vector<ShuangpinBridgeReading> readings;
  // Extends partial readings unit by unit and keeps at most kReadingsOfSplit of them, so the
  // number doesn't multiply with the length. Earlier options win, which puts initials before the
  // letter as a syllable.
  const auto add_readings = [&](const Split& split, bool with_letters) {
    std::vector<ShuangpinBridgeReading> found(1);
    size_t start = 0;
    for (const size_t end : split) {
      std::vector<ShuangpinBridgeToken> options;
      if (end == start + 2) {
        options.push_back({.syllables = units.pairs[start]});
      } else {
        for (const std::string& initial : units.initials[start]) {
          options.push_back({.single_key = true, .initial = initial});
        }
        if (with_letters && !units.letters[start].empty()) {
          options.push_back(
              {.single_key = true, .letter_syllable = true, .initial = units.letters[start]});
        }
      }
      std::vector<ShuangpinBridgeReading> longer;
      for (const ShuangpinBridgeReading& reading : found) {
        for (const ShuangpinBridgeToken& option : options) {
          if (longer.size() == kReadingsOfSplit) break;
          ShuangpinBridgeReading& next = longer.emplace_back(reading);
          // The text takes only the first syllable of a pair, but the token keeps them all for
          // shuangpin_bridge_spells to compare with.
          next.text += option.single_key ? option.initial : option.syllables[0];
          ShuangpinBridgeToken& token = next.tokens.emplace_back(option);
          // Each token records where its unit ends, both in the keys typed and in the text of the
          // reading.
          token.key_end = end;
          token.reading_end = next.text.size();
        }
      }
      found = std::move(longer);
      start = end;
    }
    for (ShuangpinBridgeReading& reading : found) {
      const auto& tokens = reading.tokens;
      // The pass without letters has already given the readings that use none, so they would be
      // repeated here.
      if (with_letters && std::none_of(tokens.begin(), tokens.end(),
                                       [](const auto& token) { return token.letter_syllable; })) {
        continue;
      }
      readings.push_back(std::move(reading));
    }
  };

  if (units.fewest[0] > 0) {
    Split split;
    std::vector<Split> splits;
    find_splits(units, 0, 0, &split, &splits);
    rank_splits(*dict_, units, &splits);
    // Longer inputs get fewer readings: 10 keys allow min(6, 6) = 6, 20 keys allow 3, and more
    // than 64 still allow 1.
    const size_t most =
        size > kMostReadLetters ? 1 : std::min(kMostReadLetters / size, kMostReadings);
    for (const bool with_letters : {false, true}) {
      for (const Split& ranked : splits) {
        if (readings.size() >= most) break;
        add_readings(ranked, with_letters);
      }
    }
    // One split can add several readings at once and so overshoot the limit.
    if (readings.size() > most) readings.resize(most);
  }
  const bool initials_everywhere =
      std::none_of(units.initials.begin(), units.initials.end(),
                   [](const auto& initials) { return initials.empty(); });
  // Also offers a short input as initials only. If the fewest single keys equal the size, the
  // splits above have already read it so. This comes after the cut, so these readings are added on
  // top of the limit.
  if (size < kShortInput && static_cast<size_t>(units.fewest[0]) < size && initials_everywhere) {
    Split single_keys;
    for (size_t end = 1; end <= size; ++end) single_keys.push_back(end);
    add_readings(single_keys, false);
  }
  return readings;
}

// Whether the syllables fit the reading's first `count` units one by one.
bool PinyinTranslator::shuangpin_bridge_spells(const ShuangpinBridgeReading& reading, size_t count,
                                               const std::string& syllables) {
  if (count == 0 || count > reading.tokens.size() || syllables.empty()) return false;
  size_t from = 0;
  for (size_t i = 0; i < count; ++i) {
    // Being past the end here means that there are fewer syllables than units.
    if (from > syllables.size()) return false;
    const size_t end = std::min(syllables.find(':', from), syllables.size());
    const std::string_view syllable = std::string_view(syllables).substr(from, end - from);
    const ShuangpinBridgeToken& token = reading.tokens[i];
    // A single key needs the whole initial to agree, so "z" does not fit "zhang". A pair may match
    // any of its syllables.
    const bool fits = token.single_key ? initial_of(syllable) == token.initial
                                       : std::find(token.syllables.begin(), token.syllables.end(),
                                                   syllable) != token.syllables.end();
    if (syllable.empty() || !fits) return false;
    from = end + 1;
  }
  // True only if the last syllable ended the text. For "ni:hao" and two units `from` goes 0, 3, 7,
  // past the length of 6; with one unit it stays at 3 and the rest is left over.
  return from > syllables.size();
}

}  // namespace mivora
