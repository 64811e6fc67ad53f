// Turns a composition into its page: asks the translator, then lets everybody have
// their say who knows more than the dictionary.

#include "engine/pages/page_assembly.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/input/engine.h"
#include "engine/input/symbol_table.h"
#include "engine/pages/aux_input.h"
#include "engine/pages/english_entries.h"
#include "engine/pages/page_entries.h"
#include "engine/pages/paging_admission.h"
#include "engine/translate/page_cutting.h"
#include "engine/translate/query_scratch.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

bool is_lower_case(char c) { return c >= 'a' && c <= 'z'; }
bool is_capital(char c) { return c >= 'A' && c <= 'Z'; }

void append(std::vector<CandidateEntry>&& from, std::vector<CandidateEntry>* to) {
  std::move(from.begin(), from.end(), std::back_inserter(*to));
}

std::vector<CandidateEntry> take_behind(size_t count, std::vector<CandidateEntry>* entries) {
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
    const std::string_view rest = std::string_view(code).substr(input.size());
    if (std::all_of(rest.begin(), rest.end(), is_lower_case)) entry.comment = rest;
  }
}

void append_missing(std::vector<CandidateEntry> entries, std::vector<CandidateEntry>* page) {
  for (CandidateEntry& entry : entries) {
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
  const size_t repeats = std::erase_if(page.entries, [&texts](const CandidateEntry& entry) {
    return !texts.insert(entry.candidate.text).second;
  });
  page.extent.known_count -= static_cast<int32_t>(repeats);
}

// The stages were given more than the page can hold.
void cut_first_page(int32_t page_size, TranslationResult& page) {
  page.page_size = page_size;
  if (page.entries.size() <= static_cast<size_t>(page_size)) return;
  cut_to_later_entries(static_cast<size_t>(page_size), page);
  pinyin_internal::set_extent(std::max(page.extent.known_count, page_size), page_size, &page);
}

// Pages with an aux code begin with the entries that fit it. Without any, nothing
// is highlighted, so that no key commits a wrong word.
void mark_aux_matches(PageAssembly& work) {
  TranslationResult& page = work.page;
  const auto rest =
      std::stable_partition(page.entries.begin(), page.entries.end(),
                            [&](const CandidateEntry& entry) { return work.fits_aux(entry); });
  page.aux_match_count = static_cast<int32_t>(rest - page.entries.begin());
  page.literal_page = page.aux_match_count == 0 && !page.entries.empty();
  page.highlight = page.aux_match_count > 0 ? 0 : -1;
}

}  // namespace

bool PageAssembly::fits_aux(const CandidateEntry& entry) const {
  return mivora::fits_aux(aux, entry.candidate.text);
}

QueryBudget typing_budget(size_t typed_letters, const QueryDeadline& deadline) {
  if (typed_letters < 2) return {128, 512, 32, 256, deadline};
  if (typed_letters < 3) return {256, 1024, 48, 256, deadline};
  if (typed_letters < 5) return {512, 2048, 64, 256, deadline};
  return {1024, 4096, 96, 256, deadline};
}

void cut_to_later_entries(size_t count, TranslationResult& page) {
  std::vector<CandidateEntry> cut = take_behind(count, &page.entries);
  append(std::move(page.later_entries), &cut);
  page.later_entries = std::move(cut);
}

bool typed_text_due(const CompositionState& state, const TranslationResult& page) {
  return page.entries.empty() && state.input.size() > 1 && state.segments.empty() &&
         page.status == TranslationStatus::complete && page.extent_complete &&
         std::all_of(state.input.begin(), state.input.end(), is_lower_case);
}

void show_typed_text(const std::string& input, TranslationResult& page) {
  page.entries = {make_english_entry(input, input, 0)};
  page.extent = {1, ExtentState::exhausted};
  page.highlight = 0;
}

TranslationResult Engine::translate_current_composition(const QueryDeadline& deadline) {
  return translate_composition(context_.composition, context_.translation.page,
                               context_.translation.offset, deadline, 0, 0, false);
}

