#include "engine/config/skin_loader.h"

namespace mivora {

void SkinLoader::apply(Config*) {}

bool SkinLoader::mode_outdated() const { return false; }

}  // namespace mivora
