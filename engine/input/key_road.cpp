// The way of one key through the engine, until somebody takes it.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string_view>
#include <utility>

#include "engine/config/config.h"
#include "engine/input/key_press.h"
#include "engine/input/output_composer.h"
#include "engine/input/uv_mode_processor.h"
#include "engine/pages/shape_code_hints.h"

namespace mivora {
namespace {

using Clock = std::chrono::steady_clock;

// The application's own voice key comes as these.
enum VoiceKey : uint32_t { kVoicePress = 151, kVoiceRelease = 152, kVoiceCancel = 153 };

// Leads one key through a fixed row of handlers until one of them takes it. process_key wraps the
// whole way with the bookkeeping before and after, and run_key_road holds the order: swallowed
// repeats and voice keys first, then switch keys, shortcuts, the grid and number commands, and
// last the handlers for typing. An empty Step means that a handler passes the key on, and a
// ProcessResult ends the way. Handlers that commit leave their text in context_.commit_text.
// held_command_key_ ties a command's press to its repeats and its release.
std::atomic<uint64_t> next_query_id{1};

bool matches(const KeyboardShortcut& shortcut, const KeyEvent& key) {
  // Key 0 stands for a shortcut that is not set and matches nothing. Control, Alt and Shift must
  // agree exactly, while other modifier bits such as Caps Lock are ignored.
  return shortcut.key != 0 && !key.key_up && key.vk == shortcut.key &&
         (key.modifiers & kAnyModifier) == shortcut.modifiers;
}

// The last byte, or the digit that a full-width one stands for.
char last_ascii(std::string_view text) {
  // In UTF-8 the full-width digits end in the bytes 90 to 99 hex, so the low four bits are the
  // digit: ５ ends in 95 and gives '5'. The text must not be empty, because back() needs a byte.
  if (text.size() >= 3 && text.substr(text.size() - 3) >= "０" &&
      text.substr(text.size() - 3) <= "９") {
    return static_cast<char>('0' + (text.back() & 0x0F));
  }
  return text.back();
}

}  // namespace

ProcessResult Engine::process_key(const KeyEvent& key) { return process_key(key, {}, 0); }

ProcessResult Engine::process_key(const KeyEvent& key, const OutputOptions& options,
                                  int visible_count) {
  caret_shift = 0;
  const bool was_composing = composing();
  if (!key.key_up) {
    context_.spacing.enabled = words_spaced();
    // The edge is read only while nothing is being composed, so during a composition it stays that
    // of the text where the composition began. If the client cannot tell what stands before the
    // caret, an empty edge replaces the former one.
    if (!was_composing) {
      const bool known = options.caret.readable || options.caret.before_only;
      context_.spacing.edge = known ? caret_edge(options.caret.before) : TextEdge{};
    }
  }
  const ProcessResult result = process_key_event(key, options, visible_count);
  expanded_pick_.reset();

  const bool erases = key.vk == kVkBack || key.vk == kVkDelete;
  // The key that erased the last of the composition may still be held. Noting it here lets
  // swallow_repeat stop its repeats; a commit is left out because the key then did not merely
  // erase.
  if (was_composing && !key.key_up && erases && !composing() &&
      result != ProcessResult::committed) {
    swallowed_repeat_key_ = key.vk;
  }
  // After a commit the last character comes from the committed text. A rejected key counts as
  // typed by the client itself, and a key taken without a commit leaves 0. Releases and modifiers
  // keep the former value unless they commit.
  if (result == ProcessResult::committed && !context_.commit_text.empty()) {
    context_.last_ascii_key = last_ascii(context_.commit_text);
  } else if (!key.key_up && !is_modifier_key(key.vk)) {
    context_.last_ascii_key = result == ProcessResult::rejected
                                  ? static_cast<char>(normalize_ascii_key(key) & 0x7F)
                                  : char{0};
  }
  return result;
}

ProcessResult Engine::process_key_event(const KeyEvent& key, const OutputOptions& options,
                                        int visible_count) {
  const Clock::time_point start = Clock::now();
  KeyPress press(key, options);
  const ProcessResult result = run_key_road(press, visible_count);
  // The total is set after the road, because refresh_key_state puts a fresh trace in place on the
  // way.
  if (trace_enabled) {
    trace.total_us =
        std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start).count();
  }
  return result;
}

