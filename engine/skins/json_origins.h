#pragma once

// Merges JSON objects and remembers where each value came from, so that a message
// about it can point into the file.

#include <functional>
#include <map>
#include <nlohmann/json_fwd.hpp>
#include <string>

namespace mivora {

// As JSON pointers write it.
std::string escaped_json_key(const std::string& key);

class JsonOrigins {
 public:
  // Of a value, or of the nearest one around it; else the pointer behind `fallback`.
  std::string of(const std::string& pointer, const std::string& fallback) const;
  void set(const std::string& pointer, std::string origin);  // of all that lies below it, too
  void erase(const std::string& pointer);

 private:
  std::map<std::string, std::string> origins_;
};

// Objects merge key by key, all else is replaced, null removes. Below "/layouts/"
// a null stays: it removes something when that layout is merged.
void merge_json(nlohmann::json* target, const nlohmann::json& source, JsonOrigins* origins,
                const std::function<std::string(const std::string& pointer)>& origin,
                const std::string& path = "");

}  // namespace mivora
