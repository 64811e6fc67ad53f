#pragma once

#include <cstdint>
#include <string>

namespace kolva {

// One line of the input menu.
struct InputMethodMenuEntry {
  std::string title;
  int64_t tag = 0;  // a `MenuCommand`, or another id of the engine's
  bool checked = false;
  bool startsGroup = false;  // a separator goes above it

  bool operator==(const InputMethodMenuEntry&) const = default;
};

}  // namespace kolva
