/*
 * Counts the usable and unusable lines in the user's shape code tables and lets the user open
 * their folder. A table is split into lines, a line into tab-separated fields, and the second
 * field into codes at the commas; one bad part makes the whole line count as skipped. The
 * controller finds the data folder, has the files read on a worker, and tells its observers when
 * the counts differ from the last ones.
 */
#include "KolvaSettings/logic/schemes/aux_user_tables.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "platform/characters.h"
#include "platform/files.h"
#include "platform/text_lines.h"

namespace kolva::settings {
namespace {

constexpr const char* ownTable = "aux_user.tsv";
constexpr const char* supplements[] = {"aux_user.components.tsv", "aux_user.wubi.tsv",
                                       "aux_user.strokes.tsv"};
constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
constexpr size_t longestCode = 6;

std::string_view trimmed(std::string_view text) {
  const size_t start = text.find_first_not_of(" \t");
  if (start == std::string_view::npos) return {};
  text.remove_prefix(start);
  // A carriage return is removed only at the end. For a line of just "\r" the search finds
  // nothing, and npos + 1 wraps to 0, which gives an empty view.
  return text.substr(0, text.find_last_not_of(" \t\r") + 1);
}

std::string_view takeField(std::string_view* line, char separator) {
  const size_t length = line->find(separator);
  const std::string_view field = line->substr(0, length);
  // Without a separator the rest of the line is the field and the line becomes empty, so the next
  // call returns an empty field.
  line->remove_prefix(length == std::string_view::npos ? line->size() : length + 1);
  return field;
}

bool isOneCharacter(std::string_view field) {
  if (field.empty()) return false;
  size_t end = 0;
  const char32_t character = mivora::utf8_code_point_at(field, &end);
  // Exactly one code point, and not an ASCII one: "中" passes, "中文" and "a" don't.
  return end == field.size() && character >= 0x80 && character != 0xFFFD;
}

bool isCode(std::string_view code, bool isSupplement) {
  code = trimmed(code);
  // Only one "-" is removed, so "--khk" still fails at the letters.
  if (isSupplement && code.starts_with('-')) code.remove_prefix(1);
  return !code.empty() && code.size() <= longestCode &&
         std::all_of(code.begin(), code.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

bool isEntry(std::string_view line, bool isSupplement) {
  if (!isOneCharacter(trimmed(takeField(&line, '\t')))) return false;
  const std::string_view codes = trimmed(takeField(&line, '\t'));
  // With `<=` an empty field is still checked as one empty code, and so is the end of "zh,": after
  // the comma `start` is 3, equal to the size. Both make the line invalid.
  for (size_t start = 0; start <= codes.size();) {
    const size_t end = std::min(codes.find(',', start), codes.size());
    if (!isCode(codes.substr(start, end - start), isSupplement)) return false;
    start = end + 1;
  }
  return true;
}

std::string folderIn(const std::string& data) {
  return std::filesystem::path(data) / AuxUserTables::folderName;
}

}  // namespace

void AuxUserTables::count(std::string_view text, bool isSupplement) {
  // Left in place, the mark would hide a "#" at the start of the first line or spoil its
  // character.
  if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
  for (std::string_view line; platform::next_line(&text, &line);) {
    const std::string_view content = trimmed(line);
    if (content.empty() || content.starts_with('#')) continue;
    ++(isEntry(line, isSupplement) ? characters : skipped);
  }
}

AuxUserTables AuxUserTables::read(const std::string& folder) {
  AuxUserTables tables;
  const auto readOne = [&](const char* name, bool isSupplement) {
    const std::string path = folder + "/" + name;
    platform::FileInfo info;
    if (!platform::get_file_info(path, &info) || !info.is_regular_file) return;
    // Set before reading, so a table that is too large or unreadable is still known to exist, with
    // no lines counted.
    if (!isSupplement) tables.hasOwnTable = true;
    std::string text;
    if (platform::read_file(path, largestFile, &text)) tables.count(text, isSupplement);
  };
  readOne(ownTable, false);
  for (const char* name : supplements) readOne(name, true);
  return tables;
}

std::optional<LocalText> AuxUserTablesController::status() const {
  // Nothing loaded yet and nothing found look the same. An own table without entries does get a
  // status, with two zeros.
  if (!found_ || *found_ == AuxUserTables()) return {};
  return LocalText::key("advanced.aux_code_user_status",
                        {std::to_string(found_->characters), std::to_string(found_->skipped)});
}

Task<void> AuxUserTablesController::load() {
  const auto self = shared_from_this();
  // Each call takes a number; after the suspensions a call that is no longer the newest drops its
  // result.
  const int number = ++loads_;
  auto asking = folder_->dataFolder();
  const auto folder = co_await asking;
  if (!folder) co_return;
  // The worker gets its own copy of the path and doesn't touch the controller.
  auto reading = on_worker([in = folderIn(*folder)] { return AuxUserTables::read(in); });
  const AuxUserTables tables = co_await reading;
  if (number != loads_ || found_ == tables) co_return;
  found_ = tables;
  changed();
}

Task<void> AuxUserTablesController::openFolder() {
  const auto self = shared_from_this();
  failure_.reset();
  auto asking = folder_->dataFolder();
  const auto data = co_await asking;
  if (!data) {
    failure_ = data.error().moving ? LocalText::key("general.data_moving")
                                   : LocalText::failure(data.error().error);
  } else {
    const std::string folder = folderIn(*data);
    // A folder that exists already is fine. Only the last level is made, so the data folder itself
    // must be there.
    if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) {
      failure_ = LocalText::failure(SettingsError::systemErrno(errno, folder));
    } else if (!open_(folder)) {
      failure_ = LocalText::key("mac.aux.open_failed", {folder});
    }
  }
  changed();
}

}  // namespace kolva::settings
