#pragma once

// The JSON library, compiled once: a file that includes this header takes half the
// time to build of one that includes the library itself. For .cpp files only;
// headers take <nlohmann/json_fwd.hpp>.

#include <nlohmann/json.hpp>
#include <string>

namespace kolva::platform {
using JsonTextInput = nlohmann::detail::iterator_input_adapter<std::string::const_iterator>;
}

extern template class nlohmann::basic_json<>;
extern template class nlohmann::detail::serializer<nlohmann::json>;
extern template class nlohmann::detail::lexer<nlohmann::json, kolva::platform::JsonTextInput>;
extern template class nlohmann::detail::parser<nlohmann::json, kolva::platform::JsonTextInput>;
