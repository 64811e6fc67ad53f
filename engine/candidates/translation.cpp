/*
 * Converts between the plain candidate page and the translator's result, whose entries also carry
 * an action. Both directions copy the paging fields and keep the known count from falling below
 * what the page itself proves.
 */
#include "engine/candidates/translation.h"

#include <algorithm>
#include <utility>

namespace mivora {

TranslationResult make_translation_result(CandidatePage page, size_t consumed) {
  TranslationResult result;
  result.page = page.page;
  result.offset = page.offset;
  result.page_size = page.page_size;
  result.extent = page.extent;
  // A page at offset 9 with 5 candidates proves at least 14.
  result.extent.known_count =
      std::max(page.extent.known_count, page.offset + static_cast<int32_t>(page.candidates.size()));
  result.extent_complete = page.extent_complete;
  result.highlight = page.highlight;
  result.entries.reserve(page.candidates.size());
  for (Candidate& candidate : page.candidates) {
    // All entries of the page consume the same length of input.
    result.entries.push_back(make_text_candidate_entry(std::move(candidate), consumed));
  }
  return result;
}

CandidatePage TranslationResult::candidate_page() const {
  CandidatePage shown;
  shown.page = page;
  shown.offset = offset;
  shown.page_size = page_size;
  shown.extent = extent;
  shown.extent.known_count =
      std::max(extent.known_count, offset + static_cast<int32_t>(entries.size()));
  shown.extent_complete = extent_complete;
  shown.highlight = highlight;
  shown.candidates.reserve(entries.size());
  for (const CandidateEntry& entry : entries) {
    shown.candidates.push_back(entry.candidate);
    // The entry's comment replaces the one its candidate carries.
    shown.candidates.back().comment = entry.comment;
  }
  return shown;
}

}  // namespace mivora
