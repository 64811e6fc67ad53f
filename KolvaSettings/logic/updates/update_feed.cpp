/*
 * Builds the source of updates from the program's own Info.plist and asks it for the newest
 * release or for a package. Address, key, version and product name are settled once in fromInfo,
 * and the downloader made there serves all later requests. Whether the host is the known code host
 * decides if a release has a page to show.
 */
#include "KolvaSettings/logic/updates/update_feed.h"

#include "KolvaSettings/logic/packs/release_version.h"

namespace kolva::settings {
namespace {

constexpr std::string_view codeHost = "github.com";
constexpr std::string_view downloadsEnding = "/releases/download/";
constexpr std::string_view bundleEnding = "Settings";

}  // namespace

std::optional<UpdateFeed> UpdateFeed::fromInfo(const mivora::InfoPlist& info,
                                               std::shared_ptr<PackTransport> transport) {
  const auto value = [&](const char* key) {
    // A missing key reads as an empty string and is sorted out by the checks below.
    const auto found = info.find(key);
    return found == info.end() ? std::string() : found->second;
  };
  const auto trust =
      PackTrust::releases(value("KolvaUpdateBaseURL"), value("KolvaUpdatePublicKey"));
  const std::string bundle = value("CFBundleName");
  const std::string version = value("CFBundleShortVersionString");
  if (!trust || !bundle.ends_with(bundleEnding) || !ReleaseVersion::isRelease(version)) return {};
  // "KolvaSettings" gives the product "Kolva", which latest() needs to parse a release.
  const std::string product = bundle.substr(0, bundle.size() - bundleEnding.size());
  if (!PackManifests::isSafeName(product)) return {};
  return UpdateFeed{PackDownloader(*trust, version, std::move(transport)), product};
}

std::string UpdateFeed::host() const { return PackTrust::host(downloader.trust.downloadPrefix); }

bool UpdateFeed::isCodeHost() const { return host() == codeHost; }

std::optional<std::string> UpdateFeed::page(const UpdateRelease& release) const {
  const std::string& base = downloader.trust.downloadPrefix;
  if (!isCodeHost() || !base.ends_with(downloadsEnding)) return {};
  // Swaps the ending for the page of the tag: a base ending in "/releases/download/" becomes one
  // ending in "/releases/tag/" and the tag.
  return base.substr(0, base.size() - downloadsEnding.size()) + "/releases/tag/" + release.tag();
}

PackResult<UpdateRelease> UpdateFeed::latest(std::stop_token stop) const {
  const auto manifest = downloader.signedManifest("linux/latest-linux.json", std::move(stop));
  if (!manifest) return manifest.error();
  auto release = UpdateRelease::parse(*manifest, downloader.trust.downloadPrefix, product);
  // A manifest that was fetched but doesn't parse as a release of this product is told apart from
  // a failed connection.
  if (!release) return PackError::invalid();
  return std::move(*release);
}

PackResult<void> UpdateFeed::download(const UpdateRelease& release, const std::string& destination,
                                      const PackProgress& progress, std::stop_token stop) const {
  // The same packFile() is what the controller compares the finished file with.
  return downloader.download({release.path(), release.packFile(), destination, {}, {}}, progress,
                             std::move(stop));
}

}  // namespace kolva::settings
