#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace kolva::platform {

// Hashes a message fed in pieces. One thread at a time.
class Sha256 {
 public:
  Sha256();
  ~Sha256();
  Sha256(const Sha256&) = delete;
  Sha256& operator=(const Sha256&) = delete;

  void update(const void* data, size_t size);

  // The digest of all that was fed; the hasher then begins a new message.
  std::array<uint8_t, 32> finish();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

bool is_sha256_hex(std::string_view text);  // 64 digits, in lower case
std::string sha256_hex(const std::array<uint8_t, 32>& digest);
std::string sha256_hex(std::string_view bytes);
bool sha256_file_hex(const std::string& path, std::string* hex, std::string* error);

}  // namespace kolva::platform
