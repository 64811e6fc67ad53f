/*
 * Gives the program's UTF-8 file calls one common check of the path before they reach the platform
 * layer. The readers share one function and differ only in their size limit and in whether a
 * missing file counts as success.
 */
#include "platform/user_files.h"

#include <cerrno>

#include "platform/encodings.h"
#include "platform/files.h"

namespace mivora {
namespace {

// The conversion is done only for its verdict on the UTF-8. A NUL has to be refused because system
// calls would end the path there and reach another file.
bool is_usable_path(const std::string& path) {
  std::wstring wide;
  return !path.empty() && path.find('\0') == std::string::npos &&
         kolva::platform::utf8_to_wide_strict(path, &wide);
}

bool read_user_data_file_impl(const std::string& path, bool missing_ok, uint64_t limit,
                              std::string* out) {
  if (!out) return false;
  // Emptied first, so that a refused path leaves no old content behind.
  out->clear();
  if (!is_usable_path(path)) return false;
  int error = 0;
  if (kolva::platform::read_file(path, limit, out, &error)) return true;
  // ENOTDIR means that a parent in the path is a plain file, so the file cannot exist either.
  // Other errors, such as a lack of permission, stay failures even when a missing file is fine.
  return missing_ok && (error == ENOENT || error == ENOTDIR);
}

}  // namespace

std::wstring utf8_to_wide_path(const std::string& path) {
  std::wstring wide;
  kolva::platform::utf8_to_wide_strict(path, &wide);
  return wide;
}

std::string wide_to_utf8_path(const std::wstring& path) {
  return kolva::platform::wide_to_utf8(path);
}

bool file_size_utf8(const std::string& path, uint64_t* size) {
  kolva::platform::FileInfo info;
  if (!is_usable_path(path) || !kolva::platform::get_file_info(path, &info) || info.is_directory) {
    return false;
  }
  // The size may be null when the caller only wants to know that a file is there.
  if (size) *size = static_cast<uint64_t>(info.size);
  return true;
}

bool read_text_file_utf8(const std::string& path, std::string* out, uint64_t limit) {
  return read_user_data_file_impl(path, false, limit, out);
}

bool read_user_data_file(const std::string& path, std::string* out) {
  return read_user_data_file_impl(path, true, UINT64_MAX, out);
}

bool read_user_data_file(const std::string& path, uint64_t limit, std::string* out) {
  return read_user_data_file_impl(path, true, limit, out);
}

bool read_existing_user_data_file(const std::string& path, uint64_t limit, std::string* out) {
  return read_user_data_file_impl(path, false, limit, out);
}

bool write_user_data_file_atomically(const std::string& path, std::string_view text) {
  return is_usable_path(path) && kolva::platform::write_file_atomically(path, text);
}

}  // namespace mivora
