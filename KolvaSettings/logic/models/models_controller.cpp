#include "KolvaSettings/logic/models/models_controller.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>
#include <utility>

#include "KolvaSettings/logic/models/model_choices.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

std::optional<PackSubject> subjectOf(std::string_view value) {
  if (value == RoleValue::translator) return PackSubject::translator();
  if (value == RoleValue::senseVoice) return PackSubject::voice(VoiceModelKind::senseVoice);
  if (value == RoleValue::qwen) return PackSubject::voice(VoiceModelKind::qwen);
  return {};
}

const char* titleKey(std::string_view value) {
  if (value == RoleValue::translator) return "models.row_translator";
  if (value == RoleValue::senseVoice) return "models.row_sensevoice";
  if (value == RoleValue::qwen) return "models.row_qwen";
  return "models.builtin";
}

std::vector<std::string> builtinValues(ModelRole role) {
  if (role == ModelRole::translate) return {std::string(RoleValue::translator)};
  if (role == ModelRole::voice) {
    return {std::string(RoleValue::senseVoice), std::string(RoleValue::qwen)};
  }
  return {std::string(RoleValue::builtin)};
}

std::string textMember(const JSONValue& value, const char* name) {
  const JSONValue* member = value.member(name);
  return member && member->stringValue() ? *member->stringValue() : std::string();
}

// Copies a package to where the input method takes plugins from; its name there.
Result<std::string> stagePlugin(const std::string& path, const std::string& dataFolder) {
  namespace fs = std::filesystem;
  constexpr size_t kLongestName = 255;
  const std::string folder = platform::with_slash(dataFolder) + "plugins/.incoming";
  std::string name = fs::path(path).filename();
  name.erase(0, name.find_first_not_of('.'));
  if (name.empty() || name.size() > kLongestName) name = "plugin.zip";
  if (!platform::create_directories(folder)) {
    return SettingsError::systemErrno(errno, folder);
  }
  std::error_code error;
  if (!fs::is_directory(fs::symlink_status(folder, error))) {
    return SettingsError::systemErrno(ENOTDIR, folder);
  }
  const std::string target = folder + "/" + name;
  fs::remove(target, error);
  fs::copy_file(path, target, error);
  if (error) return SettingsError::systemErrno(error.value(), target);
  return name;
}

}  // namespace

ModelsController::ModelsController(Parts parts)
    : parts_(std::move(parts)), client_(parts_.requester) {}

void ModelsController::connect() {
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
    if (self && event.kind == PackEvent::Kind::removed) self->packRemoved(event.subject);
  });
}

bool ModelsController::runs(ModelRole role) const {
  if (role == ModelRole::translate) return parts_.hasTranslator;
  return role != ModelRole::voice || parts_.hasVoice;
}

bool ModelsController::installed(std::string_view value) const {
  const auto subject = subjectOf(value);
  if (!subject) return false;
  if (!parts_.packs->ready()) return true;
  const ModelCard* card = parts_.packs->card(*subject);
  return card && card->installed;
}

std::string ModelsController::shown(ModelRole role) const {
  const JSONValue& document = parts_.model->document();
  for (const ModelFeature feature : allModelFeatures) {
    if (roleOf(feature) == role) return ModelRules::choiceValue(feature, document);
  }
  return ModelRules::plugin(role, document).value_or("");
}

bool ModelsController::usable(ModelRole role, const std::string& value) const {
  const auto id = RoleValue::plugin(value);
  if (!id) return value.empty() || (runs(role) && installed(value));
  if (!loaded_) return true;
  return service_.available &&
         std::any_of(plugins_.begin(), plugins_.end(), [&](const PluginRow& plugin) {
           return plugin.id == *id && plugin.valid &&
                  plugin.declares.contains(std::string(roleName(role)));
         });
}

bool ModelsController::canSwitchOn(ModelFeature feature) const {
  // While a plugin waits for consent nothing can be switched.
  if (busy_) return false;
  return ModelRules::featureOn(feature, parts_.model->document()) ||
         usable(roleOf(feature), shown(roleOf(feature)));
}

