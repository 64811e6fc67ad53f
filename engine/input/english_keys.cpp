// Keys of a word that is typed in ASCII mode.

#include <optional>
#include <string>

#include "engine/config/config.h"
#include "engine/english/english_lexicon.h"
#include "engine/input/auto_pair.h"
#include "engine/input/key_press.h"

namespace mivora {

// An empty step passes the key on to the rest of the road. While a word is open every key-down
// ends here; otherwise only a letter can begin one, and only in lasting ASCII mode with completion
// switched on and a lexicon loaded.
Engine::Step Engine::process_english_key(const KeyEvent& key, const OutputOptions& options) {
  if (key.key_up || !config()) return {};
  if (composing()) {
    // The composition belongs to another scheme, whose own steps must handle the key.
    if (!english_word_.active()) return {};
    return edit_english_word(key, options);
  }
  // Nothing is composed, so a word still marked as active is left over from a composition that
  // ended elsewhere.
  english_word_.end();
  if (!is_letter_key(key.vk) || !english_word_mode || !config()->english.completion_in_ascii ||
      key.modifiers & kCapsLockModifier || !ascii_composer_.ascii_mode ||
      ascii_composer_.temporary || options.full_shape || !EnglishLexicon::shared()) {
    return {};
  }
  start_english(std::string(1, static_cast<char>(normalize_ascii_key(key) & 0x7F)), 1);
  return english_word_.active() ? Step(ProcessResult::accepted) : Step();
}

ProcessResult Engine::edit_english_word(const KeyEvent& key, const OutputOptions& options) {
  // `typed` and `word` are copies because choosing resets the composition before the text is
  // committed. `word` falls back from the highlighted entry to the first and then to the typed
  // letters.
  const std::string typed = context_.composition.input;
  const CandidateEntry* highlighted = context_.candidate_entry(context_.translation.highlight);
  if (!highlighted) highlighted = context_.candidate_entry(0);
  const std::string word = highlighted ? highlighted->candidate.text : typed;
  const char c = static_cast<char>(normalize_ascii_key(key) & 0x7F);

  if (is_letter_key(key.vk)) {
    if (c && context_.insert_preedit(c)) offer_english_words();
    // Accepted even if the letter did not fit, or it would land in the application beside the open
    // word.
    return ProcessResult::accepted;
  }
  if (is_cycle_key(key)) {
    context_.cycle_highlight(key.modifiers & kShiftModifier);
    return ProcessResult::accepted;
  }
  switch (key.vk) {
    case kVkBack:
    case kVkDelete:
      if (key.vk == kVkBack) {
        context_.erase_preedit_before_cursor();
      } else {
        context_.erase_preedit_at_cursor();
      }
      // While letters remain, the words are looked up again; once the last is gone, the key ends
      // the word as Escape does.
      if (composing()) {
        offer_english_words();
        return ProcessResult::accepted;
      }
      [[fallthrough]];
    case kVkEscape:
      reset_composition_state();
      english_word_.end();
      return ProcessResult::accepted;
    case kVkReturn:
      // Return keeps the typed letters, while Space takes the highlighted word.
      return choose_english_word(typed, english_auto_space());
    case kVkSpace:
      return choose_english_word(word, " ");
    case kVkEnd:
    case kVkHome:
    case kVkLeft:
    case kVkRight:
      context_.edit_preedit(key);
      return ProcessResult::accepted;
    case kVkDown:
      context_.move_to_next_candidate();
      // A move may leave a wish for another page in the context; it takes effect only here.
      follow_english_navigation();
      return ProcessResult::accepted;
    case kVkUp:
      context_.move_to_previous_candidate();
      follow_english_navigation();
      return ProcessResult::accepted;
    case kVkPageDown:
      context_.request_next_page();
      follow_english_navigation();
      return ProcessResult::accepted;
    case kVkPageUp:
      context_.request_previous_page(false);
      follow_english_navigation();
      return ProcessResult::accepted;
    default:
      break;
  }
  const int digit = digit_index(key.vk);
  // A digit beyond the offered words falls through and is committed behind the typed letters; with
  // Shift the key is a mark.
  if (digit >= 0 && !(key.modifiers & kShiftModifier) &&
      digit < context_.selectable_candidate_count()) {
    return choose_english_word(std::string(context_.candidate(digit)->text), english_auto_space());
  }
  if (!c) return ProcessResult::accepted;

  // With `hell` typed and `hello` highlighted, a full stop gives `hello.`, but a 9 that picks
  // nothing gives `hell9`.
  const std::string& kept = is_ascii_digit(c) ? typed : word;
  const std::string mark(1, c);
  if (options.auto_pair && options.caret.readable) {
    if (const std::optional<AutoPair> pair = auto_pair(mark, {}, true, options.caret.after)) {
      caret_shift = pair->caret_move;
      return choose_english_word(kept, pair->opening + pair->closing);
    }
  }
  return choose_english_word(kept, mark);
}

void Engine::start_english(const std::string& input, size_t cursor) {
  if (context_.start_composition(CompositionScheme::english, input, cursor)) offer_english_words();
}

std::string Engine::english_auto_space() const {
  return setup_.runtime && setup_.runtime->config.english_spaced() ? " " : "";
}

void Engine::offer_english_words() {
  english_word_.offer(context_.composition);
  // The earlier pages belong to the former letters, so they are dropped before the first page of
  // the new words is shown.
  context_.reset_pagination();
  context_.update_translation(english_word_.page(0, 0));
}

void Engine::follow_english_navigation() {
  const std::optional<CandidateNavigation> wish = context_.take_candidate_navigation();
  if (!wish) return;
  // Going back needs no new page, since the context turns to the earlier one by itself.
  if (!wish->forward) {
    context_.apply_previous_page(wish->keep_position);
    return;
  }
  const TranslationResult& shown = context_.translation;
  const int count = context_.selectable_candidate_count();
  // With offset 5 and 5 words shown the next page starts at 10; if there are only 10 words, the
  // shown page stays.
  const int start = shown.offset + count;
  if (count < 1 || start >= english_word_.count()) return;
  context_.apply_next_page(english_word_.page(start, shown.page + 1), count);
}

ProcessResult Engine::choose_english_word(const std::string& word, const std::string& behind) {
  // Learning comes first because it reads the typed letters, which the reset takes away.
  english_word_.learn(context_.composition.input, word);
  reset_composition_state();
  english_word_.end();
  return commit_direct(word + behind);
}

}  // namespace mivora
