#pragma once

// What stands behind a composed sentence, on later pages and on a first page that came
// out short.

#include <cstddef>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/pages/paging_admission.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

// Puts the entries of a pool in the order in which the pages behind `first_page` show
// them, of which `shown` entries could be seen.
std::vector<CandidateEntry> arrange_long_pinyin_pages(const TypingSetup& setup,
                                                      std::vector<CandidateEntry> pool,
                                                      const std::string& input, size_t caret,
                                                      const TranslationResult& first_page,
                                                      int shown, PagingAdmission& admission);

}  // namespace mivora
