#pragma once

// The 64-bit FNV-1a hash, for versions and fingerprints that are stored or
// compared across runs. Not against people who mean harm.

#include <cstdint>
#include <string_view>

namespace kolva::platform {

inline constexpr uint64_t kFnv1aBasis = 0xcbf29ce484222325;

// Feed long data piece by piece: pass the hash so far.
constexpr uint64_t fnv1a64(std::string_view bytes, uint64_t hash = kFnv1aBasis) {
  for (const char byte : bytes) hash = (hash ^ static_cast<unsigned char>(byte)) * 0x100000001b3;
  return hash;
}

}  // namespace kolva::platform
