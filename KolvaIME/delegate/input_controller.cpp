/*
 * Keeps one adapter for each text field name and leads the bus's events to it. Focus, keys and
 * resets go through field, which finds or makes the entry and moves it to the front; menuChosen
 * relies on that order to know the field used last. An entry stays until its field is closed or
 * the controller ends.
 */
#include "KolvaIME/delegate/input_controller.h"

#include <algorithm>
#include <utility>

#include "KolvaIME/adapter/caret_locator.h"
#include "platform/system_facts.h"

namespace kolva {

InputController::~InputController() {
  for (Field& field : fields_) close(field);
}

// The handlers hold a bare pointer to the controller, so the bus has to stop before the controller
// goes.
InputBusEvents InputController::events() {
  return {
      .focusIn = [this](const auto& name, const auto& client) { focusIn(name, client); },
      .focusOut = [this](const auto& name, const auto& client) { focusOut(name, client); },
      .reset = [this](const auto& name, const auto& client) { reset(name, client); },
      .closed = [this](const auto& name) { closed(name); },
      .keyDown =
          [this](const auto& name, const auto& client, const KeyInput& key) {
            return field(name, client).adapter->handleKeyDown(key, client);
          },
      .flagsChanged =
          [this](const auto& name, const auto& client, const ModifierEvent& event) {
            return field(name, client).adapter->handleFlagsChanged(event, client);
          },
      .menuChosen = [this](int64_t tag) { menuChosen(tag); },
  };
}

// A known name keeps its adapter, and with it its state, but takes the newer client. Moving the
// entry with splice copies nothing and leaves iterators and references to it valid.
InputController::Field& InputController::field(const std::string& name, const Client& client) {
  const auto known = std::find_if(fields_.begin(), fields_.end(),
                                  [&](const Field& field) { return field.name == name; });
  if (known != fields_.end()) {
    fields_.splice(fields_.begin(), fields_, known);
    known->client = client;
    return *known;
  }
  return fields_.emplace_front(Field{name, environment_.makeAdapter(), client});
}

void InputController::close(Field& field) {
  field.adapter->close();
  environment_.forget(field.adapter.get());
}

void InputController::focusIn(const std::string& name, const Client& client) {
  const auto adapter = field(name, client).adapter;
  adapter->activate(client);
  // Emptied before the command is performed, so a waiting command runs once, even if it leads back
  // to a change of focus.
  if (waiting_) adapter->performMenuCommand(*std::exchange(waiting_, std::nullopt), client);
  if (!environment_.host().takeFailureNotice()) return;
  const char* text = platform::user_interface_is_chinese() ? "未能启动" : " failed to start";
  environment_.indicator().show(environment_.identity().displayName + text,
                                CaretLocator::rectAtSelection(*client).value_or(Rect()),
                                client->windowLevel());
}

void InputController::focusOut(const std::string& name, const Client& client) {
  field(name, client).adapter->deactivate(client);
}

void InputController::reset(const std::string& name, const Client& client) {
  InputAdapter& adapter = *field(name, client).adapter;
  // Many programs reset after every change of their text; next words survive that.
  if (adapter.isComposing()) adapter.cancelComposition(client);
}

void InputController::closed(const std::string& name) {
  // Searches by itself, because field would make an adapter for an unknown name just to have it
  // closed.
  const auto known = std::find_if(fields_.begin(), fields_.end(),
                                  [&](const Field& field) { return field.name == name; });
  if (known == fields_.end()) return;
  close(*known);
  fields_.erase(known);
}

void InputController::menuChosen(int64_t tag) {
  const auto command = menuCommand(static_cast<int>(tag));
  if (!command) return;
  // Needs no focus, unlike the adapter's part below. A command that finds no active field waits
  // for the next focusIn, and a later choice replaces it.
  environment_.performApplicationCommand(*command);
  const auto active = environment_.registry().active();
  if (!active || fields_.empty()) {
    waiting_ = command;
    return;
  }
  const Field& last = fields_.front();
  // The client goes along only if the active adapter belongs to the field used last; otherwise it
  // would be another field's client.
  active->performMenuCommand(*command, active == last.adapter ? last.client : nullptr);
}

}  // namespace kolva
