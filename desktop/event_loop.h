#pragma once

// What Qt's event loop does for the program besides its windows. Main thread, with a Qt
// application.

#include <functional>

namespace kolva::desktop {

// From now on the event loop runs what is posted to the main queue.
void serveMainQueue();

// `end` runs in the event loop when the process is asked to end, by SIGTERM or SIGINT.
// Once in a process.
void onEndRequest(std::function<void()> end);

}  // namespace kolva::desktop
