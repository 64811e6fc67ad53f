#pragma once

#include "KolvaIME/bus/input_bus.h"
#include "KolvaIME/delegate/app_environment.h"

namespace kolva {

// The input menu and its face, as things stand now: of the field that is typed
// into, else of the engine.
BusMenu currentMenu(AppEnvironment& environment);

}  // namespace kolva
