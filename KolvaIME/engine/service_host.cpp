/*
 * Runs the engine service through the states idle, running, failed and stopped. start configures
 * the service and connects its callbacks; makeSession is where a failed or lost engine gets
 * another chance, at most once per retry interval. The other queries never start anything and
 * answer with an empty value or a fallback while the engine is not running. Callbacks reach the
 * host through a weak pointer, so they fall silent when it is gone.
 */
#include "KolvaIME/engine/service_host.h"

#include <utility>

#include "KolvaIME/app/log.h"
#include "platform/system_facts.h"

namespace kolva {
namespace {

// What a text field of ours can do: everything, or everything but voice.
constexpr uint64_t allCapabilities = 0x3FF;
// Taken out of the full set, this leaves 0x3FF & ~0x18 = 0x3E7.
constexpr uint64_t voiceCapabilities = 0x18;
constexpr uint64_t statusOnly = 0;

}  // namespace

// A monotonic clock, so setting the time of day neither shortens nor stretches the wait before a
// retry. 2500000 microseconds give 2.5.
double systemUptime() { return static_cast<double>(platform::monotonic_us()) / 1e6; }

// dataDirectory_ reads identity_, not the parameter, which has been moved from by then. identity_
// therefore has to stay declared before it.
ServiceHost::ServiceHost(ProductIdentity identity, std::optional<std::string> dataDirectory,
                         double retryInterval, std::function<double()> clock)
    : identity_(std::move(identity)),
      dataDirectory_(dataDirectory ? *dataDirectory : identity_.bundledDataDirectory()),
      retryInterval_(retryInterval),
      clock_(std::move(clock)) {}

bool ServiceHost::start(const StartParameters& parameters) {
  if (isRunning()) return true;
  // Noted before the attempt, so that a failed start can be repeated with the same parameters and
  // its interval counts from when it began.
  lastParameters_ = parameters;
  lastAttempt_ = clock_();
  startAttempts_++;

  kvb::KVBServiceConfiguration configuration;
  configuration.dataDirectory = dataDirectory_;
  configuration.userDataDirectory =
      parameters.userDataDirectory
          ? *parameters.userDataDirectory
          : kvb::KVBService::defaultUserDataDirectoryNamed(identity_.appSupportDirectory);
  configuration.runsBackgroundWorkers = parameters.backgroundWorkers;
  configuration.backgroundRefresh = parameters.backgroundRefresh;
  configuration.controlChannel = controlChannel;
  configuration.version = identity_.version;
  configuration.voiceDevices = voiceDevices;
  // Captures the shared flag and not the host, since the service may ask on another thread.
  configuration.systemIsLight = [isLight = systemIsLight_] { return isLight->load(); };

  kvb::KVBError error;
  if (!service_->startWithConfiguration(configuration, &error)) {
    // Comes before the handler, which then already sees the failed state and its reason.
    noteFailure(error.message);
    Log::error("the engine did not start", error.message);
    if (onStartFailed) {
      onStartFailed({startStep(static_cast<int>(error.step)).value_or(StartStep::other),
                     error.errorNumber, error.paths, error.message,
                     StartFailure::chinese(error.message)});
    }
    return false;
  }

  // The weak pointer leads to a holder of the host's address. Handlers are looked up at the time
  // of the call, so they may also be set after the start.
  service_->setConfigDidChange([weak = std::weak_ptr(self_)](const std::string& runtimeJSON) {
    const auto host = weak.lock();
    if (host && (*host)->onSettingsChange) (*host)->onSettingsChange(runtimeJSON);
  });
  service_->setPluginQuestionHandler(
      [weak = std::weak_ptr(self_)](const kvb::KVBPluginQuestion& question, const auto& answer) {
        const auto host = weak.lock();
        // A question that nobody can show is declined at once instead of staying open.
        if (!host || !(*host)->onPluginQuestion) return answer(false);
        (*host)->onPluginQuestion(question, answer);
      });
  service_->setPluginQuestionWithdrawn([weak = std::weak_ptr(self_)] {
    const auto host = weak.lock();
    if (host && (*host)->onPluginQuestionWithdrawn) (*host)->onPluginQuestionWithdrawn();
  });
  // Set before onStarted, so that the handler can already make sessions. A failure notice not yet
  // taken is dropped, as the engine works again.
  state_ = State::running;
  startFailure_.reset();
  failureNoticePending_ = false;
  Log::info("the engine started");
  if (onStarted) onStarted();
  return true;
}

void ServiceHost::noteFailure(const std::string& reason) {
  state_ = State::failed;
  startFailure_ = reason;
  failureNoticePending_ = true;
}

void ServiceHost::stop() {
  if (isRunning()) {
    // Disconnected first, so that stopping does not report a change of settings.
    service_->setConfigDidChange({});
    service_->stop();
    Log::info("the engine stopped");
  }
  // Also ends the failed state, after which makeSession no longer retries.
  state_ = State::stopped;
}

// Tells the service only of a real change. The flag begins as true, so a first call with true does
// nothing.
void ServiceHost::setSystemIsLight(bool isLight) {
  if (systemIsLight_->exchange(isLight) != isLight) service_->systemAppearanceDidChange();
}

std::shared_ptr<BridgeSession> ServiceHost::makeSession() {
  if (isRunning() && service_->engineLost()) {
    noteFailure("The engine did not start again after the data folder was moved.");
    // Without a last attempt the condition below holds at once, so a lost engine does not wait for
    // the interval.
    lastAttempt_.reset();
    Log::error("the engine was lost", *startFailure_);
  }
  if (state_ == State::failed && (!lastAttempt_ || clock_() - *lastAttempt_ >= retryInterval_)) {
    Log::info("the engine start is tried again");
    // A copy, because start takes a reference and assigns to lastParameters_ itself. When the
    // retry fails, onStartFailed has been called before onRetryFailed.
    const StartParameters parameters = lastParameters_;
    if (!start(parameters) && onRetryFailed) onRetryFailed();
  }
  if (!isRunning()) return nullptr;
  auto raw = service_->createSessionWithCapabilities(clientCapabilities());
  return raw ? std::make_shared<BridgeBackedSession>(std::move(raw)) : nullptr;
}

// Leaves a lost engine as it is, for makeSession to notice and restart.
std::shared_ptr<BridgeBackedSession> ServiceHost::makeStatusSession() {
  if (!isRunning() || service_->engineLost()) return nullptr;
  auto raw = service_->createSessionWithCapabilities(statusOnly);
  return raw ? std::make_shared<BridgeBackedSession>(std::move(raw)) : nullptr;
}

std::shared_ptr<VoiceKeys> ServiceHost::makeVoiceKeys() {
  if (!voiceDevices) return nullptr;
  return std::make_shared<BridgeVoiceKeys>(std::make_unique<kvb::KVBVoiceKeys>(service_));
}

uint64_t ServiceHost::clientCapabilities() const {
  return voiceDevices ? allCapabilities : allCapabilities & ~voiceCapabilities;
}

// Opens a session just for the question and ends it again. The status is copied out before that.
std::optional<kvb::KVBImeStatus> ServiceHost::currentStatus() {
  if (!isRunning()) return {};
  const auto session = service_->createSessionWithCapabilities(statusOnly);
  if (!session) return {};
  const kvb::KVBImeStatus status = session->status().imeStatus;
  session->end();
  return status;
}

std::vector<kvb::KVBMenuItem> ServiceHost::menuItems(const kvb::KVBImeStatus& status,
                                                     bool includeSettings) {
  if (!isRunning()) return {};
  return service_->menuItemsForStatus(status, includeSettings);
}

std::string ServiceHost::summary(const kvb::KVBImeStatus& status) {
  return isRunning() ? service_->summaryForStatus(status) : "";
}

bool ServiceHost::uiLanguageIsChinese() const {
  return isRunning() ? service_->uiLanguageIsChinese() : platform::user_interface_is_chinese();
}

// The JSON gives the base. What only the running service can tell replaces the adapter's fields
// afterwards, so without an engine they keep what was read.
AppSettings ServiceHost::appSettings(const std::string& runtimeJSON) const {
  AppSettings settings = AppSettings::read(runtimeJSON, uiLanguageIsChinese());
  if (!isRunning()) return settings;
  AdapterSettings& adapter = settings.adapter;
  adapter.readsContext = service_->contextWanted();
  adapter.contextReadUnits = service_->contextReadUnits();
  adapter.voicePluginChosen = service_->voicePluginChosen();
  adapter.showsNextWords = service_->nextWordsWanted();
  adapter.autoPairWanted = service_->autoPairWanted();
  adapter.caretBeforeWanted = service_->caretBeforeWanted();
  return settings;
}

bool ServiceHost::takeFailureNotice() { return std::exchange(failureNoticePending_, false); }

}  // namespace kolva
