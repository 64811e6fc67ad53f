#pragma once

// Reading answers whose every member has to be right. The functions throw a
// SettingsError of the kind `malformedReply`, which `readAnswer` turns into a result:
// nothing is thrown past it.

#include <string>
#include <utility>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

[[noreturn]] inline void malformed(std::string what) {
  throw SettingsError::malformedReply(std::move(what));
}

template <typename Read>
auto readAnswer(const Read& read) -> Result<decltype(read())> {
  try {
    return read();
  } catch (const SettingsError& error) {
    return error;
  }
}

inline std::string quoted(const std::string& key) { return "\"" + key + "\""; }

// Missing members read as empty, false and 0.
inline std::string readText(const JSONValue& object, const std::string& key) {
  const JSONValue* member = object.member(key);
  if (member && !member->stringValue()) malformed(quoted(key) + " is not text");
  return member ? *member->stringValue() : "";
}

inline bool readBool(const JSONValue& object, const std::string& key, bool missing) {
  const JSONValue* member = object.member(key);
  if (member && !member->boolValue()) malformed(quoted(key) + " is not a boolean");
  return member ? *member->boolValue() : missing;
}

inline int64_t readCount(const JSONValue& object, const std::string& key) {
  const JSONValue* member = object.member(key);
  const int64_t count = member ? member->intValue().value_or(-1) : 0;
  if (count < 0) malformed(quoted(key) + " is not a count");
  return count;
}

inline JSONValue::Array readArray(const JSONValue& object, const std::string& key) {
  const JSONValue* member = object.member(key);
  if (member && !member->arrayValue()) malformed(quoted(key) + " is not an array");
  return member ? *member->arrayValue() : JSONValue::Array();
}

}  // namespace kolva::settings
