#pragma once

// Backups of the user's data through the control channel: JSON documents of the types
// userBackupRequest and userBackupResult.

#include <cstdint>
#include <string>

namespace mivora {

enum class UserBackupOperation : int32_t { none = 0, inspect = 1, export_ = 2, import = 3 };

struct UserBackupControlRequest {
  UserBackupOperation operation = UserBackupOperation::none;
  std::string path;         // of the archive
  uint32_t components = 0;  // one bit each, as in UserBackupSummary; 1 to 255 but to inspect
};

struct UserBackupSummary {
  uint32_t format_version = 0;
  // 0x01 settings, 0x02 words, 0x04 candidate order, 0x08 learned choices, 0x10 disabled
  // entries, 0x20 settings of this device, 0x40 word lists, 0x80 phrases
  uint32_t components = 0;
  std::string app_version;
  std::string created_at_utc;
  uint64_t entry_count = 0;
  uint64_t total_size = 0;
};

struct UserBackupControlResult {
  UserBackupOperation operation = UserBackupOperation::none;
  bool succeeded = false;
  uint32_t error_code = 0;    // as `wire_errno` counts
  UserBackupSummary summary;  // of a success
  uint64_t imported_count = 0;
  uint64_t skipped_count = 0;
};

bool decode_user_backup_request(const std::string& text, UserBackupControlRequest* request);
bool encode_user_backup_request(const UserBackupControlRequest& request, std::string* text);
bool decode_user_backup_result(const std::string& text, UserBackupControlResult* result);
bool encode_user_backup_result(const UserBackupControlResult& result, std::string* text);

}  // namespace mivora
