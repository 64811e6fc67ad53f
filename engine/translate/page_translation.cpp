// From typed letters to one page: split them, look the readings up, rank what was
// found, add composed sentences, apply the user's choices, cut the page out.

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <utility>

#include "engine/candidates/top_k_collector.h"
#include "engine/dict/dict.h"
#include "engine/dict/reading.h"
#include "engine/spelling/abbreviated_pinyin.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/page_query.h"
#include "engine/translate/path_filters.h"
#include "engine/translate/ranking.h"
#include "platform/query_trace.h"

namespace mivora {

using namespace pinyin_internal;

namespace {

constexpr size_t kMaxSegments = 128;  // followed of one segmentation
constexpr size_t kMaxComposed = 8;    // segmentations to compose over
constexpr size_t kMaxScored = 64;     // with a scorer
constexpr size_t kMaxInitialsKeys = 3;
constexpr int32_t kInitialsWords = 64;
constexpr size_t kLongestPromoted = 12;  // typed letters

// Runs from its construction. A steady clock keeps changes of the system time out of the measured
// duration.
class Stopwatch {
 public:
  int64_t microseconds() const {
    return std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start_).count();
  }

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point start_ = Clock::now();
};

// The same every time, whatever the order of collection.
bool pool_order(const Candidate& a, const Candidate& b) {
  // Only candidates alike in score, text and syllables compare equal, so an unstable sort is
  // enough for a repeatable order.
  if (a.score != b.score) return a.score > b.score;
  return a.text != b.text ? a.text < b.text : a.syllables < b.syllables;
}

bool spelled_out(const std::string& input, const Candidate& candidate) {
  // Equal letters are not enough: a reading that contains a letter unit is not spelled out in
  // full.
  return letters_of(candidate.syllables) == input && !has_letter_unit(candidate.syllables);
}

void cut_to_page(std::vector<Candidate>* candidates, int32_t offset) {
  // An offset behind the last candidate empties the list instead of running past its end.
  const auto first = std::min<size_t>(candidates->size(), static_cast<size_t>(offset));
  candidates->erase(candidates->begin(), candidates->begin() + static_cast<ptrdiff_t>(first));
}

}  // namespace

CandidatePage PinyinTranslator::translate_page(const std::string& input, int32_t page,
                                               int32_t page_size, QueryTrace* trace,
                                               const QueryBudget* budget, QueryScratch* scratch,
                                               int32_t offset, bool bypass_cache,
                                               const PageOptions& options) {
  CandidatePage result;
  result.page = page;
  result.page_size = page_size;
  if (dict_ == nullptr || !dict_->is_open() || input.empty()) return result;
  // A negative offset means that the page number decides: page 2 with 9 a page starts at 18, and
  // needed becomes 28, which is one more than the page's end.
  const int32_t first = offset < 0 ? page * page_size : offset;
  result.offset = first;

  // Has to outlive the query, which holds only a reference to the scratch it uses.
  QueryScratch own_scratch;
  PageQuery query{
      .translator = *this,
      .dict = *dict_,
      .input = input,
      .trace = trace,
      .budget = budget,
      .scratch = scratch != nullptr ? *scratch : own_scratch,
      .bypass_cache = bypass_cache,
      .options = options,
      .shuangpin = pinyin_scheme() == PinyinSchemeKind::shuangpin,
      .page_size = page_size,
      .offset = first,
      .needed = first + page_size + 1,
      .aux_active = options.aux_constraint != nullptr && options.aux_constraint->active &&
                    options.aux_constraint->table != nullptr,
      .spans_given = !span_ends_of(input).empty(),
      .result = std::move(result),
  };
  return query.run();
}

std::span<const size_t> PinyinTranslator::span_ends_of(const std::string& input) const {
  // The typed ends belong to one input, and they are taken to fit when the last of them is its
  // length. For a shorter prefix the result is empty, which leaves the syllable ends open. The
  // span points into the member and is good only until that changes.
  if (typed_span_ends_.empty() || typed_span_ends_.back() != input.size()) return {};
  return typed_span_ends_;
}

