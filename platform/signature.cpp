/*
 * Checks ECDSA signatures over P-256 with SHA-256 by turning raw 64-byte values into the forms
 * that OpenSSL takes. Base64 text is first decoded to such a value; a key is then built into an
 * EVP_PKEY and a signature into DER, and both go to the digest verifier. A key that OpenSSL
 * refuses ends a check with false.
 */
#include "platform/signature.h"

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace kolva::platform {
namespace {

constexpr size_t kNumber = 32;
// 64 bytes are 21 groups of three and one byte over: 22 groups of four characters, the last ending
// in "==".
constexpr size_t kBase64Size = 88;

// Makes a stateless deleter out of a C free function, so that the smart pointers below release
// OpenSSL objects on every return.
template <auto free>
struct Free {
  template <typename T>
  void operator()(T* pointer) const {
    free(pointer);
  }
};
using Key = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>>;

Key make_key(const P256Bytes& bytes) {
  std::array<uint8_t, 1 + 2 * kNumber> point;
  point[0] = 0x04;  // both numbers follow
  std::copy(bytes.begin(), bytes.end(), point.begin() + 1);
  char group[] = "prime256v1";
  // The parameters only point at group and point, so both must live until EVP_PKEY_fromdata has
  // returned.
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group, 0),
      OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
      OSSL_PARAM_construct_end()};
  const std::unique_ptr<EVP_PKEY_CTX, Free<EVP_PKEY_CTX_free>> context(
      EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
  EVP_PKEY* key = nullptr;
  if (!context || EVP_PKEY_fromdata_init(context.get()) != 1 ||
      EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters) != 1) {
    return {};
  }
  return Key(key);
}

}  // namespace

std::optional<P256Bytes> p256_from_base64(std::string_view text) {
  if (text.size() != kBase64Size) return {};
  // OpenSSL takes more than base64, so what it read must give the same text again.
  std::array<uint8_t, kBase64Size> decoded;
  // One byte more than the text, for the NUL that EVP_EncodeBlock appends.
  std::array<uint8_t, kBase64Size + 1> again;
  const auto* in = reinterpret_cast<const uint8_t*>(text.data());
  P256Bytes bytes;
  if (EVP_DecodeBlock(decoded.data(), in, static_cast<int>(text.size())) < 0) return {};
  // The decoder counts padding as bytes, 66 for 88 characters, so just the first 64 are taken.
  std::copy_n(decoded.begin(), bytes.size(), bytes.begin());
  EVP_EncodeBlock(again.data(), bytes.data(), static_cast<int>(bytes.size()));
  if (std::memcmp(again.data(), in, kBase64Size) != 0) return {};
  return bytes;
}

bool is_p256_key(const P256Bytes& key) { return make_key(key) != nullptr; }

bool p256_verify(const P256Bytes& key, const P256Bytes& signature, std::string_view message) {
  const Key public_key = make_key(key);
  if (!public_key) return false;
  // OpenSSL wants the two numbers in an envelope.
  const std::unique_ptr<ECDSA_SIG, Free<ECDSA_SIG_free>> numbers(ECDSA_SIG_new());
  BIGNUM* r = BN_bin2bn(signature.data(), kNumber, nullptr);
  BIGNUM* s = BN_bin2bn(signature.data() + kNumber, kNumber, nullptr);
  // On success the numbers object owns r and s; on failure they are still ours and must be freed
  // here.
  if (!numbers || ECDSA_SIG_set0(numbers.get(), r, s) != 1) {
    BN_free(r);
    BN_free(s);
    return false;
  }
  // A null pointer makes i2d_ECDSA_SIG allocate the buffer itself, which is why OPENSSL_free
  // follows whatever the check says.
  uint8_t* envelope = nullptr;
  const int size = i2d_ECDSA_SIG(numbers.get(), &envelope);
  const std::unique_ptr<EVP_MD_CTX, Free<EVP_MD_CTX_free>> digest(EVP_MD_CTX_new());
  const bool good =
      size > 0 && digest &&
      EVP_DigestVerifyInit(digest.get(), nullptr, EVP_sha256(), nullptr, public_key.get()) == 1 &&
      EVP_DigestVerify(digest.get(), envelope, static_cast<size_t>(size),
                       reinterpret_cast<const uint8_t*>(message.data()), message.size()) == 1;
  OPENSSL_free(envelope);
  return good;
}

}  // namespace kolva::platform
