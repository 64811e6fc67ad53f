#pragma once

#include <memory>
#include <string>

#include "KolvaSettings/logic/packs/pack_transport.h"

namespace kolva::settings {

// Packs and updates come over HTTPS. `authority` as in desktop/https_transport.h.
std::shared_ptr<PackTransport> makePackTransport(const std::string& authority = {});

}  // namespace kolva::settings
