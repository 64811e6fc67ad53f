#pragma once

// Which built-in model or plugin does which work, read from the settings document.
//
// Five roles may be served by plugins. Two of them, translating and voice input, are
// features that the user switches on and off; a plugin that was chosen for a feature
// is remembered while it is off.

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/settings/config_key.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

enum class ModelRole { rank, compose, next, translate, voice };
enum class ModelFeature { translate, voice };

inline constexpr std::array allModelRoles = {ModelRole::rank, ModelRole::compose, ModelRole::next,
                                             ModelRole::translate, ModelRole::voice};
inline constexpr std::array allModelFeatures = {ModelFeature::translate, ModelFeature::voice};

std::string_view roleName(ModelRole role);  // "rank"
ConfigKey pluginKey(ModelRole role);        // "plugins.rank"
std::optional<ModelRole> roleOfPluginKey(const ConfigKey& key);
ModelRole roleOf(ModelFeature feature);
ConfigKey pausedKey(ModelFeature feature);

// What a role can be set to: a plugin's id, or a built-in model, whose value is empty
// or begins with "@".
namespace RoleValue {
inline constexpr std::string_view builtin = "";
inline constexpr std::string_view translator = "@translator";
inline constexpr std::string_view senseVoice = "@sensevoice";
inline constexpr std::string_view qwen = "@qwen";

std::optional<std::string> plugin(std::string_view of);
}  // namespace RoleValue

namespace ModelRules {
// The longest context that a model may be given, in characters.
inline constexpr int mostContext = 1024;

// 1 to 64 of a-z, 0-9, "-", "." and "_", with a letter or digit first.
bool isPluginID(std::string_view text);

std::optional<std::string> plugin(ModelRole role, const JSONValue& document);
std::string builtinChoice(ModelFeature feature, const JSONValue& document);
bool featureOn(ModelFeature feature, const JSONValue& document);
// What serves the feature now, or will when it is switched on.
std::string choiceValue(ModelFeature feature, const JSONValue& document);

// Context lengths travel together: a patch that holds one gets the others.
JSONValue completing(const JSONValue& patch, const JSONValue& document);
}  // namespace ModelRules

}  // namespace kolva::settings
