#pragma once

// Behind the page of skins: which there are, which is worn, and what the user does with
// them. The skin tool reads and changes packages; the settings say what is worn. Main
// thread only; made with std::make_shared.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/skins/skin_entry.h"
#include "KolvaSettings/logic/state/observable.h"

namespace kolva::settings {

class SkinController : public Observable, public std::enable_shared_from_this<SkinController> {
 public:
  struct Parts {
    std::shared_ptr<ConfigModel> model;
    std::shared_ptr<HelperTool> tool;  // null: nothing can be listed
    std::shared_ptr<StagingArea> staging;
    std::shared_ptr<PhraseFolderLocator> folder;
    std::function<bool(const std::string& folder)> openFolder;
    std::function<bool()> systemIsDark;
  };
  explicit SkinController(Parts parts) : parts_(std::move(parts)) {}

  static constexpr size_t longestName = 40;
  static constexpr uint64_t largestPackage = 67108864;

  struct Question {
    enum class Kind { exists, remove };
    Kind kind = Kind::exists;
    std::string id;
    LocalText text;
  };
  struct Rename {
    std::string id;
    std::string name;
  };

  // What listeners are told of.
  bool hasTool() const { return parts_.tool != nullptr; }
  bool isWorking() const { return isWorking_; }
  const std::optional<LocalText>& problem() const { return problem_; }  // with the list
  const std::optional<LocalText>& failure() const { return failure_; }  // of what was done last
  const std::optional<Question>& question() const { return question_; }
  const std::optional<Rename>& renaming() const { return renaming_; }

  bool isFollowing() const;    // one skin for light, one for dark
  std::string chosen() const;  // that the buttons act on
  std::vector<SkinRow> rows(const UIStrings& strings) const;
  LocalText statusLine() const;

  Task<void> load();
  Task<void> select(std::string id);
  Task<void> use(std::string id);  // always
  Task<void> use(std::string id, bool dark);
  Task<void> setFollowing(bool isOn);
  Task<void> openSkinsFolder();

  Task<void> importSkin(std::string path);
  Task<void> answerExists(std::string mode);  // "--replace", "--rename", or empty: not at all
  void startRename(const std::string& id, const UIStrings& strings);
  void cancelRename();
  Task<void> rename(std::string name);
  void askRemove(const std::string& id, const UIStrings& strings);
  Task<void> answerRemove(bool yes);
  void dismissFailure();

 private:
  struct Held {
    std::string path;
    std::optional<StagingArea::Item> item;
  };
  using Findings = std::pair<std::vector<SkinMessage>, std::vector<SkinMessage>>;

  std::optional<std::string> inUse() const;
  std::string modeID(bool dark) const;
  std::vector<SkinEntry> listed() const;
  std::optional<SkinEntry> find(const std::string& id) const;
  std::vector<std::string> keysNaming(const std::string& id) const;
  void fail(LocalText failure);
  Task<void> choose(JSONValue patch);
  Task<void> readReport();
  Task<void> readFindings();
  Task<void> runImport(Held package, std::string mode);
  Task<void> remove(std::string id);

  const Parts parts_;
  std::vector<SkinEntry> entries_;
  bool isLoaded_ = false;
  bool isWorking_ = false;
  std::string selected_;
  std::optional<LocalText> problem_;
  std::optional<LocalText> note_;
  std::optional<LocalText> failure_;
  std::optional<Question> question_;
  std::optional<Rename> renaming_;
  std::optional<Held> held_;                  // until the user says what to do about a taken id
  std::map<std::string, Findings> findings_;  // errors and warnings
  std::set<std::string> checked_;             // since the last list
  std::optional<SkinReport> report_;
  int listing_ = 0;
};

}  // namespace kolva::settings
