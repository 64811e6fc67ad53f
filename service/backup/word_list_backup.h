#pragma once

#include <cstdint>
#include <string>

#include "service/user_data.h"

namespace mivora {

// The word lists in a backup, as `snapshot_word_lists` writes them.
bool validate_word_lists_backup(const std::string& text);

// Adds the lists, and the own words, that the user lacks. Adds to the counts; false when
// something could not be written.
bool merge_word_lists_backup(UserData& user_data, const std::string& text, uint64_t* merged,
                             uint64_t* skipped);

}  // namespace mivora
