/*
 * Turns key presses into edits of a pinyin or shuangpin composition, into candidate requests or
 * into raw commits. An open shape code sees the key first, then come edits, space, digits,
 * letters, candidate movement and the separator. State lives in the shared Context; the processor
 * itself holds only fixed options. Selections are merely requested in the context, and the caller
 * carries them out when it gets candidate_selected.
 */
#include "engine/input/pinyin_processor.h"

#include <algorithm>

#include "engine/aux/aux_code_table.h"

namespace mivora {
namespace {

constexpr uint32_t kCommands = kShiftModifier | kControlModifier | kAltModifier;

bool has_capital(const std::string& text) {
  return std::any_of(text.begin(), text.end(), [](char c) { return c >= 'A' && c <= 'Z'; });
}

// Caps Lock types capitals into the composition instead of ending it.
bool caps_lock_appends(const KeyEvent& key, const Context& context) {
  return (key.modifiers & kCapsLockModifier) && context.caps_binding == SwitchAction::append;
}

ProcessResult commit_raw(Context& context) {
  // If there is nothing to finalize, the key still counts as accepted, so it doesn't reach the
  // client.
  return context.finalize_raw(CommitSource::raw) ? ProcessResult::committed
                                                 : ProcessResult::accepted;
}

// Once, and never at the start.
void type_separator(Context& context) {
  const std::string& input = context.composition.input;
  const size_t cursor = context.composition.cursor;
  // The test for 0 comes first because the second one reads the character before the cursor. An
  // apostrophe on either side of the cursor is enough to ignore the key.
  if (cursor == 0 || input[cursor - 1] == '\'') return;
  if (cursor < input.size() && input[cursor] == '\'') return;
  context.insert_preedit('\'');
}

}  // namespace

uint32_t aux_lead_vk(std::string_view setting) { return setting == "/" ? kVkSlash : kVkGrave; }
char aux_lead_char(uint32_t vk) { return vk == kVkSlash ? '/' : '`'; }

bool PinyinProcessor::aux_lead_starts(const KeyEvent& key, const Context& context) const {
  const CompositionState& composition = context.composition;
  // A lead key of 0 means none is set. Raw text, capitals in the input, or Caps Lock set to append
  // rule out a shape code.
  if (!options_.aux_enabled || options_.aux_lead_key == 0 || key.vk != options_.aux_lead_key ||
      key.key_up || key.modifiers & kCommands || composition.scheme != CompositionScheme::pinyin ||
      composition.aux_active || composition.input.empty() || has_capital(composition.input) ||
      context.commit_source == CommitSource::raw || caps_lock_appends(key, context)) {
    return false;
  }
  // Until the table is ready for the chosen scheme, the lead key keeps its ordinary meaning.
  const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
  return table && table->ready_for(options_.aux_scheme_name);
}

bool PinyinProcessor::accepts_code_key(const KeyEvent& key, const Context& context) const {
  // Engine::type_code_key asks this so that code keys aren't taken as text. Within a shape code
  // the lead key, semicolon and apostrophe belong here; outside it, the semicolon does for
  // shuangpin and the apostrophe for full pinyin.
  if (key.modifiers & kCommands || !context.composition.is_composing()) return false;
  if (context.composition.aux_active) {
    return key.vk == options_.aux_lead_key || key.vk == kVkSemicolon || key.vk == kVkApostrophe;
  }
  return aux_lead_starts(key, context) ||
         key.vk == (options_.shuangpin ? kVkSemicolon : kVkApostrophe);
}

// False leaves the key to the edits that follow.
bool PinyinProcessor::process_aux_key(const KeyEvent& key, Context& context) const {
  CompositionState& composition = context.composition;
  const bool nothing_fits = context.translation.literal_page;
  if (key.modifiers & (kControlModifier | kAltModifier)) return false;
  if (is_letter_key(key.vk)) {
    // Letters go to the shape code, up to the length its scheme allows, and not into the pinyin
    // before it.
    composition.append_aux(static_cast<char>(key.vk - 'A' + 'a'),
                           aux_code_max_length(options_.aux_scheme));
    return true;
  }
  if (!(key.modifiers & kShiftModifier) &&
      (key.vk == options_.aux_lead_key || key.vk == kVkSemicolon || key.vk == kVkApostrophe)) {
    return true;
  }
  switch (key.vk) {
    case kVkHome:
    case kVkLeft:
    case kVkDelete:
      // The shape code is dropped and false returned, so the same press also moves the cursor or
      // deletes in the pinyin.
      composition.clear_aux();
      return false;
    case kVkEnd:
    case kVkRight:
      return true;
    case kVkBack:
      // When erase_aux reports false, Backspace goes on to the ordinary edits.
      return composition.erase_aux();
    case kVkSpace:
    case kVkTab:
    case kVkUp:
    case kVkDown:
      // With no matching candidates these keys are swallowed; otherwise they fall through and
      // select or move as usual.
      return nothing_fits;
    default:
      return nothing_fits && is_digit_key(key.vk);
  }
}

ProcessResult PinyinProcessor::process_space(const KeyEvent&, Context& context) const {
  // Without a composition the space belongs to the client. Raw text is committed as typed before a
  // candidate is even considered.
  if (!context.composition.is_composing()) return ProcessResult::rejected;
  if (context.commit_source == CommitSource::raw) return commit_raw(context);
  if (context.request_candidate_selection(context.translation.highlight)) {
    return ProcessResult::candidate_selected;
  }
  return commit_raw(context);  // nothing that was typed is lost
}

void PinyinProcessor::type_letter(const KeyEvent& key, Context& context) const {
  const char lower = static_cast<char>(key.vk - 'A' + 'a');
  const char upper = static_cast<char>(key.vk);
  const bool shift = key.modifiers & kShiftModifier;
  if (caps_lock_appends(key, context)) {
    // From here on the composition is treated as raw letters, so its candidates and page position
    // no longer apply.
    context.commit_source = CommitSource::raw;
    context.clear_translation();
    context.reset_pagination();
    // Shift reverses Caps Lock: A alone types 'A', with Shift it types 'a'.
    context.insert_preedit(shift ? lower : upper);
    return;
  }
  // Capitals behind the input are read as a shape code.
  const bool capital = (key.modifiers & (kCommands | kCapsLockModifier)) == kShiftModifier &&
                       context.composition.is_composing();
  context.insert_preedit(capital ? upper : lower);
}

// The order of the checks matters: Escape resets whatever is open, and the shape code and literal
// page come before the general edits, which would otherwise act on the pinyin.
ProcessResult PinyinProcessor::process_key(const KeyEvent& key, Context& context) {
  if (key.key_up) return ProcessResult::rejected;
  if (key.vk == kVkEscape) {
    context.reset();
    return ProcessResult::accepted;
  }

  CompositionState& composition = context.composition;
  const int digit = digit_index(key.vk);
  if (composition.aux_active) {
    // A false result is not a refusal; the key continues through the checks below.
    if (process_aux_key(key, context)) return ProcessResult::accepted;
  } else if (aux_lead_starts(key, context)) {
    composition.enter_aux(aux_lead_char(options_.aux_lead_key));
    return ProcessResult::accepted;
  } else if (context.translation.literal_page &&
             !(key.modifiers & (kControlModifier | kAltModifier))) {
    // Only the typed letters themselves can be chosen.
    const bool literal = digit >= 0 && !(key.modifiers & kShiftModifier) &&
                         digit == context.aux_error_literal_index();
    if (key.vk == kVkSpace || key.vk == kVkTab || key.vk == kVkUp || key.vk == kVkDown ||
        (digit >= 0 && !literal)) {
      return ProcessResult::accepted;
    }
  }

  if (context.edit_preedit(key)) return ProcessResult::accepted;
  if (key.vk == kVkSpace) return process_space(key, context);
  // Digit index 9 needs more than nine selectable candidates. With nine or fewer it isn't taken as
  // a pick and goes on to the later checks.
  if (digit >= 0 && (digit < 9 || context.selectable_candidate_count() > 9)) {
    return request_candidate(digit, context);
  }
  if (is_letter_key(key.vk)) {
    type_letter(key, context);
    return ProcessResult::accepted;
  }
  if (is_cycle_key(key) || key.vk == kVkDown || key.vk == kVkUp ||
      page_key(key, context) != PageKey::none) {
    return move_in_candidates(key, context);
  }
  if (!accepts_code_key(key, context)) return ProcessResult::rejected;
  // In shuangpin the semicolon is itself a code character and may repeat, whereas the apostrophe
  // only separates syllables and goes through the duplicate check.
  if (options_.shuangpin) {
    context.insert_preedit(';');
  } else {
    type_separator(context);
  }
  return ProcessResult::accepted;
}

}  // namespace mivora
