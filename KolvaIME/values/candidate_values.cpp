/*
 * Brings raw preedit offsets into a consistent form and answers small questions about the expanded
 * grid. Offsets are first clamped and moved to character starts, then spans that contradict each
 * other are dropped or reset.
 */
#include "KolvaIME/values/candidate_values.h"

#include <algorithm>

namespace kolva {

PreeditInput PreeditInput::make(std::string text, const Offsets& offsets) {
  const int n = static_cast<int>(text.size());
  // Back to the start of the character that the offset lies in.
  const auto snap = [&](int offset) {
    // In "你好" an offset of 4 lies inside the second character and becomes 3; the end, 6, stays.
    offset = std::clamp(offset, 0, n);
    while (offset > 0 && offset < n && (text[offset] & 0xC0) == 0x80) offset--;
    return offset;
  };

  PreeditInput input;
  input.cursor = snap(offsets.cursor);
  input.convertedPrefix = snap(offsets.convertedPrefix);
  input.focusedStart = snap(offsets.focusedStart.value_or(n));
  input.focusedEnd = snap(offsets.focusedEnd.value_or(n));
  input.hasSyllableBoundaries = offsets.hasSyllableBoundaries;

  const int aux = offsets.auxSuffixBytes;
  // Moving the start back can lengthen the suffix: for "a你" and 2 bytes, the start goes from 2 to
  // 1 and the suffix covers 3.
  if (aux >= 1 && aux <= n - input.convertedPrefix) input.auxSuffixBytes = n - snap(n - aux);

  if (offsets.correctedStart >= input.convertedPrefix &&
      offsets.correctedStart < offsets.correctedEnd &&
      offsets.correctedEnd <= n - input.auxSuffixBytes) {
    const int start = snap(offsets.correctedStart);
    const int end = snap(offsets.correctedEnd);
    // A span inside a single character collapses when snapped and is dropped.
    if (start < end) {
      input.correctedStart = start;
      input.correctedEnd = end;
    }
  }

  const bool noFocus = input.focusedStart == 0 && input.focusedEnd == 0;
  if (noFocus || input.focusedStart < input.convertedPrefix ||
      input.focusedEnd < input.focusedStart) {
    // No valid focus becomes an empty span at the end.
    input.focusedStart = input.focusedEnd = n;
  }
  // Moved last, because `snap` reads `text`.
  input.text = std::move(text);
  return input;
}

PreeditInput PreeditInput::plain(std::string text) {
  const int end = static_cast<int>(text.size());
  return make(std::move(text), {.cursor = end});
}

std::optional<ExpandedPanelAction> expandedPanelAction(uint32_t rawValue) {
  if (rawValue < 1 || rawValue > 4) return {};
  return ExpandedPanelAction{rawValue};
}

ExpandedPanelAction stepAction(CandidatePageDirection direction) {
  return direction == CandidatePageDirection::next ? ExpandedPanelAction::stepNext
                                                   : ExpandedPanelAction::stepPrevious;
}

int ExpandedPanelInput::highlightRow() const {
  const int i = highlighted - firstIndex;
  // Bounded by the shorter list, so a cell without a place has no row.
  if (!open || i < 0 || i >= static_cast<int>(std::min(cells.size(), places.size()))) return -1;
  return places[i].row;
}

}  // namespace kolva
