#pragma once

#include "KolvaIME/selftest/reporter.h"

namespace kolva::SelfTestWindow {

// Whether we hear of sleep and of the person's session. Needs a Qt application.
void checkSystemEvents(Reporter& reporter);

}  // namespace kolva::SelfTestWindow