ProcessResult Engine::run_key_road(KeyPress& press, int visible_count) {
  const KeyEvent& key = press.key;
  if (const Step end = swallow_repeat(key)) return *end;
  if (const Step end = process_voice_key(key)) return *end;
  // The handlers below read the paging keys, visible count and deadline set here, so this has to
  // come before them.
  refresh_key_state(press, visible_count);
  if (const Step end = process_switch_keys(press)) return *end;
  if (!context_.commit_text.empty()) {  // a switch key committed
    apply_commit_learning_plan();
    return ProcessResult::committed;
  }
  // Voice capture stands before the shortcuts and typing because it swallows nearly all that
  // reaches it. The shortcuts it lets pass are handled by process_shortcuts below.
  if (const Step end = process_voice_capture(key)) return *end;
  update_learning_receipt(key);
  if (const Step end = process_shortcuts(press)) return *end;
  if (const Step end = handle_expanded_key(key)) return *end;
  if (const Step end = process_number_command(press, visible_count)) return *end;
  // Control and Alt combinations that no handler above wanted go back to the client, so the
  // handlers below need not expect them.
  if (press.has(kCommandModifiers)) return ProcessResult::rejected;
  if (const Step end = process_direct_keys(press)) return *end;
  // The release that ended a modifier tap has done its work by switching the mode, and must not
  // reach the typing handlers during a composition.
  if (key.key_up && press.switched_mode && composing()) return ProcessResult::accepted;
  if (press.down() && context_.composition.aux_active && !aux_data_ready(setup_)) show_as_typed();
  if (const Step end = process_return(key)) return *end;
  if (const Step end = start_uv_mode(press)) return *end;
  if (const Step end = process_inline_ascii(press)) return *end;
  if (const Step end = process_caps_lock_letter(key)) return *end;
  if (!composing() && OutputComposer::intercept_key(key, press.options, &context_.commit_text)) {
    context_.commit_source = CommitSource::plain;
    return ProcessResult::committed;
  }
  if (const Step end = process_ascii_mode(press)) return *end;

  const ProcessResult result = process_mode_key(press);
  // Only mode-key commits need this here; the handlers above that commit candidates or raw input
  // apply the plan themselves.
  if (result == ProcessResult::committed) apply_commit_learning_plan();
  return result;
}

bool Engine::words_spaced() const {
  if (!setup_.runtime || !setup_.runtime->config.english_spaced()) return false;
  // An English word in progress gets no automatic spacing, and neither does lasting ASCII mode; a
  // temporary one still does.
  if (english_word_.active() && composing()) return false;
  return !ascii_composer_.ascii_mode || ascii_composer_.temporary;
}

bool Engine::learning_number_keys() const {
  return setup_.runtime && (!setup_.runtime->config.chinese_target.empty() ||
                            !setup_.runtime->config.english_target.empty());
}

bool Engine::learning_number_keys_swapped() const {
  return learning_number_keys() && setup_.runtime->config.digits_type_translation;
}

// The composition becomes text that no candidates belong to.
void Engine::show_as_typed() {
  // All three go together: without clearing the translation and pagination, candidates of the
  // former reading would remain beside plain text.
  context_.enter_inline_ascii(true);
  context_.clear_translation();
  context_.reset_pagination();
}

ProcessResult Engine::commit_direct(std::string text) {
  context_.commit_text = std::move(text);
  context_.commit_source = CommitSource::direct;
  return ProcessResult::committed;
}

