/*
 * Runs one Core for the application and passes calls on to it. A start claims a process-wide slot,
 * builds and starts a Core, and swaps it in under a lock; stopping or destroying the service gives
 * the slot back. Configurations, candidates and plugin questions that the Core reports on its own
 * threads are posted to the main queue and reach the client's callbacks only if that Core is still
 * the current one. Settings are read through runningConfig, which gives nothing while no Core
 * runs.
 */
#include "bridge/kvb_service.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "bridge/guarded.h"
#include "bridge/input_menu.h"
#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "engine/skins/skin_marker.h"
#include "platform/directories.h"
#include "platform/system_facts.h"
#include "service/datamove/copy.h"
#include "service/datamove/data_folder.h"
#include "service/datamove/move_status.h"
#include "service/skin_images.h"

namespace kvb {

using kolva::platform::main_queue;

namespace {

// A process has one set of user files, so it runs one service.
std::atomic<bool> service_runs{false};

// The application folder around the running program, or "".
std::string bundle_folder() {
  constexpr std::string_view kProgramFolder = ".app/Contents/MacOS/";
  std::string folder = kolva::platform::executable_directory();
  if (!folder.ends_with(kProgramFolder)) return "";
  // "/Applications/X.app/Contents/MacOS/" becomes "/Applications/X.app"; a program that runs
  // outside such a folder gets "".
  folder.resize(folder.size() - kProgramFolder.size() + std::string_view(".app").size());
  return folder;
}

StartParams start_params(const KVBServiceConfiguration& in) {
  StartParams params;
  params.data_dir = in.dataDirectory;
  params.user_dir = in.userDataDirectory;
  params.runs_background_workers = in.runsBackgroundWorkers;
  params.background_refresh = in.backgroundRefresh;
  params.query_deadline_ms = in.queryDeadlineMilliseconds;
  params.control_channel = in.controlChannel;
  params.version = in.version;
  params.control_socket_dir = in.controlSocketDirectoryForTesting;
  params.data_folder_name = datamove::name_for(in.userDataDirectory);
  params.bundle_dir = bundle_folder();
  if (in.voiceDevices) params.voice = in.voiceDevices->factory();
  if (const auto source = in.nextWordsSourceForTesting) {
    params.next_words_source = [source](const std::string&, const std::string& language, size_t) {
      return source(language);
    };
  }
  params.control_handler_hook = in.controlHandlerHookForTesting;
  params.fail_apply_for_testing = in.failApplyForTesting;
  params.exit_step_hook = in.exitStepHookForTesting;
  params.trash_for_testing = in.trashForTesting;
  params.system_is_light = in.systemIsLight;
  return params;
}

bool refuse(KVBError* error, KVBErrorCode code, const char* message) {
  if (error) {
    *error = {};
    error->code = code;
    error->message = message;
  }
  return false;
}

}  // namespace

std::string KVBService::defaultUserDataDirectoryNamed(const std::string& name) {
  if (name.empty()) return "";
  // Recovery goes first, so that resolve sees the folders as it leaves them.
  datamove::recover_killed_move(name);
  return datamove::resolve(name).path;
}

void KVBService::beginSkinImageUse(const std::string& signature) {
  mivora::enter_skin_marker(skin_marker_path(), signature);
}

void KVBService::endSkinImageUse(const std::string& signature) {
  mivora::leave_skin_marker(skin_marker_path(), signature);
}

KVBService::KVBService() = default;
KVBService::~KVBService() { stop(); }

// Start and stop

bool KVBService::startWithConfiguration(const KVBServiceConfiguration& configuration,
                                        KVBError* error) {
  // ownsProcessSlot_ tells a second start of this service from one while another service runs,
  // which the exchange below catches.
  if (ownsProcessSlot_) {
    return refuse(error, KVBErrorCode::already_started, "The service is already running.");
  }
  // The exchange tests and claims in one step, so of two services that start at once only one gets
  // through.
  if (service_runs.exchange(true)) {
    return refuse(error, KVBErrorCode::already_started,
                  "Another service is running in this process.");
  }
  using Failed = std::optional<StartFailure>;
  // Failed is empty on success, so the fallback handed to guarded must hold a failure; an empty
  // one would pass for a started service.
  const Failed threw = StartFailure{.message = "The service failed to start (internal error)."};
  const Failed failure = guarded("start", threw, [&]() -> Failed {
    StartParams params = start_params(configuration);
    StartFailure why;
    if (!startCoreWithParams(params, &why)) return why;
    params_ = std::move(params);
    return std::nullopt;
  });
  if (!failure) {
    ownsProcessSlot_ = true;
    engineLost_ = false;
    return true;
  }
  // Without this a failed start would block later ones until the process ends.
  service_runs = false;
  if (error) {
    *error = {KVBErrorDomain, failure->code,  failure->message,
              failure->step,  failure->paths, failure->error_number};
  }
  return false;
}

bool KVBService::startCoreWithParams(const StartParams& params, StartFailure* failure) {
  const auto core = std::make_shared<Core>();
  // The callbacks go in before start, since the core calls them from threads of its own.
  listenTo(core);
  if (!core->start(params, failure)) return false;
  std::shared_ptr<Core> previous = core;
  {
    // After the swap previous holds the old core, and it is let go when the function returns,
    // outside the lock, so a slow destructor cannot hold up currentCore.
    std::lock_guard lock(coreMutex_);
    core_.swap(previous);
  }
  // Session numbers belong to the core that gave them; an old entry could otherwise catch the
  // messages for a new session with the same number.
  sessions_.clear();
  return true;
}

void KVBService::stop() {
  abandonDataMove();
  // core_ still points to the core after this, which is why isRunning asks started() too and not
  // just for a pointer.
  if (const auto core = currentCore()) {
    guarded("stop", false, [&] { return core->stop(); });
  }
  sessions_.clear();
  releaseProcessSlot();
}

void KVBService::releaseProcessSlot() {
  // A service that does not hold the slot must not free it for the one that does; the exchange
  // also makes a second stop leave the flag alone.
  if (std::exchange(ownsProcessSlot_, false)) service_runs = false;
}

bool KVBService::isRunning() const {
  const auto core = currentCore();
  return core && core->started();
}

std::shared_ptr<Core> KVBService::currentCore() const {
  // The copy keeps the core alive for the caller even if core_ is swapped meanwhile.
  std::lock_guard lock(coreMutex_);
  return core_;
}

std::shared_ptr<KVBSession> KVBService::createSessionWithCapabilities(uint64_t capabilities) {
  if (!isRunning()) return nullptr;
  return guarded("createSession", std::shared_ptr<KVBSession>(), [&] {
    const uint32_t id = core_->create_session(capabilities);
    if (id == 0) return std::shared_ptr<KVBSession>();
    auto session = std::make_shared<KVBSession>(core_, id);
    // sessions_ holds weak pointers, so the caller owns the session and a released one leaves an
    // expired entry, cleared here at the next creation.
    std::erase_if(sessions_, [](const auto& entry) { return entry.second.expired(); });
    sessions_[id] = session;
    return session;
  });
}

bool KVBService::finishModelLoadsForExitWithTimeout(double seconds) {
  constexpr double kLongestWait = 3600;
  // Clamping comes before the conversion: a negative wait becomes 0, 2.5 seconds become 2500, and
  // the longest 3600000, which fits in 32 bits.
  const auto milliseconds = static_cast<uint32_t>(std::clamp(seconds, 0.0, kLongestWait) * 1000);
  return guarded("waiting for the model", false,
                 [&] { return finish_model_loads_for_exit(milliseconds); });
}

// What the core tells. It calls on threads of its own; here its messages go on to
// the main thread, with the name of the core: one that was replaced meanwhile has
// nothing to say any more.

void KVBService::listenTo(const std::shared_ptr<Core>& core) {
  // Weak pointers on both sides: the core stores these callbacks, so a strong pointer to it would
  // keep it alive for ever, and one to the service would close a cycle. weak_from_this gives an
  // empty pointer unless a shared_ptr owns the service.
  const std::weak_ptr<KVBService> service = weak_from_this();
  const CoreRef from = core;
  core->deliver_config = [service, from](const std::string& json) {
    main_queue().post([service, from, json] {
      if (const auto self = service.lock()) self->deliverConfig(json, from);
    });
  };
  core->deliver_candidates = [service, from](uint32_t session) {
    main_queue().post([service, from, session] {
      if (const auto self = service.lock()) self->deliverCandidates(session, from);
    });
  };
  core->deliver_data_move = [service, from](const datamove::Plan& plan) {
    main_queue().post([service, from, plan] {
      if (const auto self = service.lock()) return self->runDataMove(plan, from);
      // With the service gone the move is not run, so the plan is marked failed instead of staying
      // open.
      datamove::set_failed(plan.id, "stopped");
    });
  };
  core->ask_plugin = [service, from](const KVBPluginQuestion& question,
                                     std::function<void(bool)> answer) {
    main_queue().post([service, from, question, answer = std::move(answer)] {
      if (const auto self = service.lock()) return self->askPlugin(question, answer, from);
      // The question is answered with a refusal if the service is gone, so that whoever waits for
      // it is not left without an answer.
      answer(false);
    });
    return true;
  };
  core->withdraw_plugin_question = [service] {
    main_queue().post([service] {
      const auto self = service.lock();
      if (self && self->pluginQuestionWithdrawn_) self->pluginQuestionWithdrawn_();
    });
  };
}

bool KVBService::isCurrent(const CoreRef& from) const {
  const auto core = from.lock();
  // A destroyed core fails to lock, a replaced one differs from core_, and a stopped one is no
  // longer started.
  return core && core == core_ && core->started();
}

void KVBService::deliverConfig(const std::string& runtimeJSON, const CoreRef& from) {
  if (isCurrent(from) && configDidChange_) configDidChange_(runtimeJSON);
}

void KVBService::deliverCandidates(uint32_t sessionID, const CoreRef& from) {
  if (!isCurrent(from)) return;
  const auto found = sessions_.find(sessionID);
  if (found == sessions_.end()) return;
  if (const auto session = found->second.lock()) session->deliverCandidatesChanged();
}

void KVBService::askPlugin(const KVBPluginQuestion& question,
                           const std::function<void(bool)>& answer, const CoreRef& from) {
  // Without a handler the answer is no: a plugin is refused unless the client can ask.
  if (!isCurrent(from) || !pluginQuestionHandler_) return answer(false);
  pluginQuestionHandler_(question, answer);
}

void KVBService::setConfigDidChange(std::function<void(const std::string&)> callback) {
  configDidChange_ = std::move(callback);
}

void KVBService::setPluginQuestionHandler(
    std::function<void(const KVBPluginQuestion&, std::function<void(bool)>)> handler) {
  pluginQuestionHandler_ = std::move(handler);
}

void KVBService::setPluginQuestionWithdrawn(std::function<void()> callback) {
  pluginQuestionWithdrawn_ = std::move(callback);
}

// Settings

std::shared_ptr<const mivora::Config> KVBService::runningConfig() const {
  const auto core = currentCore();
  // Null while no core runs, so the questions below answer no or 0 then.
  return core && core->started() ? core->config() : nullptr;
}

std::string KVBService::runtimeConfigJSON() const {
  const auto core = currentCore();
  return core ? core->runtime_json() : "";
}

bool KVBService::contextWanted() const {
  const auto config = runningConfig();
  return config && mivora::context_wanted(*config);
}

int32_t KVBService::contextReadUnits() const {
  const auto config = runningConfig();
  return config ? mivora::context_read_units(*config) : 0;
}

bool KVBService::nextWordsWanted() const {
  const auto config = runningConfig();
  // next_words alone is not enough: vexa.enable or a plugin chosen for this scenario must be set
  // as well.
  return config && config->vexa.next_words &&
         (config->vexa.enable || mivora::plugin_chosen(*config, mivora::ModelScenario::next));
}

bool KVBService::autoPairWanted() const {
  const auto config = runningConfig();
  return config && config->auto_pair;
}

bool KVBService::caretBeforeWanted() const {
  const auto config = runningConfig();
  return config && config->english_spaced();
}

bool KVBService::voicePluginChosen() const {
  const auto config = runningConfig();
  return config && mivora::voice_plugin_chosen(*config);
}

bool KVBService::uiLanguageIsChinese() const {
  const auto core = currentCore();
  const std::string language = core ? core->ui_language() : "auto";
  if (language == "zh-CN") return true;
  // A value other than the two named ones, such as "auto", follows the system.
  return language != "en-US" && kolva::platform::user_interface_is_chinese();
}

// The input menu

std::string KVBService::importedSchemeName(bool chinese) const {
  const auto core = currentCore();
  if (!core || !core->started()) return "";
  const mivora::SchemeNames names = core->sessions().loaded_scheme_names();
  return chinese ? names.chinese : names.english;
}

std::vector<KVBMenuItem> KVBService::menuItemsForStatus(const KVBImeStatus& status,
                                                        bool includeSettings) const {
  return guarded("menuItems", std::vector<KVBMenuItem>(), [&] {
    // Asked once, so the menu and the imported name are in the same language even if the setting
    // changes meanwhile.
    const bool chinese = uiLanguageIsChinese();
    return input_menu_items(status.engineStatus(), includeSettings, chinese,
                            importedSchemeName(chinese));
  });
}

std::string KVBService::summaryForStatus(const KVBImeStatus& status) const {
  return guarded("summary", std::string(), [&] {
    const bool chinese = uiLanguageIsChinese();
    return mivora::ime_status_summary(status.engineStatus(), chinese, importedSchemeName(chinese));
  });
}

// Saving and settings from outside

bool KVBService::saveTick() {
  const auto core = currentCore();
  if (!core) return false;
  // A call on the main thread is only logged; the save still runs.
  if (main_queue().is_main()) log_error("saveTick called on the main thread");
  return guarded("saveTick", false, [&] { return core->save_tick(); });
}

void KVBService::systemAppearanceDidChange() {
  const auto core = currentCore();
  if (!core) return;
  guarded("systemAppearanceDidChange", false, [&] {
    core->appearance_changed();
    return true;
  });
}

bool KVBService::enqueueConfigPatch(const std::string& json) {
  const auto core = currentCore();
  if (!core || json.empty()) return false;
  return guarded("enqueueConfigPatch", false, [&] { return core->enqueue_patch(json); });
}

}  // namespace kvb
