// Answers pinyin with a shape code behind it: the candidates that fit the code come
// first. All candidates of the pinyin are kept for the next letters of the code.

#include <algorithm>
#include <limits>
#include <unordered_set>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/dict/dict.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/path_filters.h"
#include "engine/translate/pinyin_translator.h"
#include "engine/translate/ranking.h"
#include "engine/translate/shuangpin_key.h"
#include "platform/query_trace.h"

namespace mivora {

using namespace pinyin_internal;

namespace {

constexpr size_t kMostPools = 8;
constexpr size_t kMostPages = 8;
// The small pool is tried first; the large one is for inputs whose words the small one could not
// cover.
constexpr int32_t kSmallPool = 48;
constexpr int32_t kLargePool = 1024;
constexpr uint32_t kUnlimited = std::numeric_limits<uint32_t>::max();

// Wanting the large pool lifts the limits on counts and leaves the deadline to stop the scan.
// Otherwise the limits grow with the length of the input, and the results are at least one more
// than wanted: 2 letters with 48 wanted give max(48, 49) = 49, while 6 letters give 96.
QueryBudget pool_budget(size_t letters, int32_t wanted, const QueryDeadline& deadline) {
  if (wanted >= kLargePool) return {kUnlimited, kUnlimited, 0, kUnlimited, deadline};
  const auto capped = [&](uint32_t exact, uint32_t longer, uint32_t results) {
    return QueryBudget{exact, longer, std::max(results, static_cast<uint32_t>(wanted) + 1), 256,
                       deadline};
  };
  if (letters < 2) return capped(128, 512, 32);
  if (letters < 3) return capped(256, 1024, 48);
  if (letters < 5) return capped(512, 2048, 64);
  return capped(1024, 4096, 96);
}

// Adds an item that was used just now, in place of the one that rested longest.
template <typename Item>
Item& keep_recent(std::vector<Item>* items, size_t most, uint64_t now, Item item) {
  // Removes one item at most, so the list stays within its bound only if it grows through this
  // function. Erasing and adding both move items, which ends earlier references into the list.
  if (items->size() >= most) {
    items->erase(std::min_element(items->begin(), items->end(), [](const Item& a, const Item& b) {
      return a.last_used < b.last_used;
    }));
  }
  item.last_used = now;
  return items->emplace_back(std::move(item));
}

// Both groups keep their order, and the rare ones go behind what *to already holds.
void move_rare_characters(std::vector<Candidate>* from, std::vector<Candidate>* to) {
  const auto rare = std::stable_partition(from->begin(), from->end(),
                                          [](const Candidate& c) { return !is_rare_character(c); });
  std::move(rare, from->end(), std::back_inserter(*to));
  from->erase(rare, from->end());
}

// kAdded also covers a reading that had nothing to add. kNeedsLargePool means that single
// syllables can't answer the input, and kGaveUp that the work was cut off, so the result must not
// be cached.
enum AuxHomophones : int32_t { kAdded = 0, kNeedsLargePool = 1, kGaveUp = 2 };

// Collects every character of a one-syllable input.
class Homophones {
 public:
  Homophones(const Dict& dict, const QueryDeadline& deadline, bool shuangpin, bool strict)
      : dict_(dict), deadline_(deadline), shuangpin_(shuangpin), strict_(strict) {}

  // The defaults serve a reading that comes as bare syllables, without a path to classify.
  struct How {
    PathMatchTier tier = PathMatchTier::Exact;
    float score = 0;
    bool uses_initial = false;
    bool uses_fuzzy = false;
    uint32_t erhua = 0;
  };

  // Looks up one reading and keeps its ranked characters in found_. Anything but kAdded tells the
  // caller to stop, since the collection would then be incomplete.
  AuxHomophones add(const std::vector<std::string>& syllables, const How& how) {
    constexpr size_t kMostSyllables = 32;
    constexpr uint32_t kMostWords = 2048;
    std::vector<uint32_t> ids;
    for (const std::string& syllable : syllables) {
      ids.push_back(dict_.syllable_to_id(syllable));
      // A syllable the dictionary doesn't know has no words, so the reading is passed over without
      // failing the whole collection.
      if (ids.back() == Dict::kUnknownSyllable) return kAdded;
    }
    if (ids.size() > 1) return kNeedsLargePool;
    // Each syllable is looked up once, so when several readings share it, the first one sets the
    // tier and score of its characters. Callers should add the better readings first.
    if (ids.empty() || std::find(known_.begin(), known_.end(), ids[0]) != known_.end()) {
      return kAdded;
    }
    if (known_.size() == kMostSyllables) return kNeedsLargePool;
    known_.push_back(ids[0]);

    std::vector<Candidate> words;
    SpanLookupStats stats;
    dict_.lookup_exact_span(ids, 0, 1, {1, kMostWords, kMostWords, kMostWords}, deadline_, &words,
                            &stats);
    if (stats.deadline_hit) return kGaveUp;
    // A list that just reaches the limit may have been cut there, so it counts as incomplete too.
    if (stats.truncated || words.size() >= kMostWords) return kNeedsLargePool;
    keep_erhua_characters(&words, how.erhua);
    for (Candidate& word : words) {
      if (shuangpin_) word.input_code = shuangpin_key(syllables).code;
      // False means that the word doesn't qualify under this reading, and it is left out.
      if (!rank_fallback_candidate(&word, how.tier, 1, how.score, strict_, how.uses_initial,
                                   how.uses_fuzzy)) {
        continue;
      }
      word.source = CandidateSource::pinyin;
      found_.push_back(std::move(word));
    }
    return kAdded;
  }
  AuxHomophones add(const SegmentedPath& path) {
    return add(path.syllables, {classify_path(path), path.score, path_uses_initial(path),
                                path_uses_fuzzy(path), erhua_mask(path)});
  }

