#pragma once

// Fetches signed lists and the files that they name. A value that is copied to where it
// is used. Everything here blocks: worker threads only. A stop ends it with `cancelled`.

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_files.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"
#include "KolvaSettings/logic/packs/pack_sources.h"
#include "KolvaSettings/logic/packs/pack_transport.h"
#include "KolvaSettings/logic/packs/pack_trust.h"

namespace kolva::settings {

// Bytes done, and in all. From the thread that works.
using PackProgress = std::function<void(uint64_t done, uint64_t total)>;

struct PackDownloader {
  static constexpr size_t manifestLimit = 262'144;
  static constexpr size_t signatureLimit = 4096;
  static constexpr int maxRetries = 5;  // of a source that stalls or is busy

  PackDownloader(PackTrust trust, const std::string& appVersion,
                 std::shared_ptr<PackTransport> transport);

  PackTrust trust;
  std::string userAgent;
  std::shared_ptr<PackTransport> transport;
  double retryDelay = 1;    // seconds
  double idleTimeout = 30;  // seconds
  PackTuning tuning;
  std::shared_ptr<PackSourceMemory> memory = std::make_shared<PackSourceMemory>();
  std::function<std::optional<uint64_t>(const std::string& folder)> freeBytes =
      PackFiles::freeBytes;
  std::string acceptLanguage = "*";
  // Seconds that never go back, and waiting for some; false when stopped.
  std::function<double()> now;
  std::function<bool(double seconds, std::stop_token stop)> wait;

  // Lists are asked of both sources at once; the first that is genuine counts.
  PackResult<std::string> signedManifest(const std::string& path, std::stop_token stop) const;
  PackResult<std::vector<GlossaryPackInfo>> checkGlossaries(std::stop_token stop) const;
  PackResult<TranslatorManifest> checkTranslator(std::stop_token stop) const;
  PackResult<VoiceManifest> checkVoice(VoiceModelKind kind, std::stop_token stop) const;

  // Brings a file to `destination`, whole and checked. What came before a failure stays
  // beside it in "….part", and the next try goes on from there.
  struct File {
    std::string path;  // at the code host
    PackFile file;
    std::string destination;
    std::optional<std::string> mirrorPath;
    std::optional<PackSource> checkedFrom;
  };
  PackResult<void> download(const File& wanted, const PackProgress& progress,
                            std::stop_token stop) const;

  // A request as all of them are. `range`: from which byte on.
  PackRequest request(const std::string& url, double timeout, uint64_t range = 0) const;
};

}  // namespace kolva::settings
