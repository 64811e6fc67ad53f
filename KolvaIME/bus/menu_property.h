#pragma once

// The input menu as the bus hands it to the desktop's panel, which draws it.

#include <cstdint>
#include <optional>
#include <string_view>

#include "KolvaIME/bus/input_bus.h"

struct _IBusProperty;

namespace kolva {

// Whoever is given it takes it over.
_IBusProperty* menuProperty(const BusMenu& menu);

// The command behind the line that the panel names.
std::optional<int64_t> chosenTag(const BusMenu& menu, std::string_view line);

}  // namespace kolva
