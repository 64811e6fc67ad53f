/*
 * Decides which addresses a request may go to and whether a manifest carries a signature that fits
 * the public key. Prefix and path are joined first and then read as one address by `parse`, the
 * same strict reader that `allows` and `host` use. An address that `parse` refuses comes out as
 * absent, empty or false, so callers see one kind of failure. `allows` stays a separate question:
 * building an address with `url` does not yet say that a request may go there.
 */
#include "KolvaSettings/logic/packs/pack_trust.h"

#include <algorithm>
#include <charconv>

#include "platform/signature.h"

namespace kolva::settings {
namespace {

struct Address {
  std::string_view scheme;
  std::string_view host;
  std::optional<int> port;
  bool hasUser = false;
  bool hasMore = false;  // a query or a fragment
};

// Absolute addresses in plain ASCII, as every program reads them alike.
std::optional<Address> parse(std::string_view text) {
  // Spaces, control characters and bytes beyond ASCII are refused for the whole text. So is a
  // backslash, which some programs read as a slash.
  if (!std::all_of(text.begin(), text.end(),
                   [](char c) { return c >= 0x21 && c <= 0x7E && c != '\\'; })) {
    return {};
  }
  const size_t colon = text.find("://");
  if (colon == text.npos || colon == 0) return {};
  Address address;
  address.scheme = text.substr(0, colon);
  text.remove_prefix(colon + 3);
  address.hasMore = text.find_first_of("?#") != text.npos;
  std::string_view place = text.substr(0, text.find_first_of("/?#"));
  if (const size_t at = place.rfind('@'); at != place.npos) {
    address.hasUser = true;
    place.remove_prefix(at + 1);
  }
  // The colons of an IPv6 address stand in brackets.
  if (const size_t port = place.rfind(':');
      port != place.npos && place.find(']', port) == place.npos) {
    // "example.org:8443" gives 8443, while "[::1]" keeps its colons because a "]" follows the last
    // one. Digits must fill the rest: "example.org:" is refused, and `value < 0` catches the minus
    // that `from_chars` accepts.
    const std::string_view digits = place.substr(port + 1);
    int value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error != std::errc() || end != digits.data() + digits.size() || value < 0 ||
        value > 65535) {
      return {};
    }
    address.port = value;
    place = place.substr(0, port);
  }
  address.host = place;
  return address;
}

std::string_view trimmed(std::string_view text) {
  constexpr std::string_view space = " \t\n\v\f\r";
  const size_t first = text.find_first_not_of(space);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(space) - first + 1);
}

std::optional<std::string> address(const std::string& prefix, std::string_view path) {
  std::string whole = prefix + std::string(path);
  return parse(whole) ? std::optional(std::move(whole)) : std::nullopt;
}

}  // namespace

const PackTrust& PackTrust::product() {
  static const PackTrust trust = [] {
    const std::string mirror = KOLVA_PACK_MIRROR;
    return PackTrust{KOLVA_PACK_KEY,
                     KOLVA_PACK_ADDRESS,
                     mirror.empty() ? std::nullopt : std::optional(mirror),
                     {},
                     {}};
  }();
  return trust;
}

std::optional<PackTrust> PackTrust::releases(std::string_view base, std::string_view publicKey) {
  // `key` is set by the time it is compared, so a product key that does not decode is merely
  // unequal and refuses nothing.
  const auto key = platform::p256_from_base64(publicKey);
  // Who may sign packs may not sign programs.
  if (!key || key == platform::p256_from_base64(product().publicKey) ||
      !platform::is_p256_key(*key)) {
    return {};
  }
  const auto address = parse(base);
  if (!address || address->scheme != "https" || address->host.empty() || address->hasUser ||
      address->hasMore || !base.ends_with('/')) {
    return {};
  }
  return PackTrust{std::string(publicKey), std::string(base), {}, {}, {}};
}

std::optional<std::string> PackTrust::url(std::string_view path) const {
  return address(downloadPrefix, path);
}

std::optional<std::string> PackTrust::mirrorURL(std::string_view path) const {
  return mirrorPrefix ? address(*mirrorPrefix, path) : std::nullopt;
}

std::string PackTrust::offlinePackagesPage() const {
  // Keeps what stands before "/resolve/" and puts "/files" behind it.
  const size_t end = mirrorPrefix ? mirrorPrefix->find("/resolve/") : std::string::npos;
  return end == std::string::npos ? "" : mirrorPrefix->substr(0, end) + "/files";
}

std::string PackTrust::host(std::string_view address) {
  const auto parsed = parse(address);
  return parsed ? std::string(parsed->host) : "";
}

bool PackTrust::allows(std::string_view address) const {
  const auto parsed = parse(address);
  if (!parsed) return false;
  // Here https is refused as well. The port must be present before it is compared, since an absent
  // one would equal an absent `mirrorLoopbackPort`.
  if (loopbackPort) {
    return parsed->scheme == "http" && parsed->host == "127.0.0.1" && parsed->port &&
           (parsed->port == loopbackPort || parsed->port == mirrorLoopbackPort);
  }
  return parsed->scheme == "https" && !parsed->host.empty() && !parsed->hasUser;
}

bool PackTrust::verify(std::string_view manifest, std::string_view signature) const {
  // White space is cut from the ends of the signature alone; the manifest is verified byte for
  // byte.
  const auto numbers = platform::p256_from_base64(trimmed(signature));
  const auto key = platform::p256_from_base64(publicKey);
  return numbers && key && platform::p256_verify(*key, *numbers, manifest);
}

}  // namespace kolva::settings
