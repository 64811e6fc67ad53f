#pragma once

// Leads what the bus tells of text fields to their input adapters. Main thread
// only.

#include <list>
#include <memory>
#include <optional>
#include <string>

#include "KolvaIME/bus/input_bus.h"
#include "KolvaIME/delegate/app_environment.h"
#include "KolvaIME/values/engine_values.h"

namespace kolva {

class InputController {
 public:
  // The environment outlives the controller.
  explicit InputController(AppEnvironment& environment) : environment_(environment) {}
  ~InputController();
  InputController(const InputController&) = delete;
  InputController& operator=(const InputController&) = delete;

  // Hears of fields, keys and menu choices; the rest is left to the caller.
  InputBusEvents events();

 private:
  using Client = std::shared_ptr<TextClient>;
  struct Field {
    std::string name;
    std::shared_ptr<InputAdapter> adapter;
    Client client;
  };

  Field& field(const std::string& name, const Client& client);
  void close(Field& field);

  void focusIn(const std::string& name, const Client& client);
  void focusOut(const std::string& name, const Client& client);
  void reset(const std::string& name, const Client& client);
  void closed(const std::string& name);
  void menuChosen(int64_t tag);

  AppEnvironment& environment_;
  std::list<Field> fields_;  // the last one used first
  // Chosen while no field had the focus, as a desktop's own menu takes it away.
  std::optional<MenuCommand> waiting_;
};

}  // namespace kolva
