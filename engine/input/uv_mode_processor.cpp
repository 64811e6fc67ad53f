/*
 * Decides what a key does in a composition of the uv scheme, where the first letter picks the
 * rules: after "v" digits and signs are typed, otherwise digits choose candidates. process_key()
 * first settles the editing and moving keys, then letters, then the character the key produced,
 * and leaves the rest to move_in_candidates(). Choosing means leaving a request in the context
 * instead of committing here.
 */
#include "engine/input/uv_mode_processor.h"

#include <algorithm>

#include "engine/input/processor.h"
#include "engine/uv/v_mode.h"

namespace mivora {
namespace {

bool is_v_mode(const Context& context) { return context.composition.input.starts_with('v'); }

// An index without a candidate is still accepted, so the key goes no further.
ProcessResult choose(int index, Context& context) {
  return context.request_candidate_selection(index) ? ProcessResult::candidate_selected
                                                    : ProcessResult::accepted;
}

// The caret stays behind the letter that began the mode.
void move_left(size_t steps, Context& context) {
  for (; steps > 0 && context.composition.cursor > 1; --steps) context.move_preedit_cursor_left();
}

}  // namespace

bool UvModeProcessor::is_active(const Context& context) {
  return context.composition.scheme == CompositionScheme::uv && !context.composition.input.empty();
}

// The scheme is checked first, because input of another scheme may begin with "v" too.
bool UvModeProcessor::digits_are_input(const Context& context) {
  return is_active(context) && is_v_mode(context);
}

ProcessResult UvModeProcessor::process_key(const KeyEvent& key, std::optional<char> typed,
                                           Context& context) const {
  if (key.key_up || !is_active(context)) return ProcessResult::rejected;
  switch (key.vk) {
    case kVkBack:
      context.erase_preedit_before_cursor();
      // At 0 the leading letter is gone: Backspace at caret 1 in "v024" also drops "024".
      if (context.composition.cursor == 0) context.reset();
      return ProcessResult::accepted;
    case kVkEscape:
      context.reset();
      return ProcessResult::accepted;
    case kVkSpace:
      if (context.translation.entries.empty()) {
        return context.finalize_raw(CommitSource::raw) ? ProcessResult::committed
                                                       : ProcessResult::accepted;
      }
      return choose(std::max(context.translation.highlight, 0), context);
    case kVkHome:
      // The caret position is more steps than needed; move_left() stops at 1.
      move_left(context.composition.cursor, context);
      return ProcessResult::accepted;
    case kVkLeft:
      move_left(1, context);
      return ProcessResult::accepted;
    case kVkEnd:
      context.move_preedit_cursor_end();
      return ProcessResult::accepted;
    case kVkRight:
      context.move_preedit_cursor_right();
      return ProcessResult::accepted;
    case kVkDelete:
      context.erase_preedit_at_cursor();
      return ProcessResult::accepted;
    case kVkUp:
    case kVkDown:
      move_in_candidates(key, context);
      return ProcessResult::accepted;
    default:
      break;
  }
  if (is_cycle_key(key)) {
    context.cycle_highlight(key.modifiers & kShiftModifier);
    return ProcessResult::accepted;
  }

  // What is too long for the composition is swallowed.
  if (is_letter_key(key.vk)) {
    const int letter = static_cast<int>(key.vk - 'A');
    // With three candidates A to C choose by letter, while D (index 3) is typed.
    if (context.translation.letters_choose && letter < context.selectable_candidate_count()) {
      return choose(letter, context);
    }
    context.insert_preedit(static_cast<char>('a' + letter));
    return ProcessResult::accepted;
  }
  const char character = typed.value_or('\0');
  const bool digit = character >= '0' && character <= '9';
  // The typed character counts here, not the key code; "1" gives index 0 and "0" gives 9.
  if (digit && !is_v_mode(context)) return choose(digit_index(character), context);
  if (digit || (is_v_mode(context) ? is_v_mode_symbol(character) : character == '\'')) {
    context.insert_preedit(character);
    return ProcessResult::accepted;
  }
  return move_in_candidates(key, context);
}

}  // namespace mivora
