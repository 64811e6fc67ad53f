#pragma once

// Cuts what was asked for out of all the entries that were found: one page, or the
// pool from which later pages are cut.

#include <cstddef>
#include <cstdint>

#include "engine/candidates/translation.h"

namespace mivora::pinyin_internal {

// Whether choosing the entry leaves nothing of the input to convert.
inline bool covers_input(const CandidateEntry& entry, size_t input_length) {
  const TextSelectionAction* action = entry.text_action();
  return action == nullptr || action->consumed >= input_length;
}

// Whether there is more than the result's entries.
inline bool has_more(const TranslationResult& result) {
  return result.entries.size() < static_cast<size_t>(result.extent.known_count) ||
         result.extent.state != ExtentState::exhausted;
}

// Asks for everything up to the end of the wanted page and a little more, unless a
// pool is wanted, which has everything anyway.
TranslationRequest all_entries_request(const TranslationRequest& request);

// Of a result that shows `shown` of `known` candidates and says whether these are all.
void set_extent(int32_t known, int32_t shown, TranslationResult* result);

// In both, `result` holds all entries and says whether they are complete.

// `known` counts the candidates that exist, as far as it is known; `more`: others
// follow those of the list.
void cut_page(const TranslationRequest& request, int32_t known, bool more,
              TranslationResult* result);

// Keeps all words for the input's front, and of those for the whole input as many
// as the request allows.
void cut_pool(const TranslationRequest& request, TranslationResult* result);

}  // namespace mivora::pinyin_internal
