#pragma once

#include <functional>
#include <memory>

#include "KolvaIME/bus/input_bus.h"

namespace kolva {

// The bus of IBus. Its calls arrive through the GLib event loop, which Qt's is here.
class IBusConnection : public InputBus {
 public:
  struct Options {
    bool isStartedByBus = false;  // the daemon knows us from our component file
    bool selects = true;          // become the input method, and again after a new start
    // A rectangle in screen pixels, y downwards, as the application counts.
    std::function<Rect(const Rect&)> toScreen;
    // The program that is typed into, where the bus does not name it.
    std::function<std::optional<std::string>()> activeProgram;
    // Another process of ours has taken the place.
    std::function<void()> superfluous;
  };

  explicit IBusConnection(Options options);
  ~IBusConnection() override;

  void start(InputBusEvents events) override;
  void stop() override;
  bool isSelected() const override;
  void setMenu(const BusMenu& menu) override;
  void showLookupTable(const LookupTable& table) override;
  void hideLookupTable() override;
  ModifierFlags modifiers() const override;

 private:
  class Connection;
  const std::unique_ptr<Connection> connection_;
};

}  // namespace kolva
