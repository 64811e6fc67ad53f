// New settings and new dictionary files, while people type.

#include <cerrno>
#include <utility>

#include "platform/diagnostics.h"
#include "platform/problem_log.h"
#include "platform/query_trace.h"
#include "service/plugin_access.h"
#include "service/session_entry.h"
#include "service/session_manager.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

// A change to any of these makes the next words held by a session out of date. A change to the
// diagnostics alone, for example, leaves them in place.
bool changes_next_words(const Config& a, const Config& b) {
  return a.page_size != b.page_size || a.shuangpin_scheme != b.shuangpin_scheme ||
         a.vexa.enable != b.vexa.enable || a.vexa.next_words != b.vexa.next_words ||
         a.plugins.enable != b.plugins.enable || a.plugins.next != b.plugins.next;
}

}  // namespace

// First half of a change of settings: apply_config commits what was prepared here, and
// cancel_prepared_config drops it. The error may be null and is set to 0 on success.
bool SessionManager::prepare_config(const std::shared_ptr<const Config>& config, uint64_t* error) {
  std::lock_guard operation(operations_mutex_);
  const bool prepared = resources_.prepare_config(config);
  if (error) *error = prepared ? 0 : EILSEQ;
  return prepared;
}

void SessionManager::cancel_prepared_config() {
  std::lock_guard operation(operations_mutex_);
  resources_.cancel_prepared_config();
}

// Commits the settings and hands the new snapshot to the open sessions, all under the operations
// lock, so that no reload comes in between.
bool SessionManager::apply_config(const std::shared_ptr<const Config>& config) {
  if (!config) return false;
  std::lock_guard operation(operations_mutex_);
  // Taken before the commit; afterwards the comparisons below would see the new settings on both
  // sides.
  const std::shared_ptr<const EngineRuntimeState> old = resources_.snapshot().runtime;
  // Dictionaries may have been reloaded since these settings were prepared.
  if (!resources_.commit_prepared_config(config) &&
      !(resources_.prepare_config(config) && resources_.commit_prepared_config(config))) {
    log_problem("config", "the prepared settings could not be applied");
    return false;
  }
  // Reached only after a successful commit, so refused settings leave tracing, reranking and
  // plugins as they were.
  set_diagnostics_config(config->diagnostics);
  QueryTrace::set_enabled(config->diagnostics.trace_mode != DiagnosticTraceMode::off);
  VexaRerank::instance().configure(*config);
  if (rank_ranking_) rank_ranking_->follow(config->plugins);
  if (compose_ranking_) compose_ranking_->follow(config->plugins);

  const SharedResourceSnapshot snapshot = resources_.snapshot();
  follow_settings(old->config, snapshot.runtime->config);
  const bool drop_next_words = changes_next_words(old->config, snapshot.runtime->config);
  for (const auto& [session, shared] : all_sessions()) {
    const LockedSession entry(shared);
    // A session may have ended since the list was made. Each one is locked only for its own turn.
    if (!entry) continue;
    adopt_snapshot(*entry, snapshot, true);
    if (drop_next_words) clear_next_words(*entry);
  }
  return true;
}

// Modes that somebody changed in the settings file. What comes back of our own
// patches is known already, and may be older than what the user did since.
void SessionManager::follow_settings(const Config& before, const Config& now) {
  GlobalVisibleState state = snapshot_global_state();
  {
    std::lock_guard lock(state_mutex_);
    const bool mode = before.input_mode != now.input_mode;
    const bool style = before.pinyin_style != now.pinyin_style;
    // The patches are looked up only if a value differs. If the user switches on and off quickly,
    // the late echo of "on" matches an own patch and does not switch it on again.
    if ((mode || style) &&
        !take_own_patch(style_patches_, style_text(now.input_mode, now.pinyin_style))) {
      if (mode) state.input_mode = now.input_mode;
      if (style) state.pinyin_style = now.pinyin_style;
    }
    // Handled apart from the modes above, so an echo of one does not hide a real change of the
    // other.
    if (before.english.word_mode != now.english.word_mode &&
        !take_own_patch(english_patches_, now.english.word_mode ? "1" : "0")) {
      state.english_words = now.english.word_mode;
    }
  }
  // Called once the state lock is released, with both changes in one state.
  commit_global_state(state);
}

// If the reload fails, the sessions are left with the snapshot they have.
IPCStatus SessionManager::reload_dictionaries() {
  std::lock_guard operation(operations_mutex_);
  if (!resources_.reload_dictionaries()) return IPCStatus::not_initialized;
  const SharedResourceSnapshot snapshot = resources_.snapshot();
  for (const auto& [session, shared] : all_sessions()) {
    const LockedSession entry(shared);
    if (entry) adopt_snapshot(*entry, snapshot, true);
  }
  return IPCStatus::ok;
}

// Takes the same lock as the other changes, but passes no new snapshot to the sessions.
bool SessionManager::reload_punctuation(const std::string& path) {
  std::lock_guard operation(operations_mutex_);
  return resources_.load_punctuation(path);
}

}  // namespace mivora
