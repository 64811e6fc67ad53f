#pragma once

// Versions such as "1.2.3" and "1.2.3-beta.1".

#include <optional>
#include <string_view>

namespace kolva::settings::ReleaseVersion {

// -1, 0 or 1; absent when either is no version.
std::optional<int> compare(std::string_view a, std::string_view b);
bool isRelease(std::string_view text);
// Never true for a candidate with a "-".
bool isNewerRelease(std::string_view candidate, std::string_view than);

}  // namespace kolva::settings::ReleaseVersion
