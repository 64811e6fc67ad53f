/*
 * Takes a composition through a fixed chain of steps to one page or pool. translate_composition
 * sends uv, symbol and some capital-letter input along routes of their own; the rest gets a
 * PageAssembly that the later steps read and change. The stages are chosen before the translator
 * is asked, because they decide how many entries it should return. Ranking comes next, then the
 * cut that moves the surplus to later_entries, then extras, aux marks and fallbacks. The scratch
 * memory is reused between calls and cleared before each translator request.
 */
#include "engine/pages/page_maker.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/pages/aux_input.h"
#include "engine/pages/english_entries.h"
#include "engine/pages/page_assembly.h"
#include "engine/pages/page_entries.h"
#include "engine/pages/paging_admission.h"
#include "engine/symbols/symbol_table.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/query_scratch.h"
#include "platform/ascii.h"
#include "platform/query_trace.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

using kolva::platform::is_ascii_capital;

bool is_lower_case(char c) { return c >= 'a' && c <= 'z'; }

void append(std::vector<CandidateEntry>&& from, std::vector<CandidateEntry>* to) {
  std::move(from.begin(), from.end(), std::back_inserter(*to));
}

std::vector<CandidateEntry> take_behind(size_t count, std::vector<CandidateEntry>* entries) {
  // The clamp allows a `count` beyond the end; then nothing is taken.
  const auto first = entries->begin() + static_cast<ptrdiff_t>(std::min(count, entries->size()));
  std::vector<CandidateEntry> taken(std::make_move_iterator(first),
                                    std::make_move_iterator(entries->end()));
  entries->erase(first, entries->end());
  return taken;
}

// The letters of a longer wubi code that are still to be typed.
void hint_wubi_codes(const std::string& input, std::vector<CandidateEntry>* entries) {
  constexpr size_t kMostLetters = 3;
  for (CandidateEntry& entry : *entries) {
    const std::string& code = entry.candidate.code;
    if (entry.candidate.source != CandidateSource::wubi || code.size() <= input.size() ||
        code.size() > input.size() + kMostLetters || !code.starts_with(input)) {
      continue;
    }
    // For the input "ab" the code "abcd" gives the hint "cd". A code of six letters would be four
    // longer and gets none.
    const std::string_view rest = std::string_view(code).substr(input.size());
    if (std::all_of(rest.begin(), rest.end(), is_lower_case)) entry.comment = rest;
  }
}

void append_missing(std::vector<CandidateEntry> entries, std::vector<CandidateEntry>* page) {
  for (CandidateEntry& entry : entries) {
    // Searches the page as it grows, so equal entries within `entries` also end up as one. The
    // same text with another action counts as different.
    const bool present = std::any_of(page->begin(), page->end(), [&](const CandidateEntry& shown) {
      return shown.candidate.text == entry.candidate.text &&
             same_selection_action(shown.action, entry.action);
    });
    if (!present) page->push_back(std::move(entry));
  }
}

// A word that stands for the whole input, but for a slip of the fingers, may come
// again for its front. The first of them is enough.
void drop_repeats(TranslationResult& page) {
  std::unordered_set<std::string> texts;
  // The set is captured by reference, so copies of the predicate share it. Only the text is
  // compared: a later entry goes even when its action differs.
  const size_t repeats = std::erase_if(page.entries, [&texts](const CandidateEntry& entry) {
    return !texts.insert(entry.candidate.text).second;
  });
  page.extent.known_count -= static_cast<int32_t>(repeats);
}

void cut_first_page(int32_t page_size, TranslationResult& page) {
  page.page_size = page_size;
  if (page.entries.size() <= static_cast<size_t>(page_size)) return;
  // With 12 entries and a page size of 5, seven move to later_entries, and the known count passed
  // on is at least 5.
  cut_to_later_entries(static_cast<size_t>(page_size), page);
  pinyin_internal::set_extent(std::max(page.extent.known_count, page_size), page_size, &page);
}

// Of what fits the typed aux code, and of the rest, only so many sentences stand in front.
void order_pool(PageAssembly& work) {
  std::vector<CandidateEntry>& entries = work.page.entries;
  std::vector<CandidateEntry> misfits;
  if (work.aux.active) {
    // The entries that fit the code stand first, and aux_match_count marks where they end. A
    // negative count is taken as zero.
    misfits = take_behind(static_cast<size_t>(std::max(work.page.aux_match_count, 0)), &entries);
  }
  move_extra_sentences_back(work.input(), entries);
  // Each group has its own limits, and a sentence moved back stays inside its group, so no misfit
  // gets ahead of a fitting entry.
  move_extra_sentences_back(work.input(), misfits);
  append(std::move(misfits), &entries);
}

