// The visible modes, which are the same in all sessions: how they change, reach a
// session, and last until the next start.

#include <utility>

#include "engine/input/engine.h"
#include "engine/spelling/pinyin_schemes.h"
#include "engine/spelling/shuangpin_pack_info.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/problem_log.h"
#include "service/session_entry.h"
#include "service/session_manager.h"

namespace mivora {
namespace {

using nlohmann::json;

// Keeps one set of modes for all sessions and brings each session in line with it. A change starts
// from a snapshot, edits it and commits just the fields that were edited; align_session_to_global
// then carries the outcome into the session's engine and status. Chinese mode, shape and
// punctuation are saved in input_state.json when a flag says they changed. Input style and English
// word mode go out as settings patches instead, noted so that their echo can be recognized.
constexpr uint64_t kMaxStateBytes = 65536;
constexpr std::chrono::seconds kEchoTime{2};

void read_flag(const json& state, const char* name, bool* flag) {
  const auto found = state.find(name);
  if (found != state.end() && found->is_boolean()) *flag = *found;
}

uint32_t layout_index(const EngineRuntimeState& runtime) {
  return shuangpin_scheme_index(runtime.shuangpin ? runtime.shuangpin->name()
                                                  : runtime.config.shuangpin_scheme);
}

}  // namespace

const char* style_text(InputMode mode, PinyinStyle style) {
  if (mode == InputMode::wubi) return "wubi";
  return style == PinyinStyle::shuangpin ? "shuangpin" : "full";
}

// Settings first, then the saved file on top, so the three saved flags win over the settings. With
// no file to read, must_save stays true and the next save_input_state writes one.
void SessionManager::reset_global_state(const SharedResourceSnapshot& snapshot) {
  Modes modes;
  if (snapshot.runtime) {
    const Config& config = snapshot.runtime->config;
    modes.input_mode = config.input_mode;
    modes.pinyin_style = config.pinyin_style;
    modes.english_words = config.english.word_mode;
    modes.full_shape = config.full_shape;
    modes.chinese_punct = config.chinese_punct;
  }
  std::string text;
  bool must_save = true;
  if (kolva::platform::read_file(user_data_path("input_state.json"), kMaxStateBytes, &text)) {
    // With exceptions turned off, broken text gives a discarded value in place of a throw. The
    // defaults then stay, and must_save makes the next save replace the file.
    const json state = json::parse(text, nullptr, false);
    must_save = state.is_discarded();
    if (must_save) {
      log_problem("input_state", "input_state.json is not valid JSON; defaults used");
    } else if (state.is_object()) {
      read_flag(state, "chinese_mode", &modes.chinese_mode);
      read_flag(state, "chinese_punct", &modes.chinese_punct);
      read_flag(state, "full_shape", &modes.full_shape);
    }
  }
  std::lock_guard lock(state_mutex_);
  modes_ = modes;
  input_state_dirty_ = must_save;
}

bool SessionManager::save_input_state() {
  Modes modes;
  {
    std::lock_guard lock(state_mutex_);
    // The flag is cleared before the write and under the same lock as the copy. A change that
    // comes during the write sets it again, and the next call saves it.
    if (!std::exchange(input_state_dirty_, false)) return true;
    modes = modes_;
  }
  const json state = {{"chinese_mode", modes.chinese_mode},
                      {"chinese_punct", modes.chinese_punct},
                      {"full_shape", modes.full_shape}};
  if (kolva::platform::write_file_atomically(user_data_path("input_state.json"), state.dump(4))) {
    return true;
  }
  std::lock_guard lock(state_mutex_);
  input_state_dirty_ = true;
  return false;
}

SessionManager::GlobalVisibleState SessionManager::snapshot_global_state() const {
  std::lock_guard lock(state_mutex_);
  return {modes_, modes_};
}

// Merges field by field, since other sessions may have committed after the snapshot. If one
// session read full_shape as false and set it to true while another turned chinese_mode off, only
// full_shape is written here and the other change survives.
void SessionManager::commit_global_state(const GlobalVisibleState& state) {
  std::lock_guard lock(state_mutex_);
  const Modes before = modes_;
  const auto take = [&](auto Modes::*field) {
    if (state.*field != state.base.*field) modes_.*field = state.*field;
  };
  take(&Modes::caps_lock);
  take(&Modes::input_mode);
  take(&Modes::english_words);
  take(&Modes::pinyin_style);
  take(&Modes::chinese_mode);
  take(&Modes::full_shape);
  take(&Modes::chinese_punct);
  // Compared with what modes_ held, not with the snapshot, so a value that is already there asks
  // for no save. `|=` keeps an earlier change that is still unsaved. The other four modes are not
  // in the file and do not count.
  input_state_dirty_ |= modes_.chinese_mode != before.chinese_mode ||
                        modes_.full_shape != before.full_shape ||
                        modes_.chinese_punct != before.chinese_punct;
}

void SessionManager::align_session_to_global(SessionEntry& entry) {
  GlobalVisibleState state = snapshot_global_state();
  Engine& engine = entry.engine;
  engine.set_pinyin_style(state.pinyin_style);
  engine.switch_mode(state.input_mode);
  AsciiComposer& ascii = engine.ascii_composer();
  // A temporary switch to ASCII is left alone while the global mode is Chinese, or the align at
  // the next key would end it. Once the global mode is not Chinese, the lasting switch takes over.
  if (!ascii.temporary || !state.chinese_mode) {
    ascii.set_ascii_mode_from_switch(!state.chinese_mode);
  }
  ascii.apply_caps_lock_overlay(state.caps_lock, engine.context());
  engine.english_word_mode = state.english_words;
  if (engine.input_mode() != state.input_mode) {  // no dictionary for it
    // The engine kept another mode, so that one becomes the global mode; otherwise each align
    // would ask again for one it cannot have. Only input_mode differs from the base, so the commit
    // touches nothing else.
    state.input_mode = engine.input_mode();
    commit_global_state(state);
  }

  ImeStatus status = entry.status;
  status.input_mode = static_cast<uint32_t>(engine.input_mode());
  // Caps Lock hides Chinese mode in the flags without changing chinese_mode itself, so the flag
  // returns when Caps Lock goes off. The last two values are numbers shifted into place, not
  // single flags.
  status.flags = (state.chinese_mode && !state.caps_lock ? kStatusChinese : 0u) |
                 (state.caps_lock ? kStatusCapsLock : 0u) |
                 (state.full_shape ? kStatusFullShape : 0u) |
                 (state.chinese_punct ? kStatusChinesePunct : 0u) |
                 (state.english_words ? kStatusEnglishWords : 0u) |
                 static_cast<uint32_t>(state.pinyin_style) << kStatusPinyinStyleShift |
                 layout_index(*entry.runtime) << kStatusLayoutShift;
  if (status == entry.status) return;
  // The shape of letters does not matter to the words that may come next.
  const bool other_words = ((status.flags ^ entry.status.flags) & ~kStatusFullShape) != 0 ||
                           status.input_mode != entry.status.input_mode;
  ++status.revision;
  entry.status = status;
  if (other_words) clear_next_words(entry);
}

// The common path of the mode calls: lock the session, edit a snapshot, commit, align, then
// advance the candidate revision against the state from before. `change` runs without state_mutex_
// held. An empty one skips the commit and just brings the session up to date, as get_ime_status
// does.
StatusResult SessionManager::change_modes(
    uint32_t session, const std::function<void(SessionEntry&, Modes&)>& change) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return {IPCStatus::invalid_session, {}};
  const CandidateStateToken before = candidate_state(*entry);
  if (change) {
    GlobalVisibleState state = snapshot_global_state();
    change(*entry, state);
    commit_global_state(state);
  }
  align_session_to_global(*entry);
  advance_candidate_revision(*entry, before);
  return {IPCStatus::ok, entry->status};
}

