/*
 * Builds the panel's face, tooltip and menu from the engine's status and sends them to the bus
 * only if they differ from shown_. refresh gets the status from currentStatus, which asks through
 * a session made on demand. While the input method is not selected there is no session and shown_
 * is empty, so the menu is sent anew after the next selection.
 */
#include "KolvaIME/menu/menu_face.h"

#include <utility>

#include "KolvaIME/adapter/input_adapter.h"
#include "KolvaIME/menu/input_menu.h"

namespace kolva {

void MenuFace::endSession() {
  // session_ is emptied before end() runs, so nothing called from there can find the ending
  // session.
  if (const auto session = std::exchange(session_, nullptr)) session->end();
}

// A session that was lost is replaced once.
std::optional<ImeStatus> MenuFace::ask(
    const std::function<StatusOutput(BridgeSession&)>& question) {
  for (int attempt = 0; attempt < 2; attempt++) {
    if (!session_) session_ = host_.makeStatusSession();
    if (!session_) return {};
    const StatusOutput output = question(*session_);
    if (output.status == EngineStatus::ok) return output.imeStatus;
    endSession();
  }
  return {};
}

// Tells the engine of Caps Lock, but never in the middle of a composition.
std::optional<ImeStatus> MenuFace::currentStatus() {
  const auto status = ask([](BridgeSession& session) { return session.status(); });
  const bool capsLock = contains(bus_.modifiers(), ModifierFlags::capsLock);
  // Equal states need no sync, and without a status there is nothing to compare.
  if (!status || status->capsLock == capsLock) return status;
  const auto adapter = registry_.active();
  if (adapter && adapter->isComposing()) return status;
  const auto synced = ask([&](BridgeSession& session) { return session.syncCapsLock(capsLock); });
  // If the sync fails, the status read before it is still shown.
  return synced ? synced : status;
}

void MenuFace::refresh() {
  if (!bus_.isSelected()) {
    shown_.reset();
    return endSession();
  }
  const bool chinese = host_.uiLanguageIsChinese();
  BusMenu menu{.face = "柯", .tooltip = chinese ? "柯瓦 - " : "Kolva - ", .entries = {}};
  const auto status = currentStatus();
  // raw is set only when status is, which makes status-> below valid. If either is missing, the
  // short menu appears.
  const auto raw = status ? host_.currentStatus() : std::nullopt;
  if (raw) {
    menu.face = status->capsLock ? "A" : status->chineseMode ? "中" : "英";
    menu.tooltip += host_.summary(*raw);
    menu.entries = InputMethodMenu::entries(host_.menuItems(*raw, false));
  } else {
    menu.tooltip += chinese ? "引擎未运行" : "the engine is not running";
    menu.entries = {
        {chinese ? "关于" : "About", static_cast<int64_t>(MenuCommand::about)},
        {chinese ? "退出" : "Exit", static_cast<int64_t>(MenuCommand::exit), false, true}};
  }
  menu.entries = InputMethodMenu::withSettings(std::move(menu.entries), chinese);
  if (menu == shown_) return;
  shown_ = menu;
  bus_.setMenu(menu);
}

}  // namespace kolva
