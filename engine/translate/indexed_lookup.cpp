// Short keys, answered from indexes without splitting them into syllables.

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/candidates/candidate_list.h"
#include "engine/dict/dict.h"
#include "engine/translate/pinyin_translator.h"

namespace mivora {

namespace {

constexpr int32_t kDisabledReserve = 16;  // asked for in place of words that the user hid

// The score at the last place of the list, or the lowest possible one while there is still room.
// With scores 900, 500 and 700 and a limit of 2 it is 700. The limit must be at least 1, which the
// caller checks.
int32_t score_to_beat(const std::vector<Candidate>& candidates, size_t limit) {
  if (candidates.size() < limit) return std::numeric_limits<int32_t>::min();
  std::vector<int32_t> scores;
  for (const Candidate& candidate : candidates) scores.push_back(candidate.score);
  std::nth_element(scores.begin(), scores.begin() + (limit - 1), scores.end(), std::greater<>());
  return scores[limit - 1];
}

void merge(std::vector<Candidate> found, std::vector<Candidate>* candidates) {
  for (Candidate& candidate : found) merge_candidate_by_score(candidates, std::move(candidate));
}

}  // namespace

// Separators, capitals and digits make a key unfit, as does an empty one.
bool PinyinTranslator::is_indexable_key(const std::string& key) {
  return !key.empty() &&
         std::all_of(key.begin(), key.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

PinyinTranslator::IndexedFastResult PinyinTranslator::lookup_indexed_fast(const std::string& key,
                                                                          int32_t limit,
                                                                          QueryTrace* trace) const {
  IndexedFastResult result;
  if (limit <= 0 || dict_ == nullptr) return result;
  const auto most = static_cast<size_t>(limit);
  std::vector<Candidate>& candidates = result.candidates;

  UserLookupStats stats;
  merge(dict_->lookup_user_indexed(key, limit, {.user_scan_limit = 64}, trace, &stats),
        &candidates);

  if (dict_->short_codes().loaded()) {
    const bool any_disabled = dict_->disabled_system_entry_count() != 0;
    // The comparison keeps the sum from overflowing. A limit of 10 becomes 26 when words are
    // hidden.
    const int32_t asked =
        any_disabled && limit < std::numeric_limits<int32_t>::max() - kDisabledReserve
            ? limit + kDisabledReserve
            : limit;
    bool authoritative = false;
    std::vector<Candidate> found = dict_->short_codes().lookup(key, asked, trace, &authoritative);
    // Has to be measured before hidden words are filtered out, as only then does a short list mean
    // that there was nothing more.
    const bool all = found.size() < static_cast<size_t>(asked);
    if (any_disabled) dict_->filter_disabled_system_candidates(&found);
    // With 10 wanted and 26 found, the answer still counts as complete if 10 or more are left
    // after filtering. With 6 left it does not, since others may follow.
    result.complete = authoritative && (all || found.size() >= most);
    merge(std::move(found), &candidates);
  }

  // Comes after the other sources, because their merged scores decide what an extension word has
  // to beat.
  merge(dict_->lookup_extension_key(key, limit, score_to_beat(candidates, most)), &candidates);
  if (candidate_learning_enabled_) {
    dict_->apply_candidate_preferences(key, CandidateSource::pinyin, &candidates, limit, true);
  }
  sort_candidates(&candidates);
  if (candidates.size() > most) candidates.resize(most);
  // The manual order is applied after sorting, which would otherwise undo it.
  dict_->apply_manual_candidate_order(key, CandidateSource::pinyin, &candidates, limit);
  result.found = !candidates.empty();
  return result;
}

}  // namespace mivora
