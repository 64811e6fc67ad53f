/*
 * Sorts the rows of a word list by age and cuts one page out of them.
 */
#include "engine/lexicon/user_dict_types.h"

#include <algorithm>
#include <tuple>

namespace mivora {

std::vector<UserDictEntryInfo> entry_page(std::vector<UserDictEntryInfo> rows, size_t offset,
                                          size_t limit, size_t* total) {
  if (total != nullptr) *total = rows.size();
  if (offset >= rows.size()) return {};
  // Comparing with the rows left avoids offset + limit, which could overflow. Of 10 rows, offset 4
  // and limit 3 keep 7, then drop the first 4.
  if (limit < rows.size() - offset) rows.resize(offset + limit);
  rows.erase(rows.begin(), rows.begin() + static_cast<std::ptrdiff_t>(offset));
  return rows;
}

void sort_newest_first(std::vector<UserDictEntryInfo>* rows) {
  std::sort(rows->begin(), rows->end(), [](const auto& a, const auto& b) {
    return std::tie(b.sequence, b.frequency, a.code, a.text) <
           std::tie(a.sequence, a.frequency, b.code, b.text);
  });
}

}  // namespace mivora