LocalText ModelsController::label(const std::string& id) const {
  const auto named = [](const PluginRow& plugin) {
    return plugin.valid && !plugin.name.empty() ? plugin.name : plugin.id;
  };
  for (const PluginRow& plugin : plugins_) {
    if (plugin.id != id) continue;
    const std::string name = named(plugin);
    const bool twice = std::any_of(plugins_.begin(), plugins_.end(), [&](const PluginRow& other) {
      return other.id != id && named(other) == name;
    });
    return LocalText::literal(twice ? name + " (" + id + ")" : name);
  }
  return loaded_ ? LocalText::key("plugins.missing", {id}) : LocalText::literal(id);
}

LocalText ModelsController::choiceLabel(ModelRole, const std::string& value) const {
  return RoleValue::plugin(value) ? label(value) : LocalText::key(titleKey(value));
}

LocalText ModelsController::usingVexa() const {
  std::vector<LocalText> labels;
  for (const ModelRole role : {ModelRole::rank, ModelRole::compose, ModelRole::next}) {
    labels.push_back(choiceLabel(role, shown(role)));
  }
  return LocalText::filled("models.now_using_vexa", std::move(labels));
}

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
    if (usable(role, value)) items.push_back({value, choiceLabel(role, value)});
  }
  if (service_.available) {
    for (const PluginRow& plugin : plugins_) {
      if (usable(role, plugin.id)) items.push_back({plugin.id, label(plugin.id)});
    }
  }
  const std::string current = shown(role);
  if (std::none_of(items.begin(), items.end(),
                   [&](const RoleItem& item) { return item.value == current; })) {
    const LocalText mark = LocalText::key("models.missing_mark");
    items.push_back({current, LocalText::joined({choiceLabel(role, current), mark}, ""), false});
  }
  return items;
}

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
  if (parts_.model->loadState() != ConfigModel::LoadState::ready || busy_ || question_ ||
      value == shown(role)) {
    return;
  }
  const std::vector<RoleItem> offered = items(role);
  if (std::none_of(offered.begin(), offered.end(),
                   [&](const RoleItem& item) { return item.value == value && item.canChoose; })) {
    return;
  }
  note_.reset();
  if (RoleValue::plugin(value)) {
    choosePlugin(role, value);
  } else {
    write(role, value);
    changed();
  }
}

bool ModelsController::setFeature(ModelFeature feature, bool on) {
  const JSONValue& document = parts_.model->document();
  if (parts_.model->loadState() != ConfigModel::LoadState::ready || busy_) return false;
  if (ModelRules::featureOn(feature, document) == on) return true;
  if (on && !canSwitchOn(feature)) return false;
  return parts_.model->writeModelChoice(ModelChoices::switching(feature, on, document));
}

void ModelsController::packRemoved(const PackSubject& subject) {
  for (const ModelFeature feature : allModelFeatures) {
    const std::string value = shown(roleOf(feature));
    if (subjectOf(value) != subject) continue;
    std::string to;
    const ConfigEdits edits = ModelChoices::fallingBack(
        feature, parts_.model->document(),
        [&](std::string_view other) {
          return other != value && runs(roleOf(feature)) && installed(other);
        },
        &to);
    if (!edits.empty()) parts_.model->writeModelChoice(edits);
  }
}

void ModelsController::begin() {
  busy_ = true;
  note_.reset();
  changed();
}

void ModelsController::end() {
  busy_ = waiting_ = false;
  changed();
}

void ModelsController::report(const PluginFailure& failure, const std::string& plugin) {
  if (const SettingsError* error = failure.error()) {
    failure_ = LocalText::failure(*error);
  } else {
    const PluginError& refusal = *failure.refusal();
    if (refusal.code == "declined" || refusal.code == "cancelled") return;
    const std::string detail = refusal.detail.empty() ? refusal.code : refusal.detail;
    failure_ = refusal.code == "busy" ? LocalText::key("mac.models.err_busy")
               : plugin.empty()       ? LocalText::key("mac.models.err_import", {detail})
                                      : LocalText::filled("plugins.unusable",
                                                          {label(plugin), LocalText::literal(detail)});
  }
  changed();
}

