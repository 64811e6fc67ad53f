#pragma once

#include <optional>

#include "KolvaIME/values/candidate_values.h"

namespace kolva {

// Turns the scroll wheel into pages. A wheel with steps pages at each step, a
// trackpad after every 20 points in one direction.
class PageScrollAccumulator {
 public:
  static constexpr double preciseStep = 20;

  static std::optional<CandidatePageDirection> direction(double deltaY);
  // `momentum`: the fingers have left the trackpad.
  std::optional<CandidatePageDirection> add(double deltaY, bool precise, bool momentum);
  void reset() { remainder_ = 0; }

  double remainder() const { return remainder_; }

 private:
  double remainder_ = 0;
};

}  // namespace kolva
