/*
 * Widens a request so that there are enough entries to cut from, then trims the full list to one
 * page or to a pool. Both cuts end in set_extent, which looks at the entries that are left, so the
 * trimming has to come first.
 */
#include "engine/translate/page_cutting.h"

#include <algorithm>

#include "engine/translate/page_grouping.h"

namespace mivora::pinyin_internal {

TranslationRequest all_entries_request(const TranslationRequest& request) {
  constexpr int32_t kLeastAsked = 29;
  TranslationRequest all = request;
  if (request.pool_whole_cap > 0) return all;
  all.page = all.offset = 0;
  // The extra entry tells whether another page follows: offset 27 with 9 a page asks for 37, while
  // a first page of 9 still asks for 30.
  all.page_size = std::max(request.offset + request.page_size, kLeastAsked) + 1;
  return all;
}

void set_extent(int32_t known, int32_t shown, TranslationResult* result) {
  result->extent.known_count = known;
  result->extent.state = known > shown             ? ExtentState::has_more
                         : result->extent_complete ? ExtentState::exhausted
                                                   : ExtentState::indeterminate;
  result->highlight = result->entries.empty() ? -1 : 0;
}

void cut_page(const TranslationRequest& request, int32_t known, bool more,
              TranslationResult* result) {
  std::vector<CandidateEntry>& entries = result->entries;
  const auto count = static_cast<int32_t>(entries.size());
  const int32_t end = pinyin_page_end(request, entries);
  const int32_t start = std::clamp(request.offset, 0, end);
  entries.erase(entries.begin() + end, entries.end());
  entries.erase(entries.begin(), entries.begin() + start);
  result->page = request.page;
  result->offset = request.offset;
  result->page_size = request.page_size;
  // When more entries follow the list, one past the end is counted, so the state becomes has_more
  // even if the page used up the list.
  set_extent(std::max({known, count, more ? end + 1 : end}), end, result);
}

void cut_pool(const TranslationRequest& request, TranslationResult* result) {
  std::vector<CandidateEntry>& entries = result->entries;
  int32_t wholes = 0;
  std::erase_if(entries, [&](const CandidateEntry& entry) {
    return covers_input(entry, request.input.size()) && ++wholes > request.pool_whole_cap;
  });
  result->page_size = request.page_size;
  const auto kept = static_cast<int32_t>(entries.size());
  // Reaching the cap counts as having more, as further whole words may exist.
  set_extent(wholes >= request.pool_whole_cap ? kept + 1 : kept, kept, result);
}

}  // namespace mivora::pinyin_internal
