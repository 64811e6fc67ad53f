/*
 * Decides what can serve each role, builds the rows that pages show, and turns choices and
 * switches into edits of the settings. `connect` hands the settings model callbacks into this
 * object and listens for built-in models that come and go. `refresh` fetches the list of plugins,
 * on which `usable`, `label` and `items` rest; until it has succeeded once, plugins are given the
 * benefit of the doubt. Choices are computed by ModelChoices from the current document and written
 * through the settings model, after which `changed` tells the listeners.
 */
#include "KolvaSettings/logic/models/models_controller.h"

#include <algorithm>
#include <utility>

#include "KolvaSettings/logic/models/model_choices.h"
#include "KolvaSettings/logic/models/plugin_texts.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

// Gives nothing for a plugin's id and for the plain built-in value "", so it also serves as the
// test for a built-in model that can be installed.
std::optional<PackSubject> subjectOf(std::string_view value) {
  if (value == RoleValue::translator) return PackSubject::translator();
  if (value == RoleValue::senseVoice) return PackSubject::voice(VoiceModelKind::senseVoice);
  if (value == RoleValue::qwen) return PackSubject::voice(VoiceModelKind::qwen);
  return {};
}

// For built-in values only: a plugin's id would get the general built-in title too.
const char* titleKey(std::string_view value) {
  if (value == RoleValue::translator) return "models.row_translator";
  if (value == RoleValue::senseVoice) return "models.row_sensevoice";
  if (value == RoleValue::qwen) return "models.row_qwen";
  return "models.builtin";
}

// The order is the one in which `items` lists them. Ranking, composing and suggesting have the
// single value "", which `usable` accepts without looking for a pack.
std::vector<std::string> builtinValues(ModelRole role) {
  if (role == ModelRole::translate) return {std::string(RoleValue::translator)};
  if (role == ModelRole::voice) {
    return {std::string(RoleValue::senseVoice), std::string(RoleValue::qwen)};
  }
  return {std::string(RoleValue::builtin)};
}

}  // namespace

// The client must take the requester from `parts_`, as the argument has been moved from by then.
// This relies on `parts_` being declared before `client_`.
ModelsController::ModelsController(Parts parts)
    : parts_(std::move(parts)), client_(parts_.requester) {}

void ModelsController::connect() {
  // This object shares ownership of the model that keeps these callbacks, so a strong pointer in
  // them would keep both alive for good. In the constructor the weak pointer would still be empty
  // and the callbacks would do nothing, hence a separate call.
  const std::weak_ptr<ModelsController> weak = weak_from_this();
  ConfigModel& model = *parts_.model;
  model.shownRole = [weak](ModelRole role) {
    const auto self = weak.lock();
    return self ? self->shown(role) : std::string();
  };
  model.chooseRole = [weak](ModelRole role, const std::string& value) {
    if (const auto self = weak.lock()) self->choose(role, value);
  };
  model.switchFeature = [weak](ModelFeature feature, bool on) {
    if (const auto self = weak.lock()) self->setFeature(feature, on);
  };
  model.canSwitchOn = [weak](ModelFeature feature) {
    const auto self = weak.lock();
    // Without a controller nothing is held back.
    return !self || self->canSwitchOn(feature);
  };
  model.modelsBusy = [weak] {
    const auto self = weak.lock();
    return self && self->busy_;
  };
  model.voiceGate = [weak] {
    VoiceGate gate;
    const auto self = weak.lock();
    if (!self) return gate;
    gate.available = self->parts_.hasVoice;
    // Has its own weak pointer because the gate may be kept after this callback returns. No answer
    // means that the packs aren't known yet; `installed` alone would say true then.
    gate.installed = [weak](VoiceModelKind kind) -> std::optional<bool> {
      const auto asked = weak.lock();
      if (!asked || !asked->parts_.packs->ready()) return {};
      return asked->installed(kind == VoiceModelKind::qwen ? RoleValue::qwen
                                                           : RoleValue::senseVoice);
    };
    return gate;
  };
  packEvents_ = parts_.packs->events.subscribe([weak](const PackEvent& event) {
    const auto self = weak.lock();
    if (self) self->packChanged(event);
  });
}