// Pages with an aux code begin with the entries that fit it. Without any, nothing
// is highlighted, so that no key commits a wrong word.
void mark_aux_matches(PageAssembly& work) {
  TranslationResult& page = work.page;
  // The partition is stable, so the ranking made earlier survives within both groups.
  const auto rest =
      std::stable_partition(page.entries.begin(), page.entries.end(),
                            [&](const CandidateEntry& entry) { return work.fits_aux(entry); });
  page.aux_match_count = static_cast<int32_t>(rest - page.entries.begin());
  page.literal_page = page.aux_match_count == 0 && !page.entries.empty();
  page.highlight = page.aux_match_count > 0 ? 0 : -1;
}

}  // namespace

bool PageAssembly::fits_aux(const CandidateEntry& entry) const {
  // The qualifier is needed: inside the class the plain name would find this member and not the
  // free function.
  return mivora::fits_aux(aux, entry.candidate.text);
}

QueryBudget typing_budget(size_t typed_letters, const QueryDeadline& deadline) {
  // The steps are up to one letter, two, three or four, and five or more. ask_translator passes
  // the byte length of the input.
  if (typed_letters < 2) return {128, 512, 32, 256, deadline};
  if (typed_letters < 3) return {256, 1024, 48, 256, deadline};
  if (typed_letters < 5) return {512, 2048, 64, 256, deadline};
  return {1024, 4096, 96, 256, deadline};
}

void cut_to_later_entries(size_t count, TranslationResult& page) {
  std::vector<CandidateEntry> cut = take_behind(count, &page.entries);
  // What is cut now ranks before what was cut earlier: a page of a, b, c, d with e behind it, cut
  // at 2, leaves c, d, e for later.
  append(std::move(page.later_entries), &cut);
  page.later_entries = std::move(cut);
}

bool typed_text_due(const CompositionState& state, const TranslationResult& page) {
  // An unfinished search does not qualify, because an empty page then does not prove that nothing
  // matches.
  return page.entries.empty() && state.input.size() > 1 && state.segments.empty() &&
         page.status == TranslationStatus::complete && page.extent_complete &&
         std::all_of(state.input.begin(), state.input.end(), is_lower_case);
}

void show_typed_text(const std::string& input, TranslationResult& page) {
  page.entries = {make_english_entry(input, input, 0)};
  page.extent = {1, ExtentState::exhausted};
  page.highlight = 0;
}

// uv_pages_ is given phrases_, so phrases_ has to stay declared before it in the class; members
// are built in the order of declaration.
PageMaker::PageMaker(const TypingSetup& setup, const TextMemory& memory, PluginStages& plugins)
    : setup_(setup),
      memory_(memory),
      plugins_(plugins),
      scratch_(std::make_unique<QueryScratch>()),
      uv_pages_(setup, phrases_) {}

PageMaker::~PageMaker() = default;

void PageMaker::set_translator(std::unique_ptr<ITranslator> translator) {
  translator_ = std::move(translator);
  uv_pages_.clear();
}

void PageMaker::clear() {
  uv_pages_.clear();
  // Replaced and never left null, because ask_translator uses scratch_ without a check.
  scratch_ = std::make_unique<QueryScratch>();
}

void PageMaker::note_deadline() {
  if (trace) trace->deadline = true;
}

TranslationResult PageMaker::translate_composition(const CompositionState& state,
                                                   const PageRequest& request) {
  if (!setup_.runtime || !translator_) return {.status = TranslationStatus::nothing};
  if (state.scheme == CompositionScheme::uv) {
    return uv_pages_.page(state, request.page, request.offset);
  }
  if (state.scheme == CompositionScheme::symbol) return translate_symbols(state, request);
  const MethodTraits& method = setup_.method_for(state.scheme);
  if (method.candidate_pages && !state.aux_active &&
      std::any_of(state.input.begin(), state.input.end(), is_ascii_capital)) {
    return translate_literal_letters(state, request);
  }

  const Config& settings = setup_.runtime->config;
  PageAssembly work{.state = state, .config = settings, .method = method};
  // A pool from the very beginning leads too and gets the extras, but only a real first page is
  // ranked by the models and cut.
  work.leads = request.page == 0 && request.offset == 0 && method.candidate_pages;
  work.full_first = work.leads && request.pool_limit < 1;
  work.aux = make_aux_constraint(settings, state);
  work.page = ask_translator(work, request);
  // rank_first_page notes what it moved back only while this flag is set, and the filling at the
  // end depends on it as well.
  if (!method.pinyin_family || work.aux.active) work.page.sentence = false;
  if (settings.wubi_code_hint) hint_wubi_codes(state.input, &work.page.entries);

  if (work.full_first) {
    if (work.aux.active) {
      rank_aux_page(work);
    } else {
      rank_first_page(work);
    }
    // The stages were given more than the page can hold.
    if (work.any_stage() || (method.pinyin_family && !work.aux.active)) {
      // The cut waits for the ranking, so that an entry from behind the page's end can still be
      // lifted onto it.
      cut_first_page(settings.page_size, work.page);
    }
  } else if (request.pool_limit >= 1) {
    order_pool(work);
  }
  // Extras come after the cut, so it cannot push them off the page, and before mark_aux_matches,
  // which sorts them along with the other entries.
  if (work.leads) add_first_page_extras(work);

  if (work.aux.active) {
    mark_aux_matches(work);
  } else if (work.full_first && method.pinyin_family) {
    if (typed_text_due(state, work.page)) show_typed_text(state.input, work.page);
    // Only a page that is still short is filled up, and not one made for a part of mixed-case
    // letters.
    if (!request.among_capitals && work.page.sentence && settings.advanced.later_page_segments &&
        work.page.status != TranslationStatus::nothing && work.entry_count() < settings.page_size) {
      fill_short_long_pinyin_page(state, request.deadline, work.moved_back, work.page);
    }
  }
  // A member is not moved implicitly on return; without std::move the whole page would be copied.
  return std::move(work.page);
}

