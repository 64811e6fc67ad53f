#pragma once

// The engine service: starts everything in fixed steps, keeps it together, and
// stops it in fixed steps. A Core is started once; each start makes a new one.
//
// The main thread starts, stops and makes sessions. The `deliver_` and plugin
// functions are set before the start and called from other threads.

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "engine/config/config_store.h"
#include "engine/config/config_write_coordinator.h"
#include "engine/dict/dictionary_monitor.h"
#include "service/aux_code_service.h"
#include "service/control/control_server.h"
#include "service/phrase_service.h"
#include "service/savers.h"
#include "service/session_manager.h"
#include "service/voice_feature.h"

namespace mivora::plugin {
class Admin;
class Host;
struct Question;
}  // namespace mivora::plugin

namespace kvb {

namespace datamove {
struct Plan;
}

enum class KVBErrorCode : int32_t {
  already_started = 1,  // or another service of the process runs
  folders = 2,          // or the dictionaries are not there
  settings = 3,
  dictionary = 4,
  writer = 5,  // the settings writer or the save worker did not start
  other = 6,
};

enum class KVBStartStep : int32_t {
  other = 0,
  default_config = 1,
  user_config = 2,
  themes = 3,
  config = 4,
  engine = 5,
  config_writer = 6,
};

struct StartFailure {
  KVBErrorCode code = KVBErrorCode::other;
  std::string message;       // English
  int32_t error_number = 0;  // errno; 0 for none
  KVBStartStep step = KVBStartStep::other;
  std::vector<std::string> paths;
};

struct StartParams {
  std::string data_dir;                 // dictionaries, default settings and themes
  std::string user_dir;                 // the user's own files
  bool runs_background_workers = true;  // control channel, monitors, savers
  bool background_refresh = false;      // candidates may change after the key; next words
  int64_t query_deadline_ms = -1;       // negative: the engine's own
  mivora::SessionManager::NextWordsSource next_words_source;
  std::string control_channel;     // empty: none
  std::string control_socket_dir;  // empty: the usual one
  std::string version;             // told to the settings application
  std::function<void(mivora::ControlMessageType)> control_handler_hook;
  std::function<std::unique_ptr<VoiceFeature>()> voice;
  std::string data_folder_name;  // empty: the user's folder cannot be moved
  std::string bundle_dir;
  std::function<bool()> fail_apply_for_testing;
  std::function<void(const char* step)> exit_step_hook;
  std::function<bool(const std::string& path)> trash_for_testing;
  std::function<bool()> system_is_light;  // any thread; empty: always
};

// The settings as the front end reads them.
std::string runtime_json_of(const mivora::Config& config);

// Waits for models that are still being read; false when the time is up before.
bool finish_model_loads_for_exit(uint32_t timeout_ms);

class Core {
 public:
  Core();
  ~Core();  // stops
  Core(const Core&) = delete;
  Core& operator=(const Core&) = delete;

  // Set these before `start`; any may be empty.
  std::function<void(const std::string& runtime_json)> deliver_config;
  std::function<void(uint32_t session)> deliver_candidates;
  std::function<void(const datamove::Plan&)> deliver_data_move;
  std::function<bool(const mivora::plugin::Question&, std::function<void(bool)> answer)> ask_plugin;
  std::function<void()> withdraw_plugin_question;

  bool start(const StartParams& params, StartFailure* failure);
  // Ends all sessions, then every part in its order. False when a part failed so
  // that its threads may still write; nobody may then touch the user's files.
  bool stop();
  bool started() const { return started_; }

  uint32_t create_session(uint64_t capabilities);  // 0 when it is not started
  void end_session(uint32_t session);
  bool session_alive(uint32_t session) const;
  // Background work calls `deliver_candidates` for this session only when wanted.
  void set_session_notifies(uint32_t session, bool wanted);

  mivora::SessionManager& sessions() { return session_manager_; }
  VoiceFeature* voice() { return voice_started_ ? voice_feature_.get() : nullptr; }

  std::shared_ptr<const mivora::Config> config() const;
  std::string runtime_json() const;
  std::string ui_language() const;
  std::string control_socket_path() const;
  const std::string& user_dir() const { return user_dir_; }  // both with a final "/"
  const std::string& data_dir() const { return data_dir_; }

  bool enqueue_patch(const std::string& json);  // only an object is taken
  void appearance_changed();
  bool save_tick();

  // A request of the settings application about the user's data folder. Answers
  // always.
  bool handle_data_folder_request(const std::string& request, std::string* reply);

 private:
  void destroy_session(uint32_t session);
  void notify_sessions();
  mivora::SessionManager::Notifier notifier_for(uint32_t session) const;

  // core_start.cpp
  void warm_tables();
  void start_plugin_host(const mivora::Config& config);
  bool start_settings_writer();
  bool start_workers(const std::string& manifest, const mivora::Config& config);

  // control/core_control.cpp
  void start_plugin_admin(const StartParams& params);
  void start_control_server(const StartParams& params);
  void stop_control_server();
  void publish_control_snapshot();
  bool handle_control_mutation(mivora::UserConfigMutationKind kind, const std::string& text,
                               uint64_t* error);
  bool handle_control_request(mivora::ControlMessageType type, const std::string& text,
                              mivora::ControlMessageType* reply_type, std::string* reply);

  void apply_settings(const std::shared_ptr<const mivora::Config>& config);
  void adopt_config(const std::shared_ptr<const mivora::Config>& config, std::string json);
  bool save_user_files(bool final);
  void ensure_user_dir();

  // core_stop.cpp
  bool exit_sequence();
  static bool guarded(const char* name, const std::function<void()>& step);

  std::string user_dir_;
  std::string data_dir_;
  std::string data_folder_name_;
  std::string bundle_dir_;
  std::function<bool()> fail_apply_for_testing_;
  std::function<void(const char*)> exit_step_hook_;

  std::unique_ptr<mivora::plugin::Host> plugin_host_;  // outlives those who ask it
  mivora::SessionManager session_manager_;
  std::unique_ptr<VoiceFeature> voice_feature_;
  bool voice_started_ = false;
  mivora::ConfigStore settings_store_;
  mivora::ConfigWriteCoordinator settings_writer_;
  mivora::CandidatePreferenceSaveWorker preference_saver_;
  mivora::DictionaryMonitor dictionary_monitor_;
  mivora::PhraseService phrase_service_;
  mivora::AuxCodeService aux_code_service_;
  mivora::DiagnosticLogMaintenanceWorker log_maintenance_;

  std::unique_ptr<mivora::plugin::Admin> plugin_admin_;
  mivora::ControlServer control_server_;
  std::function<void(mivora::ControlMessageType)> control_hook_;
  std::atomic<bool> control_running_{false};

  std::thread table_reader_;  // short-lived

  std::atomic<bool> started_{false};
  std::atomic<bool> stopping_{false};  // new settings are no longer applied
  bool background_refresh_ = false;
  bool idle_ = true;  // nothing runs

  mutable std::mutex mutex_;  // guards the next five; never held while calling out
  std::string runtime_json_;
  std::shared_ptr<const mivora::Config> config_;
  std::string control_socket_path_;
  std::set<uint32_t> live_sessions_;
  std::set<uint32_t> notified_sessions_;  // all of them live

  std::mutex save_mutex_;  // one save of the user's files at a time
};

}  // namespace kvb
