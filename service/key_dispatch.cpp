// One key: next words take what is theirs, the engine gets the rest, and modes that
// the key changed reach all sessions.

#include <algorithm>
#include <utility>

#include "engine/input/engine.h"
#include "engine/input/output_composer.h"
#include "service/glosses.h"
#include "service/next_words.h"
#include "service/session_entry.h"
#include "service/session_manager.h"

namespace mivora {
namespace {

// Takes one key from the locked session to a finished result. process_key brings the session up to
// date with the resources and global modes, then offers the key to the next words and, if they
// leave it, to the engine. follow_key_result carries mode changes from the engine to the global
// state before the session is aligned again; aligning first would undo them. What the engine
// leaves behind is then taken out, the presentation filled and the later work scheduled.
constexpr uint32_t kAnyHeldModifier = kShiftModifier | kControlModifier | kAltModifier;

// Needs the four arrows to have codes in a row, as Windows virtual keys do.
bool is_arrow_key(uint32_t vk) { return vk >= kVkLeft && vk <= kVkDown; }

}  // namespace

// Holds references to the arguments of process_key and to the locked session, so it must not
// outlive that call. `held` is true when at least one of the given modifiers is down.
struct SessionManager::KeyCall {
  uint32_t session;
  SessionEntry& entry;
  const KeyEvent& key;
  const OutputOptions& options;
  bool window_visible;
  ProcessKeyResult result;

  bool down(uint32_t vk) const { return !key.key_up && key.vk == vk; }
  bool held(uint32_t modifiers) const { return key.modifiers & modifiers; }
};

OutputOptions plain_output_options(const SessionEntry& entry) {
  const uint32_t flags = entry.status.flags;
  OutputOptions options;
  options.chinese = flags & kStatusChinese;
  options.caps_lock = flags & kStatusCapsLock;
  options.full_shape = flags & kStatusFullShape;
  // All three bits are compared at once: Chinese and punctuation must be set and Caps Lock clear.
  options.chinese_punct = (flags & (kStatusChinese | kStatusCapsLock | kStatusChinesePunct)) ==
                          (kStatusChinese | kStatusChinesePunct);
  return options;
}

ProcessKeyResult SessionManager::process_key(uint32_t session, const KeyEvent& key,
                                             uint32_t visible_count, const CaretText& caret,
                                             bool expanded_supported, bool window_visible) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  Engine& engine = entry->engine;
  // Taken before the resources and modes are applied, so that what they change counts as well.
  const CandidateStateToken before = candidate_state(*entry);
  apply_resource_snapshot(*entry, resources_.snapshot());
  engine.trace_enabled = entry->config().diagnostics.trace_mode != DiagnosticTraceMode::off;
  engine.trace.session = session;
  align_session_to_global(*entry);

  // Caps Lock may have changed while another input method was in use.
  const bool caps_lock = key.modifiers & kCapsLockModifier;
  // The Caps Lock key itself is left to follow_key_result. The options below are built from the
  // status, so the session has to be aligned again first.
  if (key.vk != kVkCapsLock && caps_lock != bool(entry->status.flags & kStatusCapsLock)) {
    GlobalVisibleState state = snapshot_global_state();
    state.caps_lock = caps_lock;
    commit_global_state(state);
    align_session_to_global(*entry);
  }
  OutputOptions options = plain_output_options(*entry);
  options.punctuation = entry->punctuation;
  options.auto_pair = entry->config().auto_pair;
  options.caret = caret;

  KeyCall call{session, *entry, key, options, window_visible, {}};
  ProcessKeyResult& result = call.result;
  if (!entry->next_words.empty() && !entry->composing() && process_next_word_key(call)) {
    return std::move(result);
  }
  // Modifiers leave the words in place, or pressing Ctrl would remove them before the digit of
  // Ctrl+digit arrives.
  if (!key.key_up && !is_modifier_key(key.vk)) clear_next_words(*entry);