// Only the two features need a program of their own to run their built-in models.
bool ModelsController::runs(ModelRole role) const {
  if (role == ModelRole::translate) return parts_.hasTranslator;
  return role != ModelRole::voice || parts_.hasVoice;
}

// Until the packs are known a built-in model is assumed to be there, so that it isn't reported
// missing too early. Anything without a subject, "" included, gives false.
bool ModelsController::installed(std::string_view value) const {
  const auto subject = subjectOf(value);
  if (!subject) return false;
  if (!parts_.packs->ready()) return true;
  const ModelCard* card = parts_.packs->card(*subject);
  return card && card->installed;
}

// For a feature this is the choice even while it is switched off, such as a paused plugin. For
// other roles it is the plugin that serves now, or "" for the built-in one.
std::string ModelsController::shown(ModelRole role) const {
  const JSONValue& document = parts_.model->document();
  for (const ModelFeature feature : allModelFeatures) {
    if (roleOf(feature) == role) return ModelRules::choiceValue(feature, document);
  }
  return ModelRules::plugin(role, document).value_or("");
}

// A built-in value other than "" needs both its program and its pack. A plugin passes unseen until
// the first list has arrived; after that it must be listed and offer this very role.
bool ModelsController::usable(ModelRole role, const std::string& value) const {
  if (!RoleValue::plugin(value)) return value.empty() || (runs(role) && installed(value));
  if (!loaded_) return true;
  return std::any_of(plugins_.begin(), plugins_.end(), [&](const PluginRow& plugin) {
    return plugin.id == value && offers(plugin, role);
  });
}

// A plugin can be listed and still offer nothing, because it is invalid or the service is
// unavailable.
bool ModelsController::offers(const PluginRow& plugin, ModelRole role) const {
  return service_.available && plugin.valid &&
         plugin.declares.contains(std::string(roleName(role)));
}

bool ModelsController::canSwitchOn(ModelFeature feature) const {
  // While a plugin waits for consent nothing can be switched.
  if (busy_) return false;
  // A feature that is on passes even if its model is gone, so a lost model doesn't block its
  // switch.
  return ModelRules::featureOn(feature, parts_.model->document()) ||
         usable(roleOf(feature), shown(roleOf(feature)));
}

// Two plugins that are both called "Smart", with the ids "a" and "b", become "Smart (a)" and
// "Smart (b)". An id that isn't listed is called missing only once a list has been loaded; before
// that it stands for itself.
LocalText ModelsController::label(const std::string& id) const {
  const auto named = [](const PluginRow& plugin) -> const std::string& {
    return plugin.valid && !plugin.name.empty() ? plugin.name : plugin.id;
  };
  for (const PluginRow& plugin : plugins_) {
    if (plugin.id != id) continue;
    const std::string& name = named(plugin);
    const bool twice = std::any_of(plugins_.begin(), plugins_.end(), [&](const PluginRow& other) {
      return other.id != id && named(other) == name;
    });
    return LocalText::literal(twice ? name + " (" + id + ")" : name);
  }
  return loaded_ ? LocalText::key("plugins.missing", {id}) : LocalText::literal(id);
}

LocalText ModelsController::unusableLabel(const std::string& id) const {
  const bool isThere = std::any_of(plugins_.begin(), plugins_.end(),
                                   [&](const PluginRow& plugin) { return plugin.id == id; });
  if (!isThere) return label(id);  // which says so
  // The plugin is listed but can't do this work, so it keeps its name and gets a mark.
  return LocalText::joined({label(id), LocalText::key("models.missing_mark")}, "");
}

