#pragma once

// The schemes that the menus offer, and what the user does with their own: layouts for
// double pinyin and tables of shape codes. The scheme tool reads and changes packages.
// Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/logic/schemes/scheme_kind.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

struct SchemeEntry {
  SchemeKind kind = SchemeKind::shuangpin;
  std::string ref;  // as the settings have it
  LocalText name;
  bool canDelete = false;
  bool canExport = false;
  bool selectable = false;
};

class SchemeController : public Observable, public std::enable_shared_from_this<SchemeController> {
 public:
  struct Parts {
    std::shared_ptr<ConfigModel> model;
    std::shared_ptr<HelperTool> tool;  // null: only the built-in schemes are known
    std::shared_ptr<StagingArea> staging;
  };
  explicit SchemeController(Parts parts) : parts_(std::move(parts)) {}

  static constexpr uint64_t largestPackage = 71303168;

  struct Question {
    enum class Kind { exists, remove };
    Kind kind = Kind::exists;
    SchemeEntry entry;  // to remove
    LocalText text;
  };

  // What listeners are told of.
  bool isReady() const { return parts_.tool && !isWorking_; }
  const std::optional<LocalText>& message() const { return message_; }
  const std::optional<Question>& question() const { return question_; }

  struct Choice {
    std::string ref;
    LocalText title;
  };
  std::vector<Choice> choices(SchemeKind kind) const;  // the chosen one always among them
  // The chosen scheme; absent when the tool doesn't know it.
  std::optional<SchemeEntry> chosen(SchemeKind kind) const;

  Task<void> load();
  Task<void> importPack(std::string path);
  Task<void> answerExists(std::string mode);  // "--replace", "--rename", or empty: not at all
  Task<void> exportChosen(SchemeKind kind, std::string path);
  void askRemove(SchemeKind kind);  // the chosen one
  Task<void> answerRemove(bool yes);
  void dismissMessage();

 private:
  void setWorking(bool isWorking);
  void tell(LocalText message);
  Task<void> runImport(StagingArea::Item package, std::string mode);
  Task<void> remove(SchemeEntry entry);

  const Parts parts_;
  std::vector<SchemeEntry> entries_;
  std::optional<LocalText> message_;
  std::optional<Question> question_;
  std::optional<StagingArea::Item> held_;  // until the user says what to do about a taken id
  bool isWorking_ = false;
  int listing_ = 0;
};

// The setting that holds the chosen scheme.
constexpr const char* settingOf(SchemeKind kind) {
  return kind == SchemeKind::aux ? "advanced.aux_code_scheme" : "engine.shuangpin_scheme";
}

}  // namespace kolva::settings
