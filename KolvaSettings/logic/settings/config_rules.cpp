/*
 * Answers questions about a setting from its key, a value and the document, and changes nothing
 * itself: the caller applies the edits returned. Controls are judged by `isEnabled`, which
 * combines a table of guards with what the program can do at the moment. Edits are judged by
 * `implied`, which names the settings that must change along, and by `refuses`, which blocks voice
 * input that couldn't work. The edit rules read the document through ConfigSchema::effectiveValue,
 * and the control rules through the function they are given.
 */
#include "KolvaSettings/logic/settings/config_rules.h"

#include <map>

#include "KolvaSettings/logic/settings/config_schema.h"

namespace kolva::settings {
namespace {

const ConfigKey kCollectInput = "privacy.collect_input";
const ConfigKey kExperienceProgram = "privacy.experience_program";

// A dependency on one other setting: the control is enabled while `key` has exactly `value`.
struct Guard {
  ConfigKey key;
  JSONValue value;  // that it must have
};

// Null when the setting has no guard. The table is static, so the pointer stays valid after the
// call.
const Guard* guard(const ConfigKey& of) {
  static const std::map<ConfigKey, Guard> guards = {
      {"engine.shuangpin_scheme", {"engine.input_style", "shuangpin"}},
      {"english.correction", {"english.word_mode", true}},
      {"engine.fuzzy_groups", {"engine.fuzzy_pinyin", true}},
      {"phrases.builtin_date", {"phrases.enable", true}},
      {"phrases.builtin_time", {"phrases.enable", true}},
      {"phrases.builtin_week", {"phrases.enable", true}},
      {"vexa.exact_pinyin_first", {"vexa.enable", true}},
      {"vexa.next_words", {"vexa.enable", true}},
      {LearningKeys::device, {LearningKeys::translator, true}},
      {"style.expand_on_down", {"style.layout", "horizontal"}},
  };
  const auto found = guards.find(of);
  return found == guards.end() ? nullptr : &found->second;
}

// A missing value or one of another kind reads as empty, so callers treat it as nothing chosen.
std::string textOf(const JSONValue& value) {
  return value.stringValue() ? *value.stringValue() : "";
}

bool isOn(const JSONValue& document, const ConfigKey& key) {
  return ConfigSchema::effectiveValue(document, key) == JSONValue(true);
}

}  // namespace

namespace ControlRules {

std::optional<ConfigKey> guardKey(const ConfigKey& of) {
  const Guard* found = guard(of);
  if (!found) return {};
  return found->key;
}

std::optional<ModelFeature> featureSwitch(const ConfigKey& key) {
  if (key == LearningKeys::translator) return ModelFeature::translate;
  if (key == VoiceKeys::enable) return ModelFeature::voice;
  return {};
}

// Covers whatever lies under `vexa`, new settings included. The check for an empty path must come
// first, since `front` of an empty vector is undefined.
bool needsContextModel(const ConfigKey& key) {
  return !key.path.empty() && key.path.front() == "vexa";
}
bool needsAuxCode(const ConfigKey& key) { return key == "advanced.aux_code_show"; }
bool needsTranslator(const ConfigKey& key) { return key == LearningKeys::device; }
bool isVoiceControl(const ConfigKey& key) {
  return key == VoiceKeys::language || key == VoiceKeys::itn;
}
bool isModelRow(const ConfigKey& key) { return roleOfPluginKey(key).has_value(); }

// Has to name each case in which `isEnabled` can return false. A condition added there needs its
// counterpart here.
bool canBeGreyed(const ConfigKey& key) {
  return guard(key) || needsContextModel(key) || needsTranslator(key) ||
         key == LearningKeys::digits || isVoiceControl(key) || isModelRow(key) ||
         needsAuxCode(key) || featureSwitch(key);
}

// One plugin among the roles is enough: with plugins enabled, `vexa.exact_pinyin_first` is served
// if either rank or compose is given to one. A key without roles ends before any value is read.
bool servedByPlugin(const ConfigKey& key, const ValueOf& value) {
  std::vector<ModelRole> roles;
  if (key == "vexa.exact_pinyin_first") roles = {ModelRole::rank, ModelRole::compose};
  if (key == "vexa.next_words") roles = {ModelRole::next};
  if (key == VoiceKeys::language) roles = {ModelRole::voice};
  if (roles.empty() || value("plugins.enable") != JSONValue(true)) return false;
  for (const ModelRole role : roles) {
    if (ModelRules::isPluginID(textOf(value(pluginKey(role))))) return true;
  }
  return false;
}

// Switching off needs no consent.
bool needsConfirmation(const ConfigKey& key, const JSONValue& to) {
  return key == kCollectInput && to == JSONValue(true);
}

// The first case that fits decides, so the order matters. Model rows, feature switches and the aux
// code return before the guards are looked at.
bool isEnabled(const ConfigKey& key, const Abilities& abilities, const ValueOf& value) {
  if (isModelRow(key)) return !abilities.modelsBusy();
  if (const auto feature = featureSwitch(key)) return abilities.switchable(*feature);
  if (needsAuxCode(key)) return value("advanced.aux_code") == JSONValue(true);
  // Stands before the checks below because a plugin replaces them all: `vexa.next_words` is then
  // enabled without a context model and even with `vexa.enable` off.
  if (servedByPlugin(key, value)) return true;
  // This check and the next can only disable. When they pass, the guard at the end still counts,
  // so `vexa.next_words` needs both the context model and `vexa.enable`.
  if (needsContextModel(key) && !abilities.hasContextModel) return false;
  if (needsTranslator(key) && !abilities.translatorReady) return false;
  if (key == VoiceKeys::language) return abilities.voice().available;
  if (key == VoiceKeys::itn) {
    return abilities.voice().available &&
           namedVoiceModel(textOf(value(VoiceKeys::model))) != VoiceModelKind::qwen;
  }
  if (key == LearningKeys::digits) {
    return !textOf(value(LearningKeys::chineseTarget)).empty() ||
           !textOf(value(LearningKeys::englishTarget)).empty();
  }
  // What is left depends on its guard alone; without one it is enabled.
  const Guard* found = guard(key);
  return !found || value(found->key) == found->value;
}

}  // namespace ControlRules

// `in` is the document before the edit, and the edit itself isn't part of the result.
ConfigEdits ConfigRules::implied(const ConfigKey& settingKey, const JSONValue& to,
                                 const JSONValue& in) {
  // Collecting input is a part of the experience program.
  if (settingKey == kExperienceProgram && to == JSONValue(false) && isOn(in, kCollectInput)) {
    return {{kCollectInput, false}};
  }
  // The opposite steps imply nothing: joining the program doesn't start the collecting, and ending
  // the collecting doesn't leave the program.
  if (settingKey == kCollectInput && to == JSONValue(true) && !isOn(in, kExperienceProgram)) {
    return {{kExperienceProgram, true}};
  }
  return LearningRules::implied(settingKey, to, in);
}

ConfigEdits LearningRules::implied(const ConfigKey& settingKey, const JSONValue& to,
                                   const JSONValue& in) {
  const auto value = [&](const ConfigKey& key) { return ConfigSchema::effectiveValue(in, key); };
  // Setting the value that already applies, be it just the default, must not change other
  // settings.
  if (value(settingKey) == to) return {};
  const bool chinese = settingKey == LearningKeys::chineseTarget;
  // When the last target is cleared, `digits` goes off with it. With Chinese set, English empty
  // and digits on, clearing Chinese yields digits false; with English set, nothing more changes.
  // Otherwise digits would stay on while `isEnabled` greys its control.
  if ((chinese || settingKey == LearningKeys::englishTarget) && to == JSONValue("")) {
    const auto* other = chinese ? LearningKeys::englishTarget : LearningKeys::chineseTarget;
    if (value(other) == JSONValue("") && isOn(in, LearningKeys::digits)) {
      return {{LearningKeys::digits, false}};
    }
  }
  // A translator needs a device from the known list. A known one is kept; an empty or unknown one
  // gives way to the default.
  if (settingKey == LearningKeys::translator && to == JSONValue(true)) {
    const std::string device = textOf(value(LearningKeys::device));
    for (const std::string& known : ConfigSchema::translatorDevices()) {
      if (device == known) return {};
    }
    return {{LearningKeys::device, ConfigSchema::defaultTranslatorDevice}};
  }
  return {};
}

// Only the step from off to on is examined; switching off, or on again, passes without a call of
// `gate`.
bool VoiceRules::refuses(const ConfigKey& settingKey, const JSONValue& to, const JSONValue& in,
                         const std::function<VoiceGate()>& gate) {
  if (settingKey != VoiceKeys::enable || to != JSONValue(true) || isOn(in, VoiceKeys::enable)) {
    return false;
  }
  // With a plugin chosen for voice, the built-in model doesn't matter, so the gate isn't asked.
  if (RoleValue::plugin(ModelRules::choiceValue(ModelFeature::voice, in))) return false;
  const VoiceGate asked = gate();
  const auto model = textOf(ConfigSchema::effectiveValue(in, VoiceKeys::model));
  // If it can't be told whether the model is installed, it counts as missing and the edit is
  // refused.
  return !asked.available || !asked.installed(namedVoiceModel(model)).value_or(false);
}

}  // namespace kolva::settings
