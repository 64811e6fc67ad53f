#pragma once

// English words among the candidates of letters that were typed as pinyin.

#include <cstdint>
#include <optional>
#include <string>

#include "engine/candidates/slot_request.h"
#include "engine/candidates/translation.h"
#include "engine/pages/typing_setup.h"

namespace mivora {

// An English word for all of the typed letters.
CandidateEntry make_english_entry(const std::string& word, const std::string& typed,
                                  int32_t weight);

// The word that the letters spell, if it is one and the page has use for it.
std::optional<SlotRequest> english_word_request(const std::string& input,
                                                const TranslationResult& page,
                                                const TypingSetup& setup);

}  // namespace mivora
