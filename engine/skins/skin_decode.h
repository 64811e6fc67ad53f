#pragma once

// Proves that the pictures of a skin can be decoded, before the candidate window
// draws with them.

#include <string>
#include <vector>

namespace mivora {

struct SkinImage;
struct SkinPackage;

// False, too, when the file has changed since it was checked.
bool decode_skin_image(const SkinImage& image);

// As skin.json names them, each once.
std::vector<std::string> undecodable_skin_images(const SkinPackage& package);

// Decodes all pictures while the marker stands at `marker_path`. One call at a time
// decodes; others wait. `failed` receives the first that cannot be decoded.
bool prepare_skin_images(const SkinPackage& package, const std::string& marker_path,
                         std::string* failed = nullptr);

}  // namespace mivora