// Remembers the latest segmentation, so that the query and promote_long_words can share it. The
// reference leads into the member: a call that does not match what is stored overwrites the
// result, and pointers to its paths must not be used after that.
const SegmentResult& PinyinTranslator::segmentation(const std::string& input,
                                                    const QueryBudget* budget) {
  const uint64_t dict_version = dict_->user_dict_version();
  const std::span<const size_t> ends = span_ends_of(input);
  SegmentResult& result = segmentation_.result;
  // The dictionary version belongs to the key because keep_letter_word_readings filters the paths
  // by what the dictionary holds.
  if (segmentation_.input == input && segmentation_.dict_version == dict_version &&
      std::equal(ends.begin(), ends.end(), segmentation_.ends.begin(), segmentation_.ends.end())) {
    return result;
  }
  SyllabifierOptions how = fuzzy_options();
  how.complete_tail = pinyin_scheme() == PinyinSchemeKind::shuangpin;
  how.with_details = true;
  how.ends = ends;
  result = pinyin_->segment(input, budget != nullptr ? &budget->deadline : nullptr, how);
  keep_letter_word_readings(*dict_, &result.paths);
  // A truncated result is kept under the empty input, which translate_page turns away. The next
  // call for the same letters therefore segments again instead of reusing an incomplete answer.
  segmentation_.input = result.truncated ? std::string() : input;
  segmentation_.dict_version = dict_version;
  segmentation_.ends.assign(ends.begin(), ends.end());
  return result;
}

// Tries the cheaper answers first: the query cache, then the indexes, and last the lookup over all
// paths. The versions are read once at the start, so a result is stored under the state in which
// its search began.
CandidatePage PinyinTranslator::PageQuery::run() {
  const QueryCacheVersions versions = translator.query_cache_versions();
  // Neither the scorer nor the typed span ends are handed to the cache, so an answer that depends
  // on them may be neither read from it nor stored in it.
  const bool cacheable = !bypass_cache && options.span_scorer == nullptr && !spans_given;
  if (cacheable && translator.lookup_query_cache(input, result.page, offset, page_size, versions,
                                                 &result, trace)) {
    return std::move(result);
  }

  IndexedFastResult fast;
  if (!shuangpin && is_indexable_key(input)) {
    // If this does not fill the page, the candidates are not lost: collect gets them as a start.
    fast = translator.lookup_indexed_fast(input, needed, trace);
    remove_oversized_candidates(&fast.candidates);
    if (finish_fast(&fast)) return std::move(result);
  }

  // A path's ids are found in the scratch at the path's own index, so both lists have to start out
  // empty.
  scratch.clear();
  if (translator.pinyin_ != nullptr) {
    if (past_deadline()) return out_of_time();
    segment();
    add_segments();
    if (shuangpin && !deadline_hit) {
      fast = translator.lookup_shuangpin_paths(input, *segments, kMaxSegments, needed,
                                               reads_as_syllables, trace);
      if (finish_fast(&fast)) return std::move(result);
    }
  }
  if (deadline_hit) return out_of_time();
  // Comes after the segmented paths, with the default tier Exact and score 0. If its syllables are
  // there already, same_ids leads to the earlier path, and that one is looked up with its own tier
  // and score.
  if (!shuangpin) add_path(translator.segmentor_.segment_best(input), {});

  find_live_paths(0);
  if (translator.pinyin_ != nullptr && !deadline_hit) add_completions();
  if (trace != nullptr) {
    trace->paths = static_cast<int32_t>(paths.size());
    trace->live = static_cast<int32_t>(scratch.live_paths.size());
  }

  collect(fast);
  if (translator.sentence_composition_enabled_) compose();
  put_in_order();
  cut_page();
  // A search that was cut short is not stored, or later calls with more time would get the poorer
  // answer again.
  if (cacheable && result.extent_complete) {
    translator.store_query_cache(input, result.page, offset, page_size, versions, result);
  }
  return std::move(result);
}

