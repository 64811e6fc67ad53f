#pragma once

// JSON whose objects keep their members in the order in which they were added, compiled
// once like that of platform/json.h. For .cpp files only.

#include "platform/json.h"

extern template class nlohmann::basic_json<nlohmann::ordered_map>;
extern template class nlohmann::detail::serializer<nlohmann::ordered_json>;

namespace kolva::platform {

using OrderedJson = nlohmann::ordered_json;

// With what is not UTF-8 shown as U+FFFD. On one line, unless there is an indent.
inline std::string json_text(const OrderedJson& value, int indent = -1) {
  return value.dump(indent, ' ', false, OrderedJson::error_handler_t::replace);
}

}  // namespace kolva::platform