LocalText ModelsController::choiceLabel(ModelRole, const std::string& value) const {
  return RoleValue::plugin(value) ? label(value)
                                  : LocalText::shortName(LocalText::key(titleKey(value)));
}

// With its version, when it is one that was downloaded.
LocalText ModelsController::builtinTitle(const std::string& value) const {
  const LocalText name = LocalText::key(titleKey(value));
  const auto subject = subjectOf(value);
  // The card is asked for only when the packs are ready; without one the title stays free of a
  // version.
  const ModelCard* card = subject && parts_.packs->ready() ? parts_.packs->card(*subject) : nullptr;
  if (!card || !card->installed) return name;
  const std::string version = card->installed->shownVersion();
  return LocalText::joined(
      {name, card->hasUpdate() ? LocalText::key("models.row_update", {version, card->shownRemote()})
                               : LocalText::key("models.row_installed", {version})},
      " · ");
}

LocalText ModelsController::usingVexa() const {
  std::vector<LocalText> labels;
  for (const ModelRole role : {ModelRole::rank, ModelRole::compose, ModelRole::next}) {
    labels.push_back(choiceLabel(role, shown(role)));
  }
  return LocalText::filled("models.now_using_vexa", std::move(labels));
}

// A plugin that does both is named once: "a" and "a" give one label, "a" and "b" give two with a
// separator. If only composing has a plugin, there is no separator.
std::optional<LocalText> ModelsController::pluginOwnsVexa() const {
  const auto rank = RoleValue::plugin(shown(ModelRole::rank));
  const auto compose = RoleValue::plugin(shown(ModelRole::compose));
  std::vector<LocalText> labels;
  if (rank) labels.push_back(label(*rank));
  if (compose && compose != rank) {
    if (rank) labels.push_back(LocalText::key("models.name_sep"));
    labels.push_back(label(*compose));
  }
  if (labels.empty()) return {};
  return LocalText::filled("models.plugin_owns_vexa", {LocalText::joined(std::move(labels), "")});
}

std::vector<RoleItem> ModelsController::items(ModelRole role) const {
  std::vector<RoleItem> items;
  for (const std::string& value : builtinValues(role)) {
    if (usable(role, value)) items.push_back({value, builtinTitle(value)});
  }
  for (const PluginRow& plugin : plugins_) {
    if (offers(plugin, role)) items.push_back({plugin.id, label(plugin.id)});
  }
  const std::string current = shown(role);
  // The current value must be among the items, or the page couldn't show what is chosen. When
  // nothing offers it, it is added last and can't be chosen: a built-in model as a general text
  // that depends on whether there are other items, a plugin under its own name.
  if (std::none_of(items.begin(), items.end(),
                   [&](const RoleItem& item) { return item.value == current; })) {
    items.push_back({current,
                     subjectOf(current) ? LocalText::key(items.empty() ? "models.none_usable"
                                                                       : "models.not_chosen")
                                        : unusableLabel(current),
                     false});
  }
  return items;
}

RoleRow ModelsController::row(ModelRole role) const {
  RoleRow row{shown(role), items(role)};
  // Leaves out the entry that `items` adds for a lost choice: one usable model beside a plugin
  // that is gone counts as 1.
  row.usableCount = static_cast<int>(std::count_if(
      row.items.begin(), row.items.end(), [](const RoleItem& item) { return item.canChoose; }));
  // Roles that aren't features match nothing here and keep the defaults: on, not gone, not
  // missing.
  for (const ModelFeature feature : allModelFeatures) {
    if (roleOf(feature) != role) continue;
    const bool isBuiltin = subjectOf(row.value).has_value();
    row.isOn = ModelRules::featureOn(feature, parts_.model->document());
    // At most one of these two is true: `isGone` is about plugins, `isMissing` about built-in
    // models.
    row.isGone = !isBuiltin && !usable(role, row.value);
    row.isMissing = isBuiltin && !installed(row.value);
  }
  return row;
}

