#pragma once

#include <string>

#include "KolvaIME/app/product_identity.h"

namespace kolva {

// Who this program is and how it stands. Does not wait for the person; a second
// call raises the panel that is open. Main thread, with a QApplication.
void showAboutPanel(const ProductIdentity& identity, const std::string& summary);

}  // namespace kolva