  if (!key.key_up) {
    engine.expand_on_down_allowed = expanded_supported && entry->can(kClientExpandedPanel);
  }
  const bool was_composing = entry->composing();
  const auto start = std::chrono::steady_clock::now();
  result.result = engine.process_key(key, options, static_cast<int>(visible_count));
  if (result.result == ProcessResult::commit_translation) {
    result.result = commit_requested_translation(*entry);
  }
  // A new way to read letters leaves none of the old ones behind.
  const bool rereads = result.result == ProcessResult::switch_input_mode ||
                       result.result == ProcessResult::cycle_input_style;
  // Committed while the old mode is still set; follow_key_result switches it below. The result
  // code stays as it was, so the commit step further down does not replace this text.
  if (rereads && entry->composing()) {
    const CommitText ended = engine.commit_composition_with_source();
    result.commit_text = OutputComposer::transform(ended.text, options, ended.source);
  }
  // Emptied as it is read, or the next key would report the same pick again.
  const std::optional<CandidatePick> pick = std::exchange(engine.pending_pick, std::nullopt);
  if (!key.key_up) {
    ExperienceLog& log = ExperienceLog::instance();
    log.record_key(static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::microseconds>(
                                             std::chrono::steady_clock::now() - start)
                                             .count()));
    if (pick) log.record_pick(*pick);
  }
  const bool modes_changed = follow_key_result(call);
  align_session_to_global(*entry);
  if (rereads) {
    persist_input_style();
  } else if (result.result == ProcessResult::toggle_english_style) {
    persist_english_word_mode(entry->status.flags & kStatusEnglishWords);
  }

  result.voice_request = std::exchange(engine.voice_request, VoiceRequest::none);
  result.caret_shift = std::exchange(engine.caret_shift, 0);
  result.eaten = result.caret_shift != 0;
  const bool chinese = entry->status.flags & kStatusChinese;
  bool brings_next_words = false;
  if (result.result == ProcessResult::committed) {
    const CommitText commit = engine.take_commit_text_with_source();
    result.commit_text = OutputComposer::transform(commit.text, options, commit.source);
    brings_next_words = !result.eaten && !entry->composing() &&
                        commit_brings_next_words(result.commit_text, commit.source, chinese);
  }
  // Aligning keeps the words when only the shape of letters changed, and a key going up skips the
  // clearing above, so a mode change by key clears them here.
  if (modes_changed && !entry->next_words.empty()) clear_next_words(*entry);
  advance_candidate_revision(*entry, before);
  fill_session_presentation(*entry, result);
  if (!result.composing && !entry->next_words.empty()) {
    fill_next_words_presentation(*entry, result);
  }
  if (!key.key_up) track_input(*entry, &key, was_composing, result, pick);
  if (engine.trace_enabled && engine.trace.should_log()) engine.trace.log_unchecked();

  schedule_continuation(session, *entry);
  entry->rank_refreshes = 0;
  schedule_plugin_rank(session, *entry);
  if (brings_next_words) {
    schedule_next_words(session, *entry, chinese ? "zh" : "en", result.commit_text);
  }
  return std::move(result);
}

// True when the key was for the words that are offered after a commit.
bool SessionManager::process_next_word_key(KeyCall& call) {
  SessionEntry& entry = call.entry;
  const uint32_t vk = call.key.vk;
  const int last = static_cast<int>(entry.next_words.size()) - 1;
  const auto answer = [&] {
    call.result.eaten = true;
    fill_next_words_presentation(entry, call.result);
    return true;
  };
  const auto commit = [&](int index, bool translated) {
    call.result =
        commit_next_word(call.session, entry, static_cast<size_t>(index), translated, call.options);
    return true;
  };
  // An arrow's release is eaten while a word is highlighted, to match the press that moved the
  // highlight.
  if (call.key.key_up) {
    return is_arrow_key(vk) && entry.next_word_highlight >= 0 && answer();
  }
  if (is_modifier_key(vk)) return false;

  if (!call.held(kAnyHeldModifier) && call.window_visible) {
    if (is_arrow_key(vk) && entry.can(kClientNextWordHighlight)) {
      const int step = vk == kVkLeft || vk == kVkUp ? -1 : 1;
      const bool none = entry.next_word_highlight < 0;
      // The first arrow highlights the first word whatever its direction; later ones stop at the
      // ends. With three words, Right on index 2 stays at 2 and Left on 0 stays at 0.
      entry.next_word_highlight = none ? 0 : std::clamp(entry.next_word_highlight + step, 0, last);
      raise_candidate_revision(entry);
      return answer();
    }
    if (vk == kVkSpace && entry.next_word_highlight >= 0) {
      return commit(entry.next_word_highlight, false);
    }
  }
  const int digit = digit_index(vk);
  const bool control = call.held(kControlModifier);
  const bool can_translate = glosses_wanted(entry.config());
  if (digit >= 0 && digit <= last && !call.held(kShiftModifier | kAltModifier) &&
      (!control || can_translate)) {
    // Ctrl turns the setting round. With digits_type_translation on, a plain digit gives the
    // translation and Ctrl+digit the word; with it off, the reverse. When no glosses are wanted, a
    // plain digit gives the word.
    return commit(digit, can_translate && entry.config().digits_type_translation != control);
  }
  if (vk == kVkEscape && !call.held(kAnyHeldModifier)) {
    clear_next_words(entry);
    return answer();
  }
  return false;
}

