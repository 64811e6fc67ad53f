/*
 * Works out edits to the settings without writing them. The document is read into a State, a copy
 * of it is altered, and the keys in which the two differ are returned, so a choice that alters
 * nothing gives an empty list. `choosing`, `switching` and `fallingBack` share one path that also
 * works out anew whether plugins are on as a whole, while `clearing` treats that switch
 * differently. `contextLength` stands apart and only reads a typed number.
 */
#include "KolvaSettings/logic/models/model_choices.h"

#include <algorithm>
#include <array>

#include "KolvaSettings/logic/packs/voice_model_kind.h"
#include "KolvaSettings/logic/settings/config_schema.h"
#include "platform/encodings.h"

namespace kolva::settings::ModelChoices {
namespace {

constexpr const char* kEnable = "plugins.enable";

// The settings that these functions may touch. A new field has to be read in the constructor and
// compared in `difference`, or its changes are lost.
struct State {
  explicit State(const JSONValue& document) {
    const auto text = [&](const ConfigKey& key) {
      // Kept in a variable because the pointer below leads into it. A value that isn't a string is
      // read as empty.
      const JSONValue value = ConfigSchema::effectiveValue(document, key);
      const std::string* string = value.stringValue();
      return string ? *string : std::string();
    };
    const auto isOn = [&](const ConfigKey& key) {
      return ConfigSchema::effectiveValue(document, key) == JSONValue(true);
    };
    enable = isOn(kEnable);
    for (const ModelRole role : allModelRoles) plugin(role) = text(pluginKey(role));
    for (const ModelFeature feature : allModelFeatures) paused(feature) = text(pausedKey(feature));
    translator = isOn(LearningKeys::translator);
    device = text(LearningKeys::device);
    voice = isOn(VoiceKeys::enable);
    voiceModel = text(VoiceKeys::model);
  }

  // The enum's value is the index, so the roles must count up from 0 without gaps. The same holds
  // for the features below.
  std::string& plugin(ModelRole role) { return plugins[static_cast<size_t>(role)]; }
  // A feature has no slot of its own here; it shares that of its role. Only the paused plugin is
  // kept by feature.
  std::string& plugin(ModelFeature feature) { return plugin(roleOf(feature)); }
  std::string& paused(ModelFeature feature) { return pausedOnes[static_cast<size_t>(feature)]; }
  bool& on(ModelFeature feature) { return feature == ModelFeature::voice ? voice : translator; }

  void startTranslator() {
    translator = true;
    const auto& known = ConfigSchema::translatorDevices();
    // A known device stays as the user set it; only an unknown or empty one gives way to the
    // default.
    if (std::find(known.begin(), known.end(), device) == known.end()) {
      device = ConfigSchema::defaultTranslatorDevice;
    }
  }
  // Whatever isn't qwen becomes SenseVoice, so a plugin's id has to be ruled out before the call.
  void useVoice(std::string_view value) {
    voiceModel =
        storedName(value == RoleValue::qwen ? VoiceModelKind::qwen : VoiceModelKind::senseVoice);
  }
  void deriveEnable() {
    enable = std::any_of(plugins.begin(), plugins.end(), [](auto& id) { return !id.empty(); });
  }

