// The pages that were asked for last.

#include <algorithm>

#include "engine/dict/dict.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/translate/pinyin_translator.h"
#include "platform/query_trace.h"

namespace mivora {

namespace {

constexpr size_t kMaxPages = 64;

}  // namespace

// A page is found again only under equal versions, so a change in any of these stores makes older
// pages unreachable. With learning off, the preference version is held at 0, so that new
// preferences do not invalidate pages they had no part in.
PinyinTranslator::QueryCacheVersions PinyinTranslator::query_cache_versions() const {
  if (dict_ == nullptr) return {};
  return {.user_lexicon = dict_->user_dict_version(),
          .preferences = candidate_learning_enabled_ ? dict_->candidate_preference_version() : 0,
          .manual_order = dict_->manual_candidate_order_version(),
          .disabled_entries = dict_->disabled_system_entry_version(),
          .fuzzy_picks = dict_->fuzzy_picks()->version()};
}

PinyinTranslator::QueryCacheEntry* PinyinTranslator::find_query(
    const std::string& input, int32_t page, int32_t offset, int32_t page_size,
    const QueryCacheVersions& versions) {
  const auto found =
      std::find_if(query_cache_.begin(), query_cache_.end(), [&](const QueryCacheEntry& entry) {
        return entry.input == input && entry.page == page && entry.offset == offset &&
               entry.page_size == page_size && entry.versions == versions;
      });
  if (found == query_cache_.end()) return nullptr;
  // A hit makes the entry the youngest. The returned pointer leads into `query_cache_`, so it must
  // be used before entries are added or erased.
  found->last_used = ++query_clock_;
  return &*found;
}

bool PinyinTranslator::lookup_query_cache(const std::string& input, int32_t page, int32_t offset,
                                          int32_t page_size, const QueryCacheVersions& versions,
                                          CandidatePage* out, QueryTrace* trace) {
  if (dict_ == nullptr) return false;
  const QueryCacheEntry* entry = find_query(input, page, offset, page_size, versions);
  // On a miss, neither `out` nor `trace` is touched.
  if (entry == nullptr) return false;
  *out = entry->result;
  if (trace != nullptr) {
    // This query scanned and composed nothing, so counts left in the trace by earlier work must
    // go.
    trace->cache = true;
    trace->deadline = trace->composition_truncated = false;
    trace->exact_scan = trace->prefix_scan = trace->user_scan = 0;
    trace->paths = trace->live = 0;
    trace->composition_paths = trace->composition_repeat_paths = 0;
    trace->span_queries = trace->span_scans = 0;
    trace->composition_states = trace->composed_candidates = 0;
    trace->composition_us = 0;
  }
  return true;
}

void PinyinTranslator::store_query_cache(const std::string& input, int32_t page, int32_t offset,
                                         int32_t page_size, const QueryCacheVersions& versions,
                                         const CandidatePage& result) {
  // A store that changed meanwhile may have reached only part of the page.
  if (dict_ == nullptr || !(versions == query_cache_versions())) return;
  // The same key is overwritten in place, which keeps one entry per key.
  if (QueryCacheEntry* entry = find_query(input, page, offset, page_size, versions)) {
    entry->result = result;
    return;
  }
  // Makes room before adding, so the list never grows beyond 64. Pages of outdated versions are
  // not sought out: nothing renews their `last_used`, so they drift to the front of the queue. Of
  // the stamps 5, 9 and 7, the entry with 5 goes.
  if (query_cache_.size() >= kMaxPages) {
    query_cache_.erase(
        std::min_element(query_cache_.begin(), query_cache_.end(),
                         [](const auto& a, const auto& b) { return a.last_used < b.last_used; }));
  }
  query_cache_.push_back({input, page, offset, page_size, versions, ++query_clock_, result});
}

}  // namespace mivora
