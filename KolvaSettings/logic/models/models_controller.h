#pragma once

// Which model does which work: what can be chosen, and what a choice takes. Plugins run
// only with the user's consent, for which the input method asks in a window of its own.
//
// One object for all pages; main thread only; made with std::make_shared, then `connect`ed.
// Roles are in models_controller.cpp, what is said about them in role_notes.cpp, the list of
// installed models in installed_models.cpp, what happens to plugins in plugin_jobs.cpp.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/models/model_rules.h"
#include "KolvaSettings/logic/models/plugin_client.h"
#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

struct RoleItem {
  std::string value;
  LocalText title;
  bool canChoose = true;  // false: what is chosen, but isn't there
  bool operator==(const RoleItem&) const = default;
};

// All that a page shows of a role's choice.
struct RoleRow {
  std::string value;
  std::vector<RoleItem> items;
  int usableCount = 0;
  bool isOn = true;        // of a feature: switched on
  bool isGone = false;     // a plugin that isn't there any more
  bool isMissing = false;  // a built-in model that isn't installed

  // There is nothing to choose from.
  bool isPlain() const { return !isGone && (usableCount == 0 || (usableCount == 1 && !isMissing)); }
};

// Something about a role, maybe with a button that mends it.
struct RoleNote {
  LocalText text;
  struct Place {
    SettingsPage page;
    std::string anchor;
    bool operator==(const Place&) const = default;
  };
  std::optional<Place> place;  // where it is mended
  bool canFix = false;         // by `fix`
  bool operator==(const RoleNote&) const = default;
};

struct InstalledModelRow {
  std::string id;  // of a plugin, or `builtinRow`
  LocalText name;
  std::string version;
  bool isValid = true;
  std::vector<LocalText> abilities;
  std::vector<LocalText> uses;  // what it does now
  bool operator==(const InstalledModelRow&) const = default;
};

struct ModelsQuestion {
  enum class Kind { exists, remove };
  Kind kind = Kind::remove;
  std::string id;   // of the plugin
  int64_t job = 0;  // of `exists`: the import that waits
  LocalText text;
  bool operator==(const ModelsQuestion&) const = default;
};

class ModelsController : public Observable, public std::enable_shared_from_this<ModelsController> {
 public:
  struct Parts {
    std::shared_ptr<ConfigModel> model;
    std::shared_ptr<PackController> packs;
    std::shared_ptr<ControlRequester> requester;
    std::shared_ptr<PhraseFolderLocator> folder;
    bool hasTranslator = true;  // the programs that run the built-in models
    bool hasVoice = true;
    double pollSeconds = 0.3;
    std::function<bool(const std::string& path)> openFolder = [](const auto&) { return false; };
  };
  explicit ModelsController(Parts parts);

  // Serves the settings model's switches and choices from now on.
  void connect();

  // What listeners are told of.
  const std::vector<PluginRow>& plugins() const { return plugins_; }
  const PluginService& service() const { return service_; }
  const std::optional<LocalText>& problem() const { return problem_; }  // no list of plugins
  bool isBusy() const { return busy_; }
  bool isWaiting() const { return waiting_; }  // for the user, in the other window
  std::optional<int64_t> importedBytes() const { return importedBytes_; }  // during an import
  const std::optional<LocalText>& failure() const { return failure_; }
  const std::optional<LocalText>& note() const { return note_; }  // of what was done last
  bool noteWarns() const { return noteWarns_; }
  const std::optional<ModelsQuestion>& question() const { return question_; }

  std::string shown(ModelRole role) const;
  std::vector<RoleItem> items(ModelRole role) const;
  RoleRow row(ModelRole role) const;
  bool usable(ModelRole role, const std::string& value) const;
  bool canSwitchOn(ModelFeature feature) const;
  LocalText label(const std::string& plugin) const;
  LocalText choiceLabel(ModelRole role, const std::string& value) const;
  // Who ranks, composes and suggests; and the plugins among those that rank and compose.
  LocalText usingVexa() const;
  std::optional<LocalText> pluginOwnsVexa() const;
  std::vector<std::string> translationTargets(const std::string& source) const;  // of the plugin

  void choose(ModelRole role, const std::string& value);
  bool setFeature(ModelFeature feature, bool on);
  // Gives the work of a plugin that is gone to a model that is there.
  void fix(ModelRole role);