StatusResult SessionManager::get_ime_status(uint32_t session) {
  return change_modes(session, nullptr);
}

StatusResult SessionManager::toggle_chinese(uint32_t session) {
  return change_modes(
      session, [](SessionEntry&, Modes& modes) { modes.chinese_mode = !modes.chinese_mode; });
}

StatusResult SessionManager::toggle_shape(uint32_t session) {
  return change_modes(session,
                      [](SessionEntry&, Modes& modes) { modes.full_shape = !modes.full_shape; });
}

StatusResult SessionManager::toggle_punct(uint32_t session) {
  return change_modes(
      session, [](SessionEntry&, Modes& modes) { modes.chinese_punct = !modes.chinese_punct; });
}

StatusResult SessionManager::sync_caps_lock(uint32_t session, bool on) {
  return change_modes(session, [on](SessionEntry&, Modes& modes) { modes.caps_lock = on; });
}

IPCStatus SessionManager::sync_ascii_mode(uint32_t session, bool ascii) {
  return change_modes(session,
                      [ascii](SessionEntry&, Modes& modes) { modes.chinese_mode = !ascii; })
      .status;
}

StatusResult SessionManager::switch_input_mode(uint32_t session, InputMode mode) {
  const StatusResult result = change_modes(session, [mode](SessionEntry& entry, Modes& modes) {
    // The engine may stay in its old mode when it has no dictionary for the new one, so the mode
    // is read back from it and not taken from the argument.
    entry.engine.switch_mode(mode);
    modes.input_mode = entry.engine.input_mode();
  });
  if (result.status == IPCStatus::ok) persist_input_style();
  return result;
}

StatusResult SessionManager::set_pinyin_style(uint32_t session, PinyinStyle style) {
  bool changed = false;
  const StatusResult result = change_modes(session, [&](SessionEntry&, Modes& modes) {
    changed = std::exchange(modes.pinyin_style, style) != style;
  });
  if (changed) persist_input_style();
  return result;
}

StatusResult SessionManager::set_english_style(uint32_t session, bool on) {
  bool changed = false;
  const StatusResult result = change_modes(session, [&](SessionEntry&, Modes& modes) {
    changed = std::exchange(modes.english_words, on) != on;
  });
  if (changed) persist_english_word_mode(on);
  return result;
}