TranslationResult PageMaker::translate_symbols(const CompositionState& state,
                                               const PageRequest& request) {
  const SymbolTable* symbols = setup_.runtime->symbols.get();
  if (!symbols) return {};
  TranslationRequest asked;
  asked.scheme = state.scheme;
  // The input must have at least its first character, since substr(1) throws on an empty string.
  // The time categories below are asked with the full input.
  asked.input = state.input.substr(1);  // without the "/"
  asked.page = request.page;
  asked.offset = request.offset;
  asked.page_size = setup_.runtime->config.page_size;
  return symbols->translate(asked, phrases_.time_categories(state.input, state.revision));
}

TranslationResult PageMaker::ask_translator(PageAssembly& work, const PageRequest& request) {
  // The request holds only a pointer to this local budget, so it must not be used after this call.
  const QueryBudget budget = typing_budget(work.input().size(), request.deadline);
  scratch_->clear();
  TranslationRequest asked;
  asked.scheme = work.state.scheme;
  asked.input = work.input();
  asked.page = request.page;
  asked.offset = request.offset;
  asked.page_size = work.page_size();
  asked.partial = setup_.partial_capability;
  asked.trace = trace;
  asked.budget = &budget;
  asked.scratch = scratch_.get();
  asked.aux = work.aux;
  asked.partial_extra = request.partial_extra;
  if (request.pool_limit >= 1) {
    // A pool is asked for as a single page as long as the limit.
    asked.pool_whole_cap = asked.page_size = request.pool_limit;
    asked.pool_hint = request.pool_hint;
    asked.pool_tail =
        work.method.emoji && !request.partial_extra && !request.among_capitals && !work.aux.active;
  }
  if (work.full_first) {
    // The stage flags start as false, so any_stage() means nothing before this call.
    choose_stages(work);
    if (work.any_stage()) {
      const int most = work.config.vexa.max_candidates;
      // With a page size of 5, a maximum of 20 asks for 20 entries, 3 still asks for 5, and 0 asks
      // for 10.
      asked.page_size = std::max(work.page_size(), most > 0 ? most : 2 * work.page_size());
    }
    asked.group_sentences = work.method.pinyin_family && !work.aux.active;
    // The scorer is lent to the request and stays owned by `work`.
    if (work.scorer && work.scorer->lattice()) asked.scorer = work.scorer.get();
  }
  return translator_->translate(asked);
}

// Extension words and rare characters come back behind the rest, whatever the models say.
void PageMaker::rank_first_page(PageAssembly& work) {
  std::vector<CandidateEntry> trailing;
  if (work.method.pinyin_family) {
    drop_repeats(work.page);
    // Taken out before the models run, so that no stage can rank them forward. A first page has no
    // former pages, hence the 0.
    trailing = take_trailing_entries(work.page.entries, work.input().size(), 0);
  }
  if (work.page.sentence) {
    // fill_short_long_pinyin_page receives these identities later.
    for (const CandidateEntry& entry : trailing) work.moved_back.insert(paging_identity(entry));
  }
  run_model_stages(work);
  // An entry that the page already holds after the stages is not added twice. The cut that follows
  // decides which of these still fit on the page.
  append_missing(std::move(trailing), &work.page.entries);
}

// The models order what fits the typed aux code.
void PageMaker::rank_aux_page(PageAssembly& work) {
  std::vector<CandidateEntry>& entries = work.page.entries;
  // The misfits are set aside, so the models spend their work only on fitting entries.
  std::vector<CandidateEntry> misfits =
      take_behind(static_cast<size_t>(std::max(work.page.aux_match_count, 0)), &entries);
  run_model_stages(work);
  // The stages may change the list, so each entry is checked against the code again before the new
  // count is taken.
  std::erase_if(entries, [&](const CandidateEntry& entry) { return !work.fits_aux(entry); });
  work.page.aux_match_count = work.entry_count();
  // Reordering inside the fitting group leaves its size alone, so aux_match_count still marks the
  // border once the misfits are back.
  move_extra_sentences_back(work.input(), entries);
  move_extra_sentences_back(work.input(), misfits);
  append(std::move(misfits), &entries);
}

}  // namespace mivora
