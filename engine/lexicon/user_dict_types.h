#pragma once

// Small values that the stores of the user's words share with whoever lists,
// deletes or restores their entries.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "formats/user_dict_records.h"

namespace mivora {

// The rows from `offset` on, at most `limit` of them. `total` (may be null)
// receives the number of all rows.
std::vector<UserDictEntryInfo> entry_page(std::vector<UserDictEntryInfo> rows, size_t offset,
                                          size_t limit, size_t* total);
void sort_newest_first(std::vector<UserDictEntryInfo>* rows);

// What became of a restored file: the store's new text, and its records that
// were taken over or left out.
struct UserDataMergeResult {
  std::string contents;
  uint64_t added = 0;
  uint64_t skipped = 0;
};

}  // namespace mivora
