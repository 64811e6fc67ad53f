#pragma once

namespace kolva::settings {

// Where packs come from: the releases of the project's code host, and their mirror.
enum class PackSource { gitHub, modelScope };

}  // namespace kolva::settings
