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

constexpr size_t kLeadingExtensions = 3;
constexpr size_t kLeadingWholes = 10;
constexpr int kLeadingReadings = 3;  // sentences of one reading that count as entries
constexpr int32_t kRareWeight = 100;

// Words whose syllables are more or fewer than those typed.
bool in_extension_band(const Candidate& candidate) {
  return candidate.score >= 30'000'000 && candidate.score < 45'000'000;
}

template <typename Item>
void append(std::vector<Item>&& from, std::vector<Item>* to) {
  std::move(from.begin(), from.end(), std::back_inserter(*to));
}

}  // namespace

bool is_rare_character(const Candidate& candidate) {
  return (candidate.kind == kWord || candidate.kind == kShortCode) && !candidate.pinned &&
         !candidate.learned && candidate.weight <= kRareWeight &&
         is_single_character(candidate.text) && !is_common_character(candidate.text);
}

void defer_extension_candidates(std::vector<Candidate>* candidates) {
  std::vector<Candidate> staying, extensions, rare;
  staying.reserve(candidates->size());
  size_t seen = 0;
  for (Candidate& candidate : *candidates) {
    const bool extension = !candidate.pinned && in_extension_band(candidate);
    std::vector<Candidate>& group = extension ? (++seen > kLeadingExtensions ? extensions : staying)
                                    : is_rare_character(candidate) ? rare
                                                                   : staying;
    group.push_back(std::move(candidate));
  }
  append(std::move(extensions), &staying);
  append(std::move(rare), &staying);
  *candidates = std::move(staying);
}

void group_parts_after_leading_wholes(size_t input_length, std::vector<CandidateEntry>* entries) {
  std::vector<CandidateEntry> wholes, parts, extensions, rare_wholes, rare_parts;
  size_t seen = 0;
  for (CandidateEntry& entry : *entries) {
    const bool whole = covers_input(entry, input_length);
    const Candidate& candidate = entry.candidate;
    const bool extension = !candidate.pinned && in_extension_band(candidate);
    std::vector<CandidateEntry>* group = whole ? &wholes : &parts;
    if (extension) {
      if (whole && ++seen > kLeadingExtensions) group = &extensions;
    } else if (is_rare_character(candidate)) {
      group = whole ? &rare_wholes : &rare_parts;
    }
    group->push_back(std::move(entry));
  }
  const auto leading = wholes.begin() + std::min(wholes.size(), kLeadingWholes);
  std::vector<CandidateEntry> behind(std::make_move_iterator(leading),
                                     std::make_move_iterator(wholes.end()));
  wholes.erase(leading, wholes.end());
  for (auto* group : {&parts, &behind, &extensions, &rare_wholes, &rare_parts}) {
    append(std::move(*group), &wholes);
  }
  *entries = std::move(wholes);
}

bool groupable_sentence(const CandidateEntry& entry, size_t length) {
  const TextSelectionAction* action = entry.text_action();
  const Candidate& candidate = entry.candidate;
  return candidate.kind == kSentence && action != nullptr && action->consumed == length &&
         !candidate.syllables.empty() && !candidate.learned && !candidate.pinned;
}

int pinyin_page_end(const TranslationRequest& request, const std::vector<CandidateEntry>& entries) {
  const int64_t count = static_cast<int64_t>(entries.size());
  const int64_t wanted = int64_t{request.offset} + request.page_size;
  int64_t end = std::min(wanted, count);
  if (request.group_sentences && request.offset == 0 && wanted < count) {
    std::map<std::string_view, int> readings;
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
  for (size_t left = 1; left <= kMostLettersLeft && input.size() >= kShortestPrefix + left;
       ++left) {
    if (request.budget != nullptr && request.budget->deadline.passed()) return false;
    const std::string prefix = input.substr(0, input.size() - left);
    CandidatePage page = translate_page(prefix, 0, 4, nullptr, request.budget, nullptr, 0, false,
                                        {.span_scorer = request.scorer});
    const auto sentence = std::find_if(
        page.candidates.begin(), page.candidates.end(), [&prefix](const Candidate& candidate) {
          return candidate.syllables.find(':') != std::string::npos &&
                 pinyin_internal::spells_input(prefix, candidate.syllables);
        });
    if (sentence == page.candidates.end()) continue;
    sentence->source = CandidateSource::pinyin;
    entries->insert(entries->begin(),
                    make_text_candidate_entry(std::move(*sentence), prefix.size()));
    return true;
  }
  return false;
}

}  // namespace mivora