  std::vector<LocalText> rowNotes(ModelRole role) const;
  std::vector<RoleNote> rowWarnings(ModelRole role) const;
  // For other pages: which model it is, and what is to be known about it.
  LocalText usingText(ModelRole role) const;
  std::vector<RoleNote> usingHints(ModelRole role) const;
  std::optional<LocalText> fallbackText() const;  // what happens when a plugin fails

  // The list of installed models, and the one that the buttons are about.
  static constexpr const char* builtinRow = "@builtin";
  std::vector<InstalledModelRow> installedRows() const;
  const std::string& selected() const { return selected_; }
  void select(const std::string& row);
  const PluginRow* selectedPlugin() const;
  std::vector<LocalText> statusLines() const;
  // The selected plugin listens, which the user hasn't allowed.
  bool needsVoiceConsent() const;
  // What the user asked to see of the selected plugin.
  const std::optional<PluginDetails>& details() const { return details_; }
  Task<void> showDetails();
  void hideDetails();

  Task<void> refresh();
  bool isIdle() const { return !busy_ && !question_; }
  bool canImport() const { return service_.available && isIdle(); }
  Task<void> importPlugin(std::string path);
  Task<void> confirmVoice();
  void askRemove();  // the selected plugin
  // "replace" or "keep_both" for a plugin that is there already, "remove" for a removal;
  // empty leaves everything as it is.
  void answer(const std::string& choice);
  // Leaves no import waiting for an answer when the window ends.
  Task<void> cancelImport();
  Task<void> reload();  // has the input method look for plugins again
  Task<void> openPluginsFolder();
  bool canOpenData() const { return dataFolders_.contains(selected_); }
  void openDataFolder();
  void dismissFailure();

 private:
  bool runs(ModelRole role) const;
  bool installed(std::string_view value) const;
  bool offers(const PluginRow& plugin, ModelRole role) const;
  LocalText unusableLabel(const std::string& plugin) const;
  LocalText builtinTitle(const std::string& value) const;
  void write(ModelRole role, const std::string& value);
  void fallBack(ModelFeature feature, const std::string& from);
  void noteFeature(ModelFeature feature, RoleNote note);
  std::vector<RoleNote> featureNotes(ModelRole role) const;  // at most one
  void packInstalled(ModelFeature feature, const std::string& value);
  void packChanged(const PackEvent& event);
  std::vector<std::string> pluginsInUse() const;
  bool uses(const std::string& plugin) const;
  LocalText statusLine(const std::string& plugin) const;

  void begin();
  void end();
  void say(LocalText note, bool warns = false);
  // Also for a plugin that the input method doesn't know.
  void report(const PluginFailure& failure, std::string_view operation, const std::string& plugin);

  // Follows a job to its end. Nothing when that failed, which is reported; what became of
  // the job itself is not.
  Task<std::optional<PluginJob>> follow(int64_t job, std::string operation, std::string plugin);
  // Starts one too, and reports whatever went wrong.
  Task<std::optional<PluginJob>> run(std::string operation, std::string plugin);
  bool succeeded(const PluginJob& job, std::string_view operation, const std::string& plugin);

  Task<void> choosePlugin(ModelRole role, std::string id);
  Task<std::optional<ModelsQuestion>> importFrom(std::string path);
  Task<void> finishImport(ModelsQuestion question, std::string mode);
  Task<void> replaced(std::string id, std::string leftAt, bool wasUsed);
  Task<void> remove(std::string id);

  const Parts parts_;
  const PluginClient client_;
  std::vector<PluginRow> plugins_;
  PluginService service_;
  bool loaded_ = false;
  bool busy_ = false;
  bool waiting_ = false;
  std::optional<int64_t> importedBytes_;
  std::optional<LocalText> problem_;
  std::optional<LocalText> failure_;
  std::optional<LocalText> note_;
  bool noteWarns_ = false;
  std::string selected_ = builtinRow;
  std::optional<PluginDetails> details_;
  std::map<std::string, std::string> dataFolders_;  // of plugins that have one
  // About a model that came or went. It counts while the feature is as it was then.
  struct FeatureNote {
    RoleNote note;
    std::string value;
    bool isOn = false;
  };
  std::map<ModelFeature, FeatureNote> featureNotes_;
  std::optional<ModelsQuestion> question_;
  uint64_t listing_ = 0;  // only the newest counts
  Subscription packEvents_;
};

}  // namespace kolva::settings