TranslationResult Engine::translate_composition(const CompositionState& state, int page, int offset,
                                                const QueryDeadline& deadline, int pool_limit,
                                                int pool_hint, bool partial_extra) {
  if (!runtime_state_ || !translator_) return {.status = TranslationStatus::nothing};
  if (state.scheme == CompositionScheme::uv) return translate_uv_mode(state.input, page, offset);
  const MethodTraits& method = method_traits_for(state.scheme);
  if (method.candidate_pages && !state.aux_active &&
      std::any_of(state.input.begin(), state.input.end(), is_capital)) {
    return translate_literal_letters(state, page, offset, deadline, pool_limit, pool_hint,
                                     partial_extra);
  }

  const Config& settings = runtime_state_->config;
  TranslationRequest request;
  request.scheme = state.scheme;
  request.input = state.input;
  request.page = page;
  request.offset = offset;
  request.page_size = settings.page_size;
  if (state.scheme == CompositionScheme::symbol) {
    if (!runtime_state_->symbols) return {};
    request.input.erase(0, 1);  // the "/"
    return runtime_state_->symbols->translate(request, time_symbol_categories(state.input));
  }

  PageAssembly work{.state = state, .config = settings, .method = method};
  work.leads = page == 0 && offset == 0 && method.candidate_pages;
  work.full_first = work.leads && pool_limit < 1;
  work.aux = make_aux_constraint(settings, state);

  const QueryBudget budget = typing_budget(state.input.size(), deadline);
  scratch_->clear();
  request.partial = partial_capability;
  request.trace = trace_enabled ? &trace : nullptr;
  request.budget = &budget;
  request.scratch = scratch_.get();
  request.aux = work.aux;
  request.partial_extra = partial_extra;
  if (pool_limit >= 1) {
    request.pool_whole_cap = request.page_size = pool_limit;
    request.pool_hint = pool_hint;
    request.pool_tail = method.emoji && !partial_extra && !in_literal_pass_ && !work.aux.active;
  }
  if (work.full_first) {
    choose_stages(work);
    if (work.any_stage()) {
      const int most = settings.vexa.max_candidates;
      request.page_size = std::max(settings.page_size, most > 0 ? most : 2 * settings.page_size);
    }
    request.group_sentences = method.pinyin_family && !work.aux.active;
    if (work.scorer && work.scorer->lattice()) request.scorer = work.scorer.get();
  }
  work.page = translator_->translate(request);

  std::vector<CandidateEntry>& entries = work.page.entries;
  if (!method.pinyin_family || work.aux.active) work.page.sentence = false;
  std::vector<CandidateEntry> behind;  // what no stage may bring to the front
  if (work.full_first && work.aux.active) {
    behind = take_behind(static_cast<size_t>(std::max(work.page.aux_match_count, 0)), &entries);
  } else if (work.full_first && method.pinyin_family) {
    drop_repeats(work.page);
    behind = take_trailing_entries(entries, state.input.size(), 0);
  }
  std::unordered_set<std::string> moved_back;
  if (work.page.sentence) {
    for (const CandidateEntry& entry : behind) moved_back.insert(paging_identity(entry));
  }
  if (settings.wubi_code_hint) hint_wubi_codes(state.input, &entries);

  if (work.full_first) {
    run_model_stages(work);
    if (work.aux.active) {
      std::erase_if(entries, [&](const CandidateEntry& entry) { return !work.fits_aux(entry); });
      work.page.aux_match_count = work.entry_count();
      move_extra_sentences_back(state.input, entries);
      move_extra_sentences_back(state.input, behind);
      append(std::move(behind), &entries);
    } else {
      append_missing(std::move(behind), &entries);
    }
    if (work.any_stage() || request.group_sentences) cut_first_page(settings.page_size, work.page);
  } else if (pool_limit >= 1) {
    const int32_t matches = work.aux.active ? work.page.aux_match_count : work.entry_count();
    behind = take_behind(static_cast<size_t>(std::max(matches, 0)), &entries);
    move_extra_sentences_back(state.input, entries);
    move_extra_sentences_back(state.input, behind);
    append(std::move(behind), &entries);
  }
  if (work.leads) add_first_page_extras(work);

  if (work.aux.active) {
    mark_aux_matches(work);
  } else if (work.full_first && method.pinyin_family) {
    if (typed_text_due(state, work.page)) show_typed_text(state.input, work.page);
    if (!in_literal_pass_ && work.page.sentence && settings.advanced.later_page_segments &&
        work.page.status != TranslationStatus::nothing && work.entry_count() < settings.page_size) {
      fill_short_long_pinyin_page(state, deadline, moved_back, work.page);
    }
  }
  return std::move(work.page);
}

}  // namespace mivora
