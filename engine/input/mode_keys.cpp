// What the input mode makes of a key, and the candidates that follow from it.

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include "engine/config/config.h"
#include "engine/input/key_press.h"
#include "engine/input/output_composer.h"
#include "engine/input/punctuation_table.h"
#include "engine/input/symbol_processor.h"
#include "engine/input/uv_mode_processor.h"
#include "engine/input/wubi_processor.h"
#include "platform/characters.h"

namespace mivora {
namespace {

using Clock = std::chrono::steady_clock;

int64_t microseconds_since(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start).count();
}

// Where the last syllable of a sentence begins in letters that spell it out, else 0.
size_t last_syllable_start(const std::string& input, const std::string& syllables) {
  // Walks the input beside the syllables up to the last colon, skipping colons on one side and an
  // apostrophe on the other. For "ni'haoma" and "ni:hao:ma" it returns 6, the place of "ma". A
  // single syllable has no colon and gives 0, as do letters that abbreviate the syllables instead
  // of spelling them out.
  const size_t last = syllables.rfind(':');
  size_t place = 0;
  for (size_t i = 0; last != std::string::npos && i < last; ++i) {
    if (syllables[i] == ':') continue;
    if (place < input.size() && input[place] == '\'') ++place;
    if (place >= input.size() || input[place++] != syllables[i]) return 0;
  }
  return place;
}

bool is_code_scheme(CompositionScheme scheme) {
  return scheme == CompositionScheme::pinyin || scheme == CompositionScheme::wubi;
}

}  // namespace

// Offers the key to the mark handler, the fifth wubi key and the full-composition case in turn;
// the input processor runs only if none of them took it. What follows depends on the result: a
// changed revision drops old pages, a rejected key may still become a mark, and an accepted one
// leads to translation.
ProcessResult Engine::process_mode_key(KeyPress& press) {
  const Clock::time_point start = Clock::now();
  Step taken = type_code_key(press);
  if (!taken) taken = type_fifth_wubi_key(press);
  const CompositionState& full = context_.composition;
  // The cursor has to stand at the end because the letter is appended behind the tail that is
  // kept. Raw text and an open shape code stay out of this path and go to the processor as usual.
  if (!taken && press.down() && is_letter_key(press.key.vk) && !press.has(kCommandModifiers) &&
      full.scheme == CompositionScheme::pinyin && !full.aux_active &&
      context_.commit_source != CommitSource::raw && full.cursor == full.input.size() &&
      full.raw_input_size() >= CompositionState::kMaxInput) {
    // No room for the letter: what stands first is committed, but for the syllable that
    // the letter may belong to.
    const CandidateEntry* first = context_.candidate_entry(0);
    // With no candidate, or syllables that don't match the letters, end is 0: nothing is carried
    // over and the whole input is committed.
    const size_t end = first ? last_syllable_start(full.input, first->candidate.syllables) : 0;
    const std::string rest = end > 0 ? full.input.substr(end) : std::string();
    // The shortened input is translated again so that the committed candidate doesn't cover the
    // syllable kept in rest. The pointer must be fetched anew, since translating can replace the
    // entries it pointed into.
    if (end > 0 && context_.set_preedit(full.input.substr(0, end))) {
      translate_again(press.deadline);
      first = context_.candidate_entry(0);
    }
    // The entry is copied because finalizing may change the list that holds it. If there is no
    // candidate, or it can't be finalized, the letters themselves are committed.
    if ((first && finalize_selection(CandidateEntry(*first))) ||
        context_.finalize_raw(CommitSource::raw)) {
      // Shift gives a capital unless Caps Lock is on as well; Caps Lock alone still gives a small
      // letter here.
      const bool capital = press.has(kShiftModifier) && !press.has(kCapsLockModifier);
      const std::string letters =
          rest + static_cast<char>(capital ? press.key.vk : press.key.vk - 'A' + 'a');
      // With "hao" kept and M pressed, the new composition is "haom" with the cursor at 4. The old
      // candidates belong to the committed text, so they are cleared before the translation
      // further down.
      context_.start_composition(CompositionScheme::pinyin, letters, letters.size());
      context_.clear_translation();
      press.auto_committed = true;
      taken = ProcessResult::accepted;
    }
  }
  ProcessResult result = taken ? *taken : run_processor(press);

  press.navigation = context_.take_candidate_navigation();
  // Page positions and pooled later pages hold just for the input they were made from, so a new
  // revision discards them. Going back a page is therefore tried only while the input is
  // unchanged.
  if (context_.composition.revision != press.revision) {
    context_.reset_pagination();
    later_pages_.clear();
  } else if (press.navigation && !press.navigation->forward) {
    press.went_back = context_.apply_previous_page(press.navigation->keep_position);
    if (press.went_back) press.moved = KeyPress::kBack;
  }
  if (trace_enabled) trace.proc_us = microseconds_since(start);

  // During symbol input a rejected key is not tried as a mark, so the symbol composition isn't
  // ended from here.
  if (result == ProcessResult::rejected && !SymbolProcessor::is_active(context_)) {
    result = commit_mark_or_reject(press);
  }
  if (result == ProcessResult::accepted && composing()) result = translate_after_key(press);
  // The early commit is reported only now, after the new composition has been translated, so the
  // client gets the committed text together with the new candidates.
  if (result == ProcessResult::accepted && press.auto_committed) {
    context_.commit_source = CommitSource::candidate;
    result = ProcessResult::committed;
  }
  if (result == ProcessResult::committed) {
    // OutputComposer::transform swaps letter case for plain text under Caps Lock. Text committed
    // while a composition remains is marked as a candidate instead, which keeps its case.
    if (context_.commit_source == CommitSource::plain && composing()) {
      context_.commit_source = CommitSource::candidate;
    }
    ascii_composer_.finish_temporary_ascii();
  }
  return result;
}

