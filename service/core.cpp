/*
 * Keeps the sessions, the current settings and the saving of the user's files while the service
 * runs. Settings come in as queued patches and return on the writer's thread as a finished config,
 * which goes to the sessions first, then to the other parts, and is published last. Session sets
 * and settings are shared between threads under one mutex; functions copy what they need and call
 * out after releasing it.
 */
#include "service/core.h"

#include <cerrno>
#include <utility>

#include "engine/skins/skin_look.h"
#include "platform/files.h"
#include "platform/json.h"
#include "service/experience_log.h"
#include "service/plugins/admin.h"
#include "service/plugins/host.h"
#include "service/service_log.h"
#include "service/translation/glossary_store.h"

namespace kvb {

using kolva::platform::create_directories;
using kolva::platform::directory_exists;

std::string runtime_json_of(const mivora::Config& config) {
  using nlohmann::ordered_json;
  ordered_json settings = ordered_json::parse(config.to_runtime_json(), nullptr, false);
  settings["layout"]["expanded_cell_min_width"] = config.expanded_cell_min_width;
  // The member is missing, not null, when no skin is in use.
  if (config.skin_applied && config.skin_package) {
    settings["skin_look"] =
        ordered_json(mivora::skin_look_json(*config.skin_package, config.style_layout));
  }
  // One line without spaces. Bytes that are not valid UTF-8 are replaced, where the default
  // handler would throw.
  return settings.dump(-1, ' ', false, ordered_json::error_handler_t::replace);
}

Core::Core() = default;
Core::~Core() { stop(); }

// Sessions

uint32_t Core::create_session(uint64_t capabilities) {
  if (!started_) return 0;
  if (!voice_started_) {
    // A client that asks for a part that does not run still gets a session, just without it. The
    // complement is taken in 64 bits, so the other capabilities survive.
    capabilities &= ~uint64_t{mivora::kClientVoice | mivora::kClientHandlesVoiceKey};
  }
  if (!background_refresh_) {
    capabilities &= ~uint64_t{mivora::kClientBackgroundResults | mivora::kClientNextWords};
  }
  const uint32_t session = session_manager_.create_session(capabilities);
  if (session == 0) return 0;
  std::lock_guard lock(mutex_);
  live_sessions_.insert(session);
  return session;
}

void Core::end_session(uint32_t session) {
  {
    std::lock_guard lock(mutex_);
    // The erase decides who ends the session: a second call, or an unknown number, stops here, so
    // it is destroyed once.
    if (live_sessions_.erase(session) == 0) return;
    notified_sessions_.erase(session);
  }
  destroy_session(session);
}

void Core::destroy_session(uint32_t session) {
  // Voice hears of the end while the session still exists.
  if (voice_started_) voice_feature_->session_ended(session);
  session_manager_.destroy_session(session);
}

bool Core::session_alive(uint32_t session) const {
  std::lock_guard lock(mutex_);
  return started_ && live_sessions_.contains(session);
}

void Core::set_session_notifies(uint32_t session, bool wanted) {
  std::lock_guard lock(mutex_);
  if (!wanted) {
    // A session that has ended is not added again, which keeps this set within the live ones.
    notified_sessions_.erase(session);
  } else if (live_sessions_.contains(session)) {
    notified_sessions_.insert(session);
  }
}

void Core::notify_sessions() {
  if (!deliver_candidates) return;
  // Works on a copy, because the callback may ask this object something that takes the same mutex.
  // A session can end in between, so the callback may get a number that is no longer live.
  std::set<uint32_t> sessions;
  {
    std::lock_guard lock(mutex_);
    sessions = notified_sessions_;
  }
  for (const uint32_t session : sessions) deliver_candidates(session);
}

// Settings

std::shared_ptr<const mivora::Config> Core::config() const {
  std::lock_guard lock(mutex_);
  return config_;
}

std::string Core::runtime_json() const {
  std::lock_guard lock(mutex_);
  return runtime_json_;
}

std::string Core::ui_language() const {
  std::lock_guard lock(mutex_);
  return config_ ? config_->ui_language : "auto";
}

std::string Core::control_socket_path() const {
  std::lock_guard lock(mutex_);
  return control_socket_path_;
}

bool Core::enqueue_patch(const std::string& text) {
  // Text that does not parse is not an object either, so `{` and `[]` are both refused before the
  // queue. `{}` is accepted.
  return started_ && nlohmann::json::parse(text, nullptr, false).is_object() &&
         settings_writer_.enqueue_patch(text);
}

void Core::appearance_changed() {
  if (!started_ || !settings_store_.skins().mode_outdated()) return;
  // No change at all makes the writer read the settings again, with the skin for
  // the new appearance.
  if (!settings_writer_.enqueue_patch("{}")) log_error("appearance change not queued");
}

void Core::adopt_config(const std::shared_ptr<const mivora::Config>& config, std::string json) {
  mivora::glossary_store().open_ahead("zh", config->chinese_target);
  mivora::glossary_store().open_ahead("en", config->english_target);
  // Config and JSON change under one lock, so no reader finds one of them new and the other old.
  std::lock_guard lock(mutex_);
  config_ = config;
  runtime_json_ = std::move(json);
}

// On the settings writer's thread.
void Core::apply_settings(const std::shared_ptr<const mivora::Config>& config) {
  if (stopping_) return;
  // Nothing below runs after a failure: the other parts and the front end keep the old settings,
  // and the prepared ones are dropped.
  if ((fail_apply_for_testing_ && fail_apply_for_testing_()) ||
      !session_manager_.apply_config(config)) {
    session_manager_.cancel_prepared_config();
    log_error("prepared settings could not be applied");
    return;
  }
  const std::string json = runtime_json_of(*config);
  mivora::ExperienceLog::instance().configure(*config);
  plugin_host_->set_context_caps(config->context);
  if (plugin_host_->configure(config->plugins)) session_manager_.plugins_reconfigured();
  if (voice_feature_) voice_feature_->update_config(config);
  const mivora::Config::AdvancedConfig& advanced = config->advanced;
  aux_code_service_.update_config(advanced.aux_code, advanced.aux_code_show,
                                  advanced.aux_code_scheme);
  // Adopted before it is delivered, so a callback that asks for the config gets the new one.
  adopt_config(config, json);
  if (deliver_config) deliver_config(json);
  publish_control_snapshot();
}

// The user's files

void Core::ensure_user_dir() {
  // An empty path or a bare "/" is never created.
  if (user_dir_.size() < 2 || directory_exists(user_dir_)) return;
  if (create_directories(user_dir_)) {
    log_info("the user data folder was made again");
  } else {
    log_error_code("the user data folder is gone and cannot be made again", errno);
  }
}

bool Core::save_user_files(bool final) {
  std::lock_guard lock(save_mutex_);
  ensure_user_dir();
  // The result is kept for later, so a failure here does not stop the learned choices from being
  // saved. True needs both.
  const bool state_saved = session_manager_.save_input_state();
  if (!state_saved) log_error("input_state save failed");
  return session_manager_.user_data().save_candidate_preferences(final) && state_saved;
}

bool Core::save_tick() { return started_ && save_user_files(false); }

}  // namespace kvb
