/*
 * Turns taps of a lone modifier and presses of Caps Lock into changes of ASCII mode, and edits an
 * English composition key by key. load_config fills the bindings; process_key remembers which
 * modifier went down and, when the same one comes up with nothing in between, lets toggle_mode
 * settle the open composition and change the mode. Caps Lock goes its own way: it saves the mode
 * it covers and brings it back when the lock goes off. Both paths and the inline editor share
 * three flags (the mode, whether it is temporary, whether Caps Lock laid it on), and these have to
 * change together.
 */
#include "engine/input/ascii_composer.h"

#include <string>
#include <string_view>
#include <utility>

#include "engine/config/config.h"

namespace mivora {
namespace {

constexpr std::pair<std::string_view, uint32_t> kKeyNames[] = {
    {"Shift_L", kVkLeftShift},     {"Shift_R", kVkRightShift},     {"Shift", kVkShift},
    {"Control_L", kVkLeftControl}, {"Control_R", kVkRightControl}, {"Control", kVkControl},
    {"Alt_L", kVkLeftAlt},         {"Alt_R", kVkRightAlt},         {"Alt", kVkAlt},
    {"Super_L", kVkLeftSuper},     {"Super_R", kVkRightSuper},     {"Caps_Lock", kVkCapsLock},
};

constexpr std::pair<std::string_view, SwitchAction> kActionNames[] = {
    {"inline_ascii", SwitchAction::inline_ascii},
    {"code", SwitchAction::code},
    {"clear", SwitchAction::clear},
    {"set_ascii_mode", SwitchAction::set_ascii_mode},
    {"unset_ascii_mode", SwitchAction::unset_ascii_mode},
    {"candidate", SwitchAction::candidate},
    {"append", SwitchAction::append},
    {"toggle_style", SwitchAction::toggle_style},
    {"toggle_punct", SwitchAction::toggle_punct},
    {"toggle_shape", SwitchAction::toggle_shape},
    {"toggle_voice", SwitchAction::toggle_voice},
};

// The first match wins, and an unknown name gives back `none`, so the caller picks a value that it
// can tell from a real one.
template <typename Table, typename Value>
Value find_name(const Table& table, std::string_view name, Value none) {
  for (const auto& [known, value] : table) {
    if (known == name) return value;
  }
  return none;
}

// Goes by the order of the enumerators: toggle_style and whatever is declared after it are handed
// on through pending_action and do not reach toggle_mode. A new action has to be placed with that
// in mind.
bool is_engine_action(SwitchAction action) { return action >= SwitchAction::toggle_style; }

// Caps Lock keeps its own on and off, which only some actions can follow.
SwitchAction caps_lock_action(SwitchAction action) {
  switch (action) {
    case SwitchAction::none:
    case SwitchAction::code:
    case SwitchAction::clear:
    case SwitchAction::candidate:
    case SwitchAction::append:
      return action;
    // The two one-way switches, inline_ascii and the engine toggles end up here. Caps Lock bound
    // to inline_ascii is therefore stored as clear.
    default:
      return SwitchAction::clear;
  }
}

void drop_candidates(Context& context) {
  context.clear_translation();
  context.reset_pagination();
}

}  // namespace

void AsciiComposer::load_config(const Config& config) {
  // A reload starts from nothing, so a key that has left the configuration loses its binding.
  bindings_.clear();
  for (const auto& [name, action_name] : config.switch_key) {
    const uint32_t vk = find_name(kKeyNames, name, 0u);
    SwitchAction action = find_name(kActionNames, action_name, SwitchAction::none);
    // Has to come before the Caps Lock filter: a disabled toggle_voice becomes none and is then
    // skipped, while the filter would have made it clear.
    if (action == SwitchAction::toggle_voice && !config.voice_enable) action = SwitchAction::none;
    if (vk == kVkCapsLock) action = caps_lock_action(action);
    // Unknown key names arrive as 0 and unknown actions as none; such an entry is skipped and the
    // others still load.
    if (vk != 0 && action != SwitchAction::none) bindings_[vk] = action;
  }
}

// A key's own binding wins. A generic modifier without one borrows that of the left key: with just
// Shift_L bound to code, kVkShift gives code too. The right-hand keys borrow nothing, and the
// recursion ends after one step.
SwitchAction AsciiComposer::get_binding(uint32_t vk) const {
  const auto own = bindings_.find(vk);
  if (own != bindings_.end()) return own->second;
  switch (vk) {
    case kVkShift:
      return get_binding(kVkLeftShift);
    case kVkControl:
      return get_binding(kVkLeftControl);
    case kVkAlt:
      return get_binding(kVkLeftAlt);
    default:
      return SwitchAction::none;
  }
}

bool AsciiComposer::process_key(uint32_t vk, bool key_up, Context& context, bool caps_on) {
  if (vk == kVkCapsLock) {
    // Caps Lock pressed while a modifier is held spoils that modifier's tap.
    tapped_key_ = 0;
    if (!key_up) apply_caps_lock_overlay(caps_on, context);
    return false;
  }
  // Presses and releases of ordinary keys both end a pending tap. While the Caps Lock overlay is
  // in force, modifiers are ignored, so that they cannot switch the mode beneath it.
  if (!is_modifier_key(vk) || (caps_on && caps_overlay_)) {
    tapped_key_ = 0;
    return false;
  }
  if (!key_up) {
    // The same key again is its auto-repeat; another one makes a chord.
    tapped_key_ = tapped_key_ == 0 || tapped_key_ == vk ? vk : 0;
    return false;
  }
  // The release counts just for the modifier still remembered; after a chord the value is 0 or
  // another key.
  if (tapped_key_ != vk) return false;
  tapped_key_ = 0;
  const SwitchAction action = get_binding(vk);
  if (is_engine_action(action)) {
    // The mode has not changed here, so the result is false and the action waits in
    // pending_action.
    pending_action = action;
    return false;
  }
  // append has a meaning for Caps Lock alone; on a modifier it does nothing.
  if (action == SwitchAction::none || action == SwitchAction::append) return false;
  toggle_mode(vk, context);
  return true;
}

void AsciiComposer::flip() { set_ascii_mode_from_switch(!ascii_mode); }

// False when the typed aux code has no room as text.
bool AsciiComposer::turn_into_inline_ascii(Context& context, bool remember) {
  // Checked before anything is touched, so a refusal leaves the composition as it was.
  if (!context.composition.aux_fits_as_text()) return false;
  if (context.enter_inline_ascii(remember)) drop_candidates(context);
  return true;
}

void AsciiComposer::toggle_mode(uint32_t vk, Context& context) {
  const bool composing = context.composition.is_composing();
  switch (get_binding(vk)) {
    // With nothing composed this is a plain flip. A composition that is not English becomes inline
    // text, and ASCII mode then lasts as long as that text, unless it was on already and so stays
    // lasting. An English composition is left alone.
    case SwitchAction::inline_ascii:
      if (!composing) {
        flip();
      } else if (context.composition.scheme != CompositionScheme::english &&
                 turn_into_inline_ascii(context, true) && !ascii_mode) {
        ascii_mode = temporary = true;
        // Otherwise Caps Lock going off would bring back the saved mode over this one.
        caps_overlay_ = false;
      }
      break;
    case SwitchAction::code:
      if (composing) commit_raw_composition(context);
      flip();
      break;
    case SwitchAction::clear:
      if (composing) context.reset();
      flip();
      break;
    case SwitchAction::set_ascii_mode:
      // When the composition cannot become text, the mode stays as it is too.
      if (!composing || turn_into_inline_ascii(context, false)) set_ascii_mode_from_switch(true);
      break;
    case SwitchAction::unset_ascii_mode:
      set_ascii_mode_from_switch(false);
      break;
    case SwitchAction::candidate:
      if (composing) commit_candidate_or_raw(context);
      flip();
      break;
    default:
      break;
  }
}

void AsciiComposer::apply_caps_lock_overlay(bool caps_on, Context& context) {
  const SwitchAction action = get_binding(kVkCapsLock);
  if (action == SwitchAction::none) return;
  if (!caps_on) {
    // A switch made in the meantime has cleared caps_overlay_, and then its choice outlives the
    // lock.
    if (caps_overlay_) set_ascii_mode_from_switch(saved_ascii_mode_);
    return;
  }
  // Saved on the first press alone: a repeat would find ascii_mode already true and save that as
  // the mode to return to.
  if (!caps_overlay_) saved_ascii_mode_ = ascii_mode;
  caps_overlay_ = true;
  if (!ascii_mode && context.composition.is_composing()) {
    if (action == SwitchAction::append) return;  // composing goes on, in capitals
    if (action == SwitchAction::code) commit_raw_composition(context);
    if (action == SwitchAction::clear) context.reset();
    if (action == SwitchAction::candidate) commit_candidate_or_raw(context);
  }
  ascii_mode = true;
  // The lock decides how long this mode lasts, so finish_temporary_ascii must not end it.
  temporary = false;
}

InlineAsciiResult AsciiComposer::process_inline_ascii_composition(const KeyEvent& key,
                                                                  Context& context, bool chinese) {
  if (key.key_up || key.modifiers & (kControlModifier | kAltModifier)) {
    return InlineAsciiResult::not_handled;
  }
  const int typed = normalize_ascii_key(key);
  const char character = static_cast<char>(typed & 0x7F);
  CompositionState& composition = context.composition;

  // Outside an English composition just one key matters: a letter with Shift and without Caps
  // Lock, typed in Chinese mode with nothing composed. It starts an English word.
  if (composition.scheme != CompositionScheme::english) {
    const bool shift_alone =
        (key.modifiers & kShiftModifier) && !(key.modifiers & kCapsLockModifier);
    if (!chinese || ascii_mode || composition.is_composing() || !shift_alone ||
        !is_letter_key(key.vk) ||
        !context.start_composition(CompositionScheme::english, std::string(1, character), 1)) {
      return InlineAsciiResult::not_handled;
    }
    drop_candidates(context);
    return InlineAsciiResult::handled;
  }

  if (key.vk == kVkSpace && context.finalize_raw(CommitSource::raw)) {
    context.commit_text += ' ';
    finish_temporary_ascii();
    return InlineAsciiResult::committed;
  }
  // Escape gives the word up, and so does Space when finalize_raw had nothing to hand out.
  if (key.vk == kVkSpace || key.vk == kVkEscape) {
    context.reset();
    finish_temporary_ascii();
    return InlineAsciiResult::handled;
  }

  const uint64_t revision = composition.revision;
  if (!context.edit_preedit(key)) {
    if (typed == 0) return InlineAsciiResult::not_handled;
    // A full composition is committed just when the caret is at its end. With the caret further
    // left the key is swallowed and the text stays.
    if (!context.insert_preedit(character) && composition.cursor == composition.input.size() &&
        context.finalize_raw(CommitSource::raw)) {
      // There was no room for it: the text goes on in a new composition.
      context.start_composition(CompositionScheme::english, std::string(1, character), 1);
      return InlineAsciiResult::committed;
    }
    drop_candidates(context);
    context.commit_source = CommitSource::raw;
    return InlineAsciiResult::handled;
  }
  if (!composition.is_composing()) {
    context.reset();
    finish_temporary_ascii();
    return InlineAsciiResult::handled;
  }
  // Once an edit has brought back the text that was there before the switch, the old composition
  // returns: "ni", then 1, then Backspace gives "ni" as pinyin again, and the caller has to
  // translate it.
  if (composition.revision != revision && context.restore_composition_origin()) {
    finish_temporary_ascii();
    return InlineAsciiResult::retranslate;
  }
  return InlineAsciiResult::handled;
}

void AsciiComposer::finish_temporary_ascii() {
  if (temporary) set_ascii_mode_from_switch(false);
}

// Sets the three flags together, so that a deliberate switch neither ends with the next commit nor
// is undone by Caps Lock.
void AsciiComposer::set_ascii_mode_from_switch(bool on) {
  ascii_mode = on;
  temporary = false;
  caps_overlay_ = false;
}

void AsciiComposer::toggle_by_shortcut(Context& context) {
  if (context.composition.is_composing()) commit_raw_composition(context);
  flip();
}

bool AsciiComposer::commit_raw_composition(Context& context) {
  return context.finalize_raw(CommitSource::raw);
}

void AsciiComposer::commit_candidate_or_raw(Context& context) {
  CommitText commit = context.commit_with_source(nullptr);
  context.commit_text = std::move(commit.text);
  // A commit without a source of its own is marked raw.
  context.commit_source = commit.source == CommitSource::plain ? CommitSource::raw : commit.source;
}

}  // namespace mivora