// Marks and digits that are neither code nor a command go into the composition as
// text, or end it.
Engine::Step Engine::type_code_key(KeyPress& press) {
  const KeyEvent& key = press.key;
  // An empty step means the key was not handled, and process_mode_key goes on to its next handler.
  if (!press.is_mark()) return {};
  const bool numpad = is_numpad_key(key.vk);
  const bool code_key = processor_ && processor_->accepts_code_key(key, context_);
  const int digit = digit_index(key.vk);
  const bool literal_pick =
      digit >= 0 && !press.has(kShiftModifier) && digit == context_.aux_error_literal_index();
  if (context_.composition.aux_active && numpad) return ProcessResult::accepted;
  // While the page offers just the typed letters, a mark is swallowed unless it picks that entry
  // or turns the page.
  if (context_.translation.literal_page && !literal_pick &&
      page_key(key, context_) == PageKey::none) {
    return ProcessResult::accepted;
  }
  // These keys keep their meaning for the processor: its own code keys, such as the pinyin
  // separator, and digits or page keys that act on candidates.
  if (!composing() || !is_code_scheme(context_.composition.scheme) || code_key ||
      is_main_candidate_command(key, context_)) {
    return {};
  }
  return type_into_composition(press.typed, numpad, press.options);
}

bool Engine::is_main_candidate_command(const KeyEvent& key, const Context& context) {
  // With three selectable candidates, digit indexes 0 to 2 pick one, while index 3 is no command
  // unless it is a page key, and so can be typed as text. A modifier or an empty list rules out a
  // command.
  if (context.translation.entries.empty() || key.modifiers & kAnyModifier) return false;
  const int digit = digit_index(key.vk);
  return (digit >= 0 && digit < context.selectable_candidate_count()) ||
         page_key(key, context) != PageKey::none;
}

