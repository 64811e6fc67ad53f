#pragma once

#include <string>

namespace mivora {

// One candidate of the u or v mode.
struct UvCandidate {
  std::string text;
  std::string comment;

  bool operator==(const UvCandidate&) const = default;
};

}  // namespace mivora
