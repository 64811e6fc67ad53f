/*
 * Checks the reading of keys and signatures from base64 and the verifying of a signature, with one
 * fixed key and its signature of "sample".
 */
#include "platform/signature.h"

#include <gtest/gtest.h>

#include <string>

namespace kolva::platform {
namespace {

constexpr std::string_view kKey =
    "YP7UuiVanTHJYet0xjVtaMBJuJI7Yfps5mliLmDyn7Z5A/4QCLi8maQa6elWKLxk8vGyDC1+n1F3o8KU1EYimQ==";
constexpr std::string_view kSignature =
    "79SLKqy2qP0RQN2c1F6B1p0sh3tWqvmRw00OqE6vNxb3yxyULWV8QdQ2x6G24p9l8+kA27mv9AZNxKsvhDrNqA==";

TEST(Signature, HoldsForTheSignedBytesOnly) {
  const P256Bytes key = *p256_from_base64(kKey);
  const P256Bytes signature = *p256_from_base64(kSignature);
  EXPECT_TRUE(is_p256_key(key));
  EXPECT_TRUE(p256_verify(key, signature, "sample"));
  EXPECT_FALSE(p256_verify(key, signature, "sample\n"));

  P256Bytes other = signature;
  // Byte 40 lies in the second number, which fills bytes 32 to 63.
  other[40] ^= 1;
  EXPECT_FALSE(p256_verify(key, other, "sample"));
  EXPECT_FALSE(p256_verify(key, {}, "sample"));
  // Both numbers are now above the order of the curve, out of the range a signature may have.
  other.fill(0xFF);
  EXPECT_FALSE(p256_verify(key, other, "sample"));
  // The same x with another y is no longer a point of the curve.
  other = key;
  other[63] ^= 1;
  EXPECT_FALSE(is_p256_key(other));
  EXPECT_FALSE(p256_verify(other, signature, "sample"));
}

TEST(Signature, ReadsNothingButBase64) {
  const std::string key(kKey);
  // A wrong length fails at once. The others have 88 characters and must fail in decoding or in
  // the comparison: the one ending in "=A" would be encoded with "==".
  for (const std::string& text :
       {std::string(), key + "\n", " " + key.substr(1), key.substr(0, 40) + "\n" + key.substr(41),
        key.substr(0, 87), key.substr(0, 87) + "A", key.substr(0, 84)}) {
    EXPECT_FALSE(p256_from_base64(text)) << text;
  }
}

}  // namespace
}  // namespace kolva::platform
