// Finds typing mistakes: tries every change of one key, keeps those after which the
// letters read as syllables, and prices the words around the change.

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <tuple>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/english/english_lexicon.h"
#include "engine/spelling/typo_suppressions.h"
#include "engine/translate/composer.h"
#include "engine/translate/key_change.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/typo_spellings.h"
#include "engine/translate/word_score.h"

namespace mivora {

namespace {

constexpr size_t kShortestInput = 4;
constexpr size_t kMostScored = 64;        // texts, in one search
constexpr size_t kMostRemembered = 4096;  // scores
constexpr size_t kMostReadings = 8;       // of one text
// How much worse, as a natural logarithm, than the same word after a likelier mistake.
constexpr double kLengthPrice = 1;      // a key too many or too few, not a wrong one
constexpr double kDistancePrice = 0.3;  // for each letter between it and where reading breaks off
// What an unfinished last syllable is worth: less than it will be once it is typed.
constexpr double kUnfinishedScore = -17.5;
constexpr double kNoWords = -100;  // syllables that only interjections have, such as ng
constexpr int32_t kUnreadable = std::numeric_limits<int32_t>::max() / 2;
constexpr size_t kUnfinished = std::numeric_limits<size_t>::max();

// The fewest syllables that read each front and each rest of the input.
struct KeyReadings {
  std::vector<int32_t> front;    // of the letters before a position
  std::vector<size_t> previous;  // where the last of these syllables starts
  std::vector<int32_t> rest;     // of the letters from a position on
  std::vector<size_t> next;      // where the first of these ends, or kUnfinished
  size_t furthest = 0;           // the longest readable front
};

KeyReadings read_keys(TypoSpellings* spellings, const std::string& input) {
  const size_t size = input.size();
  KeyReadings keys;
  keys.front.assign(size + 1, kUnreadable);
  keys.rest.assign(size + 1, kUnreadable);
  keys.previous.assign(size + 1, 0);
  keys.next.assign(size + 1, kUnfinished);
  keys.front[0] = 0;
  for (size_t i = 0; i <= size; ++i) {
    if (keys.front[i] == kUnreadable) continue;
    keys.furthest = i;
    if (i == size) break;
    for_each_length(spellings->at(input, i).ends, [&](size_t length) {
      if (keys.front[i] + 1 >= keys.front[i + length]) return;
      keys.front[i + length] = keys.front[i] + 1;
      keys.previous[i + length] = i;
    });
  }
  keys.rest[size] = 0;
  for (size_t i = size; i-- > 0;) {
    for_each_length(spellings->at(input, i).ends, [&](size_t length) {
      if (keys.rest[i + length] + 1 >= keys.rest[i]) return;
      keys.rest[i] = keys.rest[i + length] + 1;
      keys.next[i] = i + length;
    });
    if (keys.rest[i] > 1 && spellings->starts_syllable(std::string_view(input).substr(i))) {
      keys.rest[i] = 1;
      keys.next[i] = kUnfinished;
    }
  }
  return keys;
}

// The stretch around a change with one syllable more on each side.
std::pair<size_t, size_t> window_around(const std::vector<size_t>& boundaries,
                                        const KeyChange& change) {
  const size_t last = boundaries.size() - 1;
  const size_t first_letter = std::min(change.position, boundaries[last] - 1);
  const size_t last_letter = std::max(first_letter + 1, change.end()) - 1;
  const auto syllable_of = [&boundaries](size_t letter) {
    return static_cast<size_t>(std::upper_bound(boundaries.begin(), boundaries.end(), letter) -
                               boundaries.begin()) -
           1;
  };
  const size_t first = syllable_of(first_letter);
  return {boundaries[first == 0 ? 0 : first - 1],
          boundaries[std::min(syllable_of(last_letter) + 2, last)]};
}

void spelled_readings(TypoSpellings* spellings, const std::string& text, size_t position,
                      std::vector<std::string>* reading,
                      std::vector<std::vector<std::string>>* readings) {
  if (position == text.size()) {
    readings->push_back(*reading);
    return;
  }
  for (const auto& [length, syllable] : spellings->at(text, position).spellings) {
    if (readings->size() == kMostReadings) return;
    reading->emplace_back(syllable);
    spelled_readings(spellings, text, position + length, reading, readings);
    reading->pop_back();
  }
}

}  // namespace

struct PinyinTranslator::Typos {
  struct Option {
    KeyChange change;
    double improvement = 0;
    int32_t syllables = 0;
    size_t distance = 0;
    std::optional<double> score;
  };
  struct Start {
    size_t position;
    uint32_t next_letters;  // that may follow the letters up to the change
  };
  // The cheapest way to read the input after a change.
  struct Reading {
    int32_t syllables = kUnreadable;
    size_t start = 0;   // of the syllable that reaches over the change
    size_t end = 0;     // of it, in the changed input
    size_t middle = 0;  // where one syllable ends between two swapped letters; 0: nowhere
  };

