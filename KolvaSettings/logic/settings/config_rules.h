#pragma once

// Which edits are refused, which settings change together, and which controls are
// enabled. Pure functions of a key, a value and a document.

#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/models/model_rules.h"
#include "KolvaSettings/logic/packs/voice_model_kind.h"
#include "KolvaSettings/logic/settings/config_key.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

using ConfigEdits = std::vector<std::pair<ConfigKey, JSONValue>>;
using ValueOf = std::function<JSONValue(const ConfigKey&)>;

// Whether voice input can work here, and with which models.
struct VoiceGate {
  bool available = true;
  // Absent when it cannot be told.
  std::function<std::optional<bool>(VoiceModelKind)> installed = [](VoiceModelKind) {
    return true;
  };
};

namespace ControlRules {

// What the program around the document can do.
struct Abilities {
  bool hasContextModel = true;
  bool translatorReady = true;
  std::function<VoiceGate()> voice = [] { return VoiceGate(); };
  std::function<bool()> modelsBusy = [] { return false; };
  std::function<bool(ModelFeature)> switchable = [](ModelFeature) { return true; };
};

// The setting on which a control depends.
std::optional<ConfigKey> guardKey(const ConfigKey& of);
std::optional<ModelFeature> featureSwitch(const ConfigKey& key);
bool needsContextModel(const ConfigKey& key);
bool needsAuxCode(const ConfigKey& key);
bool needsTranslator(const ConfigKey& key);
bool isVoiceControl(const ConfigKey& key);
bool isModelRow(const ConfigKey& key);
// Whether the control can ever be disabled.
bool canBeGreyed(const ConfigKey& key);
// Whether a plugin does the work that the control is about.
bool servedByPlugin(const ConfigKey& key, const ValueOf& value);
// Whether the user is asked first.
bool needsConfirmation(const ConfigKey& key, const JSONValue& to);
bool isEnabled(const ConfigKey& key, const Abilities& abilities, const ValueOf& value);

}  // namespace ControlRules

namespace ConfigRules {
// What changes along with a setting.
ConfigEdits implied(const ConfigKey& settingKey, const JSONValue& to, const JSONValue& in);
}  // namespace ConfigRules

namespace LearningRules {
ConfigEdits implied(const ConfigKey& settingKey, const JSONValue& to, const JSONValue& in);
}

namespace VoiceRules {
bool refuses(const ConfigKey& settingKey, const JSONValue& to, const JSONValue& in,
             const std::function<VoiceGate()>& gate);
}

}  // namespace kolva::settings