// Holding Backspace must not go on into the client's text.
Engine::Step Engine::swallow_repeat(const KeyEvent& key) {
  if (swallowed_repeat_key_ == 0) return {};
  // Repeats of the noted key are swallowed until its release, or until another key is pressed. The
  // release of another key changes nothing.
  const bool same = key.vk == swallowed_repeat_key_;
  if (same && !key.key_up) return ProcessResult::swallowed;
  if (same || !key.key_up) swallowed_repeat_key_ = 0;
  return {};
}

Engine::Step Engine::process_voice_key(const KeyEvent& key) {
  if (key.vk < kVoicePress || key.vk > kVoiceCancel) return {};
  if (key.key_up) return ProcessResult::swallowed;
  // Outside a capture only the press code starts something; release and cancel are swallowed
  // because there is nothing to end.
  if (!voice_capture_active) {
    return key.vk == kVoicePress ? request_voice_input() : ProcessResult::swallowed;
  }
  voice_request = key.vk == kVoicePress     ? VoiceRequest::toggle
                  : key.vk == kVoiceRelease ? VoiceRequest::finish
                                            : VoiceRequest::cancel;
  return ProcessResult::swallowed;
}

ProcessResult Engine::request_voice_input() {
  voice_request = VoiceRequest::toggle;
  if (!composing()) return ProcessResult::swallowed;
  // What has been typed is finished as raw text before dictation begins. With text to hand over
  // the result is a commit, and voice_request stays set beside it; with none the composition is
  // simply reset.
  context_.finalize_raw(CommitSource::raw);
  english_word_.end();
  if (context_.commit_text.empty()) {
    reset_composition_state();
    return ProcessResult::swallowed;
  }
  apply_commit_learning_plan();
  return ProcessResult::committed;
}

void Engine::refresh_key_state(KeyPress& press, int visible_count) {
  const Config* settings = config();
  context_.page_up_key = settings ? settings->page_up : char{0};
  context_.page_down_key = settings ? settings->page_down : char{0};
  // A release keeps the visible count and grid permission of the last press. A negative count
  // becomes 0.
  if (press.down()) {
    context_.visible_count = std::max(visible_count, 0);
    context_.expand_on_down = expand_allowed();
    later_pages_.pool_builds = 0;
  }
  press.revision = context_.composition.revision;
  press.deadline = key_deadline();
  if (trace_enabled) {
    // Only the session and revision outlive the former query; its other measurements start again
    // from their defaults.
    const QueryTrace former = std::exchange(trace, QueryTrace{});
    trace.session = former.session;
    trace.revision = former.revision;
    trace.query = next_query_id++;
  }
  pages_.trace = trace_enabled ? &trace : nullptr;
}

Engine::Step Engine::process_switch_keys(KeyPress& press) {
  const KeyEvent& key = press.key;
  press.switched_mode =
      ascii_composer_.process_key(key.vk, key.key_up, context_, press.has(kCapsLockModifier));
  // Taking the action out while reading it makes it act once, not again on the next key.
  switch (std::exchange(ascii_composer_.pending_action, SwitchAction::none)) {
    case SwitchAction::toggle_style:
      return press.options.chinese ? ProcessResult::cycle_input_style
                                   : ProcessResult::toggle_english_style;
    case SwitchAction::toggle_punct:
      return ProcessResult::toggle_punct;
    case SwitchAction::toggle_shape:
      return ProcessResult::toggle_shape;
    case SwitchAction::toggle_voice:
      // A client that handles the voice key itself gets no request from here, and the key goes on.
      if (client_handles_voice_key_) return {};
      if (!voice_capture_active) return request_voice_input();
      voice_request = VoiceRequest::toggle;
      return ProcessResult::swallowed;
    default:
      return {};
  }
}

