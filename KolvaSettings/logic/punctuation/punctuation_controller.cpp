/*
 * Runs one editing session over the punctuation table, from loading to saving. `open` reads the
 * built-in table and the user's list and keeps two equal copies of the user's settings: one stays
 * as opened, the other is the draft that edits change. `save` takes the difference between the
 * two, reads the list again and applies the difference to it, so list elements that nobody edited
 * go back unchanged. Typed text waits in `edit_` until `endEdit` parses it into the draft.
 * `isBusy_` is set across the suspensions of `open` and `save`, and the draft can't change while
 * it is.
 */
#include "KolvaSettings/logic/punctuation/punctuation_controller.h"

#include <cerrno>

#include "platform/files.h"

namespace kolva::settings {
namespace {

LocalText failure(const char* what, LocalText why) {
  return LocalText::lines({LocalText::key(what), std::move(why)});
}

LocalText reason(const PhraseError& error) {
  return error.moving ? LocalText::key("general.data_moving") : LocalText::failure(error.error);
}

// A missing value and one that isn't an array both count as an empty list.
JSONValue::Array reportedList(const JSONValue& document) {
  const JSONValue* list = document.value(ConfigKey("punctuation.keys").path);
  return list && list->arrayValue() ? *list->arrayValue() : JSONValue::Array();
}

}  // namespace

LocalText PunctuationController::status(const JSONValue& document) {
  // Counts keys, not list elements: two elements for the same key end up in one map entry.
  const size_t count = PunctList::read(reportedList(document)).size();
  if (count == 0) return LocalText::key("punct.all_default");
  return LocalText::key("punct.changed", {},
                        {{"count", LocalText::literal(std::to_string(count))}});
}

void PunctuationController::dismissFailure() {
  openFailure_.reset();
  changed();
}

// Absent both when the file can't be read and when it can't be parsed; `open` reports the two
// alike.
std::optional<PunctTable> PunctuationController::readDefaults() const {
  std::string bytes;
  if (!platform::read_file(defaults_, PunctUserFile::maxBytes, &bytes)) return {};
  return PunctTable::parse(bytes);
}

Task<Result<JSONValue, LocalText>> PunctuationController::listInUse() {
  using Answer = Result<JSONValue, LocalText>;
  // Keeps the controller alive while the coroutine is suspended, even if its last owner lets go.
  const auto self = shared_from_this();
  if (model_->loadState() != ConfigModel::LoadState::ready) {
    co_return Answer(LocalText::failure(SettingsError::serverUnavailable()));
  }
  auto asking = folder_->dataFolder();
  const auto folder = co_await asking;
  if (!folder) co_return Answer(reason(folder.error()));
  int error = 0;
  platform::FileInfo info;
  // The folder is checked by itself because ENOENT from the read below means "no file yet".
  // Without this check a missing data folder would pass for a missing file.
  if (!platform::get_file_info(*folder, &info, &error)) {
    co_return Answer(LocalText::failure(SettingsError::systemErrno(error, *folder)));
  }
  const std::string path = *folder + (folder->ends_with('/') ? "" : "/") + PunctUserFile::name;
  // Starts with an empty string because `&*file` needs a value to point to. It becomes absent
  // again below when there is no file, which is not the same as an empty file.
  std::optional<std::string> file = "";
  if (!platform::read_file(path, PunctUserFile::maxBytes, &*file, &error)) {
    if (error == EFBIG) {
      co_return Answer(PunctError{PunctError::Kind::unreadable, path}.message());
    }
    if (error != ENOENT) {
      co_return Answer(LocalText::failure(SettingsError::systemErrno(error, path)));
    }
    file.reset();
  }
  const auto list = PunctUserFile::list(file, path, reportedList(model_->document()));
  if (!list) co_return Answer(list.error().message());
  co_return Answer(JSONValue(*list));
}

Task<void> PunctuationController::open() {
  // A second call while the table is open must not replace the draft.
  if (table_ || isBusy_) co_return;
  const auto self = shared_from_this();
  isBusy_ = true;
  openFailure_.reset();
  changed();
  // Pending writes go first, since `listInUse` compares the file with the model's document.
  auto flushing = model_->flush();
  co_await flushing;
  auto defaults = readDefaults();
  auto reading = listInUse();
  const auto list = co_await reading;
  isBusy_ = false;
  if (!defaults) {
    const PunctError missing{PunctError::Kind::noDefaults, defaults_};
    openFailure_ = failure("mac.punct.error_open", missing.message());
  } else if (!list) {
    openFailure_ = failure("mac.punct.error_open", list.error());
  } else {
    const PunctSettings settings = PunctList::read(*list->arrayValue());
    // Both copies start equal, so saving right away finds no changes.
    table_ = Table{std::move(*defaults), settings, settings, {}};
    // A key is an ASCII code, so only the first byte of the shortcut's text counts: "-" gives 45.
    for (const char* key : {"shortcuts.page_up", "shortcuts.page_down"}) {
      const std::string text = model_->string(key);
      if (!text.empty()) table_->pageKeys.insert(static_cast<uint8_t>(text[0]));
    }
    edit_.reset();
    notice_.reset();
  }
  changed();
}

void PunctuationController::close() {
  if (isBusy_) return;
  table_.reset();
  edit_.reset();
  notice_.reset();
  changed();
}

Task<void> PunctuationController::save() {
  // Ending the edit first brings the cell still being typed into the draft. If its text is
  // invalid, the save stops here and the table stays open with the notice.
  if (!endEdit() || !table_ || isBusy_) co_return;
  const auto self = shared_from_this();
  const auto changes = PunctList::changes(table_->opened, table_->draft);
  if (changes.empty()) {
    close();
    co_return;
  }
  isBusy_ = true;
  notice_.reset();
  changed();
  // The list is read anew, so the changes are applied to what is there now and not to what was
  // there at `open`.
  auto reading = listInUse();
  const auto list = co_await reading;
  if (!list) {
    endSave(list.error());
    co_return;
  }
  const JSONValue::Array now = PunctList::applying(changes, *list->arrayValue());
  // The list already says what the user wants, so there is nothing to write.
  if (now == *list->arrayValue()) {
    endSave({});
    co_return;
  }
  // Remembered before the change is handed over: if the counter still has this value after the
  // flush, the save went through.
  const int failedSaves = model_->failedSaves();
  if (!model_->setPunctuationKeys(now)) {
    endSave(LocalText::failure(SettingsError::serverUnavailable()));
    co_return;
  }
  auto flushing = model_->flush();
  co_await flushing;
  if (model_->failedSaves() == failedSaves) {
    endSave({});
    co_return;
  }
  const auto& failed = model_->failure();
  endSave(LocalText::failure(failed ? failed->error : SettingsError::rejected()));
}

void PunctuationController::endSave(std::optional<LocalText> problem) {
  // Must come before `close`, which does nothing while busy.
  isBusy_ = false;
  if (!problem) return close();
  notice_ = failure("mac.punct.error_save", std::move(*problem));
  changed();
}

std::string PunctuationController::value(const Cell& cell) const {
  if (!table_) return "";
  // The text being typed comes first, then the draft, then the built-in table.
  if (isEditing(cell)) return edit_->text;
  const auto setting = table_->draft.find(cell.key);
  if (setting != table_->draft.end()) {
    const auto& own = cell.fullWidth ? setting->second.full : setting->second.half;
    if (own) return own->display();
  }
  return table_->defaults.entry(cell.key, cell.fullWidth).display();
}

bool PunctuationController::isPageKey(uint8_t key) const {
  return table_ && table_->pageKeys.contains(key);
}

std::string PunctuationController::joinKey(uint8_t key) const {
  if (isPageKey(key)) return "punct.join_page_key";
  const bool joins = table_ && table_->defaults.applying(table_->draft).joins(key);
  return joins ? "punct.join_code" : "punct.join_commit";
}

bool PunctuationController::isChanged(uint8_t key, std::optional<PunctColumn> column) const {
  if (!table_) return false;
  const auto setting = table_->draft.find(key);
  // Without a column, being in the draft is enough, because the draft holds no empty settings.
  return setting != table_->draft.end() && (!column || setting->second.has(*column));
}

void PunctuationController::type(const Cell& cell, const std::string& text) {
  if (!table_ || isBusy_) return;
  // Moving to another cell finishes the previous one. If its text was invalid it is dropped with a
  // notice, and the new edit starts all the same.
  if (!isEditing(cell)) endEdit();
  edit_ = Edit{cell, text};
}

bool PunctuationController::endEdit() {
  if (!edit_ || !table_) return true;
  // Taken out before `value` is called below; otherwise `value` would return the typed text itself
  // and every edit would look unchanged.
  const Edit edit = *std::exchange(edit_, {});
  std::optional<PunctEntry> entry;
  // Blank text leaves `entry` absent, which puts the cell back to the built-in one.
  if (!Punctuation::isBlank(edit.text)) {
    entry = PunctEntry::parseCell(edit.text);
    if (!entry) {
      notice_ = LocalText::key("mac.punct.invalid", {edit.text});
      changed();
      return false;
    }
  }
  const std::string shown = value(edit.cell);
  if (edit.text == shown) {
    changed();
    return true;
  }
  // An entry equal to the built-in one is stored as absent, so typing the default again doesn't
  // count as a change.
  if (entry == table_->defaults.entry(edit.cell.key, edit.cell.fullWidth)) entry.reset();
  notice_.reset();
  change(edit.cell.key, [&](PunctSetting& setting) {
    (edit.cell.fullWidth ? setting.full : setting.half) = entry;
  });
  return true;
}

void PunctuationController::cancelEdit() {
  edit_.reset();
  changed();
}

void PunctuationController::toggleJoin(uint8_t key) {
  endEdit();
  if (!table_ || isPageKey(key)) return;
  const bool builtIn = table_->defaults.joins(key);
  const bool wanted = !table_->defaults.applying(table_->draft).joins(key);
  change(key, [&](PunctSetting& setting) {
    // Stored only where it differs from the built-in table. If "@" joins by default, the first
    // toggle stores false and the second stores nothing.
    setting.join = wanted == builtIn ? std::nullopt : std::optional(wanted);
  });
}

void PunctuationController::reset(uint8_t key) {
  endEdit();
  if (table_) change(key, [](PunctSetting& setting) { setting = {}; });
}

void PunctuationController::resetAll() {
  // The unfinished edit is discarded rather than ended, as the draft is emptied anyway.
  if (!table_ || isBusy_) return;
  edit_.reset();
  notice_.reset();
  table_->draft.clear();
  changed();
}

void PunctuationController::change(uint8_t key, const std::function<void(PunctSetting&)>& edit) {
  if (!isBusy_) {
    // Indexing adds an empty setting for a new key; it is erased again if the edit leaves it
    // empty. `changedKeys` and `isChanged` rely on that. The table must be open here.
    PunctSetting& setting = table_->draft[key];
    edit(setting);
    if (setting.isEmpty()) table_->draft.erase(key);
  }
  changed();
}

}  // namespace kolva::settings
