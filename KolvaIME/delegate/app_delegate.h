#pragma once

// Turns the process into a running input method, and ends it in order. Main thread
// only.

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "KolvaIME/bus/input_bus.h"
#include "KolvaIME/delegate/app_environment.h"
#include "KolvaIME/delegate/input_controller.h"
#include "KolvaIME/menu/plugin_confirmation.h"

namespace kolva {

// Bus, window and indicator outlive the delegate.
struct LaunchOptions {
  std::optional<std::string> dataDirectory = {};  // none: the one that came with the program
  std::string controlChannel = {};
  std::shared_ptr<kvb::KVBVoiceDevices> voiceDevices = {};
  InputBus* bus = nullptr;  // none: nobody can connect
  ConfigurableCandidateWindow* window = nullptr;
  StatusIndicator* indicator = nullptr;
  bool systemIsLight = true;  // at the launch
  std::function<void(const std::string& title, const std::string& message)> showStartFailure = {};
  std::function<void(MenuCommand)> applicationCommand = {};
  // Adds what else the bus tells, such as clicks in its own candidate window.
  std::function<void(InputBusEvents&)> busEvents = {};
};

class AppDelegate {
 public:
  AppDelegate(ProductIdentity identity, LaunchOptions options);
  ~AppDelegate();

  // A failed start of the engine does not stop the launch.
  void launch();
  // Compositions are committed and the engine saves what it learned.
  void terminate();

  AppEnvironment& environment() { return *environment_; }
  // Of the text field that has the focus; null for none.
  std::shared_ptr<InputAdapter> activeAdapter() const {
    return environment_ ? environment_->registry().active() : nullptr;
  }

  static void reportStartFailures(
      ServiceHost& host, const std::string& title,
      std::function<void(const std::string& title, const std::string& message)> show);

 private:
  const ProductIdentity identity_;
  const LaunchOptions options_;
  ServiceHost host_;
  std::unique_ptr<AppEnvironment> environment_;
  std::unique_ptr<InputController> controller_;
  PluginConfirmation pluginConfirmation_;
  bool isRunning_ = false;
};

}  // namespace kolva
