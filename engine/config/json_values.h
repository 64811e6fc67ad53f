#pragma once

// Reads values of a settings document the tolerant way: a member that is missing
// or of another type leaves the target as it was.

#include <limits>
#include <string>

namespace mivora::json_values {

// Null when there is no such member, or `object` is none.
template <class Json>
const Json* find(const Json& object, const char* key) {
  if (!object.is_object()) return nullptr;
  const auto found = object.find(key);
  return found == object.end() ? nullptr : &*found;
}

template <class Json>
const Json* find_object(const Json& object, const char* key) {
  const Json* found = find(object, key);
  return found && found->is_object() ? found : nullptr;
}

template <class Json>
void read(const Json& object, const char* key, bool* out) {
  const Json* value = find(object, key);
  if (value && value->is_boolean()) *out = value->template get<bool>();
}

template <class Json>
void read(const Json& object, const char* key, double* out) {
  const Json* value = find(object, key);
  if (value && value->is_number()) *out = value->template get<double>();
}

// Drops the fraction and stops at the ends of the range.
template <class Json>
void read(const Json& object, const char* key, int* out) {
  using Limits = std::numeric_limits<int>;
  double value = *out;
  read(object, key, &value);
  *out = value >= Limits::max()   ? Limits::max()
         : value <= Limits::min() ? Limits::min()
                                  : static_cast<int>(value);
}

template <class Json>
void read(const Json& object, const char* key, std::string* out) {
  const Json* value = find(object, key);
  if (value && value->is_string()) *out = value->template get<std::string>();
}

// A document as files and clients get it. Replaces what is not UTF-8 rather than throwing.
template <class Json>
std::string serialize(const Json& document) {
  return document.dump(4, ' ', false, Json::error_handler_t::replace);
}

}  // namespace mivora::json_values
