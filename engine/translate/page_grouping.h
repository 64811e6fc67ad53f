#pragma once

// The order of a mixed page: candidates for the whole input, and candidates that
// choose only its front.

#include <cstddef>
#include <vector>

#include "engine/candidates/translation.h"

namespace mivora::pinyin_internal {

void group_parts_after_leading_wholes(size_t input_length, std::vector<CandidateEntry>* entries);

// One past the page's last entry. A first page may stretch for repeated readings
// of one sentence.
int pinyin_page_end(const TranslationRequest& request, const std::vector<CandidateEntry>& entries);

bool groupable_sentence(const CandidateEntry& entry, size_t length);

}  // namespace mivora::pinyin_internal