Engine::Step Engine::process_voice_capture(const KeyEvent& key) {
  if (!voice_capture_active) return {};
  // These four may act during a capture, so they are passed on to process_shortcuts. The voice
  // shortcut is missing from the list because it is handled just below.
  for (const KeyboardShortcut& shortcut :
       {ascii_toggle_key_, punct_toggle_key_, shape_toggle_key_, english_style_key_}) {
    if (matches(shortcut, key)) return {};
  }
  if (is_modifier_key(key.vk)) return ProcessResult::rejected;
  if (key.key_up) {
    if (key.vk == held_command_key_) held_command_key_ = 0;
  } else if (matches(voice_input_key_, key)) {
    // Holding the voice shortcut repeats its press, and toggling each time would start and stop
    // the capture in turn. Only a press that is not yet held counts.
    if (key.vk != held_command_key_) voice_request = VoiceRequest::toggle;
    held_command_key_ = key.vk;
  } else {
    held_command_key_ = 0;
    if (key.vk == kVkEscape) voice_request = VoiceRequest::cancel;
  }
  return ProcessResult::swallowed;
}

// Backspace right after a commit says that the commit was a mistake.
void Engine::update_learning_receipt(const KeyEvent& key) {
  // Only the first real key press after a commit can revoke what was learned. Any other press, or
  // Backspace with Control, Alt or an open composition, makes the commit final.
  if (!commit_learning_.revocable() || key.key_up || is_modifier_key(key.vk)) return;
  if (key.vk == kVkBack && !composing() && !(key.modifiers & kCommandModifiers)) {
    revoke_last_commit_learning();
  } else {
    commit_learning_.forget();
  }
}

Engine::Step Engine::process_shortcuts(const KeyPress& press) {
  const KeyEvent& key = press.key;
  const bool held = key.vk == held_command_key_;
  if (key.key_up) {
    // The press of this key was taken as a command, so its release must not reach the client
    // alone.
    if (!held || held_command_key_ == 0) return {};
    held_command_key_ = 0;
    return ProcessResult::swallowed;
  }
  if (!held) held_command_key_ = 0;

  const KeyboardShortcut* const shortcuts[] = {&ascii_toggle_key_, &punct_toggle_key_,
                                               &shape_toggle_key_, &voice_input_key_,
                                               &english_style_key_};
  const auto* const found =
      std::find_if(std::begin(shortcuts), std::end(shortcuts),
                   [&](const KeyboardShortcut* shortcut) { return matches(*shortcut, key); });
  if (found == std::end(shortcuts)) return {};
  // Repeats of a held shortcut are taken without acting, so one press gives one toggle.
  if (held) return ProcessResult::swallowed;
  held_command_key_ = key.vk;
  if (*found == &punct_toggle_key_) return ProcessResult::toggle_punct;
  if (*found == &shape_toggle_key_) return ProcessResult::toggle_shape;
  if (*found == &voice_input_key_) return request_voice_input();
  if (*found == &english_style_key_) {
    return press.options.chinese ? ProcessResult::cycle_input_style
                                 : ProcessResult::toggle_english_style;
  }
  // Only the ASCII shortcut is left here. Toggling may finish the composition, in which case its
  // text has to be reported as a commit.
  ascii_composer_.toggle_by_shortcut(context_);
  if (context_.commit_text.empty()) return ProcessResult::swallowed;
  apply_commit_learning_plan();
  return ProcessResult::committed;
}