// No pending index becomes -1. An index before the translation part, or one with no candidate,
// leaves the text empty; the engine still gets the call, and its answer is the result.
ProcessResult SessionManager::commit_requested_translation(SessionEntry& entry) {
  Engine& engine = entry.engine;
  const int index = std::exchange(engine.pending_translation_index, std::nullopt).value_or(-1);
  std::string text;
  bool spaced = false;
  if (index >= engine.context().translation.offset) {
    const std::vector<CandidateEntry> found = engine.read_candidates(index, 1);
    if (!found.empty()) {
      const Candidate& candidate = found.front().candidate;
      const std::vector<std::string>& spaced_languages = entry.config().space_languages;
      text = CandidateGlosses(entry).first_translation(candidate);
      spaced = std::find(spaced_languages.begin(), spaced_languages.end(),
                         gloss_target(entry.config(), candidate)) != spaced_languages.end();
    }
  }
  return engine.commit_translation(index, text, spaced);
}

// Carries the modes that the key changed, or asked to change, into the global
// state. True when there were any.
bool SessionManager::follow_key_result(KeyCall& call) {
  Engine& engine = call.entry.engine;
  AsciiComposer& ascii = engine.ascii_composer();
  GlobalVisibleState state = snapshot_global_state();
  bool changed = call.down(kVkCapsLock);
  if (changed) state.caps_lock = call.held(kCapsLockModifier);
  // ASCII mode and Chinese mode are opposites, so equal values mean that the key changed the
  // engine and the global state lags: with both true, chinese_mode becomes false. While Caps Lock
  // is on or the ASCII mode is temporary, nothing is carried over.
  if (ascii.ascii_mode == state.chinese_mode && !state.caps_lock && !ascii.temporary) {
    state.chinese_mode = !ascii.ascii_mode;  // a tap of Shift, or a shortcut
    changed = true;
  }
  switch (call.result.result) {
    case ProcessResult::toggle_shape:
      state.full_shape = !state.full_shape;
      break;
    case ProcessResult::toggle_punct:
      // The punctuation shortcut also leaves English for Chinese mode, since Chinese punctuation
      // has no effect outside it. Under Caps Lock the mode is left alone.
      if (!state.caps_lock && !state.chinese_mode) {
        ascii.set_ascii_mode_from_switch(false);
        state.chinese_mode = true;
      }
      state.chinese_punct = !state.chinese_punct;
      break;
    case ProcessResult::switch_input_mode:
      // The mode is read back afterwards, because the engine stays where it was when it has no
      // dictionary for the other one.
      engine.switch_mode(engine.input_mode() == InputMode::pinyin ? InputMode::wubi
                                                                  : InputMode::pinyin);
      state.input_mode = engine.input_mode();
      break;
    case ProcessResult::toggle_english_style:
      state.english_words = !state.english_words;
      break;
    case ProcessResult::cycle_input_style:
      cycle_input_style(call.entry.runtime.get(), state);
      break;
    default:
      // A Caps Lock press or a tap of Shift has no case of its own and still has to be committed.
      if (!changed) return false;
  }
  commit_global_state(state);
  return true;
}

}  // namespace mivora
