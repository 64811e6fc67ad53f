#include "KolvaIME/delegate/bus_menu.h"

#include "KolvaIME/engine/bridge_backed_session.h"

namespace kolva {
namespace {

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
  const std::string prefix = chinese ? "柯瓦 - " : "Kolva - ";
  const auto status = currentStatus(environment);
  if (!status) {
    return {.face = "柯",
            .tooltip = prefix + (chinese ? "引擎未运行" : "the engine is not running")};
  }
  BusMenu menu{.face = status->capsLock      ? "A"
                       : status->chineseMode ? "中"
                                             : "英",
               .tooltip = prefix + host.summary(*status)};
  for (const kvb::KVBMenuItem& item : host.menuItems(*status, false)) {
    menu.entries.push_back({item.title, item.command, item.checked, item.startsGroup});
  }
  return menu;
}

}  // namespace kolva
