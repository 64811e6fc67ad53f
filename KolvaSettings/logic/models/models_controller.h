#pragma once

// Which model does which work: what can be chosen, and what a choice takes. Plugins run
// only with the user's consent, for which the input method asks in a window of its own.
//
// One object for all pages; main thread only; made with std::make_shared, then `connect`ed.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/models/model_rules.h"
#include "KolvaSettings/logic/models/plugin_client.h"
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
    double pollSeconds = 0.25;
  };
  explicit ModelsController(Parts parts);

  // Serves the settings model's switches and choices from now on.
  void connect();

  // What listeners are told of.
  const std::vector<PluginRow>& plugins() const { return plugins_; }
  const PluginService& service() const { return service_; }
  bool isBusy() const { return busy_; }
  bool isWaiting() const { return waiting_; }  // for the user, in the other window
  const std::optional<LocalText>& failure() const { return failure_; }
  const std::optional<LocalText>& note() const { return note_; }  // of what was done last
  const std::optional<ModelsQuestion>& question() const { return question_; }

  std::string shown(ModelRole role) const;
  std::vector<RoleItem> items(ModelRole role) const;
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

  Task<void> refresh();
  bool canImport() const { return service_.available && !busy_ && !question_; }
  Task<void> importPlugin(std::string path);
  void askRemove(const std::string& plugin);
  // "replace" or "keep_both" for a plugin that is there already, "remove" for a removal;
  // empty leaves everything as it is.
  void answer(const std::string& choice);
  Task<void> reload();  // has the input method look for plugins again
  void dismissFailure();

 private:
  bool runs(ModelRole role) const;
  bool installed(std::string_view value) const;
  void write(ModelRole role, const std::string& value);
  void begin();
  void end();
  void report(const PluginFailure& failure, const std::string& plugin);
  void packRemoved(const PackSubject& subject);

  // Starts a job and follows it to its end. Nothing when that failed, which is reported.
  Task<std::optional<PluginJob>> run(std::string op, JSONValue::Object params, std::string plugin);
  Task<std::optional<PluginJob>> follow(int64_t job, std::string plugin);
  Task<bool> confirm(std::string plugin, bool forVoice);
  Task<void> choosePlugin(ModelRole role, std::string id);
  Task<std::optional<ModelsQuestion>> importFrom(std::string path);
  Task<void> finishImport(ModelsQuestion question, std::string mode);
  Task<void> remove(std::string id);

  const Parts parts_;
  const PluginClient client_;
  std::vector<PluginRow> plugins_;
  PluginService service_;
  bool loaded_ = false;
  bool busy_ = false;
  bool waiting_ = false;
  std::optional<LocalText> failure_;
  std::optional<LocalText> note_;
  std::optional<ModelsQuestion> question_;
  uint64_t listing_ = 0;  // only the newest counts
  Subscription packEvents_;
};

}  // namespace kolva::settings
