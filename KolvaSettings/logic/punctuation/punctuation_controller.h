#pragma once

// The table in which the user changes what the punctuation keys type. Nothing is saved
// until `save`. Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <string>

#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/punctuation/punctuation.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"

namespace kolva::settings {

class PunctuationController : public Observable,
                              public std::enable_shared_from_this<PunctuationController> {
 public:
  struct Cell {
    uint8_t key = 0;
    bool fullWidth = false;
    bool operator==(const Cell&) const = default;
  };

  // `defaults` is the file with the built-in table.
  PunctuationController(std::shared_ptr<ConfigModel> model,
                        std::shared_ptr<PhraseFolderLocator> folder, std::string defaults)
      : model_(std::move(model)), folder_(std::move(folder)), defaults_(std::move(defaults)) {}

  // How many keys the saved settings change, in words.
  static LocalText status(const JSONValue& document);

  bool isOpen() const { return table_.has_value(); }
  bool isBusy() const { return isBusy_; }  // opening or saving: nothing can be changed
  const std::optional<LocalText>& notice() const { return notice_; }
  const std::optional<LocalText>& openFailure() const { return openFailure_; }
  void dismissFailure();

  Task<void> open();
  void close();
  Task<void> save();  // and closes; stays open with a notice when it can't

  // Of the open table, with the changes.
  std::string value(const Cell& cell) const;
  std::string joinKey(uint8_t key) const;  // of a text
  bool isPageKey(uint8_t key) const;       // turns pages, and so can't be part of the code
  bool isChanged(uint8_t key, std::optional<PunctColumn> column = {}) const;
  size_t changedKeys() const { return table_ ? table_->draft.size() : 0; }

  // One cell at a time is being edited, from the first character typed.
  bool isEditing(const Cell& cell) const { return edit_ && edit_->cell == cell; }
  void type(const Cell& cell, const std::string& text);
  // False when the text can't be taken; it is dropped then.
  bool endEdit();
  void cancelEdit();

  void toggleJoin(uint8_t key);
  void reset(uint8_t key);
  void resetAll();

 private:
  struct Table {
    PunctTable defaults;
    PunctSettings opened;
    PunctSettings draft;  // without empty ones
    std::set<uint8_t> pageKeys;
  };
  struct Edit {
    Cell cell;
    std::string text;
  };

  Task<Result<JSONValue, LocalText>> listInUse();
  std::optional<PunctTable> readDefaults() const;
  void change(uint8_t key, const std::function<void(PunctSetting&)>& edit);
  void endSave(std::optional<LocalText> problem);

  const std::shared_ptr<ConfigModel> model_;
  const std::shared_ptr<PhraseFolderLocator> folder_;
  const std::string defaults_;

  std::optional<Table> table_;
  std::optional<Edit> edit_;
  std::optional<LocalText> notice_;
  std::optional<LocalText> openFailure_;
  bool isBusy_ = false;
};

}  // namespace kolva::settings
