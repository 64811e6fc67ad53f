#pragma once

#include <string>

namespace kolva::desktop {

// Shows a notice of the desktop that stays until it is closed. Does not wait for
// the person. `refused` is told of a desktop that shows no notices. Main thread,
// with a Qt application.
void showNotice(const std::string& title, const std::string& message, void (*refused)() = nullptr);

// One that goes by itself after a moment.
void showBriefNotice(const std::string& title, const std::string& message);

}  // namespace kolva::desktop
