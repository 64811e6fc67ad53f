#pragma once

// The Info.plist of an application folder: who the program is.

#include <map>
#include <string>
#include <string_view>

namespace mivora {

using InfoPlist = std::map<std::string, std::string, std::less<>>;

// The texts at the top level of an XML property list. Values of other types are
// left out; what is no property list gives nothing.
InfoPlist parse_info_plist(std::string_view xml);

}  // namespace mivora
