#pragma once

// What all text fields of the running input method share: engine, candidate
// window, mode indicator and settings. Main thread only.

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "KolvaIME/adapter/candidate_window.h"
#include "KolvaIME/adapter/input_adapter.h"
#include "KolvaIME/engine/service_host.h"
#include "KolvaIME/theme/theme_catalog.h"

namespace kolva {

// Host, window and indicator outlive the environment.
struct EnvironmentParts {
  ServiceHost* host = nullptr;
  ConfigurableCandidateWindow* window = nullptr;
  StatusIndicator* indicator = nullptr;
  std::function<ModifierFlags()> modifierState = {};
  // Settings, About and Exit.
  std::function<void(MenuCommand)> applicationCommand = {};
};

class AppEnvironment {
 public:
  AppEnvironment(ProductIdentity identity, EnvironmentParts parts);
  AppEnvironment(const AppEnvironment&) = delete;
  AppEnvironment& operator=(const AppEnvironment&) = delete;

  // The caller owns the adapter, and closes and forgets it.
  std::shared_ptr<InputAdapter> makeAdapter();
  void forget(const InputAdapter* adapter);
  void closeAllAdapters();

  void loadConfiguration();
  void applyRuntimeConfig(const std::string& runtimeJSON);
  void systemDidChange(const SystemChange& change);
  void performApplicationCommand(MenuCommand command);

  const ProductIdentity& identity() const { return identity_; }
  ServiceHost& host() const { return *parts_.host; }
  StatusIndicator& indicator() const { return *parts_.indicator; }
  ActiveAdapterRegistry& registry() { return registry_; }
  const AppSettings& settings() const { return settings_; }

  std::function<void()> statusMayHaveChanged;  // for the menu

 private:
  template <class Action>
  void forEachAdapter(Action action);

  const ProductIdentity identity_;
  const EnvironmentParts parts_;
  ActiveAdapterRegistry registry_;
  AppSettings settings_;
  ThemeCatalog themes_;
  std::vector<std::weak_ptr<InputAdapter>> adapters_;
  // Adapters hold it weakly: gone with the environment.
  const std::shared_ptr<AppEnvironment*> self_ = std::make_shared<AppEnvironment*>(this);
};

}  // namespace kolva
