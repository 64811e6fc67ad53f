#pragma once

// What the user does with schemes: layouts for double pinyin and tables of shape codes.
// Behind the rows of the page "General" and the manager that opens from there.
//
// The scheme tool reads and changes packages; the settings say which scheme is in use.
// Main thread only; made with std::make_shared.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/logic/schemes/scheme_catalog.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

class SchemeController : public Observable, public std::enable_shared_from_this<SchemeController> {
 public:
  struct Parts {
    std::shared_ptr<ConfigModel> model;
    std::shared_ptr<HelperTool> tool;  // null: schemes can only be chosen
    std::shared_ptr<StagingArea> staging;
    std::shared_ptr<SchemeCatalog> catalog;
    std::function<bool(const std::string& folder)> openFolder;
  };
  explicit SchemeController(Parts parts);

  static constexpr uint64_t largestPackage = 71303168;

  struct Question {
    enum class Kind { exists, remove };
    Kind kind = Kind::exists;
    SchemeKind scheme = SchemeKind::shuangpin;  // to remove
    std::string ref;
    LocalText text;
  };
  struct Details {
    std::string text;
    bool isTable = false;
  };

  // What listeners are told of.
  SchemeCatalog& catalog() const { return *parts_.catalog; }
  bool hasTool() const { return parts_.tool != nullptr; }
  bool isWorking() const { return isWorking_; }
  const std::optional<LocalText>& message() const { return message_; }
  const std::optional<Question>& question() const { return question_; }
  void dismissMessage();

  Task<void> load();

  // The manager.
  bool isManaging() const { return isManaging_; }
  SchemeKind tab() const { return tab_; }
  std::optional<SchemeEntry> chosen() const;  // that the buttons act on
  std::vector<SchemeRow> rows(const UIStrings& strings) const;
  Details details(const UIStrings& strings) const;
  std::string exportName() const;
  Task<void> open(SchemeKind kind);
  void close();
  void show(SchemeKind tab);
  void select(const std::string& ref);
  Task<void> recheck();
  Task<void> view();
  void openChosenFolder();

  // In scheme_changes.cpp.
  Task<void> importPack(std::string path);
  Task<void> answerExists(std::string mode);  // "--replace", "--rename", or empty: not at all
  Task<void> exportPack(std::string ref, std::string path);
  void askRemove();  // the chosen one
  Task<void> answerRemove(bool yes);

 private:
  struct Shown {
    std::string ref;
    LocalText text;
    bool isTable = false;
  };

  std::string inUse(SchemeKind kind) const;
  const SchemeEntry* find(SchemeKind kind, const std::string& ref) const;
  void setWorking(bool isWorking);
  void tell(LocalText message);
  // Absent after telling what went wrong.
  Task<std::optional<JSONValue>> run(std::vector<std::string> arguments);
  Task<void> runImport(StagingArea::Item package, std::string mode);
  Task<void> remove(SchemeEntry entry, SchemeKind kind);

  const Parts parts_;
  Subscription watching_;
  bool isManaging_ = false;
  bool isWorking_ = false;
  SchemeKind tab_ = SchemeKind::shuangpin;
  std::map<SchemeKind, std::string> selected_;
  std::optional<Shown> shown_;  // the last answer about a scheme
  std::optional<LocalText> message_;
  std::optional<Question> question_;
  std::optional<StagingArea::Item> held_;  // until the user says what to do about a taken id
};

// The setting that holds the scheme in use.
constexpr const char* settingOf(SchemeKind kind) {
  return kind == SchemeKind::aux ? "advanced.aux_code_scheme" : "engine.shuangpin_scheme";
}

}  // namespace kolva::settings
