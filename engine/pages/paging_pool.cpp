// The pages behind the first. They are cut from a pool: one long translation, put in
// order once, which then serves every page and the grid.

#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_map>
#include <utility>

#include "engine/input/engine.h"
#include "engine/pages/aux_input.h"
#include "engine/pages/later_page_order.h"
#include "engine/pages/paging_admission.h"
#include "engine/pages/paging_tail.h"
#include "engine/translate/page_cutting.h"

namespace mivora {
namespace {

// Pinyin gets everything in one build. The many words behind a short wubi code are
// fetched as somebody pages towards them.
constexpr int kFirstGrowingPool = 1 << 10;
// A compact_paging pool grows fourfold from 1024 to 4096 to 16384 entries. At this limit
// commit_paging_pool takes the listing as complete, even when the build reports that there is
// more.
constexpr int kLargestGrowingPool = 1 << 14;

// Lets the translator look through 32 times as many entries, once it came back with
// less than all.
constexpr unsigned kSearchFurther = 5;

// Entries that a plugin ordered for a page long gone go back to the order of the pool.
void sort_as_in(const std::vector<CandidateEntry>& pool, std::vector<CandidateEntry>& entries) {
  std::unordered_map<std::string, size_t> places;
  // A repeated identity keeps its first place and uses up no number: A, B, A, C gives A 0, B 1 and
  // C 2.
  for (const CandidateEntry& entry : pool) places.emplace(paging_identity(entry), places.size());
  const auto place = [&](const CandidateEntry& entry) {
    const auto found = places.find(paging_identity(entry));
    // Entries that the pool lacks all get the same place behind the rest, so the stable sort keeps
    // them in the order they had.
    return found == places.end() ? places.size() : found->second;
  };
  std::stable_sort(entries.begin(), entries.end(),
                   [&](const auto& a, const auto& b) { return place(a) < place(b); });
}

}  // namespace

bool Engine::turn_to_next_page(const QueryDeadline& deadline) {
  const int shown = context_.selectable_candidate_count();
  if (shown < 1) return false;
  const TranslationResult& current = context_.translation;
  const CompositionState& composition = context_.composition;
  // The global index behind the last shown entry: a page at offset 10 that shows 5 continues at
  // 15.
  const int start = current.offset + shown;
  TranslationResult next{.status = TranslationStatus::nothing};
  if (english_active_ && composition.scheme == CompositionScheme::english) {
    next = english_page(start, current.page + 1);
  } else if (method_traits_for(composition.scheme).candidate_pages) {
    next = translate_later_page(deadline, shown, start);
  } else if (start < current.extent.known_count || current.extent.state != ExtentState::exhausted) {
    // Without candidate pages the next page is a translation of its own, asked for only while
    // known entries lie behind start or the extent is not exhausted.
    next = translate_composition(composition, current.page + 1, start, deadline, 0, 0, false);
  }
  return next.status != TranslationStatus::nothing &&
         context_.apply_next_page(std::move(next), shown);
}

// Cuts one page out of the pool. The pool must first belong to the present composition and first
// page, then reach a full page beyond next_offset, and then have those entries made rather than
// waiting in the tail.
TranslationResult Engine::translate_later_page(const QueryDeadline& deadline, int shown,
                                               int next_offset) {
  const TranslationResult nothing{.status = TranslationStatus::nothing,
                                  .extent = {0, ExtentState::indeterminate},
                                  .extent_complete = false};
  if (shown < 1 || !runtime_state_ || !context_.candidate_entry(shown - 1)) return nothing;
  // A pool that does not match is replaced by one whose first entry has the global index
  // next_offset.
  if (!paging_state_current(shown, next_offset) &&
      !start_paging_pool(deadline, shown, next_offset)) {
    return nothing;
  }
  // A reference, so the loops below see what growing the pool and reading the tail change.
  const PagingState& state = context_.paging;
  const int page_size = std::max(runtime_state_->config.page_size, 1);
  // end() counts the tail too, so entries that only wait to be made cause no larger build. With
  // end() at 30, next_offset 25 and pages of 9, only 5 are left and the pool grows. The loop ends
  // because each growth raises the limit or the search depth until commit_paging_pool sets
  // exhausted.
  while (!state.exhausted && state.end() - next_offset < page_size) {
    // A failed growth gives no page at all, even if a few entries were left for a short one.
    if (!grow_paging_pool(deadline)) return nothing;
  }
  while (state.tail && state.made_end() - next_offset < page_size) read_paging_tail();
  if (trace_enabled && deadline.passed()) trace.deadline = true;

  TranslationResult page;
  page.page = context_.translation.page + 1;
  page.offset = next_offset;
  page.page_size = page_size;
  // Short on the last page and 0 at the very end: with end() at 45, offset 41 gives 4 entries and
  // offset 45 none.
  const int count = std::clamp(state.end() - next_offset, 0, page_size);
  const ptrdiff_t first = next_offset - state.start;
  page.entries.assign(state.pool.begin() + first, state.pool.begin() + first + count);
  page.extent_complete = state.exhausted;
  // While the pool can still grow, one entry more than it holds is passed on, so a page that stops
  // exactly at the pool's end does not look like the last.
  pinyin_internal::set_extent(
      std::max(state.end() + (state.exhausted ? 0 : 1), next_offset + count), next_offset + count,
      &page);
  if (state.key.aux_active) {
    const auto flags = state.pool_aux.begin() + first;
    // Counts only the fitting entries at the head of the page: flags 1, 1, 0, 1 give 2.
    page.aux_match_count = static_cast<int32_t>(std::find(flags, flags + count, 0) - flags);
    page.literal_page = state.aux_mismatch;
    if (page.literal_page) page.highlight = -1;
  }
  return page;
}

// The key is set before the build, which reads key.later_segments from it, and valid only after
// the build succeeded. A failed build thus leaves an invalid state that still has its key, by
// which the next try recognizes its timeouts.
bool Engine::start_paging_pool(const QueryDeadline& deadline, int shown, int offset) {
  PagingState& state = context_.paging;
  PagingKey key = paging_key(shown);
  // Has to be read before the state is emptied. After one timeout the next try with the same key
  // finds 1 here, and build_paging_pool then ignores the deadline.
  const int32_t timeouts = !state.valid && state.key == key ? state.timeouts : 0;
  state = {};
  state.key = std::move(key);
  state.caret = context_.composition.cursor;
  state.timeouts = timeouts;

  const MethodTraits& method = method_traits_for(context_.composition.scheme);
  const int limit = method.compact_paging ? kFirstGrowingPool : kWholePool;
  std::optional<TranslationResult> build = build_paging_pool(deadline, limit, 0);
  if (!build) return false;
  state.valid = true;
  state.start = offset;
  commit_paging_pool(*build, limit, 0);

  const std::string& input = context_.composition.input;
  PagingAdmission admission(state, input.size());
  // What is on the shown pages is noted before anything is placed, so that the pool does not offer
  // it again.
  for (const CandidateEntry& entry : context_.published_candidates(shown)) admission.see(entry);
  const TranslationResult& first_page = context_.first_page_translation();
  // The clamp keeps entries.begin() + first_shown inside the vector when the count and the entries
  // disagree.
  const int first_shown =
      std::clamp(context_.first_page_shown(shown), 0, static_cast<int>(first_page.entries.size()));
  if (state.key.later_segments) {
    state.pool = arrange_long_pinyin_pages(std::move(build->entries), input, state.caret,
                                           first_page, first_shown, admission);
    state.pool_aux.assign(state.pool.size(), 0);
  } else {
    // A copy, because paging_lead_key hashes later_entries at every check of the pool. Changing
    // them in the context would make the new pool look out of date at once.
    std::vector<CandidateEntry> extras = first_page.later_entries;
    if (first_page.plugin_applied && !page_plugin_applied()) sort_as_in(build->entries, extras);
    PagingSource rest{.first_page = true};
    // What the first page had no room for comes first, then its later entries.
    rest.entries.assign(first_page.entries.begin() + first_shown, first_page.entries.end());
    std::move(extras.begin(), extras.end(), std::back_inserter(rest.entries));
    if (state.key.aux_active) {
      size_t split = 0;
      const AuxConstraint aux = effective_aux_constraint(*config(), context_.composition, &split);
      // Brings the fitting entries to the front and keeps the order within both groups, so that a
      // single number, aux_count, can tell them apart.
      const auto misfits = std::stable_partition(
          rest.entries.begin(), rest.entries.end(),
          [&](const CandidateEntry& entry) { return fits_aux(aux, entry.candidate.text); });
      rest.aux_count = static_cast<int32_t>(misfits - rest.entries.begin());
    }
    std::vector<PagingSource> sources;
    sources.push_back(std::move(rest));
    sources.push_back({std::move(build->entries), build->aux_match_count});
    const ExtensionRange extensions = order_later_pages(
        std::move(sources), admission, state.key.aux_active, state.pool, state.pool_aux);
    if (build->tail) set_paging_tail_aside(std::move(*build->tail), extensions);
  }
  if (method.emoji) lay_out_paging_followers(shown, std::max(config()->page_size, 1));
  return true;
}

// Appends what a larger build adds, so that nothing moves that was already read.
bool Engine::grow_paging_pool(const QueryDeadline& deadline) {
  PagingState& state = context_.paging;
  const int limit = std::min(4 * state.limit, kLargestGrowingPool);
  // Once a build was incomplete, the following ones search further, and the depth does not drop
  // back when one of them is complete.
  const unsigned extra = state.incomplete ? kSearchFurther : state.extra;
  std::optional<TranslationResult> build = build_paging_pool(deadline, limit, extra);
  if (!build) return false;
  const size_t length = context_.composition.input.size();
  PagingAdmission admission(state, length);
  for (size_t i = 0; i < build->entries.size(); ++i) {
    CandidateEntry& entry = build->entries[i];
    // admit() notes what it accepts, so entries for only part of the input must be dropped before
    // it. It also refuses what earlier builds already placed, which leaves just the additions.
    if (!pinyin_internal::covers_input(entry, length) || !admission.admit(entry)) continue;
    state.pool.push_back(std::move(entry));
    // The index in the build decides, not the place in the pool, because the build has its fitting
    // entries first: with aux_match_count 3, entries 0 to 2 get the flag.
    state.pool_aux.push_back(state.key.aux_active &&
                             static_cast<int64_t>(i) < build->aux_match_count);
  }
  commit_paging_pool(*build, limit, extra);
  return true;
}

// Only the first build for a key has to meet the deadline. When it does not, the pool
// is built to its end as soon as somebody asks again.
std::optional<TranslationResult> Engine::build_paging_pool(const QueryDeadline& deadline, int limit,
                                                           unsigned extra) {
  PagingState& state = context_.paging;
  // After a timeout for this key the build runs without a deadline.
  const bool timed = deadline.enabled && state.timeouts < 1;
  if (!timed || !deadline.passed()) {
    ++pool_builds_;
    TranslationResult build =
        translate_composition(context_.composition, 0, 0, timed ? deadline : QueryDeadline{}, limit,
                              static_cast<int>(extra), state.key.later_segments);
    const bool whole = build.status == TranslationStatus::complete && build.extent_complete;
    // A late result is still used if it is whole. One that is both late and partial is dropped and
    // counted as a timeout, while a result of nothing in good time fails without being counted.
    if (!timed || whole || !deadline.passed()) {
      if (build.status == TranslationStatus::nothing) return std::nullopt;
      return build;
    }
  }
  ++state.timeouts;
  if (trace_enabled) trace.deadline = true;
  return std::nullopt;
}

void Engine::commit_paging_pool(const TranslationResult& build, int limit, unsigned extra) {
  PagingState& state = context_.paging;
  state.limit = limit;
  state.extra = extra;
  state.incomplete = !build.extent_complete;
  const bool all_listed =
      limit >= kLargestGrowingPool || build.extent.state != ExtentState::has_more;
  const bool all_searched = extra >= kSearchFurther || build.extent_complete;
  // Other methods are exhausted after one build. A compact one needs both conditions: a build of
  // 4096 that lists everything but was incomplete is followed by one of 16384 with the deeper
  // search.
  state.exhausted = !method_traits_for(context_.composition.scheme).compact_paging ||
                    (all_listed && all_searched);
  if (state.key.aux_active) state.aux_mismatch = build.literal_page;
}

// Takes what it can from the page on display and the rest from the pool. *ended is set only when
// reading succeeded and still fell short, so a page that could not be made is not mistaken for the
// end.
std::vector<CandidateEntry> Engine::read_candidates(int start, int count, bool* ended) {
  std::vector<CandidateEntry> found;
  const auto wanted = static_cast<size_t>(std::max(count, 0));
  const TranslationResult& page = context_.translation;
  const int shown = context_.selectable_candidate_count();
  // A start before this page begins at its first entry, so earlier pages are not returned: at
  // offset 10, start 3 gives i = 0 and start 12 gives i = 2.
  for (int i = std::max(start, page.offset) - page.offset; i < shown && found.size() < wanted;
       ++i) {
    found.push_back(page.entries[i]);
  }
  const bool later = found.size() < wanted && config() && shown > 0 && composing() &&
                     method_traits_for(context_.composition.scheme).candidate_pages;
  // Where no later pages can be read, the shown entries count as everything, and a shortfall means
  // the end.
  const bool read = !later || read_later_candidates(start, wanted, found);
  if (ended) *ended = read && found.size() < wanted;
  return found;
}

std::vector<CandidateEntry> Engine::peek_candidates(int start, int count) {
  return read_candidates(start, count);
}

// False when a page could not be made.
bool Engine::read_later_candidates(int start, size_t wanted, std::vector<CandidateEntry>& found) {
  const QueryDeadline deadline = key_deadline();
  const int shown = context_.selectable_candidate_count();
  const int next = context_.translation.offset + shown;
  // Called only to get a pool under way; the page itself is dropped.
  if (!paging_state_current(shown, next)) translate_later_page(deadline, shown, next);
  if (!paging_state_current(shown, next)) return false;
  // A start within the pool is jumped to. One beyond its end is reached page by page from next,
  // since the pool may have to grow on the way.
  int place = paging_state_current(shown, start) ? std::max(start, next) : next;
  while (found.size() < wanted) {
    TranslationResult page = translate_later_page(deadline, shown, place);
    if (page.status == TranslationStatus::nothing) return false;
    if (page.entries.empty()) break;
    for (CandidateEntry& entry : page.entries) {
      // place++ stands left of the &&, so it counts skipped entries as well and is the right
      // offset for the next page. With place 20 and start 23, the first three entries are passed
      // over.
      if (place++ >= start && found.size() < wanted) found.push_back(std::move(entry));
    }
  }
  return true;
}

}  // namespace mivora
