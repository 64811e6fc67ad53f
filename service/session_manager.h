#pragma once

// All typing sessions of the process, and what they share: dictionaries, settings
// and the visible modes (Chinese or English, shapes, punctuation, input style).
// A session is known by its number; a number is never used twice.
//
// Any thread may call. Locks are taken in this order, and none is taken while one
// further down is held: operations, session map, one session, then the leaves
// (global state, resources, background work). Of the leaves only the global state
// may be held while another one, the resources, is taken. Slow work never runs
// under a lock that a key press takes.
//
// One source file for each task: session_manager.cpp (sessions and modes), and
// key_dispatch.cpp, selection.cpp, presentation.cpp, input_state.cpp,
// config_apply.cpp, next_words.cpp, continuation.cpp and plugin_access.cpp.
// The user's words and choices are the business of UserData.

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/config/input_mode.h"
#include "engine/config/model_providers.h"
#include "service/process_key_result.h"
#include "service/shared_resources.h"
#include "service/user_data.h"

namespace mivora {

class SessionWorker;
struct CandidateStateToken;
struct SessionEntry;
namespace plugin {
class RankingClient;
}

// What the client of a session can do.
enum ClientCapability : uint64_t {
  kClientTracksCandidates = 0x1,   // passes the candidate revision back with a choice
  kClientStructuredPreedit = 0x2,  // syllable boundaries and the focused range
  kClientBackgroundResults = 0x4,  // candidates may change later; plugins may rank
  kClientVoice = 0x8,
  kClientHandlesVoiceKey = 0x10,
  kClientNextWords = 0x20,
  kClientAuxSuffix = 0x40,  // shows the aux code in the preedit
  kClientExpandedPanel = 0x100,
  kClientNextWordHighlight = 0x200,  // arrow keys move through next words
  kClientCapabilityMask = 0x3FF,
};

struct SchemeNames {
  std::string chinese;
  std::string english;
};

class SessionManager {
 public:
  // Tells the client of one session that its candidates changed; may be empty.
  using Notifier = std::function<void()>;
  using NotifierFactory = std::function<Notifier(uint32_t session)>;
  using PatchHandler = std::function<void(const std::string& patch)>;
  // In place of the next-word model: (context, language, count).
  using NextWordsSource =
      std::function<std::vector<std::string>(const std::string&, const std::string&, size_t)>;

  // The same from a plugin: nothing when it doesn't answer.
  using PluginNextWords = std::function<std::optional<std::vector<std::string>>(
      const std::string& context, const std::string& language, size_t count,
      double min_probability)>;

  SessionManager();
  ~SessionManager();
  SessionManager(const SessionManager&) = delete;
  SessionManager& operator=(const SessionManager&) = delete;

  // Once, before the first session. False when a dictionary does not load.
  bool initialize(const std::string& pinyin_dictionary,
                  const std::shared_ptr<const Config>& config);
  void set_query_deadline(int64_t ms) { query_deadline_ms_ = ms; }  // for later sessions

  uint32_t create_session(uint64_t capabilities);  // 0 on failure
  void destroy_session(uint32_t session);
  uint32_t cleanup_idle_sessions(uint32_t threshold_ms);  // how many it ended

  // Keys and choices. A session that is unknown answers `invalid_session`.
  ProcessKeyResult process_key(uint32_t session, const KeyEvent& key, uint32_t visible_count,
                               const CaretText& caret, bool expanded_supported,
                               bool window_visible);
  // `index` counts within the page, or with `global` in the whole candidate list.
  // `revision` is that of the candidates which the user saw.
  ProcessKeyResult select_candidate(uint32_t session, int32_t index, uint64_t revision,
                                    bool global);
  ProcessKeyResult commit_composition(uint32_t session);
  ProcessKeyResult clear_composition(uint32_t session);
  ProcessKeyResult focus_in(uint32_t session);
  ProcessKeyResult focus_out(uint32_t session);
  ProcessKeyResult refresh_candidates(uint32_t session);
  ProcessKeyResult expanded_panel_action(uint32_t session, ExpandedPanelAction action,
                                         uint32_t visible_count, bool expanded_supported);
  bool expanded_candidate_view(uint32_t session, ExpandedCandidateView* view);

  // Modes. They are the same in all sessions.
  StatusResult get_ime_status(uint32_t session);
  StatusResult toggle_chinese(uint32_t session);
  ProcessKeyResult set_chinese_mode(uint32_t session, bool chinese);
  StatusResult toggle_shape(uint32_t session);
  StatusResult toggle_punct(uint32_t session);
  StatusResult switch_input_mode(uint32_t session, InputMode mode);
  StatusResult set_english_style(uint32_t session, bool on);
  StatusResult set_pinyin_style(uint32_t session, PinyinStyle style);
  IPCStatus sync_ascii_mode(uint32_t session, bool ascii);
  StatusResult sync_caps_lock(uint32_t session, bool on);
  SchemeNames loaded_scheme_names() const;  // of an imported shuangpin layout
  bool save_input_state();
  // Modes once lay in the user's settings; "input_state.json" has them now.
  void drop_legacy_initial_state();

  // What a session knows of its text field
  enum ContextFlag : uint32_t { kTextRead = 1, kNewInputBox = 2, kPrivateField = 4 };
  bool set_context(uint32_t session, const std::string& text_before_caret, uint32_t flags);
  bool set_input_target(uint32_t session, const std::string& app, const std::string& window_title);
  uint64_t client_capabilities(uint32_t session);

  // Voice input
  bool set_voice_capture(uint32_t session, bool capturing);
  std::shared_ptr<const PunctMapping> punctuation_table() const;

