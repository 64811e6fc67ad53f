// Sends a request down the road that answers it.

#include <algorithm>
#include <limits>
#include <string_view>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/partial_candidates.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/word_tail.h"
#include "platform/query_trace.h"

namespace mivora {

// Full pinyin first gets a chance to be answered as a typo. Only when typo_translate() declines
// does the usual translation run, with a correction added to it. The common word comes last, on
// top of either result. Shuangpin leaves before all of these steps.
TranslationResult PinyinTranslator::translate(const TranslationRequest& request) {
  if (pinyin_scheme() == PinyinSchemeKind::shuangpin) return translate_shuangpin(request);
  TranslationResult result;
  if (!typo_translate(request, &result)) {
    result = translate_scheme(request);
    add_typo_correction(request, &result);
  }
  add_common_word(request, &result);
  return result;
}

namespace {

constexpr uint32_t kUnlimited = std::numeric_limits<uint32_t>::max();

bool cut_short(const QueryTrace& trace) {
  return trace.deadline || trace.scan_trunc || trace.composition_truncated;
}

// A cut that left no entries is reported as nothing, one that left some as partial. Without a cut
// even an empty result is complete, because the search did reach its end.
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
    // Entries without a text action, or that consume only a part of the input, say nothing about
    // the whole of it.
    if (action == nullptr || action->consumed != request.input.size()) continue;
    const std::string& syllables = entry.candidate.syllables;
    if (entry.candidate.kind != kSentence) {
      word = true;
    } else if (std::count(syllables.begin(), syllables.end(), ':') > 2) {
      sentence = true;
    }
  }
  // A word for the whole input takes the answer away from the sentence, unless a scorer took part
  // in the request.
  return sentence && (!word || request.scorer != nullptr);
}

// Longer words that one reading may add to a pool.
uint32_t pool_scan_limit(std::string_view input, bool initials_only) {
  // The limit grows with the input: 512 for one character, 1024 for two, 2048 for three or four
  // and 4096 from five on. Bare initials get 32 times as much, so a single one may scan 16384.
  const uint32_t limit = input.size() < 2   ? 512
                         : input.size() < 3 ? 1024
                         : input.size() < 5 ? 2048
                                            : 4096;
  return initials_only ? limit * 32 : limit;
}

bool has_initials_only(std::string_view input) {
  // The first test asks for at least one character that is no apostrophe, so an empty input or one
  // of separators alone does not pass. The second leaves out a, e, i, o, u and v.
  return input.find_first_not_of('\'') != std::string_view::npos &&
         input.find_first_not_of("bcdfghjklmnpqrstwxyz'") == std::string_view::npos;
}

// The trace may come from the caller with flags of earlier work. They decide the status later on,
// so they have to be down before the search begins.
void clear_limits(QueryTrace* trace) {
  trace->deadline = trace->scan_trunc = trace->topk_trunc = trace->composition_truncated = false;
}

std::vector<CandidateEntry> whole_entries(CandidatePage* page, size_t length) {
  constexpr size_t kRoomForParts = 128;  // a pool of thousands is not to be moved for them
  std::vector<CandidateEntry> entries;
  entries.reserve(page->candidates.size() + kRoomForParts);
  // Moves the candidates out of the page. Its other fields, such as the extent, can still be read
  // afterwards.
  for (Candidate& candidate : page->candidates) {
    entries.push_back(make_text_candidate_entry(std::move(candidate), length));
  }
  return entries;
}

}  // namespace

// The order of the checks decides the road: an active aux code with a table goes before a pool,
// and a pool before a mix of whole and partial answers. What remains is a plain page for the whole
// input.
TranslationResult PinyinTranslator::translate_scheme(const TranslationRequest& request) {
  TranslationResult result;
  if (dict_ == nullptr || !dict_->is_open()) {
    result.status = TranslationStatus::nothing;
    return result;
  }
  if (request.input.empty() || request.page_size < 1) return result;
  if (request.aux.active && request.aux.table != nullptr) return translate_aux(request);
  if (request.pool_whole_cap > 0) return translate_paging(request);

  // How much a fuzzy reading costs depends on more than the cache knows.
  const bool fuzzy_path = pinyin_ != nullptr && policy_.fuzzy &&
                          pinyin_->has_fuzzy_path(request.input, fuzzy_options());
  if (request.partial) return translate_mixed(request, fuzzy_path);

  CandidatePage page =
      translate_page(request.input, request.page, request.page_size, request.trace, request.budget,
                     request.scratch, request.offset, fuzzy_path, {.span_scorer = request.scorer});
  // Read before the page is moved into the result.
  const bool complete = page.extent_complete;
  result = make_translation_result(std::move(page), request.input.size());
  annotate_fuzzy_matches(request.input, &result.entries, 0, result.entries.size());
  // Only a trace tells whether the search was cut short. Without one the status stays as
  // make_translation_result() set it.
  if (request.trace != nullptr) {
    result.status = status_of(result, cut_short(*request.trace) || !complete);
  }
  return result;
}

