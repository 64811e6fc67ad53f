/*
 * Finds the candidates of a wubi code page by page and keeps them in pool_ between calls.
 * translate() picks a single page or a pool for later pages and calls translate_page(), which
 * drops the pool if the code or a dictionary version changed, lets grow() fetch what is still
 * needed and cuts out the page. grow() repeats lookup_candidates() with a rising limit and appends
 * just new texts, so candidates already shown keep their places. A search cut short by deadline or
 * scan limit does not mark the pool exhausted.
 */
#include "engine/input/wubi_translator.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/candidates/candidate.h"
#include "engine/candidates/text_limit.h"
#include "engine/dict/dict.h"
#include "platform/query_trace.h"

namespace mivora {
namespace {

constexpr uint32_t kNoLimit = UINT32_MAX;

bool cut_short(const QueryTrace* trace) { return trace && (trace->deadline || trace->scan_trunc); }

// Saturates at kNoLimit instead of overflowing: 2048 with a hint of 2 gives 8192, while a limit
// above 1073741823 becomes kNoLimit.
uint32_t doubled(uint32_t limit, int32_t times) {
  for (; times > 0 && limit != kNoLimit; --times) {
    limit = limit > INT32_MAX / 2 ? kNoLimit : limit * 2;
  }
  return limit;
}

// A pool for all later pages looks further than a page.
QueryBudget pool_budget(const TranslationRequest& request) {
  const size_t size = request.input.size();
  const uint32_t scan = size <= 1 ? 512 : size == 2 ? 1024 : size <= 4 ? 2048 : 4096;
  QueryBudget budget;
  budget.exact_scan_limit = kNoLimit;
  budget.prefix_scan_limit = doubled(scan, request.pool_hint);
  budget.result_limit = 0;
  budget.user_scan_limit = doubled(256, request.pool_hint);
  // Of the caller's budget only the deadline is kept.
  if (request.budget) budget.deadline = request.budget->deadline;
  return budget;
}

}  // namespace

void WubiTranslator::set_dict(const Dict* dict) {
  dict_ = dict;
  reset_query_snapshot();
}

void WubiTranslator::set_candidate_learning_enabled(bool enabled) {
  if (learning_ == enabled) return;
  learning_ = enabled;
  reset_query_snapshot();
}

void WubiTranslator::reset_query_snapshot() {
  code_.clear();
  pool_.clear();
  versions_ = {};
  limit_ = 0;
  exhausted_ = false;
}

WubiTranslator::Versions WubiTranslator::versions() const {
  // Needs a dictionary. With learning off the preference version stays 0, so new preferences do
  // not throw the pool away.
  return {dict_->user_dict_version(), learning_ ? dict_->candidate_preference_version() : 0,
          dict_->manual_candidate_order_version(), dict_->disabled_system_entry_version()};
}

WubiTranslator::Lookup WubiTranslator::lookup_candidates(const std::string& code, int32_t limit,
                                                         QueryTrace* trace,
                                                         const QueryBudget* budget) const {
  Lookup found;
  std::vector<Candidate> candidates =
      budget ? dict_->lookup(code, limit, *budget, trace) : dict_->lookup(code, limit);
  // Counted before the filter below: 10 found of 10 asked with 2 repeated texts leaves 8, yet
  // there may be more.
  found.all = candidates.size() < static_cast<size_t>(limit);
  if (learning_) {
    dict_->apply_candidate_preferences(code, CandidateSource::wubi, &candidates, limit, false);
  }
  dict_->apply_manual_candidate_order(code, CandidateSource::wubi, &candidates, limit);

  std::unordered_set<std::string_view> texts;
  // The set holds views into these strings. Without the reserve a growing vector would move short
  // strings and leave the views dangling.
  found.candidates.reserve(candidates.size());
  for (Candidate& candidate : candidates) {
    if (candidate.text.size() > kMaxCandidateText || texts.contains(candidate.text)) continue;
    candidate.source = CandidateSource::wubi;
    found.candidates.push_back(std::move(candidate));
    texts.insert(found.candidates.back().text);
  }
  return found;
}

void WubiTranslator::grow(size_t end, QueryTrace* trace, const QueryBudget* budget) {
  std::unordered_set<std::string> known;
  for (const Candidate& candidate : pool_) known.insert(candidate.text);
  // Goes one candidate past the page, which tells whether another page follows. For a page of 5
  // the first limit is 6, and the next page asks for 12.
  while (pool_.size() <= end && !exhausted_) {
    const int64_t wanted = std::max<int64_t>(int64_t{limit_} * 2, static_cast<int64_t>(end) + 1);
    limit_ = wanted >= 1 << 30 ? INT32_MAX : static_cast<int32_t>(wanted);
    Lookup found = lookup_candidates(code_, limit_, trace, budget);
    // A lookup stopped at result_limit looks complete to found.all: 100 results for a limit of
    // 200. Such a cut must not set exhausted_.
    const bool capped = budget && budget->result_limit != 0 &&
                        budget->result_limit < static_cast<uint32_t>(limit_) &&
                        found.candidates.size() >= budget->result_limit &&
                        (!trace || trace->topk_trunc);
    const bool cut = capped || cut_short(trace);
    for (Candidate& candidate : found.candidates) {
      if (known.insert(candidate.text).second) pool_.push_back(std::move(candidate));
    }
    if (cut) return;  // the next page tries again
    exhausted_ = found.all || limit_ == INT32_MAX;
  }
}

CandidatePage WubiTranslator::translate_page(const std::string& code, int32_t page,
                                             int32_t page_size, QueryTrace* trace,
                                             const QueryBudget* budget, int32_t offset) {
  CandidatePage result;
  if (!dict_ || code.empty()) return result;
  const Versions now = versions();
  if (code != code_ || now != versions_) {
    reset_query_snapshot();
    code_ = code;
    versions_ = now;
  }
  // Page 2 of size 5 starts at 10 and ends at 15; with a pool of 12 it gets two candidates. Page
  // and size must not be negative.
  const size_t start = offset < 0 ? size_t(page) * size_t(page_size) : size_t(offset);
  const size_t end = start + size_t(page_size);
  grow(end, trace, budget);

  const size_t last = std::min(end, pool_.size());
  result.page = page;
  result.offset = static_cast<int32_t>(start);
  result.page_size = page_size;
  result.extent.known_count = static_cast<int32_t>(pool_.size());
  if (pool_.size() > last) {
    result.extent.state = ExtentState::has_more;
  } else if (!exhausted_) {
    result.extent.state = ExtentState::indeterminate;
    result.extent_complete = false;
  }
  if (start < last) {
    result.candidates.assign(pool_.begin() + start, pool_.begin() + last);
    result.highlight = 0;
  }
  return result;
}

TranslationResult WubiTranslator::translate(const TranslationRequest& request) {
  if (!dict_ || !dict_->is_open()) {
    TranslationResult nothing;
    nothing.status = TranslationStatus::nothing;
    return nothing;
  }
  QueryTrace own_trace;
  QueryTrace* trace = request.trace ? request.trace : &own_trace;
  // If the pool already covers the page no lookup runs, and a flag left from an earlier query
  // would make the result partial.
  trace->deadline = trace->scan_trunc = trace->topk_trunc = false;

  CandidatePage page;
  if (request.pool_whole_cap < 1) {
    page = translate_page(request.input, request.page, request.page_size, trace, request.budget,
                          request.offset);
  } else {
    // The whole pool is one page from the start; the request's page, page_size and offset are not
    // used.
    const QueryBudget budget = pool_budget(request);
    page = translate_page(request.input, 0, request.pool_whole_cap, trace, &budget, 0);
  }
  TranslationResult result = make_translation_result(std::move(page), request.input.size());
  if (!result.extent_complete || cut_short(trace)) {
    result.status =
        result.entries.empty() ? TranslationStatus::nothing : TranslationStatus::partial;
  }
  return result;
}

}  // namespace mivora
