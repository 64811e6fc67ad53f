#include "engine/pages/later_pages.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <utility>

#include "engine/pages/aux_input.h"
#include "engine/pages/later_page_order.h"
#include "engine/pages/long_pinyin_pages.h"
#include "engine/pages/paging_tail.h"
#include "engine/translate/page_cutting.h"

namespace mivora {
namespace {

// Pinyin gets everything in one build. The many words behind a short wubi code are
// fetched as somebody pages towards them.
constexpr int kFirstGrowingPool = 1 << 10;
constexpr int kLargestGrowingPool = 1 << 14;

// Lets the translator look through 32 times as many entries, once it came back with
// less than all.
constexpr unsigned kSearchFurther = 5;

// Entries that a plugin ordered for a page long gone go back to the order of the pool.
void sort_as_in(const std::vector<CandidateEntry>& pool, std::vector<CandidateEntry>& entries) {
  std::unordered_map<std::string, size_t> places;
  for (const CandidateEntry& entry : pool) places.emplace(paging_identity(entry), places.size());
  const auto place = [&](const CandidateEntry& entry) {
    const auto found = places.find(paging_identity(entry));
    return found == places.end() ? places.size() : found->second;
  };
  std::stable_sort(entries.begin(), entries.end(),
                   [&](const auto& a, const auto& b) { return place(a) < place(b); });
}

}  // namespace

LaterPages::LaterPages(const TypingSetup& setup, const Context& context, PageMaker& pages)
    : setup_(setup), context_(context), pages_(pages) {}

LaterPages::~LaterPages() = default;

void LaterPages::clear() { pool_ = {}; }

LaterPages::Key LaterPages::key_for(int shown) const {
  const CompositionState& composition = context_.composition;
  Key key{.revision = composition.revision,
          .page_sequence = context_.page_sequence,
          .input = composition.input,
          .lead_key = context_.first_page_key(shown)};
  if (const Config* settings = setup_.config()) {
    // The first page answers the whole input with a sentence, and the pages behind it
    // offer the sentence's words.
    key.later_segments = settings->advanced.later_page_segments &&
                         context_.first_page_translation().sentence &&
                         setup_.method_for(composition.scheme).pinyin_family;
    size_t split = 0;
    key.aux_active = effective_aux_constraint(*settings, composition, &split).active;
  }
  return key;
}

bool LaterPages::serves(int shown, int offset) const {
  return pool_.valid && offset >= pool_.start && offset <= pool_.end() &&
         (!pool_.key.later_segments || pool_.caret == context_.composition.cursor) &&
         pool_.key == key_for(shown);
}

bool LaterPages::may_have_more(int shown, int offset) const {
  return !serves(shown, offset) || !pool_.exhausted || offset < pool_.end();
}

TranslationResult LaterPages::translate_later_page(const QueryDeadline& deadline, int shown,
                                                   int offset) {
  const TranslationResult nothing{.status = TranslationStatus::nothing,
                                  .extent = {0, ExtentState::indeterminate},
                                  .extent_complete = false};
  if (shown < 1 || !setup_.runtime || !context_.candidate_entry(shown - 1)) return nothing;
  if (!serves(shown, offset) && !start_pool(deadline, shown, offset)) return nothing;
  const int page_size = std::max(setup_.runtime->config.page_size, 1);
  while (!pool_.exhausted && pool_.end() - offset < page_size) {
    if (!grow_pool(deadline)) return nothing;
  }
  while (pool_.tail && pool_.made_end() - offset < page_size) read_tail();
  if (deadline.passed()) pages_.note_deadline();

  TranslationResult page;
  page.page = context_.translation.page + 1;
  page.offset = offset;
  page.page_size = page_size;
  const int count = std::clamp(pool_.end() - offset, 0, page_size);
  const ptrdiff_t first = offset - pool_.start;
  page.entries.assign(pool_.entries.begin() + first, pool_.entries.begin() + first + count);
  page.extent_complete = pool_.exhausted;
  pinyin_internal::set_extent(std::max(pool_.end() + (pool_.exhausted ? 0 : 1), offset + count),
                              offset + count, &page);
  if (pool_.key.aux_active) {
    const auto flags = pool_.fits_aux.begin() + first;
    page.aux_match_count = static_cast<int32_t>(std::find(flags, flags + count, 0) - flags);
    page.literal_page = pool_.aux_mismatch;
    if (page.literal_page) page.highlight = -1;
  }
  return page;
}

bool LaterPages::start_pool(const QueryDeadline& deadline, int shown, int offset) {
  Key key = key_for(shown);
  const int32_t timeouts = !pool_.valid && pool_.key == key ? pool_.timeouts : 0;
  pool_ = {};
  pool_.key = std::move(key);
  pool_.caret = context_.composition.cursor;
  pool_.timeouts = timeouts;

  const MethodTraits& method = setup_.method_for(context_.composition.scheme);
  const int limit = method.compact_paging ? kFirstGrowingPool : kWholePool;
  std::optional<TranslationResult> translated = build(deadline, limit, 0);
  if (!translated) return false;
  pool_.valid = true;
  pool_.start = offset;
  note_build(*translated, limit, 0);
  fill_from(std::move(*translated), shown);
  if (method.emoji) lay_out_followers_of_pool(shown);
  return true;
}

// Behind what was shown: the rest of the first page, and then the build.
void LaterPages::fill_from(TranslationResult&& build, int shown) {
  const CompositionState& composition = context_.composition;
  pool_.admission = PagingAdmission(composition.input.size());
  for (const CandidateEntry& entry : context_.published_candidates(shown)) {
    pool_.admission.see(entry);
  }
  const TranslationResult& first_page = context_.first_page_translation();
  const int first_shown =
      std::clamp(context_.first_page_shown(shown), 0, static_cast<int>(first_page.entries.size()));
  if (pool_.key.later_segments) {
    pool_.entries =
        arrange_long_pinyin_pages(setup_, std::move(build.entries), composition.input, pool_.caret,
                                  first_page, first_shown, pool_.admission);
    pool_.fits_aux.assign(pool_.entries.size(), 0);
    return;
  }

  std::vector<CandidateEntry> extras = first_page.later_entries;
  if (first_page.plugin_applied && !pages_.plugins().page_applied(composition)) {
    sort_as_in(build.entries, extras);
  }
  PagingSource rest{.first_page = true};
  rest.entries.assign(first_page.entries.begin() + first_shown, first_page.entries.end());
  std::move(extras.begin(), extras.end(), std::back_inserter(rest.entries));
  if (pool_.key.aux_active) {
    size_t split = 0;
    const AuxConstraint aux = effective_aux_constraint(*setup_.config(), composition, &split);
    const auto misfits = std::stable_partition(
        rest.entries.begin(), rest.entries.end(),
        [&](const CandidateEntry& entry) { return fits_aux(aux, entry.candidate.text); });
    rest.aux_count = static_cast<int32_t>(misfits - rest.entries.begin());
  }
  std::vector<PagingSource> sources;
  sources.push_back(std::move(rest));
  sources.push_back({std::move(build.entries), build.aux_match_count});
  const ExtensionRange extensions = order_later_pages(
      std::move(sources), pool_.admission, pool_.key.aux_active, pool_.entries, pool_.fits_aux);
  if (build.tail) set_tail_aside(std::move(*build.tail), extensions);
}

// Appends what a larger build adds, so that nothing moves that was already read.
bool LaterPages::grow_pool(const QueryDeadline& deadline) {
  const int limit = std::min(4 * pool_.limit, kLargestGrowingPool);
  const unsigned extra = pool_.incomplete ? kSearchFurther : pool_.extra;
  std::optional<TranslationResult> larger = build(deadline, limit, extra);
  if (!larger) return false;
  const size_t length = context_.composition.input.size();
  for (size_t i = 0; i < larger->entries.size(); ++i) {
    CandidateEntry& entry = larger->entries[i];
    if (!pinyin_internal::covers_input(entry, length) || !pool_.admission.admit(entry)) continue;
    pool_.entries.push_back(std::move(entry));
    pool_.fits_aux.push_back(pool_.key.aux_active &&
                             static_cast<int64_t>(i) < larger->aux_match_count);
  }
  note_build(*larger, limit, extra);
  return true;
}

// Only the first build for a key has to meet the deadline. When it does not, the pool
// is built to its end as soon as somebody asks again.
std::optional<TranslationResult> LaterPages::build(const QueryDeadline& deadline, int limit,
                                                   unsigned extra) {
  const bool timed = deadline.enabled && pool_.timeouts < 1;
  if (!timed || !deadline.passed()) {
    ++pool_builds;
    TranslationResult built = pages_.translate_composition(
        context_.composition, {.deadline = timed ? deadline : QueryDeadline{},
                               .pool_limit = limit,
                               .pool_hint = static_cast<int>(extra),
                               .partial_extra = pool_.key.later_segments});
    const bool whole = built.status == TranslationStatus::complete && built.extent_complete;
    if (!timed || whole || !deadline.passed()) {
      if (built.status == TranslationStatus::nothing) return std::nullopt;
      return built;
    }
  }
  ++pool_.timeouts;
  pages_.note_deadline();
  return std::nullopt;
}

void LaterPages::note_build(const TranslationResult& build, int limit, unsigned extra) {
  pool_.limit = limit;
  pool_.extra = extra;
  pool_.incomplete = !build.extent_complete;
  const bool all_listed =
      limit >= kLargestGrowingPool || build.extent.state != ExtentState::has_more;
  const bool all_searched = extra >= kSearchFurther || build.extent_complete;
  pool_.exhausted = !setup_.method_for(context_.composition.scheme).compact_paging ||
                    (all_listed && all_searched);
  if (pool_.key.aux_active) pool_.aux_mismatch = build.literal_page;
}

std::vector<CandidateEntry> LaterPages::read_candidates(const QueryDeadline& deadline, int start,
                                                        int count, bool* ended) {
  std::vector<CandidateEntry> found;
  const auto wanted = static_cast<size_t>(std::max(count, 0));
  const TranslationResult& page = context_.translation;
  const CompositionState& composition = context_.composition;
  const int shown = context_.selectable_candidate_count();
  for (int i = std::max(start, page.offset) - page.offset; i < shown && found.size() < wanted;
       ++i) {
    found.push_back(page.entries[i]);
  }
  const bool later = found.size() < wanted && setup_.config() && shown > 0 &&
                     composition.is_composing() &&
                     setup_.method_for(composition.scheme).candidate_pages;
  const bool read = !later || read_behind_page(deadline, start, wanted, found);
  if (ended) *ended = read && found.size() < wanted;
  return found;
}

// False when a page could not be made.
bool LaterPages::read_behind_page(const QueryDeadline& deadline, int start, size_t wanted,
                                  std::vector<CandidateEntry>& found) {
  const int shown = context_.selectable_candidate_count();
  const int next = context_.translation.offset + shown;
  if (!serves(shown, next)) translate_later_page(deadline, shown, next);
  if (!serves(shown, next)) return false;
  int place = serves(shown, start) ? std::max(start, next) : next;
  while (found.size() < wanted) {
    TranslationResult page = translate_later_page(deadline, shown, place);
    if (page.status == TranslationStatus::nothing) return false;
    if (page.entries.empty()) break;
    for (CandidateEntry& entry : page.entries) {
      if (place++ >= start && found.size() < wanted) found.push_back(std::move(entry));
    }
  }
  return true;
}

}  // namespace mivora