// With a built-in translator `id` is empty and equals no plugin's id, so the result is empty. It
// is also empty when the plugin is unusable or doesn't list the source.
std::vector<std::string> ModelsController::translationTargets(const std::string& source) const {
  const auto id = RoleValue::plugin(shown(ModelRole::translate));
  for (const PluginRow& plugin : plugins_) {
    const std::vector<std::string>& sources = plugin.translateSources;
    if (id == plugin.id && usable(ModelRole::translate, plugin.id) &&
        std::find(sources.begin(), sources.end(), source) != sources.end()) {
      return plugin.translateTargets;
    }
  }
  return {};
}

void ModelsController::write(ModelRole role, const std::string& value) {
  parts_.model->writeModelChoice(ModelChoices::choosing(role, value, parts_.model->document()));
}

void ModelsController::choose(ModelRole role, const std::string& value) {
  // An open question blocks a choice as a running job does, since its answer still concerns the
  // plugins. Choosing what is already shown does nothing.
  if (parts_.model->loadState() != ConfigModel::LoadState::ready || busy_ || question_ ||
      value == shown(role)) {
    return;
  }
  // The value is checked against a fresh list, as the page may have been drawn before a plugin or
  // model went away.
  const std::vector<RoleItem> offered = items(role);
  if (std::none_of(offered.begin(), offered.end(),
                   [&](const RoleItem& item) { return item.value == value && item.canChoose; })) {
    return;
  }
  // Plugins need the user's consent and take a path of their own; a built-in value is written at
  // once.
  if (RoleValue::plugin(value)) {
    choosePlugin(role, value);
  } else {
    note_.reset();
    write(role, value);
    changed();
  }
}

// The result says whether the feature is as asked: true without a write if it already was, false
// if the change was refused or not written. A running job refuses even a call that would change
// nothing.
bool ModelsController::setFeature(ModelFeature feature, bool on) {
  const JSONValue& document = parts_.model->document();
  if (parts_.model->loadState() != ConfigModel::LoadState::ready || busy_) return false;
  if (ModelRules::featureOn(feature, document) == on) return true;
  if (on && !canSwitchOn(feature)) return false;
  return parts_.model->writeModelChoice(ModelChoices::switching(feature, on, document));
}

// Only for a plugin that can't do the role any more. A missing built-in model is left alone, and
// so are roles that aren't features.
void ModelsController::fix(ModelRole role) {
  const std::string value = shown(role);
  if (busy_ || !RoleValue::plugin(value) || usable(role, value)) return;
  for (const ModelFeature feature : allModelFeatures) {
    if (roleOf(feature) == role) fallBack(feature, value);
  }
}

// Moves the feature to an installed built-in model or, if there is none, switches it off, and
// leaves a note about which it was.
void ModelsController::fallBack(ModelFeature feature, const std::string& from) {
  const ModelRole role = roleOf(feature);
  std::string to;
  // `from` is excluded by name because `installed` answers true for every built-in model while the
  // packs aren't ready, so the lost one could be picked again.
  const ConfigEdits edits = ModelChoices::fallingBack(
      feature, parts_.model->document(),
      [&](std::string_view value) { return value != from && runs(role) && installed(value); }, &to);
  // No note unless the settings were really changed, or it would tell of a switch that didn't
  // happen.
  if (edits.empty() || !parts_.model->writeModelChoice(edits)) return;
  std::vector<LocalText> texts;
  if (to.empty()) {
    texts = {LocalText::key("models.fallback_off_" + std::string(roleName(role)))};
  } else {
    texts = {LocalText::filled("models.switched_to", {choiceLabel(role, to)})};
    if (to == RoleValue::senseVoice) texts.push_back(LocalText::key("models.switched_no_live"));
  }
  // Has to follow the write: the note is stored with the choice and switch of this moment, and
  // stored earlier it would belong to the state that was just left.
  noteFeature(feature, {LocalText::joined(std::move(texts), "")});
  changed();
}

