/*
 * Computes SHA-256 digests through OpenSSL and writes them as lower-case hex. The hasher holds one
 * digest context that is begun on construction and again after each finish(), so update() has a
 * begun message to add to. Both the hashing of a byte string and that of a file run through this
 * class, the file in blocks of 1 MiB.
 */
#include "platform/sha256.h"

#include <openssl/evp.h>

#include <cerrno>
#include <cstdio>
#include <vector>

#include "platform/files.h"

namespace kolva::platform {

struct Sha256::State {
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  ~State() { EVP_MD_CTX_free(context); }
  void begin() { EVP_DigestInit_ex(context, EVP_sha256(), nullptr); }
};

Sha256::Sha256() : state_(std::make_unique<State>()) { state_->begin(); }
Sha256::~Sha256() = default;

void Sha256::update(const void* data, size_t size) {
  EVP_DigestUpdate(state_->context, data, size);
}

std::array<uint8_t, 32> Sha256::finish() {
  std::array<uint8_t, 32> digest{};
  EVP_DigestFinal_ex(state_->context, digest.data(), nullptr);
  state_->begin();
  return digest;
}

bool is_sha256_hex(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

std::string sha256_hex(const std::array<uint8_t, 32>& digest) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string hex;
  hex.reserve(digest.size() * 2);
  for (const uint8_t byte : digest) {
    // High four bits first: 0xBA gives 'b' from 11, then 'a' from 10.
    hex += kDigits[byte >> 4];
    hex += kDigits[byte & 15];
  }
  return hex;
}

std::string sha256_hex(std::string_view bytes) {
  Sha256 hash;
  hash.update(bytes.data(), bytes.size());
  return sha256_hex(hash.finish());
}

bool sha256_file_hex(const std::string& path, std::string* hex, std::string* error) {
  hex->clear();
  std::FILE* file = open_file(path, "rb");
  if (!file) {
    // Saved at once, as building the message may change errno.
    const int reason = errno;
    if (error) *error = "open file failed: " + path + ": " + error_text(reason);
    return false;
  }
  std::setvbuf(file, nullptr, _IONBF, 0);  // the blocks are large enough
  std::vector<char> block(1 << 20);
  Sha256 hash;
  while (const size_t got = std::fread(block.data(), 1, block.size(), file)) {
    hash.update(block.data(), got);
  }
  // fread gives 0 at the end and on an error alike; only this flag tells a whole file from a
  // broken read.
  const bool failed = std::ferror(file) != 0;
  std::fclose(file);
  if (failed) {
    if (error) *error = "read file failed: " + path;
    return false;
  }
  *hex = sha256_hex(hash.finish());
  return true;
}

}  // namespace kolva::platform