// Either puts the character into the composition (accepted) or ends the composition with a
// punctuation mark (committed). A literal character skips the punctuation lookup altogether.
ProcessResult Engine::type_into_composition(char c, bool literal, const OutputOptions& options) {
  if (context_.translation.literal_page) return ProcessResult::accepted;
  std::string text(1, c);
  if (!literal) {
    // Without candidates, and in half shape, a mark doesn't end the composition, whatever the
    // punctuation table gives for it.
    const bool only_text = context_.translation.entries.empty() && !options.full_shape;
    const std::string value = key_value(c, options, false);
    const std::string_view join_code =
        options.punctuation ? std::string_view(options.punctuation->join_code) : kDefaultJoinCode;
    // A joining character must be listed and also map to ASCII. With '.' in the list, a value of
    // "." joins the composition, but "。" commits it.
    const bool joins = is_ascii_text(value) && join_code.find(c) != std::string_view::npos;
    if (!joins && !only_text) {
      if (!commit_key_auto_pair(c, options)) commit_with_punctuation(key_value(c, options, true));
      return ProcessResult::committed;
    }
    // The composition is filled one char at a time, so a value outside ASCII can't go in and the
    // typed character stands in its place.
    if (is_ascii_text(value)) text = value;
  }
  const CompositionState& composition = context_.composition;
  const size_t typed = composition.raw_input_size() + composition.aux_suffix().size();
  // Both limits are checked before the first insertion, so a value of several characters goes in
  // whole or not at all. When there is no room, the key is swallowed and the composition stays as
  // it was.
  if (typed + text.size() > CompositionState::kMaxInput ||
      composition.text_size() + text.size() > CompositionState::kMaxText) {
    return ProcessResult::accepted;
  }
  show_as_typed();
  for (const char character : text) context_.insert_preedit(character);
  return ProcessResult::accepted;
}

// WubiInputPolicy decides from the scheme, input, cursor and candidates whether this letter begins
// a new code. If so, the letter alone becomes the new composition, after the first candidate has
// been committed where the policy asks for that.
Engine::Step Engine::type_fifth_wubi_key(KeyPress& press) {
  const KeyEvent& key = press.key;
  if (!press.down() || press.has(kAnyModifier | kCapsLockModifier) || !config()) return {};
  const CompositionState& composition = context_.composition;
  using FifthKey = WubiInputPolicy::FifthKey;
  const FifthKey action =
      WubiInputPolicy::fifth_key_action(composition.scheme, composition.input, composition.cursor,
                                        context_.translation, *config(), key.vk);
  if (action == FifthKey::none) return {};
  if (action == FifthKey::commit_first) {
    if (!finalize_selection(CandidateEntry(context_.translation.entries[0]))) return {};
    // Makes process_mode_key turn the accepted result into committed once the new letter has been
    // translated.
    press.auto_committed = true;
  }
  const char letter = static_cast<char>(key.vk - 'A' + 'a');
  context_.start_composition(TypingSetup::scheme_for_mode(setup_.input_mode),
                             std::string(1, letter), 1);
  context_.clear_translation();
  context_.reset_pagination();
  return ProcessResult::accepted;
}

// The pointer checks come first because the later conditions read through them. Slash symbols need
// a loaded, non-empty table, the setting, and Chinese mode with Chinese punctuation in half shape.
bool Engine::symbol_input_enabled(const OutputOptions& options) const {
  return setup_.runtime && setup_.runtime->symbols && !setup_.runtime->symbols->empty() &&
         setup_.runtime->config.slash_symbols && options.chinese && options.chinese_punct &&
         !options.full_shape;
}

