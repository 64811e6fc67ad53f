#pragma once

// Owns the engine service of the process: starts it, tries again after a failure,
// notices when it was lost, and hands out sessions. Main thread only.

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaIME/app/app_settings.h"
#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/app/start_failure.h"
#include "KolvaIME/engine/bridge_backed_session.h"
#include "KolvaIME/engine/bridge_voice_keys.h"
#include "bridge/kvb_service.h"

namespace kolva {

double systemUptime();  // seconds

struct StartParameters {
  std::optional<std::string> userDataDirectory = {};  // none: the user's own
  bool backgroundWorkers = true;
  bool backgroundRefresh = true;
};

class ServiceHost {
 public:
  enum class State { idle, running, failed, stopped };

  static constexpr double defaultRetryInterval = 10;  // seconds between two attempts

  explicit ServiceHost(ProductIdentity identity, std::optional<std::string> dataDirectory = {},
                       double retryInterval = defaultRetryInterval,
                       std::function<double()> clock = systemUptime);
  ServiceHost(const ServiceHost&) = delete;
  ServiceHost& operator=(const ServiceHost&) = delete;

  // Set before the first start.
  std::string controlChannel;
  std::shared_ptr<kvb::KVBVoiceDevices> voiceDevices;

  std::function<void()> onStarted;
  std::function<void()> onRetryFailed;
  std::function<void(const StartFailure&)> onStartFailed;
  std::function<void(const std::string& runtimeJSON)> onSettingsChange;
  // Whether a plugin may run: shows the question and answers it once. Without a handler
  // the answer is no.
  std::function<void(const kvb::KVBPluginQuestion&, std::function<void(bool)> answer)>
      onPluginQuestion;
  std::function<void()> onPluginQuestionWithdrawn;

  // True when the engine runs afterwards.
  bool start(const StartParameters& parameters = {});
  void stop();

  // Decides between the skins of a pair.
  void setSystemIsLight(bool isLight);

  // May start the engine again when it failed or was lost.
  std::shared_ptr<BridgeSession> makeSession();
  // Never does; for reading the status only.
  std::shared_ptr<BridgeBackedSession> makeStatusSession();
  std::shared_ptr<VoiceKeys> makeVoiceKeys();

  std::optional<kvb::KVBImeStatus> currentStatus();
  std::vector<kvb::KVBMenuItem> menuItems(const kvb::KVBImeStatus& status, bool includeSettings);
  std::string summary(const kvb::KVBImeStatus& status);

  std::string runtimeConfigJSON() const { return service_->runtimeConfigJSON(); }
  bool uiLanguageIsChinese() const;
  AppSettings appSettings(const std::string& runtimeJSON) const;

  bool isRunning() const { return state_ == State::running; }
  State state() const { return state_; }
  const std::string& dataDirectory() const { return dataDirectory_; }
  const std::optional<std::string>& startFailure() const { return startFailure_; }
  int startAttempts() const { return startAttempts_; }
  const StartParameters& lastParameters() const { return lastParameters_; }
  uint64_t clientCapabilities() const;  // that its sessions ask for
  bool takeFailureNotice();             // true once after each failure
  void loseEngineForTesting() { service_->loseEngineForTesting(); }

 private:
  void noteFailure(const std::string& reason);

  const ProductIdentity identity_;
  const std::string dataDirectory_;
  const double retryInterval_;
  const std::function<double()> clock_;
  // Read on other threads, too, as long as the service lives.
  const std::shared_ptr<std::atomic<bool>> systemIsLight_ =
      std::make_shared<std::atomic<bool>>(true);
  const std::shared_ptr<kvb::KVBService> service_ = std::make_shared<kvb::KVBService>();

  State state_ = State::idle;
  std::optional<std::string> startFailure_;
  bool failureNoticePending_ = false;
  std::optional<double> lastAttempt_;  // none: a retry may come at once
  StartParameters lastParameters_;
  int startAttempts_ = 0;
  // Callbacks of the service hold it weakly: gone with the host.
  const std::shared_ptr<ServiceHost*> self_ = std::make_shared<ServiceHost*>(this);
};

}  // namespace kolva
