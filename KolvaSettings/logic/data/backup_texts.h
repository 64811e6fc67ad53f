#pragma once

// How backups are named and described. Any thread.

#include <cstdint>
#include <ctime>
#include <functional>
#include <string>

namespace kolva::settings {

// Remembers the folder that the user last picked for a backup.
class FolderMemory {
 public:
  virtual ~FolderMemory() = default;
  virtual std::string lastBackupFolder() const = 0;  // empty when there is none
  virtual void setLastBackupFolder(const std::string& folder) = 0;
};

class InMemoryFolderMemory : public FolderMemory {
 public:
  std::string lastBackupFolder() const override { return folder_; }
  void setLastBackupFolder(const std::string& folder) override { folder_ = folder; }

 private:
  std::string folder_;
};

class DefaultsFolderMemory : public FolderMemory {
 public:
  static constexpr const char* key = "backup.lastFolder";
  explicit DefaultsFolderMemory(std::string domain) : domain_(std::move(domain)) {}
  std::string lastBackupFolder() const override;
  void setLastBackupFolder(const std::string& folder) override;

 private:
  const std::string domain_;  // of the preferences
};

namespace BackupNaming {
std::string stamp(std::time_t time);  // "20240305-0907", in local time
// The first name that isn't taken: "backup-20240305-0907.kolva-backup", "… (2).kolva-backup".
std::string name(const std::string& prefix, std::time_t time,
                 const std::function<bool(const std::string&)>& isTaken);
}  // namespace BackupNaming

namespace BackupText {
// "2024-03-05T01:07:42Z" as a local time without seconds. Other texts stay as they are.
std::string localTime(const std::string& utc);
std::string size(int64_t bytes);  // "12 KB", "1.5 MB"
}  // namespace BackupText

}  // namespace kolva::settings
