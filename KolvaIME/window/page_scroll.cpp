/*
 * Adds up small scroll movements and answers with a page direction once they are enough.
 */
#include "KolvaIME/window/page_scroll.h"

#include <cmath>

namespace kolva {

std::optional<CandidatePageDirection> PageScrollAccumulator::direction(double deltaY) {
  if (deltaY < 0) return CandidatePageDirection::next;
  if (deltaY > 0) return CandidatePageDirection::previous;
  return {};
}

std::optional<CandidatePageDirection> PageScrollAccumulator::add(double deltaY, bool precise,
                                                                 bool momentum) {
  if (momentum || !std::isfinite(deltaY) || deltaY == 0) return {};
  if (!precise) {
    remainder_ = 0;
    return direction(deltaY);
  }
  const bool turnedAround = (deltaY < 0) != (remainder_ < 0);
  remainder_ = turnedAround ? deltaY : deltaY + remainder_;
  if (std::abs(remainder_) < preciseStep) return {};
  // Only one step is taken off per event, and the rest is kept: 15 and then 10 make 25, which
  // turns one page and leaves 5.
  remainder_ -= std::copysign(preciseStep, remainder_);
  return direction(deltaY);
}

}  // namespace kolva
