// The steps of a stop, in their order. Each ends one part, so that nothing it
// wrote or told can reach the parts behind it.

#include <exception>
#include <utility>

#include "platform/query_trace.h"
#include "service/core.h"
#include "service/experience_log.h"
#include "service/plugins/admin.h"
#include "service/plugins/host.h"
#include "service/service_log.h"
#include "service/translation/machine_translator.h"
#include "service/word_list_store.h"
#include "vexa/front/vexa_rerank.h"

namespace kvb {

bool finish_model_loads_for_exit(uint32_t timeout_ms) {
  return mivora::finish_model_loads_for_exit(timeout_ms);
}

// Gives true when nothing threw. A save that merely fails is logged inside its step and leaves the
// result true. Once idle_ is set, a further call just joins the table reader and returns true,
// even if the first stop returned false.
bool Core::stop() {
  if (idle_) {
    if (table_reader_.joinable()) table_reader_.join();
    return true;
  }
  started_ = false;
  std::set<uint32_t> sessions;
  {
    // The set is swapped out under the lock and the sessions are destroyed after it is released,
    // so this function does not hold mutex_ while destroy_session runs.
    std::lock_guard lock(mutex_);
    sessions = std::exchange(live_sessions_, {});
    notified_sessions_.clear();
  }
  bool sound = true;
  for (const uint32_t session : sessions) {
    // `&=` calls guarded even when sound is already false; with `&&` one failure would leave the
    // remaining sessions alive.
    sound &= guarded("a session", [&] { destroy_session(session); });
  }
  return exit_sequence() && sound;
}

// Runs it whatever happens; false when it threw.
bool Core::guarded(const char* name, const std::function<void()>& step) {
  try {
    step();
    return true;
  } catch (const std::exception& error) {
    log_error(std::string("stopping ") + name + " failed: " + error.what());
  } catch (...) {
    log_error(std::string("stopping ") + name + " failed");
  }
  return false;
}

bool Core::exit_sequence() {
  stopping_ = true;
  bool sound = true;
  const auto step = [&](const char* name, const std::function<void()>& end) {
    // The hook has a guard of its own: if it throws, the stop counts as failed, but the step
    // behind it still runs.
    sound &= guarded(name, [&] {
      if (exit_step_hook_) exit_step_hook_(name);
    });
    sound &= guarded(name, end);
  };
  step("control", [this] { stop_control_server(); });
  step("plugins", [this] {
    if (plugin_admin_) plugin_admin_->stop();
    plugin_host_->stop();
  });
  // The flag is cleared before the step runs. When voice was not started, the hook hears nothing
  // of this step.
  if (std::exchange(voice_started_, false)) step("voice", [this] { voice_feature_->stop(); });
  step("translator", [] {
    mivora::MachineTranslator& translator = mivora::MachineTranslator::instance();
    translator.set_callback(nullptr);
    translator.unload();
    translator.set_plugin_host(nullptr);
  });
  step("continuation", [this] { session_manager_.stop_background_continuation(); });
  step("maintenance", [this] { log_maintenance_.stop(); });
  step("monitor", [this] { dictionary_monitor_.stop(); });
  step("phrases", [this] { phrase_service_.stop(); });
  step("aux_codes", [this] { aux_code_service_.stop(); });
  step("english_learning", [this] {
    ensure_user_dir();
    if (!session_manager_.user_data().close_english_learning()) {
      log_error("english_learning shutdown flush failed");
    }
  });
  step("experience_log", [] { mivora::ExperienceLog::instance().flush(); });
  step("candidate_preferences", [this] {
    if (!session_manager_.user_data().freeze_and_save_candidate_preferences()) {
      log_error("candidate_preference shutdown flush failed");
    }
  });
  step("saver", [this] {
    mivora::word_lists::set_settled_regularly(false);
    preference_saver_.stop();
  });
  step("input_state", [this] {
    if (!session_manager_.save_input_state()) log_error("input_state shutdown save failed");
  });
  step("patch_handler", [this] { session_manager_.set_config_patch_handler(nullptr); });
  step("writer", [this] { settings_writer_.stop(); });
  // Goes through guarded directly, so the exit hook is not told of it; it comes after the writer
  // so that the steps before it can still trace.
  sound &= guarded("the query trace", [] { mivora::QueryTrace::shutdown(); });
  if (table_reader_.joinable()) table_reader_.join();
  // Set last, once the reader has been joined; from here on stop() takes its short path.
  idle_ = true;
  return sound;
}

}  // namespace kvb