// While words are learned in another language, digits choose a candidate or its
// translation, with Control the other of the two.
Engine::Step Engine::process_number_command(const KeyPress& press, int visible_count) {
  const KeyEvent& key = press.key;
  const int index = digit_index(key.vk);
  if (!learning_number_keys() || index < 0 || key.key_up || press.has(kAltModifier) ||
      press.has(kShiftModifier)) {
    return {};
  }
  const bool control = press.has(kControlModifier);
  const bool swapped = learning_number_keys_swapped();
  const bool repeated = key.vk == held_command_key_;
  // During the second pass started below, the digit means the candidate itself, whatever the swap
  // setting says.
  const bool translates = !redispatching_number_key_ && control != swapped;

  // On a literal page only the digit of the literal entry may go on, and only without asking for a
  // translation. Other digits are taken without effect.
  if (context_.translation.literal_page &&
      (index != context_.aux_error_literal_index() || translates)) {
    held_command_key_ = key.vk;
    return ProcessResult::accepted;
  }
  const int count = context_.selectable_candidate_count();
  const bool in_symbols = context_.composition.scheme == CompositionScheme::symbol;
  const bool selects =
      !UvModeProcessor::digits_are_input(context_) && index < count && (index < 9 || !in_symbols);
  // A repeated digit is let through this test even when the composition has ended, so the next
  // line can keep a held command from typing digits into the client's text.
  if (redispatching_number_key_ || !(control || selects) || !(composing() || repeated)) return {};
  if (repeated) return translates || control ? Step(ProcessResult::swallowed) : Step();
  if (translates) {
    held_command_key_ = key.vk;
    if (!selects) return ProcessResult::accepted;
    // With offset 10, digit index 2 becomes 12, since the pending index counts from the start of
    // the list.
    pending_translation_index = context_.translation.offset + index;
    return ProcessResult::commit_translation;
  }
  if (!control) return {};

  ProcessResult result = ProcessResult::accepted;
  if (selects) {
    // Control with a digit chooses by sending the digit round again without Control. When swapped,
    // a bare digit would ask for the translation, so the flag switches that off and lets the
    // ordinary selection take it.
    redispatching_number_key_ = true;
    result = process_key({key.vk, key.modifiers & ~uint32_t{kControlModifier}, false},
                         press.options, visible_count);
    redispatching_number_key_ = false;
  }
  held_command_key_ = key.vk;
  return result;
}

Engine::Step Engine::process_direct_keys(const KeyPress& press) {
  const bool idle = press.down() && !composing();
  const bool numpad = is_numpad_key(press.key.vk);
  // Numpad characters go in as they are when nothing is composed, past punctuation and full-width
  // conversion.
  if (idle && numpad && press.typed) return commit_direct(std::string(1, press.typed));
  if (idle && press.options.full_shape && press.is_mark() && !is_ascii_digit(press.typed)) {
    // Punctuation is tried first, and the full-width form only if that declines. Digits were left
    // out above and go on to the later handlers.
    return handle_punctuation(press.key, press.options) ||
                   handle_full_shape(press.key, press.options)
               ? ProcessResult::committed
               : ProcessResult::rejected;
  }
  return process_english_key(press.key, press.options);
}

Engine::Step Engine::process_return(const KeyEvent& key) {
  if (key.key_up || key.vk != kVkReturn || !composing()) return {};
  // The input and scheme are read before finalize_raw, which ends the composition they belong to.
  const std::string input = context_.composition.input;
  const bool full_pinyin =
      context_.composition.scheme == CompositionScheme::pinyin && !setup_.types_shuangpin();
  if (!context_.finalize_raw(CommitSource::raw)) return {};
  // Return on full pinyin that commits exactly the letters typed shows that they were meant as a
  // word, so they are learned as one. Shuangpin input is not learned this way.
  if (full_pinyin && context_.commit_text == input) english_word_.learn(input, input);
  apply_commit_learning_plan();
  ascii_composer_.finish_temporary_ascii();
  return ProcessResult::committed;
}

char Engine::uv_mode_trigger(const KeyEvent& key, const OutputOptions& options) const {
  const Config* settings = config();
  if (key.key_up || key.modifiers & kCapsLockModifier || !options.chinese || !settings ||
      ascii_composer_.ascii_mode || composing()) {
    return 0;
  }
  const bool asked =
      (key.vk == 'U' && settings->advanced.u_mode) || (key.vk == 'V' && settings->advanced.v_mode);
  // No syllable of full pinyin begins with these letters; elsewhere they are codes.
  const bool bare = input_method(TypingSetup::scheme_for_mode(setup_.input_mode),
                                 setup_.types_shuangpin()) == InputMethod::full_pinyin;
  // Full pinyin wants the letter without Shift, the other methods want it with Shift. So U alone
  // starts the mode in full pinyin, while Shift+U is refused there and accepted elsewhere.
  if (!asked || bare == static_cast<bool>(key.modifiers & kShiftModifier)) return 0;
  return static_cast<char>(key.vk - 'A' + 'a');
}

