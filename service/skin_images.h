#pragma once

// The marker that stands while pictures of the chosen skin are decoded or drawn for
// the first time. Any thread.

#include <string>

namespace mivora {
struct SkinPackage;
}

namespace kvb {

std::string skin_marker_path();  // empty without a local data folder

// `failed` receives a picture that cannot be decoded.
bool check_skin_images(const mivora::SkinPackage& package, std::string* failed);

}  // namespace kvb