// Keeps the shown value and the on state beside the note, so that it can be dropped when either
// has changed since.
void ModelsController::noteFeature(ModelFeature feature, RoleNote note) {
  featureNotes_[feature] = {std::move(note), shown(roleOf(feature)),
                            ModelRules::featureOn(feature, parts_.model->document())};
}

void ModelsController::packChanged(const PackEvent& event) {
  for (const ModelFeature feature : allModelFeatures) {
    for (const std::string& value : builtinValues(roleOf(feature))) {
      if (subjectOf(value) != event.subject) continue;
      // Whatever was said about the feature's models may no longer hold, so the old note goes
      // before a new one is made.
      featureNotes_.erase(feature);
      if (event.kind == PackEvent::Kind::installed) {
        // Any other kind of event moves the feature away from this model, but only if it is the
        // one shown, which it can be while the feature is off.
        packInstalled(feature, value);
      } else if (shown(roleOf(feature)) == value) {
        fallBack(feature, value);
      }
    }
  }
}

// Says what is still to be done, so that the model is used.
void ModelsController::packInstalled(ModelFeature feature, const std::string& value) {
  // Three cases: the new model is already chosen and at most has to be switched on; another is
  // chosen but unusable, so the note leads to the place for choosing; or another one works and
  // there is nothing to say.
  const ModelRole role = roleOf(feature);
  const bool isOn = ModelRules::featureOn(feature, parts_.model->document());
  const std::string current = shown(role);
  if (current == value) {
    if (!isOn) noteFeature(feature, {LocalText::key("models.downloaded_switch_on_only")});
  } else if (!usable(role, current)) {
    std::vector<LocalText> texts = {LocalText::key("models.downloaded_choose")};
    if (!isOn) texts.push_back(LocalText::key("models.downloaded_switch_on"));
    noteFeature(feature,
                {LocalText::joined(std::move(texts), ""),
                 RoleNote::Place{SettingsPage::models, "model-" + std::string(roleName(role))}});
  }
  // Needed without a note too, since the rows and titles depend on what is installed.
  changed();
}

Task<void> ModelsController::refresh() {
  // Keeps the object alive while the coroutine waits.
  const auto self = shared_from_this();
  // Each call takes a number. If a second refresh starts while the first waits, the first holds 1
  // while `listing_` is 2, and its late answer is dropped.
  const uint64_t listing = ++listing_;
  auto asked = client_.status();
  const auto service = co_await asked;
  auto listed = client_.list();
  const auto plugins = co_await listed;
  auto locating = parts_.folder->dataFolder();
  const auto folder = co_await locating;
  // Stands after the last wait and before the first change to a member, so an outdated answer
  // can't mix with a newer one.
  if (listing != listing_) co_return;
  // After a failure the former list, service and `loaded_` stay, and only the problem is set. If
  // both requests failed, the service's error is the one reported.
  if (!service || !plugins) {
    problem_ = PluginTexts::problem(service ? plugins.error() : service.error(), "list", {});
    changed();
    co_return;
  }
  service_ = *service;
  plugins_ = *plugins;
  loaded_ = true;
  problem_.reset();
  // Built anew, so that plugins that have left lose their entry. Only folders that exist are
  // entered, as `canOpenData` asks no more than whether there is an entry. An unknown data folder
  // leaves the map empty but doesn't fail the refresh.
  dataFolders_.clear();
  for (const PluginRow& plugin : plugins_) {
    const std::string data =
        folder ? platform::with_slash(*folder) + "local/plugin-data/" + plugin.id : "";
    if (folder && platform::directory_exists(data)) dataFolders_[plugin.id] = data;
  }
  // Must come after the new list is in place: a selected plugin that isn't in it any more gives
  // way to the built-in row.
  if (!selectedPlugin()) select(builtinRow);
  changed();
}

}  // namespace kolva::settings