  std::vector<TypoEdit> run(TypoStep step);
  const std::vector<Start>& starts_over(size_t position);
  Reading read(const KeyChange& change);
  std::vector<size_t> boundaries(const KeyChange& change, const Reading& reading) const;
  std::optional<Option> judge(const KeyChange& change, const Reading& reading, TypoStep step);
  size_t finished_end() const;
  std::optional<double> score(const std::string& text);

  PinyinTranslator& translator;
  const std::string& input;
  const QueryDeadline deadline;
  TypoSpellings& spellings;
  KeyReadings keys;
  size_t scored = 0;
  std::vector<Start> starts;  // over the position `starts_of`
  size_t starts_of = 0;
};

bool PinyinTranslator::may_correct(const std::string& input) const {
  return typo_correction_enabled_ && dict_ != nullptr && pinyin_ != nullptr &&
         pinyin_->kind() == PinyinSchemeKind::full_pinyin && input.size() >= kShortestInput &&
         is_indexable_key(input) && !dict_->typo_suppressions()->contains(input);
}

std::vector<TypoEdit> PinyinTranslator::typo_edits(const std::string& input, TypoStep step,
                                                   const QueryBudget* budget) {
  if (!may_correct(input)) return {};
  if (typo_spellings_ == nullptr || !typo_spellings_->made_for(pinyin_, policy_)) {
    typo_spellings_ = std::make_shared<TypoSpellings>(pinyin_, policy_);
  }
  typo_spellings_->trim();
  const QueryCacheVersions versions = query_cache_versions();
  if (!(versions == typo_memo_versions_)) {
    typo_memo_.clear();
    typo_memo_versions_ = versions;
  }
  Typos typos{.translator = *this,
              .input = input,
              .deadline = budget != nullptr ? budget->deadline : QueryDeadline{},
              .spellings = *typo_spellings_,
              .keys = read_keys(typo_spellings_.get(), input)};
  return typos.run(step);
}

// "nhm" for 你好吗 is no mistake.
bool PinyinTranslator::abbreviates_word(const std::string& input) const {
  const std::vector<Candidate> words = lookup_indexed_fast(input, 1, nullptr).candidates;
  return !words.empty() && !pinyin_internal::in_extension_band(words[0]);
}

std::vector<TypoEdit> PinyinTranslator::Typos::run(TypoStep step) {
  const bool whole = step == TypoStep::whole_input;
  const bool readable = keys.rest[0] != kUnreadable;
  if (whole == readable) return {};
  if (finished_end() < input.size() && translator.abbreviates_word(input)) return {};
  const auto english = EnglishLexicon::shared();
  if (english != nullptr && english->has_prefix(input)) return {};

  // Mistakes near the place where reading breaks off, or where the user types, are likeliest.
  const size_t reference = whole ? keys.furthest : input.size();
  // A wrong letter may still have fitted the syllable before.
  std::vector<KeyChange> changes = key_changes(input, whole ? keys.previous[reference] + 1 : 1);
  std::stable_sort(changes.begin(), changes.end(),
                   [](const KeyChange& a, const KeyChange& b) { return a.position > b.position; });
  std::vector<Option> options;
  uint64_t step_count = 0;
  for (const KeyChange& change : changes) {
    if (deadline.passed_at(step_count++)) break;
    const Reading reading = read(change);
    if (reading.syllables == kUnreadable) continue;
    std::optional<Option> option = judge(change, reading, step);
    if (!option) continue;
    const auto distance = [reference](size_t position) {
      return position > reference ? position - reference : reference - position;
    };
    option->distance = std::min(distance(change.first_touched()), distance(change.last_touched()));
    options.push_back(*option);
  }

  std::stable_sort(options.begin(), options.end(), [](const Option& a, const Option& b) {
    const auto rank = [](const Option& option) {
      const double price = (option.change.length_change() != 0 ? kLengthPrice : 0) +
                           kDistancePrice * static_cast<double>(option.distance);
      return std::tuple(-option.improvement, option.syllables,
                        price - option.score.value_or(-1e300));
    };
    return rank(a) < rank(b);
  });
  if (options.size() > (whole ? 2 : 1)) options.resize(whole ? 2 : 1);
  std::vector<TypoEdit> edits;
  for (const Option& option : options) {
    edits.push_back(option.change.edit(input));
  }
  return edits;
}

// The places from which a syllable may reach over a change at `position`.
const std::vector<PinyinTranslator::Typos::Start>& PinyinTranslator::Typos::starts_over(
    size_t position) {
  if (position == starts_of) return starts;
  starts_of = position;
  starts.clear();
  for (size_t i = position - std::min(position, TypoSpellings::kWindow - 1); i < position; ++i) {
    if (keys.front[i] == kUnreadable) continue;
    const uint32_t next = spellings.next_letters(std::string_view(input).substr(i, position - i));
    if (next != 0) starts.push_back({i, next});
  }
  constexpr uint32_t kAnyLetter = (1u << 26) - 1;
  if (keys.front[position] != kUnreadable) starts.push_back({position, kAnyLetter});
  return starts;
}

// One syllable reaches over the change, or two meet between the letters of a swap; what comes
// before and behind is known.
PinyinTranslator::Typos::Reading PinyinTranslator::Typos::read(const KeyChange& change) {
  const size_t start = change.position;
  const size_t end = change.end();
  const auto rest = [&](size_t position) { return keys.rest[position + change.length_change()]; };
  Reading best;
  const auto consider = [&best](int32_t syllables, size_t from, size_t to, size_t middle = 0) {
    if (syllables < best.syllables) best = {syllables, from, to, middle};
  };
  const auto meet = [&](size_t from) {
    const size_t middle = start + 1;
    const std::string changed =
        change.apply(input.substr(start, TypoSpellings::kWindow + 1), start).substr(1);
    for_each_length(spellings.at(changed, 0).strict_ends, [&](size_t length) {
      const size_t to = middle + length;
      consider(keys.front[from] + 2 + rest(to), from, to, middle);
    });
  };
  const char letter = change.letter_after(input);
  for (const Start& from : starts_over(start)) {
    if (from.position == end) {
      consider(keys.front[end] + rest(end), end, end);
      break;
    }
    if (letter == 0 || (from.next_letters >> (letter - 'a') & 1) == 0) continue;
    constexpr size_t kMostTyped = TypoSpellings::kWindow + 1;  // a removed letter is one more
    const std::string changed =
        change.apply(input.substr(from.position, kMostTyped), from.position);
    const TypoSpellings::Lengths& lengths = spellings.at(changed, 0);
    for_each_length(lengths.strict_ends, [&](size_t length) {
      const size_t to = from.position + length;
      if (to >= end && to > start)
        consider(keys.front[from.position] + 1 + rest(to), from.position, to);
      if (change.kind == KeyChange::swap && to == start + 1) meet(from.position);
    });
  }
  return best;
}

// Where its syllables start and end, in the changed input.
std::vector<size_t> PinyinTranslator::Typos::boundaries(const KeyChange& change,
                                                        const Reading& reading) const {
  std::vector<size_t> found;
  for (size_t i = reading.start; i != 0; i = keys.previous[i]) found.push_back(i);
  found.push_back(0);
  std::reverse(found.begin(), found.end());
  if (reading.middle != 0) found.push_back(reading.middle);
  if (reading.end != reading.start) found.push_back(reading.end);
  const int32_t shift = change.length_change();
  for (size_t i = reading.end + shift; i != input.size();) {
    i = keys.next[i];
    if (i == kUnfinished) break;
    found.push_back(i - shift);
  }
  return found;
}

// Nothing when the change is not worth offering.
std::optional<PinyinTranslator::Typos::Option> PinyinTranslator::Typos::judge(
    const KeyChange& change, const Reading& reading, TypoStep step) {
  // What the most frequent word there can be is worth.
  const double highest =
      static_cast<double>(word_score(std::numeric_limits<int32_t>::max())) / 1000;
  const auto [start, end] = window_around(boundaries(change, reading), change);
  const size_t typed_end = end + change.length_change();
  Option option{.change = change, .syllables = reading.syllables};
  const auto changed_score = [&] {
    return score(change.apply(input.substr(start, typed_end - start), start));
  };
  if (step == TypoStep::whole_input) {
    option.score = changed_score();
    return option;
  }
  const size_t whole_end = finished_end();
  const bool unfinished = typed_end == input.size() && whole_end < typed_end;
  if (!unfinished && (keys.front[typed_end] == kUnreadable ||
                      keys.front[typed_end] + keys.rest[typed_end] != keys.rest[0])) {
    return std::nullopt;
  }
  std::optional<double> typed;
  if (!unfinished) {
    typed = score(input.substr(start, typed_end - start));
  } else if (start >= whole_end) {
    typed = kUnfinishedScore;
  } else if ((typed = score(input.substr(start, whole_end - start)))) {
    *typed += kUnfinishedScore;
  }
  if (!typed) {
    const bool parted = keys.front[start] + keys.rest[start] == keys.rest[0];
    if (!parted || scored == kMostScored || deadline.passed()) return std::nullopt;
    typed = kNoWords;
  }
  if (highest - *typed <= translator.typo_threshold_) return std::nullopt;
  option.score = changed_score();
  if (!option.score) return std::nullopt;
  option.improvement = *option.score - *typed;
  if (option.improvement <= translator.typo_threshold_) return std::nullopt;
  return option;
}

// Where the last syllable begins if it is unfinished, or where the letters spell nothing.
size_t PinyinTranslator::Typos::finished_end() const {
  size_t position = 0;
  while (position < input.size() && keys.next[position] != kUnfinished) {
    position = keys.next[position];
  }
  return position;
}

// What the best words for these letters are worth, as a natural logarithm.
std::optional<double> PinyinTranslator::Typos::score(const std::string& text) {
  auto& memo = translator.typo_memo_;
  if (const auto known = memo.find(text); known != memo.end()) return known->second;
  if (scored == kMostScored) return std::nullopt;
  ++scored;

  const Dict& dict = *translator.dict_;
  std::vector<std::vector<std::string>> readings;
  std::vector<std::string> reading;
  spelled_readings(&spellings, text, 0, &reading, &readings);
  std::vector<SegmentedPath> segmented;
  std::vector<std::vector<uint32_t>> ids;
  for (std::vector<std::string>& syllables : readings) {
    std::vector<uint32_t> path;
    for (const std::string& syllable : syllables) path.push_back(dict.syllable_to_id(syllable));
    if (std::find(path.begin(), path.end(), Dict::kUnknownSyllable) != path.end()) continue;
    ids.push_back(std::move(path));
    segmented.emplace_back().syllables = std::move(syllables);
  }

  std::optional<double> best;
  const auto consider = [&best](int64_t value) {
    best = std::max(best.value_or(-1e300), static_cast<double>(value) / 1000);
  };
  std::vector<CompositionPath> paths;
  for (size_t i = 0; i < ids.size(); ++i) {
    paths.push_back({.syllable_ids = &ids[i], .segmented = &segmented[i]});
    const std::vector<Candidate> words = dict.lookup_by_syllables(segmented[i].syllables, 3);
    const auto word = std::find_if(words.begin(), words.end(),
                                   [](const Candidate& c) { return c.kind == kWord; });
    if (word != words.end() && word->score >= 1) consider(word_score(word->score));
  }
  CompositionStats stats;
  for (const Candidate& sentence :
       PinyinComposer(dict).compose(text, paths, 1, deadline, {}, &stats, nullptr, nullptr)) {
    if (sentence.model_value < 0) consider(sentence.model_value);
  }
  if (deadline.passed()) return std::nullopt;
  if (memo.size() >= kMostRemembered) memo.clear();
  memo.emplace(text, best);
  return best;
}

}  // namespace mivora