void PinyinTranslator::PageQuery::note_deadline() {
  deadline_hit = true;
  if (trace != nullptr) trace->deadline = trace->truncated = true;
}

CandidatePage PinyinTranslator::PageQuery::out_of_time() {
  note_deadline();
  // The count is zero but the state stays indeterminate, as running out of time does not show that
  // nothing exists.
  result.extent = {0, ExtentState::indeterminate};
  result.extent_complete = false;
  return std::move(result);
}

// Answers from the indexes alone when they hold everything that the page needs.
bool PinyinTranslator::PageQuery::finish_fast(IndexedFastResult* fast) {
  std::vector<Candidate>& found = fast->candidates;
  // As needed is one more than the page's end, a list that passes this test also proves that
  // another page follows: a first page of 9 takes 10 candidates.
  if (bypass_cache || spans_given || !fast->complete ||
      found.size() < static_cast<size_t>(needed)) {
    return false;
  }
  // Works on the whole list before the cut, as put_in_order does. After the cut it could only
  // shuffle one page, and a rare character would keep its place there.
  defer_extension_candidates(&found);
  translator.promote_long_words(input, &found, budget);
  // Counted before cut_to_page drops the earlier pages, because the extent describes the whole
  // list.
  const auto count = static_cast<int32_t>(found.size());
  result.extent = {count,
                   count > offset + page_size ? ExtentState::has_more : ExtentState::exhausted};
  cut_to_page(&found, offset);
  if (found.size() > static_cast<size_t>(page_size)) {
    found.resize(static_cast<size_t>(page_size));
    if (trace != nullptr) trace->truncated = trace->page_trunc = true;
  }
  for (Candidate& candidate : found) candidate.source = CandidateSource::pinyin;
  result.candidates = std::move(found);
  result.highlight = result.candidates.empty() ? -1 : 0;
  if (trace != nullptr) {
    trace->cache = true;
    trace->deadline = false;
    trace->exact_scan = trace->prefix_scan = 0;
  }
  return true;
}

void PinyinTranslator::PageQuery::segment() {
  const SegmentResult& found = translator.segmentation(input, budget);
  if (found.timed_out) note_deadline();
  segments = &found.paths;
}

bool PinyinTranslator::PageQuery::add_path(const std::vector<std::string>& syllables, Path path) {
  std::vector<uint32_t>& path_ids = scratch.next_path();
  for (const std::string& syllable : syllables) {
    path_ids.push_back(dict.syllable_to_id(syllable));
    // Leaves before path_count and paths grow, so a path with an unknown syllable opens no gap
    // between the ids and the paths.
    if (path_ids.back() == Dict::kUnknownSyllable) return false;
  }
  path.ids_hash = 0;
  // Multiplying after each addition makes the order of the syllables count. The ids themselves are
  // compared as well, so two paths with the same hash by chance are not taken for one.
  for (const uint32_t id : path_ids) path.ids_hash = (path.ids_hash + id) * 0x9E3779B97F4A7C15;
  path.same_ids = 0;
  // Without an earlier match the search stops at paths.size(), the index that this path is about
  // to get. The first path of a sequence thus points to itself.
  while (path.same_ids < paths.size() &&
         (paths[path.same_ids].ids_hash != path.ids_hash || ids(path.same_ids) != path_ids)) {
    ++path.same_ids;
  }
  ++scratch.path_count;
  paths.push_back(std::move(path));
  return true;
}