Task<void> ModelsController::refresh() {
  const auto self = shared_from_this();
  const uint64_t listing = ++listing_;
  auto asked = client_.status();
  const auto service = co_await asked;
  auto listed = client_.list();
  const auto plugins = co_await listed;
  if (listing != listing_) co_return;
  if (service && plugins) {
    service_ = *service;
    plugins_ = *plugins;
    loaded_ = true;
  }
  changed();
}

Task<std::optional<PluginJob>> ModelsController::run(std::string op, JSONValue::Object params,
                                                     std::string plugin) {
  const auto self = shared_from_this();
  auto starting = client_.start(op, params);
  const auto job = co_await starting;
  if (!job) {
    report(PluginFailure(job.error()), plugin);
    co_return std::nullopt;
  }
  auto following = follow(*job, plugin);
  const auto ended = co_await following;
  co_return ended;
}

// Also hands out a job that didn't succeed; its state tells.
Task<std::optional<PluginJob>> ModelsController::follow(int64_t id, std::string plugin) {
  const auto self = shared_from_this();
  for (;;) {
    auto asking = client_.job(id);
    const auto job = co_await asking;
    if (!job) {
      report(PluginFailure(job.error()), plugin);
      co_return std::nullopt;
    }
    const bool waits = job->state == "waiting";
    if (std::exchange(waiting_, waits) != waits) changed();
    if (!waits && job->state != "running") {
      if (job->state != "done" && job->state != "exists") {
        report({job->error.value_or(PluginError{"failed", ""})}, plugin);
      }
      co_return *job;
    }
    auto pausing = pause(parts_.pollSeconds);
    co_await pausing;
  }
}

Task<bool> ModelsController::confirm(std::string id, bool forVoice) {
  const auto self = shared_from_this();
  auto confirming = run("confirm", {{"id", id}}, id);
  const auto consent = co_await confirming;
  if (!consent || consent->state != "done") co_return false;
  const JSONValue* needed = consent->result.member("voice_ack_needed");
  if (!forVoice || !needed || *needed != JSONValue(true)) co_return true;
  auto hearing = run("confirm_voice", {{"id", id}}, id);
  const auto heard = co_await hearing;
  co_return heard && heard->state == "done";
}

