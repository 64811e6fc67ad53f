// What the controls of the pages ask of the settings model.

#include <algorithm>
#include <set>

#include "KolvaSettings/logic/settings/config_model.h"

namespace kolva::settings {

// The way in for changes made by controls. When a change needs the user's consent, nothing is
// stored and the caller has to ask; a value that is already in force needs no consent. What the
// schema wouldn't accept, or what comes before loading is done, is refused at once, so that the
// user isn't asked in vain.
ConfigModel::EditResult ConfigModel::request(std::string_view key, const JSONValue& to) {
  const ConfigKey setting = key;
  const JSONValue old = value(setting);
  if (ControlRules::needsConfirmation(setting, to) && old != to) {
    const ConfigKeySpec* row = ConfigSchema::spec(setting);
    const bool possible = row && row->accepts(to) && loadState_ == LoadState::ready;
    return possible ? EditResult::needsConfirmation : EditResult::refused;
  }
  // set() notifies listeners, and one of them may drop the last reference to the model; `edited`
  // is still read after that.
  const auto self = shared_from_this();
  if (!set(setting, to)) return EditResult::refused;
  // Writing the value that was there already counts as done but isn't announced as an edit.
  if (old != to && edited) edited(setting);
  return EditResult::done;
}

bool ConfigModel::isEnabled(std::string_view key) const {
  // The check looks at the disk, and pages ask for every row at each refresh.
  const bool modelReady = !ControlRules::needsContextModel(key) || hasContextModel();
  const ControlRules::Abilities abilities = {modelReady, translatorCheck(), voiceGate, modelsBusy,
                                             canSwitchOn};
  return ControlRules::isEnabled(key, abilities,
                                 [this](const ConfigKey& other) { return value(other); });
}

// Adds or removes one member of a list setting. The list is rebuilt in the order of the schema's
// choices: with a, b, c allowed and c stored, adding a gives a, c. Stored members that the schema
// doesn't know drop out on the way.
bool ConfigModel::setMember(std::string_view key, const std::string& member, bool isOn) {
  const ConfigKeySpec* row = ConfigSchema::spec(key);
  if (!row || row->kind.kind != ValueKind::Case::choiceList) return false;
  const std::vector<std::string>& allowed = row->kind.choices;
  if (std::find(allowed.begin(), allowed.end(), member) == allowed.end()) return false;

  const std::vector<std::string> stored = stringList(key);
  std::set<std::string> members(stored.begin(), stored.end());
  if (isOn) {
    members.insert(member);
  } else {
    members.erase(member);
  }
  // The last fuzzy group can't be removed; the list stays as it is.
  if (members.empty() && key == "engine.fuzzy_groups") return false;
  std::vector<std::string> list;
  std::copy_if(allowed.begin(), allowed.end(), std::back_inserter(list),
               [&](const std::string& one) { return members.contains(one); });
  // A change that waits for confirmation also gives false, as nothing has been written yet.
  return request(key, JSONValue::strings(list)) == EditResult::done;
}

FontSizeChoice ConfigModel::fontSize(std::string_view key) const {
  return fontSizeForPoint(integer(key));
}

bool ConfigModel::setFontSize(std::string_view key, FontSizeChoice size) {
  return request(key, pointSize(size)) == EditResult::done;
}

SettingsTheme ConfigModel::settingsTheme() const {
  return storedTheme(string("ui.settings_theme"));
}

// The cast goes by number, so both enums must keep the same values for the same themes.
WindowLook ConfigModel::windowLook() const { return static_cast<WindowLook>(settingsTheme()); }

// Bindings keep the model: a control may outlive the page's own reference.

Binding<bool> ConfigModel::boolBinding(std::string key, std::function<void()> confirm) {
  // Needs a model owned by a shared_ptr. The closures must go through `model`: a member named
  // directly would capture the bare `this`, which keeps nothing alive.
  const auto model = shared_from_this();
  return {[=] { return model->boolean(key); },
          [=](bool on) {
            // Until the confirmed change is written by other means, `get` goes on giving the old
            // value.
            if (model->request(key, on) == EditResult::needsConfirmation && confirm) confirm();
          }};
}

Binding<std::string> ConfigModel::choiceBinding(std::string key) {
  const auto model = shared_from_this();
  return {[=] { return model->string(key); },
          [=](const std::string& choice) { model->request(key, choice); }};
}

// Only reading is translated by shown(); the chosen style is written as it comes.
Binding<std::string> ConfigModel::inputStyleBinding(std::string key) {
  const auto model = shared_from_this();
  return {[=] { return InputStyleChoice::shown(model->string(key)); },
          [=](const std::string& style) { model->request(key, style); }};
}

Binding<int64_t> ConfigModel::intBinding(std::string key) {
  const auto model = shared_from_this();
  return {[=] { return model->integer(key); },
          [=](int64_t number) { model->request(key, number); }};
}

Binding<FuzzyChoice> ConfigModel::fuzzyRegionBinding(std::string key,
                                                     std::shared_ptr<FuzzySelection> selection) {
  const auto model = shared_from_this();
  // Read anew at each call, so presets changed after the binding was made are seen. The selection
  // is shared by both closures and outlasts each call.
  const auto presets = [=] { return FuzzyPreset::list(model->value("engine.fuzzy_presets")); };
  return {[=] { return selection->shown(model->stringList(key), presets()); },
          [=](const FuzzyChoice& choice) {
            if (!model->isEnabled(key)) return;
            const auto groups = selection->choose(choice, model->stringList(key), presets());
            // No groups means that the choice leaves the stored list alone, so nothing is
            // requested.
            if (groups) model->request(key, JSONValue::strings(*groups));
          }};
}

// The callback gets the list as it stands after the change, and isn't called when setMember()
// refuses, as for the last fuzzy group.
Binding<bool> ConfigModel::memberBinding(
    std::string key, std::string member,
    std::function<void(const std::vector<std::string>&)> memberChanged) {
  const auto model = shared_from_this();
  return {[=] {
            const auto list = model->stringList(key);
            return std::find(list.begin(), list.end(), member) != list.end();
          },
          [=](bool on) {
            if (model->setMember(key, member, on) && memberChanged) {
              memberChanged(model->stringList(key));
            }
          }};
}

// Reads and writes go through the hooks of the model, not through request(). A key without a role,
// or a hook that isn't set, shows an empty text and ignores choices.
Binding<std::string> ConfigModel::roleBinding(std::string key) {
  const auto model = shared_from_this();
  const auto role = roleOfPluginKey(key);
  return {[=] { return role && model->shownRole ? model->shownRole(*role) : std::string(); },
          [=](const std::string& choice) {
            if (role && model->isEnabled(key) && model->chooseRole) {
              model->chooseRole(*role, choice);
            }
          }};
}

// The state is worked out from the whole document, while the change is left to the switchFeature
// hook; without a feature or a hook, switching does nothing.
Binding<bool> ConfigModel::featureBinding(std::string key) {
  const auto model = shared_from_this();
  const auto feature = ControlRules::featureSwitch(key);
  return {[=] { return feature && ModelRules::featureOn(*feature, model->document()); },
          [=](bool on) {
            if (feature && model->switchFeature) model->switchFeature(*feature, on);
          }};
}

Binding<SettingsTheme> ConfigModel::settingsThemeBinding(std::string key) {
  const auto model = shared_from_this();
  return {[=] { return storedTheme(model->string(key)); },
          [=](SettingsTheme theme) { model->request(key, storedName(theme)); }};
}

Binding<FontSizeChoice> ConfigModel::fontSizeBinding(std::string key) {
  const auto model = shared_from_this();
  return {[=] { return model->fontSize(key); },
          [=](FontSizeChoice size) { model->setFontSize(key, size); }};
}

}  // namespace kolva::settings
