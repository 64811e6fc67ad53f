#include "service/session_manager.h"

#include <algorithm>
#include <utility>

#include "engine/input/engine.h"
#include "platform/diagnostics.h"
#include "platform/query_trace.h"
#include "service/plugin_access.h"
#include "service/session_entry.h"
#include "service/session_worker.h"

namespace mivora {

SessionManager::SessionManager() = default;
SessionManager::~SessionManager() { stop_background_continuation(); }

bool SessionManager::initialize(const std::string& pinyin_dictionary,
                                const std::shared_ptr<const Config>& config) {
  if (!resources_.load(pinyin_dictionary, config)) return false;
  set_diagnostics_config(config->diagnostics);
  QueryTrace::set_enabled(config->diagnostics.trace_mode != DiagnosticTraceMode::off);
  reset_global_state(resources_.snapshot());
  return true;
}

uint32_t SessionManager::create_session(uint64_t capabilities) {
  const SharedResourceSnapshot snapshot = resources_.snapshot();
  auto entry = std::make_shared<SessionEntry>();
  if (!entry->engine.initialize(snapshot.runtime)) return 0;
  const int64_t deadline = query_deadline_ms_;
  if (deadline >= 0) entry->engine.query_deadline_ms = static_cast<int32_t>(deadline);
  entry->runtime = snapshot.runtime;
  entry->punctuation = snapshot.punctuation;
  entry->capabilities = capabilities & kClientCapabilityMask;
  entry->engine.set_voice_key_from_client(entry->can(kClientHandlesVoiceKey));
  entry->engine.set_partial_capability(entry->can(kClientTracksCandidates));
  entry->candidate_revision = entry->can(kClientTracksCandidates) ? 1 : 0;
  align_session_to_global(*entry);

  uint32_t session = 0;
  {
    std::lock_guard lock(sessions_mutex_);
    entry->last_used = Clock::now();
    session = next_session_++;
    sessions_[session] = entry;
  }
  // Whoever replaced the resources meanwhile did not know this session yet.
  std::lock_guard lock(entry->mutex);
  adopt_snapshot(*entry, resources_.snapshot(), false);
  return session;
}

void SessionManager::destroy_session(uint32_t session) {
  EntryPtr entry;
  {
    std::lock_guard lock(sessions_mutex_);
    const auto found = sessions_.find(session);
    if (found == sessions_.end()) return;
    entry = std::move(found->second);
    sessions_.erase(found);
  }
  std::lock_guard lock(entry->mutex);
  entry->engine.clear_composition();
  entry->closed = true;
  forget_plugin_jobs(session, *entry);
}

uint32_t SessionManager::cleanup_idle_sessions(uint32_t threshold_ms) {
  std::vector<uint32_t> idle;
  {
    std::lock_guard lock(sessions_mutex_);
    const Clock::time_point now = Clock::now();
    for (const auto& [session, entry] : sessions_) {
      using std::chrono::milliseconds;
      const auto unused = std::chrono::duration_cast<milliseconds>(now - entry->last_used);
      if (unused > milliseconds(threshold_ms)) idle.push_back(session);
    }
  }
  for (const uint32_t session : idle) destroy_session(session);
  return static_cast<uint32_t>(idle.size());
}

SessionManager::EntryPtr SessionManager::lookup_session(uint32_t session) {
  std::lock_guard lock(sessions_mutex_);
  const auto found = sessions_.find(session);
  if (found == sessions_.end()) return nullptr;
  found->second->last_used = Clock::now();
  return found->second;
}

std::vector<std::pair<uint32_t, SessionManager::EntryPtr>> SessionManager::all_sessions() const {
  std::lock_guard lock(sessions_mutex_);
  return {sessions_.begin(), sessions_.end()};
}

void SessionManager::adopt_snapshot(SessionEntry& entry, const SharedResourceSnapshot& snapshot,
                                    bool remade) {
  if (!remade && snapshot.runtime == entry.runtime && snapshot.punctuation == entry.punctuation) {
    return;
  }
  const CandidateStateToken before = candidate_state(entry);
  apply_resource_snapshot(entry, snapshot);
  align_session_to_global(entry);
  advance_candidate_revision(entry, before, remade);
}

void SessionManager::remake_candidates() {
  for (const auto& [session, shared] : all_sessions()) {
    const LockedSession entry(shared);
    if (!entry) continue;
    entry->engine.clear_query_cache();
    adopt_snapshot(*entry, resources_.snapshot(), true);
  }
}

uint64_t SessionManager::client_capabilities(uint32_t session) {
  const LockedSession entry(lookup_session(session));
  return entry ? entry->capabilities : 0;
}

bool SessionManager::set_voice_capture(uint32_t session, bool capturing) {
  const LockedSession entry(lookup_session(session));
  if (entry) entry->engine.voice_capture_active = capturing;
  return static_cast<bool>(entry);
}

std::shared_ptr<const PunctMapping> SessionManager::punctuation_table() const {
  return resources_.snapshot().punctuation;
}

bool SessionManager::set_input_target(uint32_t session, const std::string& app,
                                      const std::string& window_title) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return false;
  entry->app = app;
  entry->window_title = window_title;
  return true;
}

bool SessionManager::set_context(uint32_t session, const std::string& text_before_caret,
                                 uint32_t flags) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return false;
  if (flags != 0) {
    entry->private_input = flags & kPrivateField;
    entry->context_known = true;
  }
  entry->engine.set_private_input(entry->private_input);
  if (flags & kTextRead) {
    entry->engine.set_text_before_caret(text_before_caret);
  } else if (flags & kNewInputBox) {
    entry->engine.clear_vexa_context();
  }
  update_plugin_access(*entry);
  if (entry->private_input) forget_plugin_jobs(session, *entry);
  return true;
}

// Steps of one session, in its lock

CandidateStateToken candidate_state(const SessionEntry& entry) {
  const Context& context = entry.engine.context();
  return {context.composition.revision, presentation_page(context.translation),
          context.composition.is_composing()};
}

void raise_candidate_revision(SessionEntry& entry) {
  if (entry.candidate_revision != 0 && entry.candidate_revision != UINT64_MAX) {
    ++entry.candidate_revision;
  }
}

void advance_candidate_revision(SessionEntry& entry, const CandidateStateToken& before,
                                bool force_if_composing) {
  if (entry.candidate_revision == 0) return;
  if ((force_if_composing && before.composing) || candidate_state(entry) != before) {
    raise_candidate_revision(entry);
  }
}

void apply_resource_snapshot(SessionEntry& entry, const SharedResourceSnapshot& snapshot) {
  if (snapshot.runtime && snapshot.runtime != entry.runtime) {
    entry.engine.apply_runtime_state(snapshot.runtime, true);
    entry.runtime = snapshot.runtime;
    const auto mode = static_cast<uint32_t>(entry.engine.input_mode());
    if (std::exchange(entry.status.input_mode, mode) != mode) ++entry.status.revision;
  }
  entry.punctuation = snapshot.punctuation;
}

void clear_next_words(SessionEntry& entry) {
  if (!entry.next_words.empty()) raise_candidate_revision(entry);
  entry.next_words.clear();
  entry.next_word_highlight = -1;
  ++entry.next_words_generation;
}

ProcessKeyResult invalid_session_result() {
  ProcessKeyResult result;
  result.status = IPCStatus::invalid_session;
  result.result = ProcessResult::rejected;
  return result;
}

}  // namespace mivora
