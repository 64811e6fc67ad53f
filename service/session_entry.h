#pragma once

// One session of the SessionManager, and the small steps that its source files
// share. Every function here expects the session's lock to be held.

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/input/engine.h"
#include "engine/input/punctuation_table.h"
#include "service/input_record.h"
#include "service/process_key_result.h"
#include "service/session_manager.h"
#include "service/shared_resources.h"

namespace mivora {

struct SessionEntry {
  std::mutex mutex;  // held for every operation on the session; guards all but `last_used`
  std::chrono::steady_clock::time_point last_used;  // guarded by the map's mutex

  Engine engine;
  std::shared_ptr<const EngineRuntimeState> runtime;  // that the engine runs on; never null
  std::shared_ptr<const PunctMapping> punctuation;
  ImeStatus status;
  bool closed = false;  // has left the map
  uint64_t capabilities = 0;
  uint64_t candidate_revision = 0;  // of what the client shows; 0: it does not track it

  // The text field
  std::string app;
  std::string window_title;
  bool context_known = false;  // the client told whether the field is private
  bool private_input = false;
  bool plugins_allowed = false;

  // Words offered after a commit, while nothing is composed
  std::vector<std::string> next_words;
  std::string next_words_language;     // "zh" or "en"
  uint64_t next_words_generation = 0;  // an answer counts only for its own generation
  int32_t next_word_highlight = -1;

  uint64_t translated_view = 0;   // of the grid whose row the translator was asked for
  std::string continuation_text;  // key of a background result that waits for a refresh
  int32_t rank_refreshes = 0;     // plugin jobs that refreshes started since the last key
  std::optional<OpenInputRecord> input_record;
  std::string pending_notice;  // of a failed load, shown in this composition
  std::string shown_notice;    // and what an earlier composition already showed

  const Config& config() const { return runtime->config; }
  bool can(ClientCapability capability) const { return capabilities & capability; }
  bool composing() const { return engine.context().composition.is_composing(); }
};

// A session found and locked; false when there is none.
class LockedSession {
 public:
  explicit LockedSession(std::shared_ptr<SessionEntry> entry) : entry_(std::move(entry)) {
    if (!entry_) return;
    lock_ = std::unique_lock(entry_->mutex);
    if (entry_->closed) lock_.unlock();
  }
  explicit operator bool() const { return lock_.owns_lock(); }
  SessionEntry& operator*() const { return *entry_; }
  SessionEntry* operator->() const { return entry_.get(); }

 private:
  std::shared_ptr<SessionEntry> entry_;
  std::unique_lock<std::mutex> lock_;
};

// What the client can see of the candidates. Taken before an operation, to find
// out afterwards whether the operation changed it.
struct CandidateStateToken {
  uint64_t composition_revision = 0;
  CandidatePresentationPage page;
  bool composing = false;

  bool operator==(const CandidateStateToken&) const = default;
};

CandidateStateToken candidate_state(const SessionEntry& entry);
void raise_candidate_revision(SessionEntry& entry);
// `force_if_composing`: the candidates were made anew, even if they look the same.
void advance_candidate_revision(SessionEntry& entry, const CandidateStateToken& before,
                                bool force_if_composing = false);

void apply_resource_snapshot(SessionEntry& entry, const SharedResourceSnapshot& snapshot);
void clear_next_words(SessionEntry& entry);  // and drops the answers under way

// "full", "shuangpin" or "wubi", as the settings say it.
const char* style_text(InputMode mode, PinyinStyle style);

// From the status word alone: no punctuation table, no caret.
OutputOptions plain_output_options(const SessionEntry& entry);

CandidatePresentationPage presentation_page(const TranslationResult& page);
void fill_session_presentation(SessionEntry& entry, ProcessKeyResult& result);
void fill_next_words_presentation(const SessionEntry& entry, ProcessKeyResult& result);

ProcessKeyResult invalid_session_result();

}  // namespace mivora
