/*
 * Holds the single instantiation of the templates that the header declares extern.
 */
#include "platform/ordered_json.h"

template class nlohmann::basic_json<nlohmann::ordered_map>;
template class nlohmann::detail::serializer<nlohmann::ordered_json>;
