/*
 * Names the marker file in the local data folder and passes that path along when the pictures of a
 * skin are checked.
 */
#include "service/skin_images.h"

#include "engine/skins/skin_decode.h"
#include "engine/skins/skin_marker.h"
#include "platform/data_folders.h"

namespace kvb {

std::string skin_marker_path() {
  const std::string folder = mivora::local_data_dir();
  return folder.empty() ? "" : folder + mivora::skin_loading_marker_name;
}

bool check_skin_images(const mivora::SkinPackage& package, std::string* failed) {
  return mivora::prepare_skin_images(package, skin_marker_path(), failed);
}

}  // namespace kvb
