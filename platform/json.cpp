/*
 * Holds the compiled copy of the templates that platform/json.h declares extern; the two lists
 * must match.
 */
#include "platform/json.h"

template class nlohmann::basic_json<>;
template class nlohmann::detail::serializer<nlohmann::json>;
template class nlohmann::detail::lexer<nlohmann::json, kolva::platform::JsonTextInput>;
template class nlohmann::detail::parser<nlohmann::json, kolva::platform::JsonTextInput>;
