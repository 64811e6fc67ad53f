#pragma once

// What answers about backups and word lists have in common.

#include <cstdint>
#include <optional>
#include <string>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

// Why a path can't be sent; absent when it can.
std::optional<SettingsError> refusedPath(const std::string& path);

// The code with which the answer says no, 0 included; absent when it says yes. Throws a
// malformed reply (answer_reader.h) when this is no answer to the operation.
std::optional<int64_t> refusalCode(const JSONValue& answer, const std::string& operation);

}  // namespace kolva::settings
