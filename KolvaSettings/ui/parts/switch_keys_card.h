#pragma once

// The rows that show and record the switch keys of a page. Main thread only.

#include <memory>

#include "KolvaSettings/logic/keys/switch_keys_editor.h"
#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/texts/localizer.h"
#include "KolvaSettings/ui/parts/page.h"

namespace kolva::settings {

struct SwitchKeysParts {
  std::shared_ptr<ConfigModel> model;
  std::shared_ptr<Localizer> text;
  std::shared_ptr<Router> router;
};

// `on` is the page of the keys: `keys` or `voice`. `voiceMode`, if any, stands below
// the voice key, in its row.
void addSwitchKeys(const SwitchKeysParts& parts, Page& page, Card& card, SettingsPage on,
                   QWidget* voiceMode = nullptr);

}  // namespace kolva::settings