Engine::Step Engine::start_uv_mode(const KeyPress& press) {
  const char letter = uv_mode_trigger(press.key, press.options);
  // If the composition cannot be started the key is not taken, and it goes on as an ordinary
  // letter.
  if (!letter || !context_.start_composition(CompositionScheme::uv, std::string(1, letter), 1)) {
    return {};
  }
  context_.reset_pagination();
  translate_again(press.deadline);
  return ProcessResult::accepted;
}

Engine::Step Engine::process_inline_ascii(const KeyPress& press) {
  switch (ascii_composer_.process_inline_ascii_composition(press.key, context_,
                                                           press.options.chinese)) {
    case InlineAsciiResult::not_handled:
      return {};
    case InlineAsciiResult::handled:
      return ProcessResult::accepted;
    case InlineAsciiResult::retranslate:
      // The edit may have removed the last of the input, and then there is nothing to translate,
      // but the key is still taken.
      if (composing()) translate_again(press.deadline);
      return ProcessResult::accepted;
    case InlineAsciiResult::committed:
      apply_commit_learning_plan();
      return ProcessResult::committed;
  }
  return {};
}

Engine::Step Engine::process_caps_lock_letter(const KeyEvent& key) {
  // The binding is refreshed before the test, so context_ learns it even from keys that are not
  // handled here.
  context_.caps_binding = ascii_composer_.get_binding(kVkCapsLock);
  // A Caps Lock letter is typed directly only outside ASCII mode and while Caps Lock has no switch
  // action of its own.
  if (key.key_up || !is_letter_key(key.vk) || !(key.modifiers & kCapsLockModifier) ||
      ascii_composer_.ascii_mode || context_.caps_binding != SwitchAction::none) {
    return {};
  }
  // What was typed before the letter comes before it.
  std::string text;
  if (composing()) {
    // The commit is kept in a local string because commit_direct overwrites commit_text. A
    // composition giving 你 followed by A thus goes out as one commit, 你A.
    text = context_.commit_with_source(nullptr).text;
    apply_commit_learning_plan();
  }
  text += static_cast<char>(normalize_ascii_key(key) & 0x7F);
  return commit_direct(std::move(text));
}

Engine::Step Engine::process_ascii_mode(const KeyPress& press) {
  const uint32_t vk = press.key.vk;
  const bool full_shape = press.options.full_shape;
  if (!ascii_composer_.ascii_mode || !press.down() || composing()) return {};
  if (is_letter_key(vk)) {
    // In lasting half-width ASCII mode the client types the letter itself. Temporary mode has to
    // end with this letter, so there the engine commits it instead.
    if (!full_shape && !ascii_composer_.temporary) return ProcessResult::rejected;
    ascii_composer_.finish_temporary_ascii();
    return commit_direct(full_shape ? OutputComposer::to_full_width(press.typed)
                                    : std::string(1, press.typed));
  }
  // Return, and Space when it is half-width, are left to the client. A full-width Space is the one
  // that needs other text and is committed below.
  if (vk == kVkReturn || (vk == kVkSpace && !full_shape)) return ProcessResult::rejected;
  if (vk == kVkSpace) {
    context_.commit_text = OutputComposer::to_full_width(' ');
    context_.commit_source = CommitSource::plain;
    return ProcessResult::committed;
  }
  return commit_mark_or_reject(press);
}

ProcessResult Engine::commit_mark_or_reject(const KeyPress& press) {
  // The first handler that takes the mark ends the search, so pairing is tried only when
  // punctuation and full-width conversion have both declined.
  return handle_punctuation(press.key, press.options) ||
                 handle_full_shape(press.key, press.options) ||
                 type_english_auto_pair(press.key, press.options)
             ? ProcessResult::committed
             : ProcessResult::rejected;
}

}  // namespace mivora
