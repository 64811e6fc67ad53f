#pragma once

// What happens around the client and matters to a composition.

#include <optional>
#include <string>

namespace kolva {

struct SystemChange {
  enum class Kind {
    applicationActivated,
    applicationGone,  // hidden or ended
    spaceChanged,     // another virtual desktop
    screenAway,       // asleep, or another user's session
  };

  Kind kind;
  std::optional<std::string> bundleIdentifier = {};  // of the application, where there is one

  bool operator==(const SystemChange&) const = default;
};

}  // namespace kolva
