#pragma once

// A backup of the user's settings, words and texts: a zip file whose first entry,
// "manifest.json", names all others with their size and SHA-256. It is read whole or not
// at all, and never trusted: people exchange such files.
//
// Errors are errno values; EILSEQ for all that breaks the format.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "protocols/user_backup_control.h"

namespace mivora {

enum UserBackupComponent : uint32_t {
  kBackupSettings = 0x01,
  kBackupUserLexicon = 0x02,
  kBackupCandidateOrder = 0x04,
  kBackupLearning = 0x08,
  kBackupDisabledEntries = 0x10,
  kBackupDeviceSettings = 0x20,
  kBackupWordLists = 0x40,
  kBackupPhrases = 0x80,
};

// A place in the archive, and the file of the user's data folder that goes there.
struct UserBackupPlace {
  const char* path;
  UserBackupComponent component;
  const char* file = nullptr;  // null: not a plain file of the folder
  bool optional = false;       // left out when empty
  bool retired = false;        // read in old backups, and forgotten
};
const std::vector<UserBackupPlace>& user_backup_places();

struct UserBackupEntry {
  uint32_t component = 0;
  std::string path;
  std::string data;
};

struct UserBackupArchive {
  UserBackupSummary summary;
  std::vector<UserBackupEntry> entries;
};

const UserBackupEntry* find_backup_entry(const UserBackupArchive& archive, std::string_view path);

int write_user_backup_archive(const std::string& path, const std::vector<UserBackupEntry>& entries,
                              UserBackupSummary* summary);
int read_user_backup_archive(const std::string& path, UserBackupArchive* archive);

}  // namespace mivora