  // Hands the collected characters over and leaves found_ in a moved-from state, so it belongs
  // after the last add.
  std::vector<Candidate> take() { return std::move(found_); }

 private:
  // Both are held by reference and must outlive this object.
  const Dict& dict_;
  const QueryDeadline& deadline_;
  const bool shuangpin_;
  const bool strict_;  // the input reads as whole syllables
  std::vector<uint32_t> known_;
  std::vector<Candidate> found_;
};

}  // namespace

// Gets the pool of the input, then either composes sentences towards the code or uses the pool's
// own lists, and lets aux_page put the matches first. The pool depends on the input and not on the
// code, so typing further letters of the code can reuse it.
TranslationResult PinyinTranslator::translate_aux(const TranslationRequest& request) {
  QueryTrace own_trace;
  // The flags in the trace steer the steps below, so one is needed even when the caller doesn't
  // ask for it.
  QueryTrace& trace = request.trace != nullptr ? *request.trace : own_trace;
  trace.deadline = trace.scan_trunc = trace.topk_trunc = trace.composition_truncated = false;
  const AuxConstraint& aux = request.aux;

  bool from_cache = false;
  const AuxPool& pool = aux_pool(request.input, request.budget, &trace, &from_cache);
  bool exhaustive = pool.exhaustive;
  // Holds pointers into the pool, the page cache or the local page. None of these may change
  // before aux_page has copied out its entries.
  std::vector<const Candidate*> list;
  const auto append = [&list](const std::vector<Candidate>& candidates) {
    for (const Candidate& candidate : candidates) list.push_back(&candidate);
  };

  // Declared out here because the list points at its candidates until the result is built.
  CandidatePage page;
  if (!aux.code.empty() && pool.settled && pool.composition.filled) {
    // Sentences may be composed towards the code, so the pool alone is not enough.
    const auto known =
        std::find_if(aux_cache_.begin(), aux_cache_.end(), [&](const AuxCacheEntry& entry) {
          // A scorer is not part of the key, so requests with one neither read nor fill this
          // cache. Comparing the versions keeps results from before a change of the data from
          // being served.
          return request.scorer == nullptr && entry.input == request.input &&
                 entry.aux_code == aux.code && entry.scheme == aux.scheme &&
                 entry.match_mode == aux.match_mode && entry.table_id == aux.table->serial &&
                 entry.versions == pool.versions;
        });
    if (known != aux_cache_.end()) {
      known->last_used = ++aux_cache_clock_;
      append(known->candidates);
    } else {
      // Cleared so that the check after the call sees only what this scan cut off, not what
      // filling the pool did.
      trace.scan_trunc = false;
      // Counts are unlimited here, so only a deadline can end the scan early.
      QueryBudget budget{kUnlimited, kUnlimited, 0, kUnlimited, {}};
      if (request.budget != nullptr) budget.deadline = request.budget->deadline;
      page = translate_page(request.input, 0, kLargePool, &trace,
                            request.budget != nullptr ? &budget : nullptr, request.scratch, 0, true,
                            {.span_scorer = request.scorer,
                             .aux_constraint = &aux,
                             .reused_composition = &pool.composition});
      exhaustive = exhaustive && !trace.deadline && !trace.scan_trunc;
      // Only complete pages are stored, because a hit does not lower `exhaustive` and a cut page
      // would pass for a whole one.
      if (exhaustive && request.scorer == nullptr) {
        // The candidates are copied, not moved, as the list is about to point into the page. The 0
        // is a placeholder that keep_recent overwrites with the clock.
        keep_recent(&aux_cache_, kMostPages, ++aux_cache_clock_,
                    AuxCacheEntry{request.input, aux.code, aux.scheme, aux.match_mode,
                                  aux.table->serial, pool.versions, 0, page.candidates});
      }
      append(page.candidates);
    }
  } else {
    append(pool.candidates);
    append(pool.homophones);
  }

  TranslationResult result = aux_page(request, list, exhaustive);
  trace.truncated = !exhaustive;
  // Incompleteness is now told by `truncated`, so the flags left by the separate scans are
  // cleared; `deadline` stays as it is.
  trace.scan_trunc = trace.topk_trunc = trace.page_trunc = false;
  trace.cache = from_cache;
  return result;
}

// The reference holds until the next pool is asked for.
PinyinTranslator::AuxPool& PinyinTranslator::aux_pool(const std::string& input,
                                                      const QueryBudget* budget, QueryTrace* trace,
                                                      bool* from_cache) {
  const QueryCacheVersions versions = query_cache_versions();
  for (AuxPool& pool : aux_pools_) {
    // Pools of older versions stay in the list unused until newer ones push them out.
    if (pool.input != input || !(pool.versions == versions)) continue;
    pool.last_used = ++aux_pool_clock_;
    *from_cache = true;
    return pool;
  }
  *from_cache = false;

  AuxPool pool;
  pool.input = input;
  pool.versions = versions;
  const QueryDeadline deadline = budget != nullptr ? budget->deadline : QueryDeadline{};
  // True when the dictionary had more than the budget allowed to read.
  const auto fill = [&](int32_t wanted) {
    // The filling may run twice, and the second run must not start from the composition of the
    // first.
    pool.composition = {};
    const QueryBudget limits = pool_budget(input.size(), wanted, deadline);
    // Sets the flag aside to learn whether this one scan was capped, then joins both, so that a
    // clean second scan doesn't wipe out an earlier truncation.
    const bool truncated = std::exchange(trace->scan_trunc, false);
    pool.candidates = translate_page(input, 0, wanted, trace, budget != nullptr ? &limits : nullptr,
                                     nullptr, 0, true, {.composition_out = &pool.composition})
                          .candidates;
    const bool capped = trace->scan_trunc;
    trace->scan_trunc = capped || truncated;
    return capped;
  };
  // An incomplete pool goes into a single slot outside the cache. The caller can use it now, but a
  // later request for the same input builds a new one and may get further.
  const auto spare = [&]() -> AuxPool& {
    pool.exhaustive = false;
    spare_aux_pool_ = std::move(pool);
    return spare_aux_pool_;
  };

  pool.scan_capped = fill(kSmallPool);
  if (trace->deadline) return spare();
  if (!pool.scan_capped) {
    // Nothing was cut off, so the small pool already holds all that the scan had to offer.
    pool.settled = true;
  } else {
    // On kAdded the pool is not marked as settled here, and translate_aux then ranks its
    // candidates and homophones without composing sentences.
    const int32_t added = add_aux_homophones(input, deadline, &pool);
    if (added == kGaveUp) return spare();
    if (added == kNeedsLargePool) {
      pool.homophones.clear();
      const bool capped = fill(kLargePool);
      pool.settled = true;
      // Even the large pool is kept only when the scan ran to its end.
      if (capped || trace->deadline) return spare();
    }
  }
  return keep_recent(&aux_pools_, kMostPools, ++aux_pool_clock_, std::move(pool));
}

// So that a shape code can pick any character of the syllable, not only a frequent one.
int32_t PinyinTranslator::add_aux_homophones(const std::string& input,
                                             const QueryDeadline& deadline, AuxPool* pool) {
  constexpr size_t kMostPaths = 128;
  // Homophones cover one-syllable inputs only, so an input that has a composition goes to the
  // large pool at once.
  if (dict_ == nullptr || pinyin_ == nullptr || !pool->composition.candidates.empty() ||
      pool->composition.reusable) {
    return kNeedsLargePool;
  }
  const bool shuangpin = pinyin_scheme() == PinyinSchemeKind::shuangpin;
  SyllabifierOptions how = fuzzy_options();
  how.with_details = true;
  how.complete_tail = shuangpin;
  SegmentResult readings = pinyin_->segment(input, &deadline, how);
  // Segments again with completion of the tail, which finds the syllables that an unfinished input
  // may grow into.
  how.complete_tail = true;
  SegmentResult longer = pinyin_->segment(input, &deadline, how);
  keep_letter_word_readings(*dict_, &readings.paths);
  keep_letter_word_readings(*dict_, &longer.paths);
  // Comes before the check of the counts, since a truncated list says nothing about how many paths
  // there are.
  if (readings.truncated || longer.truncated) return kGaveUp;
  if (readings.paths.size() > kMostPaths || longer.paths.size() > kMostPaths) {
    return kNeedsLargePool;
  }

  Homophones homophones(*dict_, deadline, shuangpin, reads_as_syllables(input, readings.paths));
  for (const SegmentedPath& path : readings.paths) {
    // A shuangpin path that leaves keys over is skipped. In full pinyin it means that the readings
    // don't cover the input, so the large pool has to answer.
    if (!path_consumes_entire_input(input, path)) {
      if (shuangpin) continue;
      return kNeedsLargePool;
    }
    if (const AuxHomophones answer = homophones.add(path); answer != kAdded) return answer;
  }
  if (!shuangpin) {
    // Adds characters only if no path above had this syllable, because a known one is skipped. It
    // then ranks as an exact match with score 0.
    const AuxHomophones answer = homophones.add(segmentor_.segment_best(input), {});
    if (answer != kAdded) return answer;
  }
  for (const SegmentedPath& path : longer.paths) {
    // Readings without a completion at the end are left to the first pass, which also keeps
    // completed syllables behind those typed in full.
    if (path.kinds.empty() || path.kinds.back() != kCompletion) continue;
    if (const AuxHomophones answer = homophones.add(path); answer != kAdded) return answer;
  }

  std::vector<Candidate> found = homophones.take();
  remove_oversized_candidates(&found);
  dict_->filter_disabled_system_candidates(&found);
  if (!shuangpin) keep_separator_matches(input, &found);
  // Equal scores keep the order in which the readings were added.
  std::stable_sort(found.begin(), found.end(),
                   [](const Candidate& a, const Candidate& b) { return a.score > b.score; });
  std::unordered_set<std::string> known;
  for (const Candidate& candidate : pool->candidates) known.insert(candidate.text);
  for (Candidate& candidate : found) {
    // The set starts with the pool's texts and grows along the way, so this drops both what the
    // pool has and repeats among the homophones.
    if (known.insert(candidate.text).second) pool->homophones.push_back(std::move(candidate));
  }
  if (pool->homophones.empty()) return kAdded;
  // The pool's candidates are listed before its homophones, so rare characters of both lists must
  // move to the end of the homophones to stand behind all common ones. Without new homophones the
  // order stays untouched.
  std::vector<Candidate> rare;
  move_rare_characters(&pool->candidates, &rare);
  move_rare_characters(&pool->homophones, &rare);
  std::move(rare.begin(), rare.end(), std::back_inserter(pool->homophones));
  return kAdded;
}

// What does not fit the code stays, behind what does.
TranslationResult PinyinTranslator::aux_page(const TranslationRequest& request,
                                             const std::vector<const Candidate*>& candidates,
                                             bool exhaustive) {
  // Larger than the rank of a match must be, as it both sorts the rest to the back and marks it as
  // unmatched.
  constexpr int32_t kNoMatch = 1 << 20;
  const AuxConstraint& aux = request.aux;
  std::vector<std::pair<int32_t, const Candidate*>> ranked;
  ranked.reserve(candidates.size());
  int32_t matched = 0;
  for (const Candidate* candidate : candidates) {
    int32_t rank = kNoMatch;
    // Without a code everything gets rank 0, so the order stays and all candidates count as
    // matched.
    if (aux.code.empty()) {
      rank = 0;
    } else if (aux.table != nullptr) {
      const AuxMatch match =
          aux.table->match(candidate->text, aux.code, aux.scheme, aux.match_mode);
      if (match.matched) rank = match.rank;
    }
    matched += rank != kNoMatch ? 1 : 0;
    ranked.emplace_back(rank, candidate);
  }
  // Has to be stable, so that candidates of equal rank keep the order of the pool: with only 泥
  // matching, 你 妮 泥 becomes 泥 你 妮.
  std::stable_sort(ranked.begin(), ranked.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });

