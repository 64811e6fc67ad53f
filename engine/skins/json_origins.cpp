/*
 * Merges JSON objects while a map from JSON pointers to origins records where values came from.
 * merge_json records an origin only where it replaces a value or starts a new object, so the map
 * is sparse, and JsonOrigins::of closes the gaps by walking up to the nearest recorded parent.
 */
#include "engine/skins/json_origins.h"

#include <utility>

#include "platform/json.h"

namespace mivora {

std::string escaped_json_key(const std::string& key) {
  std::string result;
  // Going character by character keeps the '~' of a fresh "~1" from being escaped again: "a/b~c"
  // becomes "a~1b~0c".
  for (const char c : key) {
    if (c == '~') {
      result += "~0";
    } else if (c == '/') {
      result += "~1";
    } else {
      result += c;
    }
  }
  return result;
}

std::string JsonOrigins::of(const std::string& pointer, const std::string& fallback) const {
  // Cuts one segment off the end each round. With only "/a" recorded as "f#/p", "/a/b/c" gives
  // "f#/p/b/c".
  for (size_t end = pointer.size(); end != pointer.npos && end > 0;
       end = pointer.rfind('/', end - 1)) {
    const auto found = origins_.find(pointer.substr(0, end));
    if (found != origins_.end()) return found->second + pointer.substr(end);
  }
  return fallback + pointer;
}

void JsonOrigins::erase(const std::string& pointer) {
  std::erase_if(origins_, [&](const auto& entry) {
    // The added slash keeps "/font" from also removing "/fonts".
    return entry.first == pointer || entry.first.starts_with(pointer + "/");
  });
}

void JsonOrigins::set(const std::string& pointer, std::string origin) {
  // Older entries further down would otherwise be found before the new one.
  erase(pointer);
  origins_[pointer] = std::move(origin);
}

void merge_json(nlohmann::json* target, const nlohmann::json& source, JsonOrigins* origins,
                const std::function<std::string(const std::string&)>& origin,
                const std::string& path) {
  for (const auto& [key, value] : source.items()) {
    const std::string pointer = path + "/" + escaped_json_key(key);
    if (value.is_null() && !pointer.starts_with("/layouts/")) {
      target->erase(key);
      origins->erase(pointer);
    } else if (value.is_object()) {
      nlohmann::json& below = (*target)[key];
      // An existing object keeps its origin, since only some of its keys may change. Anything else
      // is replaced by an empty object, and merging into that drops nulls instead of copying them.
      if (!below.is_object()) {
        below = nlohmann::json::object();
        origins->set(pointer, origin(pointer));
      }
      merge_json(&below, value, origins, origin, pointer);
    } else {
      (*target)[key] = value;
      origins->set(pointer, origin(pointer));
    }
  }
}

}  // namespace mivora
