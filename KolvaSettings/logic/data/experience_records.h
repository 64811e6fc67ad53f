#pragma once

// What the input method recorded for the experience program, and what was typed, in the
// folder "logs" of the user's data. This application deletes it by itself, but asks the
// input method where it is.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/data/data_folder_client.h"

namespace kolva::settings::ExperienceRecords {

// Without "/" at the end; absent for a relative path and for "/".
std::optional<std::string> normalized(std::string path);
bool isInputLog(std::string_view fileName);

struct Folders {
  std::vector<std::string> dataFolders;    // the one in use comes first
  std::optional<std::string> unreachable;  // the one that the user chose, when it is gone
  bool operator==(const Folders&) const = default;
};
Result<Folders> folders(const DataFolderInfo& of);

// Goes on past failures, and then tells the first one.
Result<void> remove(const Folders& in);
Result<void> removeInLogFolder(const std::string& folder);
Task<Result<void>> remove(DataFolderClient asking);

// The folder of the records, made when it is missing.
Task<Result<std::string>> logFolder(DataFolderClient asking);

}  // namespace kolva::settings::ExperienceRecords
