#pragma once

// For the readers of the settings.

#include <string>

namespace mivora {

struct Config;

// Replaces the colour schemes of `config` by those in the member `member` of a
// JSON text, completed and in the order of the text. False, with `config`
// unchanged, unless that is an object of at least one scheme object.
bool read_color_schemes(const std::string& text, const char* member, Config* config);

}  // namespace mivora
