#pragma once

// Signatures made with a P-256 key. Keys and signatures are 64 bytes, two numbers of 32,
// and travel as base64. Any thread.

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace kolva::platform {

using P256Bytes = std::array<uint8_t, 64>;

// Nothing but the base64 of exactly 64 bytes.
std::optional<P256Bytes> p256_from_base64(std::string_view text);

// Whether the two numbers are a point of the curve.
bool is_p256_key(const P256Bytes& key);

// Whether the signature was made for exactly these bytes.
bool p256_verify(const P256Bytes& key, const P256Bytes& signature, std::string_view message);

}  // namespace kolva::platform