  bool enable = false;
  std::array<std::string, allModelRoles.size()> plugins;
  std::array<std::string, allModelFeatures.size()> pausedOnes;
  bool translator = false;
  std::string device;
  bool voice = false;
  std::string voiceModel;
};

// Takes both by value, since the accessors of State aren't const.
ConfigEdits difference(State before, State now) {
  ConfigEdits edits;
  const auto compare = [&](const ConfigKey& key, const auto& old, const auto& value) {
    if (old != value) edits.emplace_back(key, value);
  };
  for (const ModelRole role : allModelRoles) {
    compare(pluginKey(role), before.plugin(role), now.plugin(role));
  }
  for (const ModelFeature feature : allModelFeatures) {
    compare(pausedKey(feature), before.paused(feature), now.paused(feature));
  }
  compare(kEnable, before.enable, now.enable);
  compare(LearningKeys::translator, before.translator, now.translator);
  compare(LearningKeys::device, before.device, now.device);
  compare(VoiceKeys::enable, before.voice, now.voice);
  compare(VoiceKeys::model, before.voiceModel, now.voiceModel);
  return edits;
}

// Plugins that were chosen while plugins are off as a whole come to nothing.
template <typename Change>
ConfigEdits changed(const JSONValue& document, Change change) {
  const State before(document);
  State now = before;
  // Say rank holds "a" while plugins are off, and next is given "b". Without this line the switch
  // would come on for "b" and bring "a" to life as well; with it, rank is emptied in the same
  // edits.
  if (!now.enable) now.plugins = {};
  change(now);
  // Comes after the change, because it looks at the plugins that are left.
  now.deriveEnable();
  return difference(before, now);
}

void chooseFor(ModelFeature feature, const std::string& value, bool wasOn, State& state) {
  const bool translates = feature == ModelFeature::translate;
  // Both places are emptied first, so a plugin is either serving or waiting, never both.
  state.plugin(feature).clear();
  state.paused(feature).clear();
  if (RoleValue::plugin(value)) {
    (wasOn ? state.plugin(feature) : state.paused(feature)) = value;
    // The plugin takes over from the built-in translator, so that one goes off.
    if (wasOn && translates) state.translator = false;
  } else if (!translates) {
    // Sets the model alone. Voice input that was off stays off.
    state.useVoice(value);
  } else if (wasOn) {
    state.startTranslator();
  }
}

}  // namespace

ConfigEdits choosing(ModelRole role, const std::string& value, const JSONValue& document) {
  return changed(document, [&](State& state) {
    for (const ModelFeature feature : allModelFeatures) {
      if (roleOf(feature) == role) {
        // Whether the feature was on is read from the document, which the edits haven't touched.
        return chooseFor(feature, value, ModelRules::featureOn(feature, document), state);
      }
    }
    // Roles without a feature have nowhere to wait. A value that isn't a plugin's becomes empty.
    state.plugin(role) = RoleValue::plugin(value).value_or("");
  });
}

ConfigEdits switching(ModelFeature feature, bool on, const JSONValue& document) {
  return changed(document, [&](State& state) {
    std::string& plugin = state.plugin(feature);
    std::string& paused = state.paused(feature);
    if (!on) {
      // The check lets "off" be repeated: the first time "p" moves to `paused`, the second time
      // the slot is empty and must not overwrite the waiting "p".
      if (!plugin.empty()) paused = std::exchange(plugin, {});
      state.on(feature) = false;
      return;
    }
    // The waiting plugin returns before the tests below, which depend on whether the slot is
    // filled.
    if (!paused.empty()) plugin = std::exchange(paused, {});
    if (feature == ModelFeature::voice) {
      state.voice = true;
    } else if (plugin.empty()) {
      state.startTranslator();
    } else {
      state.translator = false;
    }
  });
}

ConfigEdits fallingBack(ModelFeature feature, const JSONValue& document,
                        const std::function<bool(std::string_view value)>& installed,
                        std::string* to) {
  // The built-in choice of the settings is tried first; for voice the other model follows.
  std::vector<std::string> models = {ModelRules::builtinChoice(feature, document)};
  if (feature == ModelFeature::voice) {
    models.emplace_back(models.front() == RoleValue::qwen ? RoleValue::senseVoice
                                                          : RoleValue::qwen);
  }
  const auto found = std::find_if(models.begin(), models.end(), installed);
  *to = found == models.end() ? std::string() : *found;
  // `to` is filled in by now, as the change reads it. It must not be null.
  return changed(document, [&](State& state) {
    const bool wasOn = ModelRules::featureOn(feature, document);
    state.plugin(feature).clear();
    state.paused(feature).clear();
    if (to->empty()) {
      state.on(feature) = false;
    } else if (feature == ModelFeature::voice) {
      state.useVoice(*to);
    } else if (wasOn) {
      state.startTranslator();
    } else {
      state.translator = false;
    }
  });
}

ConfigEdits clearing(const std::string& plugin, const JSONValue& document) {
  const State before(document);
  State now = before;
  for (std::string& id : now.plugins) {
    if (id == plugin) id.clear();
  }
  for (std::string& id : now.pausedOnes) {
    if (id == plugin) id.clear();
  }
  // If plugins are off as a whole, they stay off: deriving the switch here would turn it on for
  // any other plugin still named. This is also why `changed` isn't used, as it would drop those
  // names.
  if (now.enable) now.deriveEnable();
  return difference(before, now);
}

int64_t contextLength(std::string_view typed, int64_t previous) {
  std::wstring text = platform::utf8_to_wide(typed);
  constexpr std::wstring_view kBlank = L" \t\r\n\u3000";
  // For a text of blanks alone the search gives npos, and the minimum turns that into the whole
  // length. Below, npos + 1 wraps to 0, which is fine for the empty text.
  text.erase(0, std::min(text.find_first_not_of(kBlank), text.size()));
  text.erase(text.find_last_not_of(kBlank) + 1);
  if (text.empty()) return previous;
  int64_t number = 0;
  for (const wchar_t c : text) {
    const bool wide = c >= L'０' && c <= L'９';
    // One other character, such as a minus sign or a point, rejects the whole text; "12a" doesn't
    // become 12.
    if (!wide && (c < L'0' || c > L'9')) return previous;
    // The limit applies after each digit, so a long row of digits can't overflow. Below the limit,
    // "４0" gives 4 and then 10 * 4 + 0 = 40.
    number = std::min<int64_t>(10 * number + (c - (wide ? L'０' : L'0')), ModelRules::mostContext);
  }
  return number;
}

}  // namespace kolva::settings::ModelChoices
