#pragma once

// Files of packs. Nothing is written in place: what stands under its name is whole and
// on the disk. Blocking; any thread but the main one.

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"
#include "protocols/control_socket.h"

namespace kolva::settings::PackFiles {

using mivora::control_socket::Fd;

inline constexpr size_t chunkSize = 1 << 20;

// Regular files only, links followed. Empty with errno set when it can't be opened.
Fd openRegular(const std::string& path);
std::optional<uint64_t> size(const std::string& path);  // of a regular file
bool exists(const std::string& path);                   // also of a link to nothing
bool isDirectory(const std::string& path);
std::optional<uint64_t> freeBytes(const std::string& folder);
std::vector<std::string> names(const std::string& folder);

// Absent when there is no such file. Fails with `unreadable`.
PackResult<std::optional<std::string>> readSmall(const std::string& path, size_t limit);
// Of the whole file, wherever the descriptor stands.
PackResult<std::string> sha256(int file, std::stop_token stop);
PackResult<bool> matches(const std::string& path, const PackFile& file, std::stop_token stop);

// At the offset, else where the descriptor stands.
PackResult<void> writeAll(int file, std::string_view bytes, std::optional<uint64_t> at = {});
PackResult<void> flush(int file);
PackResult<void> rename(const std::string& from, const std::string& to);
PackResult<void> writeAtomically(std::string_view bytes, const std::string& path);
// Replaces what is there; leaves nothing of a copy that failed.
PackResult<void> copy(const std::string& from, const std::string& to, std::stop_token stop);
PackResult<void> makeDirectory(const std::string& path);
// With all that is in it. True when nothing is there afterwards.
bool remove(const std::string& path);

}  // namespace kolva::settings::PackFiles
