/*
 * Keeps two versions of the settings: confirmed_, the last one the backend gave, and document_,
 * the same with the user's edits on top, which the getters read. Setters refuse until a document
 * is there, then pass a whole new one to edit(), which schedules a save. startSave() sends the
 * difference as a patch, and endSave() lays edits made in the meantime over the answer. Documents
 * from outside come in through receive() and are merged in the same way.
 */
#include "KolvaSettings/logic/settings/config_model.h"

#include <algorithm>

#include "KolvaSettings/logic/data/experience_records.h"
#include "formats/skin_id.h"

namespace kolva::settings {
namespace {

// The document with the edits that lead from one version to another on top.
JSONValue rebased(const JSONValue& from, const JSONValue& edited, const JSONValue& onto) {
  // From {a:1} to {a:2}, put onto {a:1, b:3}, gives {a:2, b:3}. Where both sides changed the same
  // member, the edit wins.
  const auto edits = MergePatch::diff(from, edited);
  return edits ? MergePatch::apply(*edits, onto) : onto;
}

std::optional<std::string> textOf(const JSONValue& value) {
  if (!value.stringValue()) return {};
  return *value.stringValue();
}

}  // namespace

ConfigModel::ConfigModel(std::shared_ptr<SettingsBackend> backend,
                         std::shared_ptr<Scheduler> scheduler, Timing timing)
    : contextModelCheck([](const auto&, const auto&) { return true; }),
      translatorCheck([] { return true; }),
      voiceGate([] { return VoiceGate(); }),
      canSwitchOn([](ModelFeature) { return true; }),
      modelsBusy([] { return false; }),
      backend_(std::move(backend)),
      scheduler_(std::move(scheduler)),
      timing_(timing) {}

// What waits for the backend doesn't keep the model: a model that goes takes its
// backend along, which would wait for ever otherwise.

Task<void> ConfigModel::load() {
  const std::weak_ptr<ConfigModel> weak = weak_from_this();
  loadState_ = LoadState::loading;
  changed();
  auto loading = backend_->loadConfig();
  const auto loaded = co_await loading;
  const auto self = weak.lock();
  if (!self) co_return;
  if (!loaded) {
    loadState_ = LoadState::failed;
    loadError_ = loaded.error();
    changed();
    co_return;
  }
  // In a merge patch null means removal, so a document that holds nulls couldn't be compared or
  // patched faithfully.
  confirmed_ = loaded->strippingNulls();
  document_ = confirmed_;
  loadState_ = LoadState::ready;
  changed();
  auto asked = askInfo();
  co_await asked;
}

Task<void> ConfigModel::askInfo() {
  const std::weak_ptr<ConfigModel> weak = weak_from_this();
  auto asking = backend_->info();
  const auto info = co_await asking;
  const auto self = weak.lock();
  if (!self || !info) co_return;
  info_ = *info;
  changed();
}

// A failed load is passed over: the document and the load state stay as they were.
Task<void> ConfigModel::reload() {
  const std::weak_ptr<ConfigModel> weak = weak_from_this();
  auto loading = backend_->loadConfig();
  const auto loaded = co_await loading;
  const auto self = weak.lock();
  if (self && loaded) receive(*loaded);
}

void ConfigModel::observeBackend() {
  backendChanges_ = backend_->changes([weak = weak_from_this()](const JSONValue& document) {
    if (const auto self = weak.lock()) self->receive(document);
  });
}

void ConfigModel::receive(const JSONValue& external) {
  const JSONValue snapshot = external.strippingNulls();
  // With nothing loaded there are no edits to preserve, so the document is taken whole. This also
  // brings a model back after a failed load.
  if (loadState_ == LoadState::notLoaded || loadState_ == LoadState::failed) {
    confirmed_ = snapshot;
    document_ = snapshot;
    loadState_ = LoadState::ready;
    const auto self = shared_from_this();
    changed();
    askInfo();
    return;
  }
  // Both rebases need the old confirmed_, so it is replaced last. The sent version moves along
  // too, or endSave() would take the outside change for a later edit. With confirmed a:1, sent a:2
  // and now a:3, an outside b:5 gives a:2, b:5 as sent and a:3, b:5 as shown.
  if (sentBase_) sentBase_ = rebased(confirmed_, *sentBase_, snapshot);
  document_ = rebased(confirmed_, document_, snapshot);
  confirmed_ = snapshot;
  // The new document may already contain the edits; then this just cancels the timer.
  scheduleSave();
  changed();
}

JSONValue ConfigModel::value(const ConfigKey& key) const {
  return ConfigSchema::effectiveValue(document_, key);
}

bool ConfigModel::boolean(std::string_view key) const {
  return value(key).boolValue().value_or(false);
}

std::string ConfigModel::string(std::string_view key) const {
  return textOf(value(key)).value_or("");
}

int64_t ConfigModel::integer(std::string_view key) const {
  return value(key).intValue().value_or(0);
}

// Elements that aren't strings are skipped, and a value that isn't an array gives an empty list.
std::vector<std::string> ConfigModel::stringList(std::string_view key) const {
  const JSONValue list = value(key);
  std::vector<std::string> texts;
  if (!list.arrayValue()) return texts;
  for (const JSONValue& element : *list.arrayValue()) {
    if (element.stringValue()) texts.push_back(*element.stringValue());
  }
  return texts;
}

// Empty when nothing differs. Otherwise the bare difference is completed for the switch keys first
// and then for the models, both by looking at the edited document.
std::optional<JSONValue> ConfigModel::pendingPatch() const {
  const auto patch = MergePatch::diff(confirmed_, document_);
  if (!patch) return {};
  return ModelRules::completing(SwitchKeys::completing(*patch, document_), document_);
}

bool ConfigModel::hasContextModel() const {
  return contextModelCheck(textOf(value("vexa.model_dir")), textOf(value("vexa.onnx")));
}

void ConfigModel::edit(JSONValue document) {
  // An equal document causes neither a save nor a notification.
  if (document == document_) return;
  document_ = std::move(document);
  scheduleSave();
  changed();
}

bool ConfigModel::set(const ConfigKey& key, const JSONValue& value) {
  const ConfigKeySpec* row = ConfigSchema::spec(key);
  if (loadState_ != LoadState::ready || !row || !row->accepts(value) ||
      VoiceRules::refuses(key, value, document_, voiceGate)) {
    return false;
  }
  JSONValue edited = document_.setting(key.path, value);
  // Implied settings are worked out from the document before the edit and go into the same copy,
  // so listeners and the backend don't see one without the other.
  for (const auto& [other, implied] : ConfigRules::implied(key, value, document_)) {
    edited = edited.setting(other.path, implied);
  }
  edit(std::move(edited));
  return true;
}

bool ConfigModel::setSwitchKeys(const SwitchKeys& keys) {
  if (loadState_ != LoadState::ready) return false;
  edit(keys.writing(document_));
  return true;
}

bool ConfigModel::setPunctuationKeys(const std::vector<JSONValue>& keys) {
  if (loadState_ != LoadState::ready) return false;
  edit(document_.setting(ConfigKey("punctuation.keys").path, keys));
  return true;
}

bool ConfigModel::reset(const ConfigKey& key) {
  const ConfigKeySpec* row = ConfigSchema::spec(key);
  if (loadState_ != LoadState::ready || !row) return false;
  // The key is taken out rather than set to its default, while settings that depend on it follow
  // as if the default had been chosen.
  JSONValue edited = document_.removing(key.path, false);
  for (const auto& [other, implied] : ConfigRules::implied(key, row->defaultValue, document_)) {
    edited = edited.setting(other.path, implied);
  }
  edit(std::move(edited));
  return true;
}

// All or nothing: the edits gather in a copy, and one that the schema refuses leaves the document
// untouched.
bool ConfigModel::writeModelChoice(const ConfigEdits& edits) {
  if (loadState_ != LoadState::ready) return false;
  JSONValue changedDocument = document_;
  for (const auto& [key, value] : edits) {
    const ConfigKeySpec* row = ConfigSchema::spec(key);
    if (!row || !row->accepts(value)) return false;
    // A default for a key that the document lacks would only add clutter; a key that is present
    // does get it written.
    if (!changedDocument.value(key.path) && value == row->defaultValue) continue;
    changedDocument = changedDocument.setting(key.path, value);
  }
  const auto self = shared_from_this();
  // Read before edit() replaces the document, to tell afterwards whether the translator was
  // switched on or the device changed. Either is announced once, under the translator's key.
  const bool translated = boolean(LearningKeys::translator);
  const JSONValue device = value(LearningKeys::device);
  edit(std::move(changedDocument));
  const bool starts = !translated && boolean(LearningKeys::translator);
  if ((starts || value(LearningKeys::device) != device) && edited) edited(LearningKeys::translator);
  return true;
}

bool ConfigModel::chooseSkin(const JSONValue& settings) {
  if (loadState_ != LoadState::ready || !settings.isObject()) return false;
  JSONValue edited = document_;
  for (const auto& [name, value] : *settings.objectValue()) {
    const std::vector<std::string> path = {name};
    const std::string* text = value.stringValue();
    bool write = true;
    if (name == "skin" || name == "skin_light" || name == "skin_dark") {
      if (!text || (!text->empty() && !mivora::valid_skin_id(*text))) return false;
      // An empty id is written only over a member that exists; without one there is nothing to
      // clear.
      write = !text->empty() || document_.member(name);
    } else if (name == "theme") {
      if (!ConfigSchema::spec("theme")->accepts(value)) return false;
    } else if (name == "theme_follow_system") {
      if (!value.boolValue()) return false;
      // Likewise, false is written only when the setting is on now.
      write = *value.boolValue() || boolean(name);
    } else {
      return false;
    }
    if (write) edited = edited.setting(path, value);
  }
  edit(std::move(edited));
  return true;
}

void ConfigModel::cancelTimer() {
  if (timer_) timer_->cancel();
  timer_.reset();
  firstEditAt_.reset();
}

void ConfigModel::scheduleSave() {
  // cancelTimer() forgets the time of the first edit, so it is saved here and put back.
  const auto first = firstEditAt_;
  cancelTimer();
  if (!hasUnsavedChanges()) return;
  const double now = scheduler_->now();
  firstEditAt_ = first.value_or(now);
  // Each edit postpones the save, but not beyond maxWait after the first one. With a debounce of
  // 0.5 and a maxWait of 2, say, edits at 10 and 11.8 save at 12, not at 12.3.
  const double left = std::max(0.0, *firstEditAt_ + timing_.maxWait - now);
  timer_ = scheduler_->schedule(std::min(timing_.debounce, left), [weak = weak_from_this()] {
    const auto self = weak.lock();
    if (!self) return;
    self->timer_.reset();
    self->startSave();
  });
}

// One save runs at a time; a call during a save returns, and endSave() starts the next one.
void ConfigModel::startSave() {
  if (isSaving() || loadState_ != LoadState::ready) return;
  auto patch = pendingPatch();
  if (!patch) return;
  cancelTimer();
  // The document as sent, so that endSave() can tell later edits from those in the patch.
  sentBase_ = document_;
  const auto self = shared_from_this();
  changed();
  save(std::move(*patch));
}

// The patch is taken by value: it has to live in the coroutine until the answer comes, when its
// paths name the settings that failed.
Task<void> ConfigModel::save(JSONValue patch) {
  const std::weak_ptr<ConfigModel> weak = weak_from_this();
  auto applying = backend_->applyPatch(patch);
  const auto answer = co_await applying;
  if (const auto self = weak.lock()) endSave(patch, answer);
}

void ConfigModel::endSave(const JSONValue& patch, const Result<JSONValue>& answer) {
  // What the input method made of the patch is what is shown, with later edits on top.
  const JSONValue now = answer ? answer->strippingNulls() : confirmed_;
  // After a failure the sent edits are undone and later ones stay: confirmed a:1, sent a:2 and a
  // later b:3 give a:1, b:3.
  document_ = rebased(*sentBase_, document_, now);
  confirmed_ = now;
  sentBase_.reset();
  if (!answer) {
    ++failedSaves_;
    Failure failed{++failureCounter_, answer.error(), {}};
    for (auto& path : MergePatch::leafPaths(patch)) {
      failed.keys.push_back(ConfigKey(std::move(path)).description());
    }
    failure_ = std::move(failed);
  }
  if (!hasUnsavedChanges()) cancelTimer();
  changed();
  // With a timer running, later edits wait for it. Without one, it may have fired during this
  // save, so what is left goes out now.
  if (!timer_) startSave();
  // The list is emptied first, since a flush that resumes here may add a new waiter to it.
  for (Completion<void>& waiter : std::exchange(saveWaiters_, {})) waiter.finish();
}

// Repeats until no save is left to start, because edits can arrive while one runs. A refused patch
// doesn't make it loop for ever, as endSave() drops those edits.
Task<void> ConfigModel::flush() {
  if (timer_) timer_->cancel();
  timer_.reset();
  for (;;) {
    startSave();
    if (!isSaving()) co_return;
    saveWaiters_.emplace_back();
    auto ended = saveWaiters_.back().task();
    co_await ended;
  }
}

Task<void> ConfigModel::reloadFiles() {
  const std::weak_ptr<ConfigModel> weak = weak_from_this();
  // Edits go out first, so that the backend has them before its document is fetched.
  auto flushed = flush();
  co_await flushed;
  auto self = weak.lock();
  if (!self) co_return;
  // An empty patch changes no setting; it serves to get the backend's document as the answer.
  const JSONValue nothing = JSONValue::Object{};
  auto applying = backend_->applyPatch(nothing);
  // Let go before the wait, so that this coroutine doesn't hold the model.
  self.reset();
  const auto answer = co_await applying;
  self = weak.lock();
  if (!self) co_return;
  if (answer) {
    receive(*answer);
  } else {
    report(answer.error());
  }
}

Task<bool> ConfigModel::perform(SettingsAction action) {
  const std::weak_ptr<ConfigModel> weak = weak_from_this();
  auto performing = backend_->perform(action);
  const auto performed = co_await performing;
  const auto self = weak.lock();
  if (!performed && self) report(performed.error());
  // The caller gets the outcome even when the model has gone and nothing could be reported.
  co_return static_cast<bool>(performed);
}

Task<bool> ConfigModel::openLogFolder(std::function<bool(const std::string&)> open) {
  const auto self = shared_from_this();
  // Works only with a backend that also gives access to the data folder; another one is reported
  // as unavailable.
  const auto transport = std::dynamic_pointer_cast<DataFolderTransport>(backend_);
  if (!transport) {
    report(SettingsError::serverUnavailable());
    co_return false;
  }
  auto finding = ExperienceRecords::logFolder(DataFolderClient(transport));
  const auto folder = co_await finding;
  if (!folder) {
    report(folder.error());
    co_return false;
  }
  if (open(*folder)) co_return true;
  report(SettingsError::cannotOpen(*folder));
  co_return false;
}

// False means that there is nothing to wait for and `then` won't be called, so the caller can quit
// at once. True means that `then` follows when the flush ends.
bool ConfigModel::finishBeforeQuit(std::function<void(bool)> then) {
  if (!hasUnsavedChanges() && !isSaving()) return false;
  flushThen(std::move(then));
  return true;
}

Task<void> ConfigModel::flushThen(std::function<void(bool)> action) {
  const auto self = shared_from_this();
  // Counted before and after, so the action learns whether a save failed in between; true means
  // failure.
  const int failed = failedSaves_;
  auto flushed = flush();
  co_await flushed;
  action(failedSaves_ != failed);
}

void ConfigModel::report(const SettingsError& error, std::vector<std::string> keys) {
  // The counter makes two failures with the same error distinct.
  failure_ = Failure{++failureCounter_, error, std::move(keys)};
  changed();
}

void ConfigModel::dismissFailure() {
  failure_.reset();
  changed();
}

}  // namespace kolva::settings
