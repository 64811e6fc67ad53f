#pragma once

// What the candidate window shows: a page of candidates, the preedit line and the
// expanded grid. Plain values; all text is UTF-8, and so are the offsets.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace kolva {

struct CandidateItem {
  std::string text;
  std::string comment = {};  // shown in parentheses behind the text
  bool recommended = false;
  std::string gloss = {};  // encoded senses; see window/gloss.h

  bool operator==(const CandidateItem&) const = default;
};

enum class CandidateExtentState { exhausted, hasMore, indeterminate };

// How far the whole candidate list is known.
struct CandidateExtent {
  int knownCount = 0;
  CandidateExtentState state = CandidateExtentState::exhausted;
  bool complete = true;

  // Whether a page may follow one that ends just before `returnedEnd`.
  bool mayContinue(int returnedEnd) const {
    return state != CandidateExtentState::exhausted || returnedEnd < knownCount;
  }

  bool operator==(const CandidateExtent&) const = default;
};

struct CandidatePageInput {
  int pageOffset = 0;  // index of the first item in the whole list
  CandidateExtent extent;
  int highlighted = -1;  // index on the page; -1: none
  std::vector<CandidateItem> items;

  bool operator==(const CandidatePageInput&) const = default;
};

// The window's preedit line. Offsets are bytes, never inside a character, and in
// order; `make` sees to that.
struct PreeditInput {
  std::string text;
  int cursor = 0;
  int convertedPrefix = 0;
  int focusedStart = 0;
  int focusedEnd = 0;
  bool hasSyllableBoundaries = false;  // apostrophes separate syllables
  int auxSuffixBytes = 0;
  int correctedStart = 0;
  int correctedEnd = 0;

  struct Offsets {
    int cursor = 0;
    int convertedPrefix = 0;
    std::optional<int> focusedStart = {};  // none: the end of the text
    std::optional<int> focusedEnd = {};
    bool hasSyllableBoundaries = false;
    int auxSuffixBytes = 0;
    int correctedStart = 0;
    int correctedEnd = 0;
  };
  static PreeditInput make(std::string text, const Offsets& offsets);
  // Nothing special in it, and the cursor at its end.
  static PreeditInput plain(std::string text);

  bool operator==(const PreeditInput&) const = default;
};

enum class CandidatePageDirection { previous, next };

enum class ExpandedPanelAction : uint32_t { open = 1, close = 2, stepNext = 3, stepPrevious = 4 };

std::optional<ExpandedPanelAction> expandedPanelAction(uint32_t rawValue);
ExpandedPanelAction stepAction(CandidatePageDirection direction);

struct ExpandedCellPlace {
  int row = 0;  // 0 is the page row
  int column = 0;
  int span = 1;  // columns that the cell covers

  bool operator==(const ExpandedCellPlace&) const = default;
};

// The expanded candidate grid. Indexes count in the whole candidate list.
struct ExpandedPanelInput {
  uint64_t revision = 0;
  uint64_t candidateRevision = 0;
  bool allowed = false;     // keep room for the expand button
  bool expandable = false;  // offer it
  bool open = false;
  int columns = 0;
  int row0Offset = 0;
  int row0Count = 0;  // 0 or less: every item of the page
  int gridOffset = 0;
  int highlighted = -1;
  int firstIndex = 0;
  int scrollRow = 0;
  int knownRows = 0;
  bool hasMore = false;
  std::vector<CandidateItem> cells;       // from `firstIndex` on
  std::vector<ExpandedCellPlace> places;  // one for each cell

  // The row of the highlighted cell; -1: none, or the grid is closed.
  int highlightRow() const;

  bool operator==(const ExpandedPanelInput&) const = default;
};

}  // namespace kolva
