#pragma once

// Files with the user's words and texts: read with a limit, replaced atomically.
// Paths are UTF-8; one that is empty, holds a NUL or is not valid is refused.

#include <cstdint>
#include <string>
#include <string_view>

namespace mivora {

std::wstring utf8_to_wide_path(const std::string& path);
std::string wide_to_utf8_path(const std::wstring& path);

bool file_size_utf8(const std::string& path, uint64_t* size);
bool read_text_file_utf8(const std::string& path, std::string* out, uint64_t limit);

// A missing file reads as empty.
bool read_user_data_file(const std::string& path, std::string* out);
bool read_user_data_file(const std::string& path, uint64_t limit, std::string* out);
// A missing file is a failure.
bool read_existing_user_data_file(const std::string& path, uint64_t limit, std::string* out);

bool write_user_data_file_atomically(const std::string& path, std::string_view text);

}  // namespace mivora
