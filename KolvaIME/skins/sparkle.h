#pragma once

// The star on the recommended candidate: when it moves, and how.

#include <optional>
#include <string>
#include <vector>

#include "KolvaIME/values/candidate_values.h"
#include "KolvaIME/values/geometry.h"

namespace kolva {

inline constexpr double sparkleDuration = 0.9;        // seconds
inline constexpr double sparkleFrameInterval = 0.03;  // seconds

// Starts an animation whenever another text becomes the recommended one. Times are
// seconds on the caller's clock.
class SparkleClock {
 public:
  void show(const std::vector<CandidateItem>& items, double now, bool reducesMotion);
  // Since the animation began; none when none runs. Ends it when its time is over.
  std::optional<double> time(double now);
  bool isRunning() const { return start_.has_value(); }

 private:
  std::string text_;
  std::optional<double> start_;
};

struct SparkleStar {
  Point center;
  double radius = 0;
  double angle = 0;  // radians; 0 stands upright
};

// Without a time the star rests.
SparkleStar sparkleStar(const Rect& rect, std::optional<double> time);

}  // namespace kolva
