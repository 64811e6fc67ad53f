#pragma once

// What people read about a failure.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/texts/ui_strings.h"

namespace kolva::settings {

// The key of a text, and what fills "{0}", "{1}" in it.
struct ErrorMessage {
  std::string key;
  std::vector<std::string> args;
  bool operator==(const ErrorMessage&) const = default;
};

namespace ErrorMessages {
ErrorMessage message(const SettingsError& error);
// Numbers of the wire.
ErrorMessage messageForErrno(int32_t code, const std::optional<std::string>& path);
ErrorMessage messageForServerCode(int32_t code);

std::string text(const SettingsError& error, const UIStrings& strings);
}  // namespace ErrorMessages

}  // namespace kolva::settings
