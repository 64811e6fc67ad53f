/*
 * Tests the rules for addresses, for feeds with their own key, and for signatures. Most refusals
 * come as lists in which each entry breaks a rule, with the address printed when an expectation
 * fails. Signers from `TestSigner` supply keys and signatures.
 */
#include "KolvaSettings/logic/packs/pack_trust.h"

#include <gtest/gtest.h>

#include "KolvaSettings/logic/packs/test_release.h"

namespace kolva::settings {
namespace {

TEST(PackTrust, AsksOnlyWhereNobodyListensIn) {
  PackTrust trust;
  for (const char* url : {"https://example.org/a", "https://example.org:8443", "https://[::1]/x"}) {
    EXPECT_TRUE(trust.allows(url)) << url;
  }
  for (const char* url :
       {"http://example.org/a", "HTTPS://example.org/a", "https:///a", "https://anna@example.org/",
        "https://:8443/", "https://a\\b/", "", "file:///etc/passwd", "https://example.org/a b"}) {
    EXPECT_FALSE(trust.allows(url)) << url;
  }
  trust.loopbackPort = 8000;
  trust.mirrorLoopbackPort = 8001;
  EXPECT_TRUE(trust.allows("http://127.0.0.1:8000/a"));
  EXPECT_TRUE(trust.allows("http://127.0.0.1:8001/a"));
  // Wrong in turn: the scheme, the host's spelling, a missing port, and a port that is neither of
  // the two.
  for (const char* url : {"https://127.0.0.1:8000/a", "http://localhost:8000/a",
                          "http://127.0.0.1/a", "http://127.0.0.1:8002/a"}) {
    EXPECT_FALSE(trust.allows(url)) << url;
  }
}

TEST(PackTrust, OtherFeedsNeedASafeAddressAndAKeyOfTheirOwn) {
  const std::string key = TestSigner().publicKey();
  const auto feed = PackTrust::releases("https://example.org/releases/", key);
  ASSERT_TRUE(feed);
  EXPECT_EQ(feed->url("linux/latest.json"), "https://example.org/releases/linux/latest.json");
  EXPECT_FALSE(feed->mirrorURL("linux/latest.json"));
  // In order: no final slash, plain http, no host, a user, a query, a fragment, a space, a letter
  // beyond ASCII.
  for (const char* base : {"https://example.org/releases", "http://example.org/", "https:///",
                           "https://a:b@example.org/", "https://example.org/?a/",
                           "https://example.org/#/", "https://exa mple.org/", "https://例.org/"}) {
    EXPECT_FALSE(PackTrust::releases(base, key)) << base;
  }
  // Unlike a signature, a key is not trimmed, so a line end spoils it.
  EXPECT_FALSE(PackTrust::releases("https://example.org/", key + "\n"));
  EXPECT_FALSE(PackTrust::releases("https://example.org/", std::string(86, 'A') + "=="));
}

TEST(PackTrust, ASignatureMayHaveALineEndAndNothingElse) {
  const TestSigner signer;
  PackTrust trust;
  trust.publicKey = signer.publicKey();
  const std::string signature = signer.sign("{}");
  EXPECT_TRUE(trust.verify("{}", signature));
  EXPECT_TRUE(trust.verify("{}", " \t" + signature + "\r\n"));
  EXPECT_FALSE(trust.verify("{} ", signature));
  // Trimming reaches the ends only; a line break after 40 characters stays in and must fail.
  EXPECT_FALSE(trust.verify("{}", signature.substr(0, 40) + "\n" + signature.substr(40)));
  EXPECT_FALSE(trust.verify("{}", ""));
  // A signature by one signer must not pass under the key of another.
  trust.publicKey = TestSigner().publicKey();
  EXPECT_FALSE(trust.verify("{}", signature));
}

TEST(PackTrust, FindsThePageOfTheMirror) {
  PackTrust trust;
  EXPECT_EQ(trust.offlinePackagesPage(), "");
  trust.mirrorPrefix = "https://mirror.org/models/a/b/resolve/master/releases/";
  EXPECT_EQ(trust.offlinePackagesPage(), "https://mirror.org/models/a/b/files");
}

}  // namespace
}  // namespace kolva::settings
