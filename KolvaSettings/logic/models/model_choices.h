#pragma once

// What is to be written into the settings when somebody gives a task to another model.
// Plain functions of the settings document.

#include <functional>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/models/model_rules.h"
#include "KolvaSettings/logic/settings/config_rules.h"

namespace kolva::settings::ModelChoices {

// `value` is a role's value, a plugin's id or a built-in model. For a feature that is
// off, a plugin waits until it is switched on.
ConfigEdits choosing(ModelRole role, const std::string& value, const JSONValue& document);

// A plugin steps back while its feature is off, and returns with it.
ConfigEdits switching(ModelFeature feature, bool on, const JSONValue& document);

// When what serves the feature can do so no more: the first built-in model that
// `installed` has, else off. `to` is that model, or empty.
ConfigEdits fallingBack(ModelFeature feature, const JSONValue& document,
                        const std::function<bool(std::string_view value)>& installed,
                        std::string* to);

// The plugin is gone, from all its tasks.
ConfigEdits clearing(const std::string& plugin, const JSONValue& document);

// The number in a typed text, in digits of either width; `previous` when there is none.
int64_t contextLength(std::string_view typed, int64_t previous);

}  // namespace kolva::settings::ModelChoices