void PinyinTranslator::PageQuery::add_segments() {
  for (size_t i = 0; i < std::min(segments->size(), kMaxSegments); ++i) {
    const SegmentedPath& path = (*segments)[i];
    if (!path_consumes_entire_input(input, path)) continue;
    const bool added =
        add_path(path.syllables, {.tier = classify_path(path),
                                  .score = path.score,
                                  .key = shuangpin ? shuangpin_key(path.syllables) : ShuangpinKey{},
                                  .has_partial = path_uses_initial(path),
                                  .has_fuzzy = path_uses_fuzzy(path),
                                  .erhua_mask = erhua_mask(path)});
    // Only after a successful add, because consider_composition takes the last of the paths to be
    // the one for this segment.
    if (added && translator.sentence_composition_enabled_) consider_composition(i);
  }
  if (repeated && !normal_path) add_repeated_short_code();
  reads_as_syllables = pinyin_internal::reads_as_syllables(input, *segments);
}

void PinyinTranslator::PageQuery::consider_composition(size_t segment) {
  const SegmentedPath& path = (*segments)[segment];
  // Where the typed letters come with syllable ends, a fuzzy path is not normal and no sentence is
  // composed over it.
  const bool normal = shuangpin
                          ? is_complete_normal_path(input, path)
                          : is_normal_composition_path(input, path) &&
                                (translator.typed_span_ends_.empty() || !path_uses_fuzzy(path));
  const size_t last = paths.size() - 1;
  const auto ordinal = static_cast<uint16_t>(segment);
  if (!normal) {
    // Only the first repeated short code is remembered, and add_segments falls back on it when no
    // normal path turns up.
    if (!shuangpin && !repeated && is_repeated_short_code_path(input, path)) {
      repeated = {last, &path, true, ordinal};
    }
    return;
  }
  normal_path = true;
  // An earlier path with the same syllables matters only if it is itself in the list; it may have
  // been left out as not normal. The first comparison spares the search for a sequence that is
  // new.
  const bool known = paths[last].same_ids != last &&
                     std::any_of(to_compose.begin(), to_compose.end(), [&](const auto& spec) {
                       return paths[spec.path].same_ids == paths[last].same_ids;
                     });
  const size_t most = options.span_scorer != nullptr ? kMaxScored : kMaxComposed;
  if (!known && to_compose.size() < most) {
    to_compose.push_back({last, &path, false, ordinal});
  }
}

// Leaves out the paths that begin no word. Most readings of a long input start alike,
// and end at their first syllables.
void PinyinTranslator::PageQuery::find_live_paths(size_t first) {
  constexpr size_t kStart = 3;
  std::map<std::array<uint32_t, kStart>, bool> live_starts;
  for (size_t i = first; i < paths.size(); ++i) {
    if (past_deadline()) {
      note_deadline();
      return;
    }
    // Paths of more than three syllables are first judged by their first three, and the answer is
    // kept for all that start alike. If forty paths share a start that begins no word, one
    // question to the dictionary drops them all. Shorter paths go straight to the full check.
    if (ids(i).size() > kStart) {
      std::array<uint32_t, kStart> start;
      std::copy_n(ids(i).begin(), kStart, start.begin());
      const auto [known, added] = live_starts.try_emplace(start);
      if (added) known->second = dict.has_prefix(start);
      if (!known->second) continue;
    }
    if (dict.has_prefix(ids(i), trace)) scratch.live_paths.push_back(i);
  }
}