  TranslationResult result;
  result.page = request.page;
  result.offset = request.offset;
  result.page_size = request.page_size;
  const auto count = static_cast<int32_t>(ranked.size());
  // The offset alone picks the range, and the page number is only passed on. An offset past the
  // end gives an empty page.
  const int32_t start = std::clamp(request.offset, 0, count);
  const int32_t end = std::min(start + request.page_size, count);
  // Matches stand in front, so those on this page are the part of it below `matched`. With 7
  // matches a page from 5 to 10 holds 2; with 3 matches the difference is -2 and becomes 0.
  result.aux_match_count = std::max(0, std::min(end, matched) - start);
  for (int32_t i = start; i < end; ++i) {
    result.entries.push_back(
        make_text_candidate_entry(*ranked[static_cast<size_t>(i)].second, request.input.size()));
  }
  annotate_fuzzy_matches(request.input, &result.entries, 0, result.entries.size());
  result.extent_complete = exhaustive;
  set_extent(count, end, &result);
  // An empty page from an incomplete search can't prove that there is nothing more, so the status
  // is set apart from that of a complete result.
  if (!exhaustive) {
    result.status =
        result.entries.empty() ? TranslationStatus::nothing : TranslationStatus::partial;
  }
  return result;
}

}  // namespace mivora
