#pragma once

// Sleep and the person's session. Main thread, with a Qt application.

#include <functional>
#include <memory>

namespace kolva::desktop {

enum class SystemEvent { asleep, awake, switchedOut, switchedIn };

// Silent where the system does not tell.
class SystemEvents {
 public:
  explicit SystemEvents(std::function<void(SystemEvent)> handler);
  ~SystemEvents();

 private:
  class Watcher;
  std::unique_ptr<Watcher> watcher_;
};

}  // namespace kolva::desktop
