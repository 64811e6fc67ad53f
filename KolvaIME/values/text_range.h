#pragma once

// A stretch of a client's text, counted in UTF-16 units.

#include <cstdint>
#include <limits>

namespace kolva {

// What a client answers when it knows no place.
inline constexpr int64_t notFound = std::numeric_limits<int64_t>::max();

struct TextRange {
  int64_t location = 0;
  int64_t length = 0;

  // Both numbers are known.
  bool isReal() const { return location != notFound && length != notFound; }

  bool operator==(const TextRange&) const = default;
};

// As the range to replace: the marked text, else the selection.
inline constexpr TextRange textRangeNotFound{notFound, notFound};

}  // namespace kolva
