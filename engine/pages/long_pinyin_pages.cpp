#include "engine/pages/long_pinyin_pages.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <tuple>
#include <utility>

#include "engine/candidates/candidate_list.h"  // is_follower
#include "engine/pages/long_pinyin_order.h"
#include "engine/pages/page_entries.h"
#include "engine/pages/page_maker.h"
#include "engine/pages/sentence_prefix.h"
#include "engine/translate/page_cutting.h"

namespace mivora {

using pinyin_internal::covers_input;

std::vector<CandidateEntry> arrange_long_pinyin_pages(const TypingSetup& setup,
                                                      std::vector<CandidateEntry> pool,
                                                      const std::string& input, size_t caret,
                                                      const TranslationResult& first_page,
                                                      int shown, PagingAdmission& admission) {
  const size_t length = input.size();
  LaterPagesInput in;
  in.input_length = length;
  in.caret = caret;
  in.page_size = std::max(setup.runtime->config.page_size, 1);
  in.first_page = &first_page.entries;
  in.shown = shown;
  in.first_page_extras = &first_page.later_entries;
  if (const std::shared_ptr<const PinyinResourceSet> pinyin = setup.pinyin()) {
    in.exact_reading = [&input, pinyin](const CandidateEntry& entry) {
      const TextSelectionAction* action = entry.text_action();
      const std::string_view typed =
          std::string_view(input).substr(0, action ? action->consumed : input.size());
      return pinyin->syllabifier().matches_without_fuzzy(typed, entry.candidate.syllables);
    };
  }
  in.sentence_prefix = [&](const CandidateEntry& sentence) {
    return sentence_prefix_entry(setup, input, sentence);
  };

  std::vector<CandidateEntry> behind =
      take_trailing_entries(pool, length, admission.extension_count(),
                            [&](const CandidateEntry& entry) { return admission.seen(entry); });
  std::vector<CandidateEntry> arranged = arrange_later_pages(std::move(pool), in);

  std::vector<CandidateEntry> pages;
  pages.reserve(arranged.size() + behind.size());
  for (CandidateEntry& entry : arranged) {
    if (admission.admit(entry)) pages.push_back(std::move(entry));
  }
  for (const CandidateEntry& extra : first_page.later_entries) {
    if (covers_input(extra, length) && !is_extension_word(extra, length) && !is_rare_entry(extra) &&
        admission.admit(extra)) {
      pages.push_back(extra);
    }
  }
  std::stable_sort(behind.begin(), behind.end(),
                   [length](const CandidateEntry& a, const CandidateEntry& b) {
                     const auto order = [length](const CandidateEntry& entry) {
                       const bool rare = is_rare_entry(entry);
                       return std::tuple(rare, rare && !covers_input(entry, length),
                                         rare ? int64_t{0} : -int64_t{entry.candidate.score});
                     };
                     return order(a) < order(b);
                   });
  for (CandidateEntry& entry : behind) {
    if (admission.admit(entry)) pages.push_back(std::move(entry));
  }
  return pages;
}

// Words that were moved to the end of the page give way, and come back where they
// belong among the later candidates.
void PageMaker::fill_short_long_pinyin_page(const CompositionState& state,
                                            const QueryDeadline& deadline,
                                            const std::unordered_set<std::string>& moved_back,
                                            TranslationResult& page) {
  const int page_size = std::max(setup_.runtime->config.page_size, 1);
  if (std::ssize(page.entries) >= page_size) return;
  QueryTrace* const traced = std::exchange(trace, nullptr);  // the page's own query counts
  TranslationResult pool = translate_composition(
      state, {.deadline = deadline, .pool_limit = kWholePool, .partial_extra = true});
  trace = traced;
  const bool whole = pool.status == TranslationStatus::complete && pool.extent_complete;
  if (pool.status == TranslationStatus::nothing ||
      (deadline.enabled && (!whole || deadline.passed()))) {
    return;
  }

  std::unordered_set<std::string> offered, known;
  for (const CandidateEntry& entry : pool.entries) offered.insert(paging_identity(entry));
  TranslationResult kept;
  kept.later_entries = page.later_entries;
  bool stays = true;  // the last word, and what follows it
  for (const CandidateEntry& entry : page.entries) {
    const std::string identity = paging_identity(entry);
    if (!is_follower(entry)) stays = !moved_back.contains(identity) || !offered.contains(identity);
    if (stays) kept.entries.push_back(entry);
    known.insert(identity);
  }

  PagingAdmission admission(state.input.size());
  for (const CandidateEntry& entry : kept.entries) admission.see(entry);
  const auto kept_count = static_cast<int>(kept.entries.size());
  std::vector<CandidateEntry> arranged = arrange_long_pinyin_pages(
      setup_, std::move(pool.entries), state.input, state.cursor, kept, kept_count, admission);
  if (std::all_of(arranged.begin(), arranged.end(), [&](const CandidateEntry& entry) {
        return known.contains(paging_identity(entry));
      })) {
    return;
  }
  const auto total = kept_count + static_cast<int>(arranged.size());
  const auto end =
      arranged.begin() + std::min<ptrdiff_t>(page_size - kept_count, std::ssize(arranged));
  page.entries = std::move(kept.entries);
  std::move(arranged.begin(), end, std::back_inserter(page.entries));
  const int32_t highlight = page.highlight;
  pinyin_internal::set_extent(total, static_cast<int32_t>(page.entries.size()), &page);
  if (highlight >= 0 || page.literal_page) page.highlight = highlight;
}

}  // namespace mivora