ProcessKeyResult SessionManager::set_chinese_mode(uint32_t session, bool chinese) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return invalid_session_result();
  const CandidateStateToken before = candidate_state(*entry);
  ProcessKeyResult result;
  GlobalVisibleState state = snapshot_global_state();
  // The letters typed so far are committed before the new mode reaches the engine. When the mode
  // is the one already set, the composition goes on.
  if (state.chinese_mode != chinese && entry->composing()) {
    result.commit_text = entry->engine.commit_raw_composition();
    result.result = ProcessResult::committed;
  }
  clear_next_words(*entry);
  state.chinese_mode = chinese;
  commit_global_state(state);
  align_session_to_global(*entry);
  advance_candidate_revision(*entry, before);
  fill_session_presentation(*entry, result);
  return result;
}

// One step of the round full pinyin, wubi, shuangpin, full pinyin, leaving out what is not loaded.
// Without a wubi dictionary it goes from full to shuangpin and back; with neither, or a null
// runtime, full stays full.
void SessionManager::cycle_input_style(const EngineRuntimeState* runtime, Modes& modes) {
  const bool wubi = modes.input_mode == InputMode::wubi;
  const bool full = !wubi && modes.pinyin_style == PinyinStyle::full;
  if (full && runtime && runtime->wubi_dict) {
    modes.input_mode = InputMode::wubi;
    return;
  }
  const bool to_shuangpin = (full || wubi) && runtime && runtime->shuangpin;
  modes.input_mode = InputMode::pinyin;
  modes.pinyin_style = to_shuangpin ? PinyinStyle::shuangpin : PinyinStyle::full;
}

SchemeNames SessionManager::loaded_scheme_names() const {
  const std::shared_ptr<const EngineRuntimeState> runtime = resources_.snapshot().runtime;
  if (!runtime || !runtime->shuangpin) return {};
  const std::shared_ptr<const ShuangpinPackInfo>& pack = runtime->shuangpin->pack_info();
  if (!pack || !pack->ref.imported) return {};
  return {pack->menu_name, pack->menu_name_en};
}

// The modes that are settings

void SessionManager::send_patch(const json& patch) {
  // The handler is copied under the lock and called outside it, so one that is slow, or that sets
  // another handler, does not block on this mutex. With none set, the patch is dropped.
  PatchHandler handler;
  {
    std::lock_guard lock(background_mutex_);
    handler = patch_handler_;
  }
  if (handler) handler(patch.dump());
}

void SessionManager::set_config_patch_handler(PatchHandler handler) {
  std::lock_guard lock(background_mutex_);
  patch_handler_ = std::move(handler);
}

void SessionManager::persist_input_style() {
  std::string style;
  {
    std::lock_guard lock(state_mutex_);
    style = style_text(modes_.input_mode, modes_.pinyin_style);
    const std::shared_ptr<const EngineRuntimeState> runtime = resources_.snapshot().runtime;
    note_own_patch(
        style_patches_, style,
        runtime ? style_text(runtime->config.input_mode, runtime->config.pinyin_style) : style);
  }
  send_patch({{"engine",
               {{"input_style", style}, {"input_mode", nullptr}, {"pinyin_initials", nullptr}}}});
}

void SessionManager::persist_english_word_mode(bool on) {
  {
    std::lock_guard lock(state_mutex_);
    const std::shared_ptr<const EngineRuntimeState> runtime = resources_.snapshot().runtime;
    const bool known = runtime ? runtime->config.english.word_mode : on;
    note_own_patch(english_patches_, on ? "1" : "0", known ? "1" : "0");
  }
  send_patch({{"english", {{"word_mode", on}}}});
}

void SessionManager::drop_legacy_initial_state() { send_patch({{"initial_state", nullptr}}); }

// A value that the settings have already, or will soon, brings no echo.
void SessionManager::note_own_patch(OwnPatches& patches, const std::string& value,
                                    const std::string& in_settings) {
  forget_old_patches(patches);
  // The last patch still waiting tells what the settings will hold. With "full" in the settings
  // and "wubi" waiting, a new "full" is noted and a second "wubi" is not.
  const std::string& known = patches.empty() ? in_settings : patches.back().value;
  if (known != value) patches.push_back({value, Clock::now()});
}

// Patches noted before the match go with it, since a later value has overtaken them: with "wubi"
// and "shuangpin" waiting, an echo of "shuangpin" clears both. A value that matches none empties
// the queue and returns false.
bool SessionManager::take_own_patch(OwnPatches& patches, const std::string& value) {
  forget_old_patches(patches);
  while (!patches.empty()) {
    const bool found = patches.front().value == value;
    patches.pop_front();
    if (found) return true;
  }
  return false;
}

void SessionManager::forget_old_patches(OwnPatches& patches) {
  // Patches are noted in order of time, so the oldest is in front and the loop can stop at the
  // first that is still young enough.
  const Clock::time_point now = Clock::now();
  while (!patches.empty() && now - patches.front().noted > kEchoTime) patches.pop_front();
}

}  // namespace mivora