// Readings that go on behind the typed letters.
void PinyinTranslator::PageQuery::add_completions() {
  SyllabifierOptions how = translator.fuzzy_options();
  // Asks for completions alone, into a result of its own, so the segmentation that the query
  // already points to stays untouched.
  how.complete_tail = how.completions_only = true;
  how.with_details = true;
  how.ends = translator.span_ends_of(input);
  SegmentResult found =
      translator.pinyin_->segment(input, budget != nullptr ? &budget->deadline : nullptr, how);
  // Unlike the live paths found before a deadline, readings from a run that timed out are all
  // dropped.
  if (found.timed_out) {
    note_deadline();
    return;
  }
  keep_letter_word_readings(dict, &found.paths);
  const size_t first = paths.size();
  for (size_t i = 0; i < std::min(found.paths.size(), kMaxSegments); ++i) {
    const SegmentedPath& path = found.paths[i];
    // The tier is Completion whatever the path looks like, and the path is not offered for
    // composition: the sentences keep to what was typed.
    add_path(path.syllables, {.tier = PathMatchTier::Completion,
                              .score = path.score,
                              .key = shuangpin ? shuangpin_key(path.syllables) : ShuangpinKey{},
                              .has_partial = path_uses_initial(path),
                              .has_fuzzy = path_uses_fuzzy(path),
                              .erhua_mask = erhua_mask(path)});
  }
  // Starts at the first new path, so that the earlier live paths are not entered twice.
  find_live_paths(first);
}

void PinyinTranslator::PageQuery::collect(const IndexedFastResult& fast) {
  if (has_tail()) {
    const Stopwatch lookup_time;
    collect_with_tail(fast);
    if (trace != nullptr) trace->lookup_us = lookup_time.microseconds();
  } else {
    collect_all(fast);
  }
  // Has to come before the flags below, which are read from the scores that this changes.
  lower_shortened_words();
  list_full = list.size() >= static_cast<size_t>(needed);
  for (const Candidate& candidate : list) {
    whole_word = whole_word || candidate.score >= kWholeBase;
    // From kShortenedBase up a word answers the input well; from kWholeBase up it also has just
    // the typed syllables. The spelling is compared only for words that pass the first of these.
    if (candidate.score < kShortenedBase) continue;
    strong = true;
    exact_strong = exact_strong || spelled_out(input, candidate);
  }
}

// "zhe" also shortens 在何, but who types a row of whole syllables means these.
void PinyinTranslator::PageQuery::lower_shortened_words() {
  constexpr size_t kRow = 3;
  if (shuangpin || to_compose.empty() || to_compose[0].repeated ||
      to_compose[0].segment->syllables.size() < kRow) {
    return;
  }
  const std::string letters = without_separators(input);
  bool lowered = false;
  for (Candidate& candidate : list) {
    // Touches only words in the shortened band, and spares those whose letters begin with
    // everything that was typed.
    if (candidate.score < kShortenedBase || candidate.score >= kWholeBase ||
        letters_of(candidate.syllables).starts_with(letters)) {
      continue;
    }
    // Lowering by the width of the band takes every score in it below kShortenedBase, so such a
    // word no longer counts as strong. The distances between the lowered words stay the same.
    candidate.score -= kWholeBase - kShortenedBase;
    lowered = true;
  }
  if (!lowered) return;
  // A stable sort, so words with equal scores keep the order they were collected in.
  std::stable_sort(list.begin(), list.end(),
                   [](const Candidate& a, const Candidate& b) { return a.score > b.score; });
}

std::vector<size_t> PinyinTranslator::PageQuery::paths_to_look_up() const {
  std::vector<bool> known(paths.size());  // by `same_ids`
  std::vector<size_t> distinct;
  for (const size_t i : scratch.live_paths) {
    // The first live path of a sequence wins. Completions are added last, so a reading that was
    // also typed in full keeps the tier and score of the typed one.
    if (!known[paths[i].same_ids]) distinct.push_back(i);
    known[paths[i].same_ids] = true;
  }
  return distinct;
}

