#pragma once

#include <memory>

#include "KolvaSettings/logic/channel/input_method_host.h"
#include "KolvaSettings/logic/texts/localizer.h"
#include "KolvaSettings/ui/parts/rows.h"

namespace kolva::settings {

// A row that starts the input method and says how that goes.
Row& addStartRow(Card& card, const std::shared_ptr<InputMethodStarter>& starter,
                 const std::shared_ptr<Localizer>& text);

}  // namespace kolva::settings
