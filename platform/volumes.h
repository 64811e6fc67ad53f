#pragma once

// The disks that folders lie on. Any thread.

#include <cstdint>
#include <string>

namespace kolva::platform {

enum class VolumeKind { local, removable, network };

// What cannot be told is local.
VolumeKind volume_kind(const std::string& folder);

// What a user without privileges may still write; 0 when it cannot be told.
uint64_t free_bytes(const std::string& folder);

}  // namespace kolva::platform
