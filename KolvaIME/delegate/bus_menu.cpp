/*
 * Puts the menu together from the engine's status, which gives the face, the tooltip and the
 * entries. Without a status the menu says that the engine is not running and keeps About and Exit,
 * so the program can still be ended. Both kinds pass through withSettings at the end.
 */
#include "KolvaIME/delegate/bus_menu.h"

#include <utility>

#include "KolvaIME/engine/bridge_backed_session.h"
#include "KolvaIME/menu/input_menu.h"

namespace kolva {
namespace {

// The active field's own session comes first. The host answers when no field is active, the
// session is of another kind, or its status is not OK.
std::optional<kvb::KVBImeStatus> currentStatus(AppEnvironment& environment) {
  if (const auto adapter = environment.registry().active()) {
    const auto session = std::dynamic_pointer_cast<BridgeBackedSession>(adapter->session());
    if (session) {
      const kvb::KVBStatusResult answer = session->raw().status();
      if (answer.status == kvb::KVBStatusOK) return answer.imeStatus;
    }
  }
  return environment.host().currentStatus();
}

}  // namespace

BusMenu currentMenu(AppEnvironment& environment) {
  ServiceHost& host = environment.host();
  const bool chinese = host.uiLanguageIsChinese();
  BusMenu menu{.face = "柯", .tooltip = chinese ? "柯瓦 - " : "Kolva - ", .entries = {}};
  if (const auto status = currentStatus(environment)) {
    // Caps lock wins over the mode: with both on, the face is "A".
    menu.face = status->capsLock ? "A" : status->chineseMode ? "中" : "英";
    menu.tooltip += host.summary(*status);
    menu.entries = InputMethodMenu::entries(host.menuItems(*status, false));
  } else {
    menu.tooltip += chinese ? "引擎未运行" : "the engine is not running";
    menu.entries = {
        {chinese ? "关于" : "About", static_cast<int64_t>(MenuCommand::about)},
        {chinese ? "退出" : "Exit", static_cast<int64_t>(MenuCommand::exit), false, true}};
  }
  menu.entries = InputMethodMenu::withSettings(std::move(menu.entries), chinese);
  return menu;
}

}  // namespace kolva
