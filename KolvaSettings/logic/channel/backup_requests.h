#pragma once

// What the input method says about backups of the user's data.

#include <cstdint>
#include <string>

namespace kolva::settings {

namespace BackupOps {
inline constexpr int64_t portableComponents = 0xDF;  // all but what belongs to one computer
inline constexpr double timeout = 60;
inline constexpr const char* fileExtension = "kolva-backup";
inline constexpr size_t maxPathBytes = 32768;
}  // namespace BackupOps

struct BackupSummary {
  int64_t formatVersion = 0;
  int64_t components = 0;
  std::string appVersion;
  std::string createdAtUTC;
  int64_t entryCount = 0;
  int64_t totalSize = 0;  // bytes
  bool operator==(const BackupSummary&) const = default;
};

struct BackupImportResult {
  BackupSummary summary;
  int64_t importedCount = 0;
  int64_t skippedCount = 0;
  bool operator==(const BackupImportResult&) const = default;
};

}  // namespace kolva::settings
