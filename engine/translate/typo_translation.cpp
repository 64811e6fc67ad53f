// Offers what the user meant to type. The candidates stand for the typed letters,
// and are learned under the corrected ones.

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/dict/reading.h"
#include "engine/translate/key_change.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/typed_reading_matcher.h"
#include "engine/translate/word_score.h"

namespace mivora {

using namespace pinyin_internal;

namespace {

constexpr int32_t kAskedOfCorrected = 12;
constexpr int32_t kPlace = 2;              // on the page, from 1
constexpr size_t kLongestCommonWord = 16;  // in letters
constexpr int32_t kWordsOfSameLetters = 4;
constexpr double kCommonWeight = 20'000;  // one of some 5,000 words
constexpr double kMuchCommoner = 10;      // than the words that the letters spell

// How often a finger slips like this, compared with the likeliest slips.
double frequency(const KeyChange& change, const std::string& typed) {
  const size_t p = change.position;
  if (change.kind == KeyChange::insert) return 0.5;
  const bool touched_beside = change.kind == KeyChange::remove && typed[p] != typed[p - 1];
  return touched_beside ? 0.2 : 1;
}

// Makes a candidate for the corrected letters stand for the typed ones. False when
// it does not reach over the correction, or the letters only hint at its reading.
bool map_typo_candidate(const TypoEdit& edit, FrontReadingMatchers* matchers,
                        CandidateEntry* entry) {
  TextSelectionAction* action = entry->text_action();
  Candidate& candidate = entry->candidate;
  if (action == nullptr || action->consumed == 0 || action->consumed < edit.end ||
      action->consumed > edit.input.size() || has_letter_unit(candidate.syllables) ||
      !matchers->matches(action->consumed, candidate.syllables)) {
    return false;
  }
  candidate.input_code = edit.input.substr(0, action->consumed);
  for (CandidateCanonicalVariant& variant : action->variants) {
    variant.input_code = candidate.input_code;
  }
  action->consumed += edit.length_change;
  action->corrected_positions = edit.positions;
  return true;
}

bool same_choice(const CandidateEntry& a, const CandidateEntry& b, size_t length) {
  const auto span = [length](const CandidateEntry& entry) {
    const TextSelectionAction* action = entry.text_action();
    return action == nullptr ? length : action->consumed;
  };
  return a.candidate.text == b.candidate.text && span(a) == span(b);
}

// In thousandths of a natural logarithm.
int64_t likelihood(const Candidate& candidate) {
  if (candidate.learned) return 0;
  return candidate.kind == kSentence ? candidate.model_value : word_score(candidate.weight);
}

// Whether the first candidate may be what was meant, and not a sentence pieced together from
// the letters around a slip. People shorten single syllables too.
bool answers(const std::vector<CandidateEntry>& entries,
             const std::vector<CandidateEntry>& corrections, size_t length) {
  constexpr int64_t kFarLikelier = 34'000;
  if (entries.empty() || !covers_input(entries[0], length)) return false;
  const Candidate& first = entries[0].candidate;
  if (first.kind != kSentence || first.learned || first.pinned || corrections.empty()) return true;
  const Candidate& corrected = corrections[0].candidate;
  return corrected.text == first.text || likelihood(corrected) - likelihood(first) < kFarLikelier;
}

// Returns the place behind the last one inserted.
size_t insert_new(std::vector<CandidateEntry> found, size_t place, size_t length,
                  std::vector<CandidateEntry>* entries) {
  for (CandidateEntry& entry : found) {
    const bool known =
        std::any_of(entries->begin(), entries->end(),
                    [&](const CandidateEntry& other) { return same_choice(entry, other, length); });
    if (known) continue;
    entries->insert(entries->begin() + static_cast<ptrdiff_t>(place), std::move(entry));
    ++place;
  }
  return place;
}

}  // namespace

TranslationResult PinyinTranslator::translate_typo_letters(const TranslationRequest& request,
                                                           const std::string& letters) {
  TranslationRequest corrected;
  corrected.scheme = request.scheme;
  corrected.input = letters;
  corrected.page_size = kAskedOfCorrected;
  corrected.partial = request.partial;
  corrected.budget = request.budget;
  return translate_scheme(corrected);
}

// For letters that no syllables spell. Corrections follow the first candidate, if that
// may be what was meant.
bool PinyinTranslator::typo_translate(const TranslationRequest& request,
                                      TranslationResult* result) {
  if (request.aux.active && request.aux.table != nullptr) return false;
  const std::vector<TypoEdit> edits =
      typo_edits(request.input, TypoStep::whole_input, request.budget);
  if (edits.empty()) return false;

  const size_t length = request.input.size();
  TranslationResult found = translate_scheme(all_entries_request(request));
  std::vector<CandidateEntry>& entries = found.entries;
  const bool abbreviated =
      std::any_of(entries.begin(), entries.end(), [length](const CandidateEntry& entry) {
        return covers_input(entry, length) && has_letter_unit(entry.candidate.syllables);
      });
  if (abbreviated) return false;

  std::vector<CandidateEntry> wholes, parts;
  for (const TypoEdit& edit : edits) {
    if (request.budget != nullptr && request.budget->deadline.passed()) break;
    FrontReadingMatchers matchers(*pinyin_, policy_, edit.input);
    for (CandidateEntry& entry : translate_typo_letters(request, edit.input).entries) {
      if (!map_typo_candidate(edit, &matchers, &entry)) continue;
      (covers_input(entry, length) ? wholes : parts).push_back(std::move(entry));
    }
  }

  const bool more = has_more(found);
  size_t place = answers(entries, wholes, length) ? 1 : 0;
  place = insert_new(std::move(wholes), place, length, &entries);
  while (place < entries.size() && covers_input(entries[place], length)) ++place;
  while (place < entries.size() && !covers_input(entries[place], length)) ++place;
  insert_new(std::move(parts), place, length, &entries);

  result->status = found.status;
  result->sentence = found.sentence;
  result->entries = std::move(entries);
  if (request.pool_whole_cap > 0) {
    result->page_size = request.page_size;
    result->extent_complete = found.extent_complete;
    const auto count = static_cast<int32_t>(result->entries.size());
    set_extent(found.extent.state == ExtentState::has_more ? count + 1 : count, count, result);
  } else {
    result->extent_complete = found.extent_complete && found.status == TranslationStatus::complete;
    cut_page(request, 0, more, result);
  }
  return true;
}

// For letters that can be read, but read much better with one change.
void PinyinTranslator::add_typo_correction(const TranslationRequest& request,
                                           TranslationResult* result) {
  if ((request.aux.active && request.aux.table != nullptr) || request.pool_whole_cap > 0 ||
      request.page != 0 || request.offset != 0 || result->entries.empty()) {
    return;
  }
  const std::vector<TypoEdit> edits =
      typo_edits(request.input, TypoStep::within_input, request.budget);
  if (edits.empty() || (request.budget != nullptr && request.budget->deadline.passed())) return;
  const TypoEdit& edit = edits[0];
  FrontReadingMatchers matchers(*pinyin_, policy_, edit.input);
  for (CandidateEntry& entry : translate_typo_letters(request, edit.input).entries) {
    if (!covers_input(entry, edit.input.size()) || !map_typo_candidate(edit, &matchers, &entry)) {
      continue;
    }
    result->slot_requests.push_back({.entry = std::move(entry),
                                     .position = kPlace,
                                     .priority = PlacementPriority::typo_correction,
                                     .needs_page = true});
    return;
  }
}

// For letters that are one slip of the finger away from a word that everybody uses, while
// they spell none, or hardly ever used ones.
void PinyinTranslator::add_common_word(const TranslationRequest& request,
                                       TranslationResult* result) const {
  const std::string& input = request.input;
  if ((request.aux.active && request.aux.table != nullptr) || request.pool_whole_cap > 0 ||
      request.page != 0 || request.offset != 0 || result->entries.empty() || !may_correct(input) ||
      input.size() > kLongestCommonWord) {
    return;
  }
  double least = kCommonWeight;
  bool spells_word = false;
  for (const CandidateEntry& entry : result->entries) {
    const TextSelectionAction* action = entry.text_action();
    if (action == nullptr || !action->corrected_positions.empty() ||
        !covers_input(entry, input.size()) || entry.candidate.kind == kSentence) {
      continue;
    }
    spells_word = true;
    least = std::max(least, kMuchCommoner * entry.candidate.weight);
  }

  std::optional<KeyChange> slip;
  Candidate found;
  for (const KeyChange& change : key_changes(input, 1)) {
    const std::string letters = change.apply(input);
    for (Candidate& word : dict_->short_codes().lookup(letters, kWordsOfSameLetters)) {
      const double worth = word.weight * frequency(change, input);
      if (worth <= least || word.code != letters || word.syllables.find(':') == std::string::npos ||
          dict_->is_system_entry_disabled(word.text)) {
        continue;
      }
      least = worth;
      slip = change;
      found = std::move(word);
    }
  }
  if (!slip) return;
  const TypoEdit edit = slip->edit(input);
  FrontReadingMatchers matchers(*pinyin_, policy_, edit.input);
  CandidateEntry entry = make_text_candidate_entry(std::move(found), edit.input.size());
  if (!map_typo_candidate(edit, &matchers, &entry)) return;
  // A last key too many rather begins the next word.
  const bool goes_on = edit.start == edit.input.size();
  result->slot_requests.push_back(
      {.entry = std::move(entry),
       .position = spells_word || goes_on ? SlotRequest::kLastOnPage : kPlace,
       .priority = PlacementPriority::typo_correction,
       .needs_page = true});
}

}  // namespace mivora