  // Settings and data files, from the thread that noticed the change
  bool prepare_config(const std::shared_ptr<const Config>& config, uint64_t* error);
  void cancel_prepared_config();
  bool apply_config(const std::shared_ptr<const Config>& config);
  void set_config_patch_handler(PatchHandler handler);
  IPCStatus reload_dictionaries();
  bool reload_punctuation(const std::string& path);

  UserData& user_data() { return user_data_; }

  // Background results
  void start_background_continuation(NotifierFactory factory);
  void stop_background_continuation();
  void set_next_words_source(NextWordsSource source);

  // Plugins
  // Before the background work starts; either may be null.
  void set_plugin_rankings(std::unique_ptr<plugin::RankingClient> rank,
                           std::unique_ptr<plugin::RankingClient> compose);
  void set_plugin_next_words(PluginNextWords source) { plugin_next_words_ = std::move(source); }
  bool set_plugins_allowed(uint32_t session, bool allowed);
  bool voice_plugin_allowed(uint32_t session);
  void plugins_reconfigured();
  ProviderInfo provider_info(ModelScenario scenario) const;

 private:
  friend class SessionManagerTest;
  using EntryPtr = std::shared_ptr<SessionEntry>;
  using Clock = std::chrono::steady_clock;

  struct Modes {
    bool caps_lock = false;
    InputMode input_mode = InputMode::pinyin;
    bool english_words = true;
    PinyinStyle pinyin_style = PinyinStyle::full;
    bool chinese_mode = true;
    bool full_shape = false;
    bool chinese_punct = true;
  };
  // A copy to work on, with the values that it was taken from: only what the work
  // changed is written back, so that no change of another session is lost.
  struct GlobalVisibleState : Modes {
    Modes base;
  };
  // A settings change that this manager sent out, to know its echo.
  struct OwnPatch {
    std::string value;
    Clock::time_point noted;
  };
  using OwnPatches = std::deque<OwnPatch>;

  struct KeyCall;  // one key on its way through `process_key`

  // Sessions
  EntryPtr lookup_session(uint32_t session);  // and notes its use
  std::vector<std::pair<uint32_t, EntryPtr>> all_sessions() const;
  // `remade`: candidates were made anew, so that the client must not trust its own.
  void adopt_snapshot(SessionEntry& entry, const SharedResourceSnapshot& snapshot, bool remade);
  void remake_candidates();  // in all sessions, after the user's words changed

  // Modes
  void reset_global_state(const SharedResourceSnapshot& snapshot);
  void align_session_to_global(SessionEntry& entry);
  void align_and_advance(SessionEntry& entry);
  GlobalVisibleState snapshot_global_state() const;
  void commit_global_state(const GlobalVisibleState& state);
  static void cycle_input_style(const EngineRuntimeState* runtime, Modes& modes);
  StatusResult change_modes(uint32_t session,
                            const std::function<void(SessionEntry&, Modes&)>& change);
  void persist_input_style();
  void persist_english_word_mode(bool on);
  void follow_settings(const Config& before, const Config& now);
  void send_patch(const nlohmann::json& patch);
  static void note_own_patch(OwnPatches& patches, const std::string& value,
                             const std::string& in_settings);
  static bool take_own_patch(OwnPatches& patches, const std::string& value);
  static void forget_old_patches(OwnPatches& patches);

  // Keys
  bool process_next_word_key(KeyCall& call);
  ProcessResult commit_requested_translation(SessionEntry& entry);
  bool follow_key_result(KeyCall& call);

  // Background work; the session's lock is held
  void schedule_continuation(uint32_t session, SessionEntry& entry);
  bool schedule_plugin_rank(uint32_t session, SessionEntry& entry);
  void schedule_next_words(uint32_t session, SessionEntry& entry, const std::string& language,
                           const std::string& committed);
  ProcessKeyResult commit_next_word(uint32_t session, SessionEntry& entry, size_t index,
                                    bool translated, const OutputOptions& options);
  // Not held
  void continuation_done(uint32_t session, const std::string& key);
  void next_words_done(uint32_t session, uint64_t sequence, std::vector<std::string> words);
  Notifier notifier_for(uint32_t session) const;

  // Plugins
  static bool external_provider_allowed(const SessionEntry& entry);
  void update_plugin_access(SessionEntry& entry);
  void forget_plugin_jobs(uint32_t session, SessionEntry& entry);

  SharedResources resources_;
  std::atomic<int64_t> query_deadline_ms_{-1};  // negative: the engine's own

  std::mutex operations_mutex_;  // one change of settings, dictionaries or user data at a time
  UserData user_data_{resources_, operations_mutex_, [this] { remake_candidates(); }};

  mutable std::mutex sessions_mutex_;  // guards the map, its ids and the times of last use
  std::unordered_map<uint32_t, EntryPtr> sessions_;
  uint32_t next_session_ = 1;

  mutable std::mutex state_mutex_;  // guards the modes and the own patches
  Modes modes_;
  bool input_state_dirty_ = false;  // input_state.json lacks a change
  OwnPatches style_patches_;
  OwnPatches english_patches_;

  mutable std::mutex background_mutex_;  // guards the next seven; workers end outside it
  PatchHandler patch_handler_;
  NotifierFactory notifier_factory_;
  NextWordsSource next_words_source_;
  PluginNextWords plugin_next_words_;  // set before the background work starts
  std::unique_ptr<SessionWorker> continuation_worker_;
  std::unique_ptr<SessionWorker> next_words_worker_;
  std::unique_ptr<SessionWorker> rank_worker_;
  std::unique_ptr<SessionWorker> compose_worker_;

  // Set before the background work starts, then only read.
  std::unique_ptr<plugin::RankingClient> rank_ranking_;
  std::unique_ptr<plugin::RankingClient> compose_ranking_;
};

}  // namespace mivora
