#pragma once

#include <functional>

#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/bus/input_bus.h"
#include "KolvaIME/delegate/app_environment.h"

namespace kolva {

// What the self-test brings along in place of the desktop's.
struct ApplicationParts {
  InputBus* bus = nullptr;                             // none: the desktop's input-method bus
  std::optional<std::string> dataDirectory = {};       // none: the one that came with the program
  std::function<void(AppEnvironment&)> launched = {};  // in the event loop
};

// The input method on the desktop, until it is asked to end. Answers the
// process's status.
int runApplication(const ProductIdentity& identity, int argc, char** argv,
                   const ApplicationParts& parts = {});

}  // namespace kolva
