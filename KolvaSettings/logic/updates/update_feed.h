#pragma once

// Where new releases of the program are announced and downloaded. Blocks: worker threads
// only. A plain value.

#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "KolvaSettings/logic/packs/pack_downloader.h"
#include "KolvaSettings/logic/updates/update_release.h"
#include "formats/info_plist.h"

namespace kolva::settings {

struct UpdateFeed {
  PackDownloader downloader;
  std::string product;  // with which the names of packages begin

  // From the application's own Info.plist: absent when that names no feed, or one that
  // is not safe.
  static std::optional<UpdateFeed> fromInfo(const mivora::InfoPlist& info,
                                            std::shared_ptr<PackTransport> transport);

  std::string host() const;  // for texts
  bool isCodeHost() const;   // whose name needs no telling
  std::optional<std::string> page(const UpdateRelease& release) const;  // for people

  PackResult<UpdateRelease> latest(std::stop_token stop) const;
  PackResult<void> download(const UpdateRelease& release, const std::string& destination,
                            const PackProgress& progress, std::stop_token stop) const;
};

}  // namespace kolva::settings