// Symbol input comes before the UV mode, and that before the scheme's processor. A
// candidate_selected result is resolved here, so the caller sees just accepted or committed in its
// place.
ProcessResult Engine::run_processor(KeyPress& press) {
  const KeyEvent& key = press.key;
  const bool symbols_enabled = symbol_input_enabled(press.options);
  const bool starts_symbols = symbols_enabled && !composing() && SymbolProcessor::is_trigger(key);
  const bool in_symbols = SymbolProcessor::is_active(context_);
  if (in_symbols && context_.composition.input == "/" && SymbolProcessor::is_trigger(key)) {
    // The pending "/" is dropped before the mark is committed, so two presses yield one mark.
    context_.reset();  // a second "/" means the mark itself
    if (!handle_punctuation(key, press.options)) commit_with_punctuation("/");
    return ProcessResult::committed;
  }

  ProcessResult result = ProcessResult::rejected;
  if (in_symbols || starts_symbols) {
    result = SymbolProcessor::process_key(key, context_, symbols_enabled);
  } else if (UvModeProcessor::is_active(context_)) {
    const std::optional<char> typed = press.typed ? std::optional(press.typed) : std::nullopt;
    result = UvModeProcessor().process_key(key, typed, context_);
  } else if (processor_) {
    result = processor_->process_key(key, context_);
  }

  if (result == ProcessResult::candidate_selected) {
    const std::optional<int32_t> index = context_.take_requested_candidate_selection();
    // A selection that covers part of the input leaves the rest composing and counts as accepted;
    // committed is returned only when nothing is left. A failed selection is accepted too, which
    // keeps the key from the client.
    press.selected = index && dispatch_candidate_selection(*index, press.deadline);
    return press.selected && !composing() ? ProcessResult::committed : ProcessResult::accepted;
  }
  // A mark that the symbol processor refuses becomes part of the composition or ends it, by the
  // same rules as in type_code_key.
  if (result == ProcessResult::rejected && in_symbols && press.is_mark()) {
    const bool literal = is_numpad_key(key.vk) ||
                         (key.vk == '0' && !press.has(kShiftModifier) && !press.options.full_shape);
    return type_into_composition(press.typed, literal, press.options);
  }
  return result;
}

ProcessResult Engine::translate_after_key(KeyPress& press) {
  const Clock::time_point start = Clock::now();
  const CompositionState& composition = context_.composition;
  // Translation runs for a new revision or a forward page turn. Other accepted keys, such as a
  // move of the highlight, leave the candidates as they are.
  const bool changed = composition.revision != press.revision;
  const bool next = !changed && press.navigation && press.navigation->forward;
  const bool as_typed = composition.scheme == CompositionScheme::english ||
                        context_.commit_source == CommitSource::raw;
  bool translated = false;
  if (!press.selected && (changed || next)) {
    if (as_typed) {
      context_.clear_translation();
      context_.reset_pagination();
    } else if (next) {
      translated = translate_next_page(press);
    } else if (press.deadline.passed()) {
      // Candidates of the former input would be wrong for the new one, so a late key shows none
      // rather than stale ones.
      press.late = true;
      context_.clear_translation();
    } else {
      translate_again(press.deadline);
      translated = true;
    }
  }
  // Noted before the automatic commit below, which may change the translation that the trace
  // reads.
  note_translation(press, microseconds_since(start));

  const TranslationResult& page = context_.translation;
  // Letters shown as typed never commit by themselves. The check runs only when a page was
  // translated or an earlier one restored, not on mere highlight moves.
  if (!as_typed && (translated || press.went_back) && config() && !page.entries.empty() &&
      WubiInputPolicy::should_auto_commit(composition.scheme, composition.input, page, *config()) &&
      finalize_selection(CandidateEntry(page.entries[0]))) {
    return ProcessResult::committed;
  }
  return ProcessResult::accepted;
}

void Engine::note_translation(const KeyPress& press, int64_t microseconds) {
  if (!trace_enabled) return;
  trace.navigation = press.moved;
  // The flags are added with OR, so a mark set earlier is not lost when this key was on time.
  trace.deadline |= press.late;
  trace.truncated |= press.late;
  const TranslationResult& page = context_.translation;
  trace.trans_us = microseconds;
  trace.page = page.page;
  trace.page_size = page.page_size;
  trace.candidates = static_cast<int32_t>(page.entries.size());
  trace.known_candidates = page.extent.known_count;
  trace.candidate_extent = static_cast<uint32_t>(page.extent.state);
  trace.candidate_extent_complete = page.extent_complete;
  if (later_pages_.pool_builds > 0) {
    trace.continuation_effort = static_cast<uint32_t>(later_pages_.pool_size());
  }
  const std::string& input = context_.composition.input;
  // Private input leaves an empty string in the trace. Longer input is cut to one byte less than
  // the buffer, which leaves room for the closing zero.
  const size_t length =
      memory_.private_input() ? 0 : std::min(input.size(), sizeof trace.input - 1);
  std::memcpy(trace.input, input.data(), length);
  trace.input[length] = 0;
}

}  // namespace mivora
