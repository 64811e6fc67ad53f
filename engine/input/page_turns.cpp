// Asking for pages: for what is typed now, for the next one, and anew when a model or a
// plugin has finished in the background.

#include <utility>

#include "engine/input/key_press.h"

namespace mivora {

TranslationResult Engine::translate_composition(const CompositionState& state,
                                                PageRequest request) {
  // Set here so that requests made through this method carry the current spacing, whatever the
  // caller filled in.
  request.words_spaced = words_spaced();
  return pages_.translate_composition(state, request);
}

TranslationResult Engine::translate_current_composition(const QueryDeadline& deadline) {
  const TranslationResult& page = context_.translation;
  // Asks again for the page now shown, with the same number and offset, so a refresh doesn't move
  // the user.
  return translate_composition(context_.composition,
                               {.page = page.page, .offset = page.offset, .deadline = deadline});
}

void Engine::translate_again(const QueryDeadline& deadline) {
  TranslationResult page = translate_current_composition(deadline);
  if (page.status == TranslationStatus::nothing) {
    context_.clear_translation();
  } else {
    context_.update_translation(std::move(page));
  }
}

// True when something was translated.
bool Engine::translate_next_page(KeyPress& press) {
  const QueryDeadline& deadline = press.deadline;
  const CompositionState& composition = context_.composition;
  const TranslationResult& page = context_.translation;
  const int count = context_.selectable_candidate_count();
  // The next page begins right behind what can be selected now: offset 5 with 5 candidates starts
  // at 10.
  const int start = page.offset + count;
  const bool pooled = setup_.method_for(composition.scheme).candidate_pages;
  // Pooled pages are still tried after the deadline, which is handed on to the pool; a plain
  // translation is not begun.
  if (!pooled && deadline.passed()) {
    press.late = true;
    press.moved = KeyPress::kNotYet;
    return false;
  }
  // An exhausted extent is not enough, since known candidates may still lie ahead. With 12 known,
  // a start of 10 goes on and a start of 12 stops.
  if (count == 0 || (!pooled && start >= page.extent.known_count &&
                     page.extent.state == ExtentState::exhausted)) {
    press.moved = KeyPress::kNoMorePages;
    return false;
  }
  TranslationResult next =
      pooled ? later_pages_.translate_later_page(deadline, count, start)
             : translate_composition(
                   composition, {.page = page.page + 1, .offset = start, .deadline = deadline});
  if (next.status == TranslationStatus::nothing || next.entries.empty()) {
    // An empty page means the end only if its extent says exhausted. Otherwise the turn is marked
    // as not yet possible, and the extent is updated so that a later press works from the newer
    // state.
    const bool over =
        next.status != TranslationStatus::nothing && next.extent.state == ExtentState::exhausted;
    press.moved = over ? KeyPress::kNoMorePages : KeyPress::kNotYet;
    context_.update_current_extent(next.extent, next.extent_complete);
  } else if (context_.apply_next_page(std::move(next), count)) {
    press.moved = KeyPress::kNextPage;
  }
  return true;
}

bool Engine::turn_to_next_page(const QueryDeadline& deadline) {
  const int shown = context_.selectable_candidate_count();
  if (shown < 1) return false;
  const TranslationResult& current = context_.translation;
  const CompositionState& composition = context_.composition;
  const int start = current.offset + shown;
  // Stays at nothing when no source below applies, as with an exhausted list, and the method then
  // returns false without touching the current page.
  TranslationResult next{.status = TranslationStatus::nothing};
  if (english_word_.active() && composition.scheme == CompositionScheme::english) {
    next = english_word_.page(start, current.page + 1);
  } else if (setup_.method_for(composition.scheme).candidate_pages) {
    next = later_pages_.translate_later_page(deadline, shown, start);
  } else if (start < current.extent.known_count || current.extent.state != ExtentState::exhausted) {
    next = translate_composition(composition,
                                 {.page = current.page + 1, .offset = start, .deadline = deadline});
  }
  return next.status != TranslationStatus::nothing &&
         context_.apply_next_page(std::move(next), shown);
}

std::vector<CandidateEntry> Engine::read_candidates(int start, int count, bool* ended) {
  return later_pages_.read_candidates(key_deadline(), start, count, ended);
}

bool Engine::refresh_continuation(const std::string& key) {
  const TranslationResult& page = context_.translation;
  // A background result is used only if its key still matches the composition and the user is on
  // the first page, with the highlight not moved down and no expanded panel. Otherwise candidates
  // would shift under the user.
  if (!pages_.translator() || !composing() || key.empty() || key != continuation_key() ||
      page.page != 0 || page.offset != 0 || page.highlight > 0 || expanded_panel_current()) {
    return false;
  }
  if (english_word_.active() && context_.composition.scheme == CompositionScheme::english) {
    offer_english_words();
    return true;
  }
  TranslationResult result = translate_current_composition(key_deadline());
  // The finished work is dropped before the result is examined, so an empty result clears it too.
  // The candidates on screen then stay as they are.
  pages_.continuation_work.reset();
  pages_.continuation_key_text.clear();
  if (result.status == TranslationStatus::nothing || result.entries.empty()) return false;
  context_.update_translation(std::move(result));
  return true;
}

}  // namespace mivora