void PinyinTranslator::PageQuery::collect_all(const IndexedFastResult& fast) {
  const Stopwatch lookup_time;
  const auto most = static_cast<size_t>(needed);
  TopKCollector collector(most, options.paging_pool);
  // The indexed candidates go in first, each text once, and the lookups below add to them.
  for (const Candidate& candidate : fast.candidates) {
    if (!collector.contains(candidate.text)) collector.offer(candidate);
  }

  for (const size_t i : paths_to_look_up()) {
    const Path& path = paths[i];
    if (past_deadline()) {
      note_deadline();
      // Stops looking but keeps what was found; the noted deadline makes cut_page call the result
      // incomplete.
      break;
    }
    std::vector<Candidate> found = dict.lookup_by_ids(ids(i), needed, trace, budget, false);
    // A lookup that returns as many as it was allowed may have left words out. put_in_order passes
    // this on as list_cut.
    lookup_full = lookup_full || found.size() >= most;
    keep_erhua_characters(&found, path.erhua_mask);
    std::erase_if(found, [&](Candidate& candidate) {
      return !rank_fallback_candidate(&candidate, path.tier, ids(i).size(), path.score,
                                      reads_as_syllables, path.has_partial, path.has_fuzzy);
    });
    if (shuangpin) translator.finish_shuangpin_path(path.key.key, path.key.code, &found);
    for (Candidate& candidate : found) collector.offer_unique(std::move(candidate));
  }
  if (!shuangpin && !deadline_hit) mix_initials(&collector);
  if (trace != nullptr) trace->lookup_us = lookup_time.microseconds();

  const Stopwatch merge_time;
  list = collector.finish();
  // A pool is cut into pages later, so its order must not depend on which path found a word first.
  if (options.paging_pool) std::sort(list.begin(), list.end(), pool_order);
  if (trace != nullptr) trace->merge_us = merge_time.microseconds();
}

// Words typed with some syllables in full and some shortened ("zhgr").
void PinyinTranslator::PageQuery::mix_initials(TopKCollector* collector) {
  std::vector<std::string> keys;
  for (const SegmentedPath& path : *segments) {
    if (keys.size() == kMaxInitialsKeys) break;
    if (!has_initial_before_full_syllable(path) || !path_consumes_entire_input(input, path)) {
      continue;
    }
    std::string key = initials_key(path);
    // A key of one letter is skipped, and so is one already taken, so the limit of three counts
    // distinct keys.
    if (key.size() > 1 && std::find(keys.begin(), keys.end(), key) == keys.end()) {
      keys.push_back(std::move(key));
    }
  }
  for (const std::string& key : keys) {
    IndexedFastResult fast = translator.lookup_indexed_fast(key, kInitialsWords, nullptr);
    for (Candidate& candidate : fast.candidates) {
      // A key stands for less than what was typed, so a word found under it still has to match the
      // input itself.
      if (!pinyin_matches_mixed(input, candidate.syllables) ||
          !rank_fallback_candidate(&candidate, PathMatchTier::Mixed, key.size(),
                                   typed_credibility(input, candidate.syllables),
                                   reads_as_syllables, true, false)) {
        continue;
      }
      // Found under the key, but recorded with the letters that the user typed.
      candidate.input_code = input;
      collector->offer_unique(std::move(candidate));
    }
  }
}

// The user's choices, and what keeps rare words from the front.
void PinyinTranslator::PageQuery::put_in_order() {
  const auto most = static_cast<size_t>(needed);
  // Composed sentences and typed spans come on top of the collected words and can push the list
  // past what the page needs.
  const bool too_long = (!to_compose.empty() || typed_spans_added) && list.size() > most;
  if (too_long) list.resize(most);
  if (options.composition_out != nullptr) {
    options.composition_out->typed_spans_added = typed_spans_added;
    options.composition_out->list_cut = too_long || list_full || lookup_full;
  }
  remove_oversized_candidates(&list);

  const std::string key = without_separators(input);
  if (!shuangpin && translator.candidate_learning_enabled_) {
    dict.apply_candidate_preferences(key, CandidateSource::pinyin, &list, needed, true);
  }
  // Disabled words go before the deferring, or they would use up the leading places for
  // extensions. The manual order comes after it, so that a place chosen by the user is not undone.
  dict.filter_disabled_system_candidates(&list);
  defer_extension_candidates(&list);
  if (shuangpin) {
    std::vector<std::string> codes;
    for (const Path& path : paths) {
      const std::string& code = path.key.code;
      if (!code.empty() && std::find(codes.begin(), codes.end(), code) == codes.end()) {
        codes.push_back(code);
      }
    }
    // Goes backwards, so the code of the first path is applied last and its order has the final
    // say. The codes were gathered without repeats, in the order of the paths.
    std::for_each(codes.rbegin(), codes.rend(), [this](const std::string& code) {
      dict.apply_manual_candidate_order(code, CandidateSource::pinyin, &list, needed, code);
    });
  } else {
    dict.apply_manual_candidate_order(key, CandidateSource::pinyin, &list, needed);
    keep_separator_matches(input, &list);
  }
  // Comes last, when the pinned candidates stand where they belong and can be passed over.
  translator.promote_long_words(input, &list, budget);
}

