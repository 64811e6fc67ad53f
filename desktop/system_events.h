#pragma once

// Sleep and the person's session. Main thread, with a Qt application.

#include <functional>
#include <memory>
#include <string>

namespace kolva::desktop {

enum class SystemEvent { asleep, awake, switchedOut, switchedIn };

// Silent where the system does not tell.
class SystemEvents {
 public:
  // `connection` names the QDBusConnection to listen to; none: the system's bus.
  explicit SystemEvents(std::function<void(SystemEvent)> handler,
                        const std::string& connection = "");
  ~SystemEvents();

 private:
  class Watcher;
  std::unique_ptr<Watcher> watcher_;
};

}  // namespace kolva::desktop
