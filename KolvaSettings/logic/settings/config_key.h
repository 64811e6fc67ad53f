/*
 * Carries a setting's name as the path of members to follow in the document, and lets plain text
 * stand in wherever a key is wanted.
 */
#pragma once

// The dotted name of a setting: "engine.page_size".

#include <string>
#include <string_view>
#include <vector>

namespace kolva::settings {

struct ConfigKey {
  std::vector<std::string> path;

  ConfigKey() = default;
  ConfigKey(std::string_view dotted);
  // Literals and strings need constructors of their own: going by way of string_view would take
  // two implicit conversions, and C++ allows one.
  ConfigKey(const char* dotted) : ConfigKey(std::string_view(dotted)) {}
  ConfigKey(const std::string& dotted) : ConfigKey(std::string_view(dotted)) {}
  explicit ConfigKey(std::vector<std::string> parts) : path(std::move(parts)) {}

  std::string description() const;  // dotted
  auto operator<=>(const ConfigKey&) const = default;
};

}  // namespace kolva::settings