void PinyinTranslator::PageQuery::cut_page() {
  const auto count = static_cast<int32_t>(list.size());
  // A limit below what the page needs matters only if it cut something off. The trace can tell;
  // without one, the limit is taken to have done so.
  const bool limited = budget != nullptr && budget->result_limit != 0 &&
                       budget->result_limit < static_cast<uint32_t>(needed) &&
                       (trace == nullptr || trace->topk_trunc);
  const bool cut_short =
      deadline_hit ||
      (trace != nullptr && (trace->deadline || trace->scan_trunc || trace->composition_truncated));
  result.extent_complete = !cut_short && !limited;
  // Offset 9 with 9 a page and 19 candidates gives has_more. With 18 the list is exhausted if the
  // search was complete, and indeterminate if not.
  result.extent.known_count = count;
  result.extent.state = count > offset + page_size ? ExtentState::has_more
                        : result.extent_complete   ? ExtentState::exhausted
                                                   : ExtentState::indeterminate;
  cut_to_page(&list, offset);
  if (list.size() > static_cast<size_t>(page_size)) {
    list.resize(static_cast<size_t>(page_size));
    // Tells the caller that the page is not the whole list, even if nothing was cut before.
    if (options.composition_out != nullptr) options.composition_out->list_cut = true;
  }
  for (Candidate& candidate : list) candidate.source = CandidateSource::pinyin;
  result.candidates = std::move(list);
  result.highlight = result.candidates.empty() ? -1 : 0;
}

