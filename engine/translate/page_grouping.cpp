/*
 * Orders candidates by giving each a small group number and gathering the groups in turn, decides
 * how far a first page may stretch, and finds a sentence for the front of an input that nothing
 * answers whole. The two ordering functions only choose the groups and leave the moving to
 * arrange, so the ranking inside a group survives. The group numbers are the enumerators' values,
 * which makes the order of the enumerators the order in the list.
 */
#include "engine/translate/page_grouping.h"

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "engine/candidates/common_characters.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/ranking.h"

namespace mivora {

namespace pinyin_internal {

namespace {

constexpr size_t kLeadingWholes = 10;
constexpr int kLeadingReadings = 3;  // sentences of one reading that count as entries
constexpr int32_t kRareWeight = 100;

// Puts the items in the order of their groups; inside a group they stay as they are.
template <typename Item>
void arrange(const std::vector<uint8_t>& groups, std::vector<Item>* items) {
  if (std::is_sorted(groups.begin(), groups.end())) return;
  std::vector<Item> arranged;
  arranged.reserve(items->size());
  // Runs until every item is placed, so there must be exactly one group number for each item.
  // Groups 0 2 1 0 give the items 0, 3, 2, 1; a number that nobody has costs one empty pass.
  for (uint8_t group = 0; arranged.size() < items->size(); ++group) {
    for (size_t i = 0; i < groups.size(); ++i) {
      if (groups[i] == group) arranged.push_back(std::move((*items)[i]));
    }
  }
  *items = std::move(arranged);
}

}  // namespace

bool in_extension_band(int32_t score) {
  return score >= kOtherLengthBase && score < kShortenedBase;
}

bool is_rare_character(const Candidate& candidate) {
  // A weight of exactly 100 still counts as rare.
  return (candidate.kind == kWord || candidate.kind == kShortCode) && !candidate.pinned &&
         !candidate.learned && candidate.weight <= kRareWeight &&
         is_single_character(candidate.text) && !is_common_character(candidate.text);
}

void defer_extension_candidates(std::vector<Candidate>* candidates) {
  enum Group : uint8_t { kStaying, kExtension, kRare };
  std::vector<uint8_t> groups;
  groups.reserve(candidates->size());
  int extensions = 0;
  for (const Candidate& candidate : *candidates) {
    // A pinned extension takes the other branch, where is_rare_character turns pinned candidates
    // down. So it stays and uses up none of the three leading places.
    if (!candidate.pinned && in_extension_band(candidate)) {
      groups.push_back(++extensions > kLeadingExtensions ? kExtension : kStaying);
    } else {
      groups.push_back(is_rare_character(candidate) ? kRare : kStaying);
    }
  }
  arrange(groups, candidates);
}

void group_parts_after_leading_wholes(size_t input_length, std::vector<CandidateEntry>* entries) {
  enum Group : uint8_t { kLeading, kPart, kWhole, kExtension, kRareWhole, kRarePart };
  std::vector<uint8_t> groups;
  groups.reserve(entries->size());
  size_t wholes = 0;
  int extensions = 0;
  for (const CandidateEntry& entry : *entries) {
    const Candidate& candidate = entry.candidate;
    const bool whole = covers_input(entry, input_length);
    Group group = whole ? kWhole : kPart;
    if (!candidate.pinned && in_extension_band(candidate)) {
      // A part in the extension band stays with the other parts and is not counted.
      if (whole && ++extensions > kLeadingExtensions) group = kExtension;
    } else if (is_rare_character(candidate)) {
      group = whole ? kRareWhole : kRarePart;
    }
    // The first three extensions are still kWhole here and take leading places; later ones and
    // rare wholes do not. The eleventh kWhole stays in its group and lands behind the parts.
    if (group == kWhole && ++wholes <= kLeadingWholes) group = kLeading;
    groups.push_back(group);
  }
  arrange(groups, entries);
}

bool groupable_sentence(const CandidateEntry& entry, size_t length) {
  const TextSelectionAction* action = entry.text_action();
  const Candidate& candidate = entry.candidate;
  return candidate.kind == kSentence && action != nullptr && action->consumed == length &&
         !candidate.syllables.empty() && !candidate.learned && !candidate.pinned;
}

int pinyin_page_end(const TranslationRequest& request, const std::vector<CandidateEntry>& entries) {
  const int64_t count = static_cast<int64_t>(entries.size());
  // Added in 64 bits, since the sum of two large 32-bit values could overflow.
  const int64_t wanted = int64_t{request.offset} + request.page_size;
  int64_t end = std::min(wanted, count);
  if (request.group_sentences && request.offset == 0 && wanted < count) {
    std::map<std::string_view, int> readings;
    // The end moves while the loop runs, so entries that were let in are examined too. With 5 a
    // page and seven sentences of one reading, the fourth to the seventh each add one, and the
    // page ends at 9.
    for (int64_t i = 0; i < end && end < count; ++i) {
      const CandidateEntry& entry = entries[static_cast<size_t>(i)];
      if (!groupable_sentence(entry, request.input.size())) continue;
      if (++readings[entry.candidate.syllables] > kLeadingReadings) ++end;
    }
  }
  return static_cast<int>(end);
}

}  // namespace pinyin_internal

// A long input of which nothing answers the whole: the sentence for all but its
// last letters.
bool PinyinTranslator::insert_unfinished_sentence(const TranslationRequest& request, size_t found,
                                                  std::vector<CandidateEntry>* entries) {
  constexpr size_t kShortestPrefix = 5;
  constexpr size_t kMostLettersLeft = 4;
  const std::string& input = request.input;
  if (found != 0 || !sentence_composition_enabled_ ||
      pinyin_scheme() == PinyinSchemeKind::shuangpin) {
    return false;
  }
  // Tries the longest prefix first and keeps at least five bytes: an input of seven is tried with
  // six and five only.
  for (size_t left = 1; left <= kMostLettersLeft && input.size() >= kShortestPrefix + left;
       ++left) {
    if (request.budget != nullptr && request.budget->deadline.passed()) return false;
    const std::string prefix = input.substr(0, input.size() - left);
    CandidatePage page = translate_page(prefix, 0, 4, nullptr, request.budget, nullptr, 0, false,
                                        {.span_scorer = request.scorer});
    const auto sentence = std::find_if(
        page.candidates.begin(), page.candidates.end(), [&prefix](const Candidate& candidate) {
          // A colon stands between syllables, so a candidate of one syllable is passed over.
          return candidate.syllables.find(':') != std::string::npos &&
                 pinyin_internal::spells_input(prefix, candidate.syllables);
        });
    if (sentence == page.candidates.end()) continue;
    sentence->source = CandidateSource::pinyin;
    // An entry with the same text would otherwise appear twice. The sentence belongs to the page,
    // not to these entries, so erasing here leaves it valid.
    std::erase_if(*entries, [&sentence](const CandidateEntry& entry) {
      return entry.candidate.text == sentence->text;
    });
    // Consumes only the prefix, so that the letters left over remain to be converted.
    entries->insert(entries->begin(),
                    make_text_candidate_entry(std::move(*sentence), prefix.size()));
    return true;
  }
  return false;
}

}  // namespace mivora
