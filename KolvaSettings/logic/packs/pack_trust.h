#pragma once

// Whom the pack code believes: the key that signs every manifest, and the two sources.
// A plain value; any thread.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kolva::settings {

struct PackTrust {
  std::string publicKey;       // base64 of 64 bytes: X and Y of a P-256 key
  std::string downloadPrefix;  // ends in "/"; paths are appended to it
  std::optional<std::string> mirrorPrefix;
  // With a port only plain http to 127.0.0.1 is allowed: for tests.
  std::optional<int> loopbackPort;
  std::optional<int> mirrorLoopbackPort;

  // As this program was built. Without an address and a key it has no source.
  static const PackTrust& product();
  bool hasKey() const { return !publicKey.empty(); }
  bool hasSource() const { return hasKey() && !downloadPrefix.empty(); }

  // Of another feed, which has an address and a key of its own. Absent when either is
  // unsafe.
  static std::optional<PackTrust> releases(std::string_view base, std::string_view publicKey);

  std::optional<std::string> url(std::string_view path) const;
  std::optional<std::string> mirrorURL(std::string_view path) const;
  // The mirror's page for people who fetch packages by hand; empty when there is none.
  std::string offlinePackagesPage() const;

  static std::string host(std::string_view address);  // empty when it has none

  // Whether a request may go there at all. Redirects are asked about as well.
  bool allows(std::string_view address) const;

  // `signature` is the content of the file beside the manifest.
  bool verify(std::string_view manifest, std::string_view signature) const;
};

}  // namespace kolva::settings
