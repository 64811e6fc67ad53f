#pragma once

// Whether the desktop is light or dark, and whether the person asked it for more
// contrast. Main thread, with a Qt application.

#include <functional>
#include <memory>

namespace kolva::desktop {

class Appearance {
 public:
  // `changed` runs on every later change.
  explicit Appearance(std::function<void()> changed = {});
  ~Appearance();

  // False where the desktop does not tell.
  bool isDark() const;
  bool hasMoreContrast() const;

 private:
  class Watcher;
  std::unique_ptr<Watcher> watcher_;
};

}  // namespace kolva::desktop
