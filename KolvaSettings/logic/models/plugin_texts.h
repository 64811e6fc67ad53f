#pragma once

// What the input method says about plugins, in words for people.

#include <string_view>
#include <vector>

#include "KolvaSettings/logic/models/plugin_client.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings::PluginTexts {

// Why `operation` ("import", "delete") came to nothing. Nothing is said about what the user
// decided. `name` is the plugin's, and may be empty.
std::optional<LocalText> problem(const PluginFailure& failure, std::string_view operation,
                                 const LocalText& name);

// Why there are no plugins here.
LocalText unavailable(const std::string& reason);

// Who answers for the program that a plugin runs.
std::vector<LocalText> signature(const PluginDetails& details);

}  // namespace kolva::settings::PluginTexts