// Brings words of more syllables than the first candidate to the fourth place:
// "xian" may mean 西安.
void PinyinTranslator::promote_long_words(const std::string& input,
                                          std::vector<Candidate>* candidates,
                                          const QueryBudget* budget) {
  constexpr size_t kPlace = 3;
  constexpr size_t kMostPromoted = 2;
  // With three candidates or fewer there is no fourth place to fill.
  if (candidates->size() <= kPlace || pinyin_ == nullptr ||
      pinyin_->kind() != PinyinSchemeKind::full_pinyin || input.size() > kLongestPromoted ||
      (budget != nullptr && budget->deadline.passed())) {
    return;
  }
  const std::string& first_text = candidates->front().text;
  // Counts the bytes that start a UTF-8 character and skips the continuation bytes: 西安 has six
  // bytes and counts as two.
  const auto characters = static_cast<size_t>(std::count_if(
      first_text.begin(), first_text.end(), [](char byte) { return (byte & 0xC0) != 0x80; }));
  std::vector<Candidate> longer;
  std::vector<uint32_t> ids;
  for (const SegmentedPath& path : segmentation(input, budget).paths) {
    // For "xian" with a first candidate of one character, the path xi:an has two syllables and is
    // followed, while the path xian has one and is not.
    if (path.syllables.size() <= characters || classify_path(path) != PathMatchTier::Exact ||
        !path_consumes_entire_input(input, path)) {
      continue;
    }
    ids.clear();
    for (const std::string& syllable : path.syllables) {
      ids.push_back(dict_->syllable_to_id(syllable));
    }
    if (std::find(ids.begin(), ids.end(), Dict::kUnknownSyllable) != ids.end()) continue;
    for (Candidate& candidate : dict_->lookup_by_ids(ids, 4)) {
      // The lookup may also return words of another length; only those with exactly the syllables
      // of the path are wanted, and none with a weight of 100 or less.
      if (candidate_syllable_count(candidate) == ids.size() && candidate.weight > 100 &&
          rank_fallback_candidate(&candidate, PathMatchTier::Exact, ids.size(), path.score, true,
                                  false, false)) {
        longer.push_back(std::move(candidate));
      }
    }
  }
  dict_->filter_disabled_system_candidates(&longer);
  std::stable_sort(longer.begin(), longer.end(),
                   [](const Candidate& a, const Candidate& b) { return a.score > b.score; });

  const auto not_pinned = std::find_if(candidates->begin(), candidates->end(),
                                       [](const Candidate& c) { return !c.pinned; });
  // Place 3 is the fourth from the front. A longer run of pinned candidates moves it back: with
  // five pinned at the start, the first promoted word goes in sixth.
  size_t place = std::max<size_t>(kPlace, not_pinned - candidates->begin());
  size_t promoted = 0;
  for (Candidate& word : longer) {
    if (promoted == kMostPromoted) break;
    const auto known = std::find_if(candidates->begin(), candidates->end(),
                                    [&word](const Candidate& c) { return c.text == word.text; });
    const auto at = static_cast<size_t>(known - candidates->begin());
    // A word already in front of this place stays there and does not count as promoted.
    if (at < place && known != candidates->end()) continue;
    if (known != candidates->end()) {
      // Moves the candidate from the list rather than the fresh copy, so it keeps what earlier
      // steps gave it, and its text does not appear twice.
      word = std::move(*known);
      candidates->erase(known);
    }
    candidates->insert(candidates->begin() + std::min(place, candidates->size()), std::move(word));
    // The second word goes behind the first, which keeps the better score in front.
    ++place;
    ++promoted;
  }
}

void annotate_fuzzy_match(const PinyinResourceSet& pinyin, const std::string& input,
                          CandidateEntry* entry) {
  const TextSelectionAction* action = entry->text_action();
  // Leaves an existing comment alone, and makes sure that the consumed length lies within the
  // input before it is used to cut it.
  if (action == nullptr || entry->candidate.syllables.empty() || !entry->comment.empty() ||
      action->consumed == 0 || action->consumed > input.size()) {
    return;
  }
  const std::string_view typed = std::string_view(input).substr(0, action->consumed);
  // Compares only the letters that the entry consumes. The plain comparison settles the common
  // case before the syllabifier is asked.
  if (letters_of(entry->candidate.syllables) == typed ||
      pinyin.syllabifier().matches_without_fuzzy(typed, entry->candidate.syllables)) {
    return;
  }
  // The reading becomes the comment, with ni:hao shown as "ni hao". It goes to the entry and to
  // its candidate, so that both say the same.
  entry->comment = entry->candidate.syllables;
  std::replace(entry->comment.begin(), entry->comment.end(), ':', ' ');
  entry->candidate.comment = entry->comment;
}

bool PinyinTranslator::annotates_fuzzy_matches() const {
  return policy_.fuzzy && pinyin_ != nullptr && pinyin_->kind() == PinyinSchemeKind::full_pinyin;
}

void PinyinTranslator::annotate_fuzzy_matches(const std::string& input,
                                              std::vector<CandidateEntry>* entries, size_t first,
                                              size_t end) const {
  if (!annotates_fuzzy_matches()) return;
  // The range is half open and clipped to the list, so an end past the last entry does no harm.
  for (size_t i = first; i < std::min(end, entries->size()); ++i) {
    annotate_fuzzy_match(*pinyin_, input, &(*entries)[i]);
  }
}

}  // namespace mivora