Task<void> ModelsController::choosePlugin(ModelRole role, std::string id) {
  const auto self = shared_from_this();
  begin();
  auto confirming = confirm(id, role == ModelRole::voice);
  const bool agreed = co_await confirming;
  if (agreed) write(role, id);
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::importPlugin(std::string path) {
  const auto self = shared_from_this();
  if (!canImport()) co_return;
  begin();
  auto asking = importFrom(path);
  const auto exists = co_await asking;
  auto refreshing = refresh();
  co_await refreshing;
  end();
  // Last, so that the answer finds nobody busy.
  question_ = exists;
  changed();
}

// The question that is to be asked when the plugin exists already.
Task<std::optional<ModelsQuestion>> ModelsController::importFrom(std::string path) {
  const auto self = shared_from_this();
  auto locating = parts_.folder->dataFolder();
  const auto folder = co_await locating;
  if (!folder) {
    failure_ = LocalText::failure(folder.error().error);
    co_return std::nullopt;
  }
  auto staging = on_worker([path, data = *folder] { return stagePlugin(path, data); });
  const auto staged = co_await staging;
  if (!staged) {
    failure_ = LocalText::failure(staged.error());
    co_return std::nullopt;
  }
  auto starting = client_.start("import", {{"file", *staged}});
  const auto started = co_await starting;
  if (!started) {
    report(PluginFailure(started.error()), "");
    co_return std::nullopt;
  }
  auto following = follow(*started, "");
  const auto job = co_await following;
  if (!job) co_return std::nullopt;
  const std::string id = textMember(job->result, "id");
  if (job->state == "done") note_ = LocalText::key("models.imported_note", {id});
  if (job->state != "exists") co_return std::nullopt;
  const auto version = [&](const char* name) {
    const std::string text = textMember(job->result, name);
    return text.empty() ? LocalText::key("models.version_none") : LocalText::literal(text);
  };
  ModelsQuestion question{ModelsQuestion::Kind::exists, id, *started, {}};
  question.text = LocalText::filled("models.exists",
                                    {label(id), version("installed_version"), version("version"),
                                     LocalText::literal(textMember(job->result, "keep_both_id"))});
  co_return question;
}

void ModelsController::askRemove(const std::string& plugin) {
  if (busy_ || question_) return;
  question_ = {ModelsQuestion::Kind::remove, plugin, 0,
               LocalText::filled("models.delete_confirm", {label(plugin)})};
  changed();
}

void ModelsController::answer(const std::string& choice) {
  if (!question_ || busy_) return;
  const ModelsQuestion question = *std::exchange(question_, std::nullopt);
  changed();
  if (question.kind == ModelsQuestion::Kind::exists) {
    finishImport(question, choice);
  } else if (choice == "remove") {
    remove(question.id);
  }
}

Task<void> ModelsController::finishImport(ModelsQuestion question, std::string mode) {
  const auto self = shared_from_this();
  begin();
  const JSONValue job = question.job;
  if (mode.empty()) {
    auto cancelling = client_.ask("import_cancel", {{"job", job}});
    const auto cancelled = co_await cancelling;
    if (!cancelled) report(cancelled.error(), question.id);
    end();
    co_return;
  }
  auto saving = parts_.model->flush();
  co_await saving;
  bool wasUsed = false;
  for (const ModelRole role : allModelRoles) {
    wasUsed |= ModelRules::plugin(role, parts_.model->document()) == question.id;
  }
  auto committing = client_.ask("import_commit", {{"job", job}, {"mode", mode}});
  const auto committed = co_await committing;
  if (!committed) {
    report(committed.error(), question.id);
  } else {
    auto following = follow(question.job, question.id);
    const auto ended = co_await following;
    if (ended && ended->state == "done") {
      auto reloading = parts_.model->reload();
      co_await reloading;
      note_ = LocalText::key("models.imported_note", {textMember(ended->result, "id")});
      if (mode == "replace" && wasUsed) {
        const bool hears =
            ModelRules::plugin(ModelRole::voice, parts_.model->document()) == question.id;
        auto confirming = confirm(question.id, hears);
        const bool agreed = co_await confirming;
        // Another program than the one that the user trusted: it serves nothing now.
        if (!agreed) {
          parts_.model->writeModelChoice(
              ModelChoices::clearing(question.id, parts_.model->document()));
        }
      }
    }
  }
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::remove(std::string id) {
  const auto self = shared_from_this();
  begin();
  auto saving = parts_.model->flush();
  co_await saving;
  auto removing = run("delete", {{"id", id}}, id);
  const auto job = co_await removing;
  if (job && job->state == "done") {
    const std::string left = textMember(job->result, "data_left_at");
    note_ = left.empty() ? LocalText::filled("models.deleted_note", {label(id)})
                         : LocalText::key("models.data_folder_kept", {left});
  }
  auto reloading = parts_.model->reload();
  co_await reloading;
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

Task<void> ModelsController::reload() {
  const auto self = shared_from_this();
  if (busy_ || !service_.available) co_return;
  begin();
  auto asking = client_.ask("reload");
  const auto answered = co_await asking;
  if (!answered) report(answered.error(), "");
  auto refreshing = refresh();
  co_await refreshing;
  end();
}

void ModelsController::dismissFailure() {
  failure_.reset();
  changed();
}

}  // namespace kolva::settings
