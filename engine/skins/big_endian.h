#pragma once

// Numbers in PNG and JPEG files.

#include <cstdint>

namespace mivora {

constexpr uint32_t big_16(const uint8_t* bytes) { return bytes[0] << 8U | bytes[1]; }
constexpr uint32_t big_32(const uint8_t* bytes) { return big_16(bytes) << 16U | big_16(bytes + 2); }

}  // namespace mivora
