/*
 * Merges several candidate sources into the single pool from which later pages are taken. Each
 * entry is given a bucket by how much of the input it covers, how rare it is and whether it fits
 * the aux code. The admission then decides whether it is kept, and the buckets are joined in the
 * order of their enum. Flags and the returned range are computed from bucket sizes, so they
 * describe positions in a pool that was empty at the call.
 */
#include "engine/pages/later_page_order.h"

#include <algorithm>
#include <array>
#include <string>
#include <unordered_set>
#include <utility>

#include "engine/pages/page_entries.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/page_grouping.h"

namespace mivora {
namespace {

using pinyin_internal::covers_input;
using pinyin_internal::kLeadingExtensions;

bool from_pinyin(const CandidateEntry& entry) {
  return entry.candidate.source == CandidateSource::pinyin;
}

// The words for the whole input that the translator ranked below one for its front.
std::unordered_set<std::string> wholes_behind_parts(const std::vector<CandidateEntry>& entries,
                                                    size_t input_length) {
  std::unordered_set<std::string> found;
  // In the order 你好, 你, 拟好 for nihao, only 拟好 is found, as it alone stands behind a part.
  bool part_seen = false;
  for (const CandidateEntry& entry : entries) {
    if (!from_pinyin(entry)) continue;
    if (!covers_input(entry, input_length)) {
      part_seen = true;
    } else if (part_seen) {
      found.insert(paging_identity(entry));
    }
  }
  return found;
}

}  // namespace

ExtensionRange order_later_pages(std::vector<PagingSource> sources, PagingAdmission& admission,
                                 bool aux_active, std::vector<CandidateEntry>& pool,
                                 std::vector<uint8_t>& flags) {
  // The first three are also the classes of ordinary entries.
  enum Bucket { kFront, kParts, kLateWholes, kExtensions, kRareWholes, kRareParts, kBuckets };
  // Pointers into the sources, which this function owns, so entries are moved just once, when the
  // pool is filled.
  std::array<std::vector<CandidateEntry*>, kBuckets> buckets;
  const size_t length = admission.input_length();
  std::unordered_set<std::string> late;
  // A first page's leftovers alone may not show which part stood before a word, so the last
  // source, with its own order, decides for them.
  if (!aux_active && !sources.empty()) late = wholes_behind_parts(sources.back().entries, length);

  Bucket bucket = kFront;  // of the last word; what belongs to it follows it
  for (PagingSource& source : sources) {
    Bucket group = kFront;
    bool part_seen = false;
    for (size_t i = 0; i < source.entries.size(); ++i) {
      CandidateEntry& entry = source.entries[i];
      const bool whole = covers_input(entry, length);
      if (aux_active) {
        group = static_cast<int64_t>(i) < source.aux_count ? kFront : kLateWholes;
      } else if (from_pinyin(entry)) {
        part_seen |= !whole;
        const bool behind =
            source.first_page ? whole && late.contains(paging_identity(entry)) : part_seen;
        group = !whole ? kParts : behind ? kLateWholes : kFront;
      }

      Bucket place = group;
      if (!from_pinyin(entry)) {
        // An emoji goes where its word went. With an aux code, one outside the matches must not
        // follow a matching word into the flagged front.
        if (!aux_active || (group != kFront && bucket != kFront)) place = bucket;
      } else {
        // Matches of the aux code keep their place even when they are rare or of another length.
        if (!aux_active || group != kFront) {
          if (is_extension_word(entry, length)) {
            // The first few extensions stay among the ordinary words; later ones are gathered in a
            // bucket of their own.
            if (admission.extension_count() >= kLeadingExtensions) place = kExtensions;
          } else if (is_rare_entry(entry)) {
            place = whole ? kRareWholes : kRareParts;
          }
        }
        // Set even if the word is then refused, so that what follows it still goes to its bucket.
        bucket = place;
      }
      if (admission.admit(entry)) buckets[place].push_back(&entry);
    }
  }

  // Extensions come from several sources, so only their scores put them in a common order; equal
  // scores keep the order of arrival.
  std::stable_sort(buckets[kExtensions].begin(), buckets[kExtensions].end(),
                   [](const CandidateEntry* a, const CandidateEntry* b) {
                     return a->candidate.score > b->candidate.score;
                   });
  size_t admitted = 0;
  for (const auto& entries : buckets) admitted += entries.size();
  pool.reserve(admitted);
  for (const auto& entries : buckets) {
    for (CandidateEntry* entry : entries) pool.push_back(std::move(*entry));
  }
  flags.assign(admitted, 0);
  // The front bucket was written first, so the flagged entries are a prefix of the pool.
  if (aux_active) std::fill_n(flags.begin(), buckets[kFront].size(), 1);
  const size_t behind = buckets[kRareWholes].size() + buckets[kRareParts].size();
  // With 6 ordinary entries, 4 extensions and 2 rare ones, 12 are admitted and the range is 6 to
  // 10, its end excluded.
  return {admitted - behind - buckets[kExtensions].size(), admitted - behind};
}

}  // namespace mivora
