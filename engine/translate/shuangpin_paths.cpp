// Looks the readings of shuangpin keys up in the indexes, which know full pinyin.

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/candidates/candidate_list.h"
#include "engine/dict/dict.h"
#include "engine/translate/path_filters.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/ranking.h"
#include "engine/translate/shuangpin_key.h"

namespace mivora {

using namespace pinyin_internal;

namespace {

// Counts different readings, each of which costs a lookup in the index.
constexpr size_t kMaxReadings = 8;
// Asked of the index for each reading even when `limit` is smaller, since the filters and the
// merge below may remove some of what is found.
constexpr int32_t kLeastFetched = 64;

// One distinct reading, with the best marks of all the paths that give it.
struct IndexedPath {
  ShuangpinKey key;
  PathMatchTier tier;
  size_t syllables;
  float score;
};

}  // namespace

// Different readings may share a code: "fan:gan" and "fang:an" both give "fangan". Only the key
// tells them apart.
ShuangpinKey pinyin_internal::shuangpin_key(const std::vector<std::string>& syllables) {
  ShuangpinKey key;
  for (const std::string& syllable : syllables) {
    if (!key.key.empty()) key.key += ':';
    key.key += syllable;
    key.code += syllable;
  }
  return key;
}

// Gathers the distinct readings of the paths, looks each up by its code, ranks and filters what it
// finds, and merges all into one sorted list of at most `limit` candidates.
PinyinTranslator::IndexedFastResult PinyinTranslator::lookup_shuangpin_paths(
    const std::string& input, const std::vector<SegmentedPath>& paths, size_t max_paths,
    int32_t limit, bool plain_path, QueryTrace* trace) const {
  IndexedFastResult result;
  std::vector<IndexedPath> indexed;
  for (size_t i = 0; i < std::min(paths.size(), max_paths) && indexed.size() < kMaxReadings; ++i) {
    const SegmentedPath& path = paths[i];
    if (!path_consumes_entire_input(input, path)) continue;
    ShuangpinKey key = shuangpin_key(path.syllables);
    if (!is_indexable_key(key.code)) continue;
    const PathMatchTier tier = classify_path(path);
    const auto known = std::find_if(indexed.begin(), indexed.end(),
                                    [&key](const auto& other) { return other.key.key == key.key; });
    if (known == indexed.end()) {
      indexed.push_back({std::move(key), tier, path.syllables.size(), path.score});
    } else {
      // The same reading by another path costs no second lookup; it only keeps the smaller tier
      // and the higher score of the two.
      known->tier = std::min(known->tier, tier);
      known->score = std::max(known->score, path.score);
    }
  }

  for (const IndexedPath& path : indexed) {
    IndexedFastResult found =
        lookup_indexed_fast(path.key.code, std::max(limit, kLeastFetched), trace);
    // Candidates of an exact path keep the score of the lookup. Those of other tiers are ranked
    // anew, and the ones that the ranking refuses are dropped.
    if (path.tier != PathMatchTier::Exact) {
      const bool shortened =
          path.tier == PathMatchTier::Partial || path.tier == PathMatchTier::Mixed;
      std::erase_if(found.candidates, [&](Candidate& candidate) {
        return !rank_fallback_candidate(&candidate, path.tier, path.syllables, path.score,
                                        plain_path, shortened, false);
      });
    }
    // Must run before the merge: the lookup knows only the code, and the reading to filter by
    // belongs to this path alone.
    finish_shuangpin_path(path.key.key, path.key.code, &found.candidates);
    for (Candidate& candidate : found.candidates) {
      merge_candidate_by_score(&result.candidates, std::move(candidate));
    }
    result.found = result.found || found.found;
    // True only for a single exact reading. With two or more readings the size check makes it
    // false in every round.
    result.complete = found.complete && indexed.size() == 1 && path.tier == PathMatchTier::Exact;
  }
  remove_oversized_candidates(&result.candidates);
  sort_candidates(&result.candidates);
  const auto most = static_cast<size_t>(std::max(limit, 0));
  // Cuts only after sorting, so that the best of all readings remain.
  if (result.candidates.size() > most) result.candidates.resize(most);
  // Goes backwards, so that the order set by hand for the first reading is applied last and has
  // the final word.
  std::for_each(indexed.rbegin(), indexed.rend(), [&](const IndexedPath& path) {
    dict_->apply_manual_candidate_order(path.key.code, CandidateSource::pinyin, &result.candidates,
                                        limit);
  });
  return result;
}

// Keeps what begins with the reading, and notes under which letters it is learned.
void PinyinTranslator::finish_shuangpin_path(const std::string& key, const std::string& code,
                                             std::vector<Candidate>* candidates) const {
  if (code.empty()) return;
  if (candidate_learning_enabled_) {
    dict_->apply_candidate_preferences(code, CandidateSource::pinyin, candidates,
                                       std::numeric_limits<int32_t>::max(), true);
  }
  // The colon check keeps whole syllables: for the key "ni" the reading "ni:hao" stays, while
  // "niu:nai" goes although it begins with the same letters. Candidates without a reading stay.
  std::erase_if(*candidates, [&key](const Candidate& candidate) {
    const std::string& reading = candidate.syllables;
    return !reading.empty() && !(reading.starts_with(key) &&
                                 (reading.size() == key.size() || reading[key.size()] == ':'));
  });
  dict_->filter_disabled_system_candidates(candidates);
  for (Candidate& candidate : *candidates) candidate.input_code = code;
}

}  // namespace mivora
