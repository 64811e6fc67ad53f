#pragma once

// What the desktop's panel shows of the input method: 中, 英, A or 柯, and the menu.
// Main thread only.

#include <functional>
#include <memory>
#include <optional>

#include "KolvaIME/adapter/active_adapter_registry.h"
#include "KolvaIME/bus/input_bus.h"
#include "KolvaIME/engine/service_host.h"

namespace kolva {

class MenuFace {
 public:
  // All outlive the face.
  MenuFace(InputBus& bus, ServiceHost& host, ActiveAdapterRegistry& registry)
      : bus_(bus), host_(host), registry_(registry) {}
  ~MenuFace() { endSession(); }
  MenuFace(const MenuFace&) = delete;
  MenuFace& operator=(const MenuFace&) = delete;

  // After every change of the status, the settings, Caps Lock, the selected input
  // method or the engine. Tells the bus only what is new.
  void refresh();

 private:
  std::optional<ImeStatus> ask(const std::function<StatusOutput(BridgeSession&)>& question);
  std::optional<ImeStatus> currentStatus();
  void endSession();

  InputBus& bus_;
  ServiceHost& host_;
  ActiveAdapterRegistry& registry_;
  std::shared_ptr<BridgeBackedSession> session_;  // only reads the status
  std::optional<BusMenu> shown_;
};

}  // namespace kolva
