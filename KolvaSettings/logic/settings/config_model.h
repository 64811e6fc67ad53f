#pragma once

// The user's settings, as all pages see and edit them. Main thread only; made with
// std::make_shared.
//
// `document` shows every edit at once. Edits are collected for a moment and sent as
// one merge patch, one save at a time. What the input method reports meanwhile goes
// below the edits that it hasn't confirmed. A save that it refuses takes back what was
// sent, keeps what was edited since, and raises a failure.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/keys/switch_keys.h"
#include "KolvaSettings/logic/settings/binding.h"
#include "KolvaSettings/logic/settings/config_rules.h"
#include "KolvaSettings/logic/settings/config_schema.h"
#include "KolvaSettings/logic/settings/fuzzy_presets.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/scheduler.h"
#include "KolvaSettings/logic/state/task.h"

namespace kolva::settings {

enum class WindowLook { system, light, dark };

class ConfigModel : public Observable, public std::enable_shared_from_this<ConfigModel> {
 public:
  // In seconds: how long to wait for further edits, and the longest wait in all.
  struct Timing {
    double debounce = 0.25;
    double maxWait = 1.0;
    bool operator==(const Timing&) const = default;
  };

  enum class LoadState { notLoaded, loading, ready, failed };

  // Two failures with the same error still are two, told apart by `id`.
  struct Failure {
    int id = 0;
    SettingsError error;
    std::vector<std::string> keys;  // dotted, that the failed edit touched
    bool operator==(const Failure&) const = default;
  };

  enum class EditResult { done, refused, needsConfirmation };

  explicit ConfigModel(std::shared_ptr<SettingsBackend> backend,
                       std::shared_ptr<Scheduler> scheduler = std::make_shared<MainScheduler>(),
                       Timing timing = {0.25, 1.0});

  // What listeners are told of.
  const JSONValue& document() const { return document_; }
  LoadState loadState() const { return loadState_; }
  const std::optional<SettingsError>& loadError() const { return loadError_; }  // of `failed`
  const std::optional<Failure>& failure() const { return failure_; }
  bool isSaving() const { return sentBase_.has_value(); }
  const BackendInfo& info() const { return info_; }

  // Rises with each save that failed: compare it around an edit and `flush`.
  int failedSaves() const { return failedSaves_; }

  // Asked by the rules, and told of edits. Others install them once, at the start.
  std::function<bool(std::optional<std::string> modelFolder, std::optional<std::string> modelFile)>
      contextModelCheck;
  std::function<bool()> translatorCheck;
  std::function<VoiceGate()> voiceGate;
  std::function<std::string(ModelRole)> shownRole;
  std::function<void(ModelRole, const std::string&)> chooseRole;
  std::function<void(ModelFeature, bool on)> switchFeature;
  std::function<bool(ModelFeature)> canSwitchOn;
  std::function<bool()> modelsBusy;
  std::function<void(const ConfigKey&)> edited;

  const std::shared_ptr<SettingsBackend>& backend() const { return backend_; }

  // Loading, also again after a failure.
  Task<void> load();
  Task<void> reload();
  // From now on takes over what the backend reports.
  void observeBackend();
  void receive(const JSONValue& external);

  // The document's value, else the default. A value of the wrong kind reads as false,
  // empty or 0.
  JSONValue value(const ConfigKey& key) const;
  bool boolean(std::string_view key) const;
  std::string string(std::string_view key) const;
  int64_t integer(std::string_view key) const;
  std::vector<std::string> stringList(std::string_view key) const;

  std::optional<JSONValue> pendingPatch() const;
  bool hasUnsavedChanges() const { return pendingPatch().has_value(); }
  bool hasContextModel() const;

  // Edits. False when nothing may be changed so; the document is then as before.
  bool set(const ConfigKey& key, const JSONValue& value);
  bool setSwitchKeys(const SwitchKeys& keys);
  bool writeModelChoice(const ConfigEdits& edits);
  bool chooseSkin(const JSONValue& settings);
  bool reset(const ConfigKey& key);
  bool setPunctuationKeys(const std::vector<JSONValue>& keys);

  // What controls call: asks for the user's consent where it is needed.
  EditResult request(std::string_view key, const JSONValue& value);
  bool isEnabled(std::string_view key) const;
  bool setMember(std::string_view key, const std::string& member, bool isOn);
  FontSizeChoice fontSize(std::string_view key) const;
  bool setFontSize(std::string_view key, FontSizeChoice size);
  SettingsTheme settingsTheme() const;
  WindowLook windowLook() const;

  // Finished when every edit made until then was answered. A failed save shows in
  // `failure`.
  Task<void> flush();
  // Has the input method read its schemes and skins again.
  Task<void> reloadFiles();
  Task<bool> perform(SettingsAction action);
  // Hands the folder of the input records to `open`, which says whether it could.
  Task<bool> openLogFolder(std::function<bool(const std::string&)> open);
  // True when there is something to save; `then` runs afterwards, and hears whether
  // something could not be saved. False: quit at once.
  bool finishBeforeQuit(std::function<void(bool saveFailed)> then);

  void report(const SettingsError& error, std::vector<std::string> keys = {});
  void dismissFailure();

  // Controls. `confirm` asks the user about an edit that needs consent, and writes it
  // with `set`.
  Binding<bool> boolBinding(std::string key, std::function<void()> confirm = {});
  Binding<std::string> choiceBinding(std::string key);
  Binding<std::string> inputStyleBinding(std::string key);
  Binding<int64_t> intBinding(std::string key);
  Binding<FuzzyChoice> fuzzyRegionBinding(std::string key,
                                          std::shared_ptr<FuzzySelection> selection);
  Binding<bool> memberBinding(std::string key, std::string member,
                              std::function<void(const std::vector<std::string>&)> changed = {});
  Binding<std::string> roleBinding(std::string key);
  Binding<bool> featureBinding(std::string key);
  Binding<SettingsTheme> settingsThemeBinding(std::string key);
  Binding<FontSizeChoice> fontSizeBinding(std::string key);

 private:
  Task<void> askInfo();
  void edit(JSONValue document);
  void scheduleSave();
  void cancelTimer();
  void startSave();
  Task<void> save(JSONValue patch);
  void endSave(const JSONValue& patch, const Result<JSONValue>& answer);
  Task<void> flushThen(std::function<void(bool)> action);

  const std::shared_ptr<SettingsBackend> backend_;
  const std::shared_ptr<Scheduler> scheduler_;
  const Timing timing_;

  JSONValue document_ = JSONValue::Object{};
  LoadState loadState_ = LoadState::notLoaded;
  std::optional<SettingsError> loadError_;
  std::optional<Failure> failure_;
  BackendInfo info_;
  int failedSaves_ = 0;
  int failureCounter_ = 0;

  JSONValue confirmed_ = JSONValue::Object{};  // as the backend last reported it
  // The document when the save under way began, moved onto what is reported meanwhile.
  // Present exactly while a save is under way.
  std::optional<JSONValue> sentBase_;
  std::vector<Completion<void>> saveWaiters_;  // go on when the save under way has ended
  std::shared_ptr<ScheduledWork> timer_;
  std::optional<double> firstEditAt_;  // of the edits that wait for `timer_`
  Subscription backendChanges_;
};

}  // namespace kolva::settings
