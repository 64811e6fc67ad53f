#pragma once

#include "KolvaIME/app/product_identity.h"

namespace kolva {

// The input method on the desktop, until it is asked to end. Answers the
// process's status.
int runApplication(const ProductIdentity& identity, int argc, char** argv);

}  // namespace kolva
