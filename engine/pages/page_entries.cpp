/*
 * Judges single entries by their action, source and kind, and rearranges whole pages by these
 * judgements. The predicates answer false for an entry without a text action, so such entries keep
 * their places. take_trailing_entries hands the pushed-out entries to the caller, while
 * move_extra_sentences_back keeps them at the end of the same vector. Both move entries instead of
 * copying them and keep their order within each group.
 */
#include "engine/pages/page_entries.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <utility>

#include "engine/translate/page_grouping.h"

namespace mivora {

using pinyin_internal::groupable_sentence;
using pinyin_internal::in_extension_band;
using pinyin_internal::kLeadingExtensions;

bool same_selection_action(const SelectionAction& a, const SelectionAction& b) {
  // The kinds must agree first, because std::get throws when the variant holds the other one.
  if (a.index() != b.index()) return false;
  if (const auto* text = std::get_if<TextSelectionAction>(&a)) {
    const auto& other = std::get<TextSelectionAction>(b);
    return text->text == other.text && text->consumed == other.consumed;
  }
  const auto& input = std::get<ReplaceActiveInputAction>(a);
  const auto& other = std::get<ReplaceActiveInputAction>(b);
  return input.scheme == other.scheme && input.input == other.input && input.cursor == other.cursor;
}

bool selects_whole_input(const CandidateEntry& entry, size_t input_length) {
  const TextSelectionAction* action = entry.text_action();
  return action && action->consumed == input_length;
}

bool is_extension_word(const CandidateEntry& entry, size_t length) {
  const TextSelectionAction* action = entry.text_action();
  return action && action->consumed >= length &&
         entry.candidate.source == CandidateSource::pinyin && !entry.candidate.pinned &&
         in_extension_band(entry.candidate);
}

bool is_rare_entry(const CandidateEntry& entry) {
  return entry.text_action() && entry.candidate.source == CandidateSource::pinyin &&
         !in_extension_band(entry.candidate) && pinyin_internal::is_rare_character(entry.candidate);
}

std::vector<CandidateEntry> take_trailing_entries(
    std::vector<CandidateEntry>& entries, size_t length, int kept,
    const std::function<bool(const CandidateEntry&)>& keep) {
  std::vector<CandidateEntry> staying, taken, rare;
  staying.reserve(entries.size());
  for (CandidateEntry& entry : entries) {
    std::vector<CandidateEntry>* group = &staying;
    if (!keep || !keep(entry)) {
      if (is_extension_word(entry, length)) {
        // The count before this entry decides: with `kept` at 2 one more extension word stays and
        // the next is taken. Entries held by `keep` use up no place.
        if (kept++ >= kLeadingExtensions) group = &taken;
      } else if (is_rare_entry(entry)) {
        group = &rare;
      }
    }
    group->push_back(std::move(entry));
  }
  entries = std::move(staying);
  // Rare characters go behind the extension words, wherever they stood on the page.
  std::move(rare.begin(), rare.end(), std::back_inserter(taken));
  return taken;
}

std::string model_pinyin(const std::string& input, const std::vector<CandidateEntry>& entries) {
  for (const CandidateEntry& entry : entries) {
    if (!selects_whole_input(entry, input.size())) continue;
    const TextSelectionAction& action = *entry.text_action();
    if (action.variant_index >= action.variants.size()) continue;
    std::string reading = action.variants[action.variant_index].syllables;
    if (reading.empty()) continue;
    if (entry.candidate.bridged && !entry.candidate.input_code.empty()) {
      return entry.candidate.input_code;
    }
    // Syllables are joined by colons here, so "ni:hao" becomes "ni'hao".
    std::replace(reading.begin(), reading.end(), ':', '\'');
    return reading;
  }
  return {};
}

void move_extra_sentences_back(const std::string& input, std::vector<CandidateEntry>& entries) {
  constexpr int kMostOfOneReading = 3;
  constexpr int kMostSentences = 5;
  std::map<std::string, int> readings;
  int sentences = 0;
  // Counts as it goes, so it must be asked exactly once for each entry, in page order.
  const auto stays = [&](const CandidateEntry& entry) {
    const Candidate& candidate = entry.candidate;
    if (candidate.kind != kSentence || candidate.learned || candidate.pinned ||
        !selects_whole_input(entry, input.size())) {
      return true;
    }
    // A sentence turned away for its reading does not use up one of the five places, because the
    // total is raised only further down.
    if (groupable_sentence(entry, input.size()) &&
        ++readings[candidate.syllables] > kMostOfOneReading) {
      return false;
    }
    return ++sentences <= kMostSentences;
  };
  std::vector<CandidateEntry> behind;
  auto place = entries.begin();
  for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
    if (!stays(*entry)) {
      behind.push_back(std::move(*entry));
      continue;
    }
    if (place != entry) *place = std::move(*entry);
    ++place;
  }
  // `place` stopped as many slots before the end as `behind` has entries, so they fill the gap
  // exactly.
  std::move(behind.begin(), behind.end(), place);
}

}  // namespace mivora
