#pragma once

// Whether the desktop is light or dark. Main thread, with a Qt application.

#include <functional>
#include <memory>

namespace kolva::desktop {

class Appearance {
 public:
  // `changed` runs on every later change.
  explicit Appearance(std::function<void()> changed = {});
  ~Appearance();

  bool isDark() const;  // false where the desktop does not tell

 private:
  class Watcher;
  std::unique_ptr<Watcher> watcher_;
};

}  // namespace kolva::desktop
