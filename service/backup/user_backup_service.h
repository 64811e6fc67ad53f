#pragma once

// Writes, inspects and restores backups for the settings application
// (protocols/user_backup_control.h). A restore adds to what the user has and replaces
// nothing but settings; it changes nothing before all of it was checked. Any thread.

#include <string>

#include "engine/config/config_write_coordinator.h"
#include "service/backup/user_backup_archive.h"
#include "service/user_data.h"

namespace mivora {

class UserBackupService {
 public:
  UserBackupService(UserData& user_data, ConfigWriteCoordinator& settings)
      : user_data_(user_data), settings_(settings) {}

  // False without an answer when the request makes no sense.
  bool handle_request(const std::string& request, std::string* answer);

 private:
  // Errno values.
  int export_backup(const std::string& path, uint32_t components, UserBackupSummary* summary);
  int import_backup(const UserBackupControlRequest& request, UserBackupControlResult* result);

  UserData& user_data_;
  ConfigWriteCoordinator& settings_;
};

}  // namespace mivora