// Adds words for the input's front, and when nothing answers the whole input the
// sentence for nearly all of it. True: there is such a sentence.
bool PinyinTranslator::add_front_parts(const TranslationRequest& request,
                                       TranslationResult* result) {
  // Remembers where the front parts begin, so that insert_unfinished_sentence() can tell them from
  // the answers that were there before.
  const size_t found = result->entries.size();
  if (pinyin_ != nullptr) {
    pinyin_internal::append_pinyin_partial_candidates(
        *dict_, segmentation(request.input, request.budget), request,
        pinyin_scheme() == PinyinSchemeKind::shuangpin, candidate_learning_enabled_,
        &result->entries, &result->status);
  }
  const bool sentence = insert_unfinished_sentence(request, found, &result->entries);
  // Comes last, because both steps above may add entries and the grouping has to see them all.
  pinyin_internal::group_parts_after_leading_wholes(request.input.size(), &result->entries);
  return sentence;
}

// Candidates for the whole input, and for its front.
TranslationResult PinyinTranslator::translate_mixed(const TranslationRequest& original,
                                                    bool fuzzy_path) {
  constexpr int32_t kLeastAsked = 10;
  QueryTrace own_trace;
  // A copy, so that a trace can be put in where the caller gave none. The status below depends on
  // its flags.
  TranslationRequest request = original;
  if (request.trace == nullptr) request.trace = &own_trace;
  clear_limits(request.trace);

  // Reads from the start and not from the offset, because front parts join the list before the
  // page is cut from it. Offset 0 with a page of 5 asks for 10 + 1 = 11, offset 20 with a page of
  // 9 for 29 + 1 = 30.
  const int32_t wanted = std::max(request.offset + request.page_size, kLeastAsked) + 1;
  CandidatePage page =
      translate_page(request.input, 0, wanted, request.trace, request.budget, request.scratch, 0,
                     fuzzy_path, {.span_scorer = request.scorer});
  TranslationResult result;
  result.entries = whole_entries(&page, request.input.size());
  // Counted before the front parts arrive, so that the difference further down gives just their
  // number.
  const auto found = static_cast<int32_t>(result.entries.size());
  result.status = status_of(result, cut_short(*request.trace) || !page.extent_complete);
  // add_front_parts() has to stand on the left. It changes the entries and must run in every case,
  // and answered_by_sentence() then looks at the list it has completed.
  result.sentence =
      add_front_parts(request, &result) || answered_by_sentence(request, result.entries);

  const int32_t added = static_cast<int32_t>(result.entries.size()) - found;
  // Worked out only now, because adding the front parts may have changed the status.
  result.extent_complete = result.status == TranslationStatus::complete && page.extent_complete;
  // The known count covers the whole answers only, so the added parts are put on top of it.
  pinyin_internal::cut_page(request, page.extent.known_count + added, false, &result);
  annotate_fuzzy_matches(request.input, &result.entries, 0, result.entries.size());
  return result;
}

// All candidates at once, for an engine that cuts later pages itself.
TranslationResult PinyinTranslator::translate_paging(const TranslationRequest& original) {
  constexpr int32_t kMostCandidates = 1 << 20;
  QueryTrace own_trace;
  TranslationRequest request = original;
  if (request.trace == nullptr) request.trace = &own_trace;
  clear_limits(request.trace);

  // Bare initials count as such only in full pinyin without typed span ends. They raise the scan
  // limit and are the only input that can get a tail.
  const bool initials = pinyin_scheme() == PinyinSchemeKind::full_pinyin &&
                        typed_span_ends_.empty() && has_initials_only(request.input);
  QueryBudget budget{.exact_scan_limit = kUnlimited,
                     .prefix_scan_limit = pool_scan_limit(request.input, initials),
                     .result_limit = 0,
                     .user_scan_limit = kUnlimited};
  // Of the caller's budget only the deadline is kept. The limits above are the pool's own, and the
  // budget lives in this function as long as the copied request points to it.
  if (original.budget != nullptr) budget.deadline = original.budget->deadline;
  request.budget = &budget;

  // Anything longer gets few words.
  constexpr size_t kLongestWithTail = 2;
  TranslationResult result;
  // A trailing apostrophe rules out the tail, as does any input of more than two characters.
  if (request.pool_tail && initials && request.input.size() <= kLongestWithTail &&
      !request.input.ends_with('\'')) {
    result.tail = std::make_shared<WordTail>();
  }
  // Passes true for the fuzzy path without asking for it, unlike the other roads, and lets the
  // page fill the tail if there is one.
  CandidatePage page = translate_page(
      request.input, 0, kMostCandidates, request.trace, &budget, request.scratch, 0, true,
      {.span_scorer = request.scorer, .paging_pool = true, .tail_out = result.tail.get()});
  result.entries = whole_entries(&page, request.input.size());
  add_front_parts(request, &result);

  // Only time counts as a cut here. A pool that stopped at its scan limit is still reported as
  // complete. The budget is asked as well, since time may have run out after the page was made.
  const bool timed_out = request.trace->deadline || budget.deadline.passed();
  result.extent_complete = !timed_out;
  pinyin_internal::cut_pool(request, &result);
  result.status = status_of(result, timed_out);
  // Runs after the pool is cut, so only the entries that stay are annotated.
  annotate_fuzzy_matches(request.input, &result.entries, 0, result.entries.size());
  return result;
}

}  // namespace mivora
