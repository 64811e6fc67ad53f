#pragma once

// The input menu: the engine's commands and our own line for the settings. Pure
// functions.

#include <string>
#include <vector>

#include "KolvaIME/values/menu_entry.h"
#include "bridge/kvb_values.h"

namespace kolva::InputMethodMenu {

std::vector<InputMethodMenuEntry> entries(const std::vector<kvb::KVBMenuItem>& items);
std::string settingsTitle(bool chinese);
// With exactly one line for the settings, above About.
std::vector<InputMethodMenuEntry> withSettings(std::vector<InputMethodMenuEntry> entries,
                                               bool chinese);

}  // namespace kolva::InputMethodMenu
