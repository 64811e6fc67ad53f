/*
 * Handles keys while symbols are looked up by a code that begins with "/". A lone "/" outside a
 * composition opens the mode; from then on process_key() tries its cases in a fixed order:
 * leaving, editing the code, Space, digits, letters, and last moving among the candidates. Nothing
 * is kept here: code, caret and candidates live in the Context, and a chosen candidate is just
 * requested from it.
 */
#include "engine/input/symbol_processor.h"

#include <algorithm>

namespace mivora::SymbolProcessor {
namespace {

// Shift counts here, so Shift+/ does not open the mode and Shift+1 does not choose; Caps Lock does
// not count.
constexpr uint32_t kCommands = kShiftModifier | kControlModifier | kAltModifier;

// The caret stays behind the "/"; erasing that ends the mode.
bool edit_preedit(const KeyEvent& key, Context& context) {
  switch (key.vk) {
    case kVkBack:
      context.erase_preedit_before_cursor();
      // With the caret at 1 in "/jt", Backspace leaves "jt", which is no symbol code, so the whole
      // composition goes.
      if (!context.composition.input.starts_with('/')) context.reset();
      return true;
    case kVkDelete:
      context.erase_preedit_at_cursor();
      return true;
    case kVkEnd:
      context.move_preedit_cursor_end();
      return true;
    case kVkHome:
      while (context.composition.cursor > 1) context.move_preedit_cursor_left();
      return true;
    case kVkLeft:
      if (context.composition.cursor > 1) context.move_preedit_cursor_left();
      return true;
    case kVkRight:
      context.move_preedit_cursor_right();
      return true;
    default:
      return false;
  }
}

ProcessResult select_candidate(Context& context, int index) {
  return context.request_candidate_selection(index) ? ProcessResult::candidate_selected
                                                    : ProcessResult::accepted;
}

}  // namespace

bool is_active(const Context& context) {
  return context.composition.scheme == CompositionScheme::symbol;
}

bool is_trigger(const KeyEvent& key) {
  return !key.key_up && key.vk == kVkSlash && !(key.modifiers & kCommands);
}

ProcessResult process_key(const KeyEvent& key, Context& context, bool enabled) {
  if (key.key_up) return ProcessResult::rejected;
  if (!is_active(context)) {
    if (!enabled || !is_trigger(key) || context.composition.is_composing() ||
        !context.start_composition(CompositionScheme::symbol, "/", 1)) {
      return ProcessResult::rejected;
    }
    context.clear_translation();
    context.reset_pagination();
    return ProcessResult::accepted;
  }

  if (key.vk == kVkEscape) {
    context.reset();
    return ProcessResult::accepted;
  }
  if (edit_preedit(key, context)) return ProcessResult::accepted;
  const bool any = !context.translation.entries.empty();
  if (key.vk == kVkSpace) {
    if (any) return select_candidate(context, std::max(context.translation.highlight, 0));
    return context.finalize_raw(CommitSource::raw) ? ProcessResult::committed
                                                   : ProcessResult::accepted;
  }
  const int digit = digit_index(key.vk);
  // Digits choose while there are candidates and are typed otherwise; the key for 0 has index 9
  // and goes on to move_in_candidates().
  if (digit >= 0 && digit < 9 && !(key.modifiers & kCommands)) {
    if (any) return select_candidate(context, digit);
    context.insert_preedit(static_cast<char>(key.vk));
    return ProcessResult::accepted;
  }
  if (is_letter_key(key.vk)) {
    context.insert_preedit(static_cast<char>(key.vk - 'A' + 'a'));
    return ProcessResult::accepted;
  }
  const ProcessResult moved = move_in_candidates(key, context);
  // Highlight keys stay with the mode even when they move nothing; other keys keep the answer of
  // move_in_candidates().
  const bool always_ours = is_cycle_key(key) || key.vk == kVkUp || key.vk == kVkDown;
  return always_ours ? ProcessResult::accepted : moved;
}

}  // namespace mivora::SymbolProcessor
