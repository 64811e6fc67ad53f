// Sends a request down the road that answers it.

#include <algorithm>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/partial_candidates.h"
#include "engine/translate/pinyin_translator.h"
#include "platform/query_trace.h"

namespace mivora {

TranslationResult PinyinTranslator::translate(const TranslationRequest& request) {
  return translate_scheme(request);
}

namespace {

bool cut_short(const QueryTrace& trace) {
  return trace.deadline || trace.scan_trunc || trace.composition_truncated;
}

TranslationStatus status_of(const TranslationResult& result, bool cut) {
  if (!cut) return TranslationStatus::complete;
  return result.entries.empty() ? TranslationStatus::nothing : TranslationStatus::partial;
}

// A composed sentence of four syllables or more is all that answers the whole input.
bool answered_by_sentence(const TranslationRequest& request,
                          const std::vector<CandidateEntry>& entries) {
  bool sentence = false;
  bool word = false;
  for (const CandidateEntry& entry : entries) {
    const TextSelectionAction* action = entry.text_action();
    if (action == nullptr || action->consumed != request.input.size()) continue;
    const std::string& syllables = entry.candidate.syllables;
    if (entry.candidate.kind != kSentence) {
      word = true;
    } else if (std::count(syllables.begin(), syllables.end(), ':') > 2) {
      sentence = true;
    }
  }
  return sentence && (!word || request.scorer != nullptr);
}

}  // namespace

TranslationResult PinyinTranslator::translate_scheme(const TranslationRequest& request) {
  TranslationResult result;
  if (dict_ == nullptr || !dict_->is_open()) {
    result.status = TranslationStatus::nothing;
    return result;
  }
  if (request.input.empty() || request.page_size < 1) return result;

  // How much a fuzzy reading costs depends on more than the cache knows.
  const bool fuzzy_path = pinyin_ != nullptr && policy_.fuzzy &&
                          pinyin_->has_fuzzy_path(request.input, fuzzy_options());
  if (request.partial) return translate_mixed(request, fuzzy_path);

  CandidatePage page =
      translate_page(request.input, request.page, request.page_size, request.trace, request.budget,
                     request.scratch, request.offset, fuzzy_path, {.span_scorer = request.scorer});
  const bool complete = page.extent_complete;
  result = make_translation_result(std::move(page), request.input.size());
  annotate_fuzzy_matches(request.input, &result.entries, 0, result.entries.size());
  if (request.trace != nullptr) {
    result.status = status_of(result, cut_short(*request.trace) || !complete);
  }
  return result;
}

// Candidates for the whole input, and for its front.
TranslationResult PinyinTranslator::translate_mixed(const TranslationRequest& original,
                                                    bool fuzzy_path) {
  constexpr int32_t kLeastAsked = 10;
  QueryTrace own_trace;
  TranslationRequest request = original;
  if (request.trace == nullptr) request.trace = &own_trace;
  QueryTrace& trace = *request.trace;
  trace.deadline = trace.scan_trunc = trace.topk_trunc = trace.composition_truncated = false;

  const size_t length = request.input.size();
  const int32_t wanted = std::max(request.offset + request.page_size, kLeastAsked) + 1;
  CandidatePage page =
      translate_page(request.input, 0, wanted, &trace, request.budget, request.scratch, 0,
                     fuzzy_path, {.span_scorer = request.scorer});
  TranslationResult result;
  std::vector<CandidateEntry>& entries = result.entries;
  for (Candidate& candidate : page.candidates) {
    entries.push_back(make_text_candidate_entry(std::move(candidate), length));
  }
  const size_t found = entries.size();
  result.status = status_of(result, cut_short(trace) || !page.extent_complete);
  if (pinyin_ != nullptr) {
    pinyin_internal::append_pinyin_partial_candidates(
        *dict_, *pinyin_, policy_, request, pinyin_scheme() == PinyinSchemeKind::shuangpin,
        candidate_learning_enabled_, &entries, &result.status);
  }
  result.sentence = insert_unfinished_sentence(original, found, &entries) ||
                    answered_by_sentence(request, entries);
  pinyin_internal::group_parts_after_leading_wholes(length, &entries);

  result.page = request.page;
  result.offset = request.offset;
  result.page_size = request.page_size;
  const auto count = static_cast<int32_t>(entries.size());
  const int32_t start = std::min(request.offset, count);
  const int32_t end = pinyin_internal::pinyin_page_end(request, entries);
  annotate_fuzzy_matches(request.input, &entries, start, end);
  result.extent.known_count =
      std::max({page.extent.known_count + count - static_cast<int32_t>(found), count, end});
  result.extent_complete = result.status == TranslationStatus::complete && page.extent_complete;
  result.extent.state = result.extent.known_count > end ? ExtentState::has_more
                        : result.extent_complete        ? ExtentState::exhausted
                                                        : ExtentState::indeterminate;
  entries.erase(entries.begin() + end, entries.end());
  entries.erase(entries.begin(), entries.begin() + start);
  result.highlight = entries.empty() ? -1 : 0;
  return result;
}

}  // namespace mivora
