/*
 * Works out from the settings document which plugin or built-in model serves a role, and whether a
 * feature is on. Values are read through the schema's effective values, and a value of the wrong
 * type counts as off or as empty. `choiceValue` builds on `featureOn`, which for translation
 * builds on `plugin`, so a change to what counts as a valid plugin reaches all three. Nothing here
 * changes the document; `completing` returns a new patch.
 */
#include "KolvaSettings/logic/models/model_rules.h"

#include <algorithm>

#include "KolvaSettings/logic/packs/voice_model_kind.h"
#include "KolvaSettings/logic/settings/config_schema.h"

namespace kolva::settings {
namespace {

bool isOn(const JSONValue& document, const ConfigKey& key) {
  return ConfigSchema::effectiveValue(document, key) == JSONValue(true);
}

// The named copy has to outlive the pointer, which points into it.
std::string textOf(const JSONValue& document, const ConfigKey& key) {
  const JSONValue value = ConfigSchema::effectiveValue(document, key);
  const std::string* text = value.stringValue();
  return text ? *text : "";
}

}  // namespace

std::string_view roleName(ModelRole role) {
  // Indexed by the enumerator's number, so the order must be that of ModelRole: translate is 3 and
  // gives "translate". The names are also parts of settings keys, so changing one loses what was
  // saved under it.
  constexpr std::string_view kNames[] = {"rank", "compose", "next", "translate", "voice"};
  return kNames[static_cast<size_t>(role)];
}

ConfigKey pluginKey(ModelRole role) {
  return ConfigKey(std::vector<std::string>{"plugins", std::string(roleName(role))});
}

// "plugins.enable" and "plugins.voice_paused" have the same shape but name no role, so they give
// nothing.
std::optional<ModelRole> roleOfPluginKey(const ConfigKey& key) {
  for (const ModelRole role : allModelRoles) {
    if (key.path.size() == 2 && key.path[0] == "plugins" && key.path[1] == roleName(role)) {
      return role;
    }
  }
  return {};
}

ModelRole roleOf(ModelFeature feature) {
  return feature == ModelFeature::voice ? ModelRole::voice : ModelRole::translate;
}

ConfigKey pausedKey(ModelFeature feature) {
  return feature == ModelFeature::voice ? "plugins.voice_paused" : "plugins.translate_paused";
}

// "@qwen" and "" give nothing, "smart" gives "smart". The id's form isn't checked here.
std::optional<std::string> RoleValue::plugin(std::string_view of) {
  if (of.empty() || of.front() == '@') return {};
  return std::string(of);
}

namespace ModelRules {

// As "@" isn't allowed, an id can't be mistaken for a built-in model's value.
bool isPluginID(std::string_view text) {
  const auto plain = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); };
  return !text.empty() && text.size() <= 64 && plain(text.front()) &&
         std::all_of(text.begin(), text.end(),
                     [&](char c) { return plain(c) || c == '-' || c == '.' || c == '_'; });
}

// An id that is stored while plugins are disabled, or that is malformed, counts as no plugin.
std::optional<std::string> plugin(ModelRole role, const JSONValue& document) {
  if (!isOn(document, "plugins.enable")) return {};
  std::string id = textOf(document, pluginKey(role));
  if (!isPluginID(id)) return {};
  return id;
}

// Any voice model that isn't recognised as Qwen is taken for SenseVoice.
std::string builtinChoice(ModelFeature feature, const JSONValue& document) {
  if (feature == ModelFeature::translate) return std::string(RoleValue::translator);
  const VoiceModelKind kind = namedVoiceModel(textOf(document, "voice.model"));
  return std::string(kind == VoiceModelKind::qwen ? RoleValue::qwen : RoleValue::senseVoice);
}

// Voice has one switch, whoever serves it. Translation is on when a plugin serves it, or else when
// the built-in translator is on and its device is one that the schema lists.
bool featureOn(ModelFeature feature, const JSONValue& document) {
  if (feature == ModelFeature::voice) return isOn(document, "voice.enable");
  if (plugin(ModelRole::translate, document)) return true;
  const auto& devices = ConfigSchema::translatorDevices();
  return isOn(document, "learning.translator") &&
         std::count(devices.begin(), devices.end(),
                    textOf(document, "learning.translator_device")) > 0;
}

// While the feature is off, a paused plugin comes first: with "plugins.translate_paused" at
// "smart" the answer is "smart", though nothing translates now. While it is on, the paused key is
// ignored.
std::string choiceValue(ModelFeature feature, const JSONValue& document) {
  if (!featureOn(feature, document)) {
    const std::string paused = textOf(document, pausedKey(feature));
    if (!paused.empty()) return paused;
  }
  // Takes the stored text without checking its form, so a malformed id is still returned instead
  // of passing for the built-in model.
  const std::string chosen =
      isOn(document, "plugins.enable") ? textOf(document, pluginKey(roleOf(feature))) : "";
  return chosen.empty() ? builtinChoice(feature, document) : chosen;
}

// A patch without a "context" object is returned as it is. Lengths found in the document overwrite
// those in the patch, so a document that doesn't hold the edit yet would undo it. Voice has no
// part in this.
JSONValue completing(const JSONValue& patch, const JSONValue& document) {
  const JSONValue* lengths = patch.member("context");
  if (!lengths || !lengths->isObject()) return patch;
  JSONValue completed = patch;
  for (const ModelRole role :
       {ModelRole::rank, ModelRole::compose, ModelRole::next, ModelRole::translate}) {
    const std::vector<std::string> path = {"context", std::string(roleName(role))};
    if (const JSONValue* length = document.value(path))
      completed = completed.setting(path, *length);
  }
  return completed;
}

}  // namespace ModelRules
}  // namespace kolva::settings
