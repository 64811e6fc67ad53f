#pragma once

// One page of candidates, laid out: side by side with their translations below,
// or one below the other with the translations in a column. Pure functions; every
// width and height is a whole number of points.

#include <optional>
#include <string>
#include <vector>

#include "KolvaIME/values/candidate_values.h"
#include "KolvaIME/values/geometry.h"
#include "KolvaIME/window/layout_config.h"
#include "KolvaIME/window/text_measuring.h"

namespace kolva {

struct CandidateRow {
  struct GlossLine {
    std::string text;
    Rect rect;

    bool operator==(const GlossLine&) const = default;
  };

  int index = 0;  // on the page
  std::string label;
  std::string text;     // maybe shortened
  std::string comment;  // with its parentheses
  Rect labelRect;
  Rect textRect;
  Rect commentRect;
  Rect highlightRect;
  bool recommended = false;
  Rect markRect;  // the sign of the recommended candidate
  std::string gloss;
  Rect glossRect;
  double glossLineHeight = 0;      // 0: one line that fills `glossRect`
  std::optional<int> globalIndex;  // only in the expanded grid
  bool labelHidden = false;

  std::vector<GlossLine> glossLines() const;
  // Where the text ends, or the comment behind it.
  double contentRight() const { return (comment.empty() ? textRect : commentRect).right(); }

  bool operator==(const CandidateRow&) const = default;
};

struct CandidateLayoutResult {
  std::vector<CandidateRow> rows;  // fewer than the items when there is no room
  double width = 0;
  double height = 0;
  double rowHeight = 0;
  int glossLines = 0;  // below the rows

  bool operator==(const CandidateLayoutResult&) const = default;
};

// What both directions need.
struct CandidateRowsRequest {
  const std::vector<CandidateItem>& items;
  const std::string& fontName;
  int fontSize;  // typographic points
  const LayoutConfig& config;
  bool letterLabels = false;
  TypeScale typeScale = {};
};

CandidateLayoutResult calculateHorizontalLayout(const CandidateRowsRequest& request, int pageTotal,
                                                int minGlossLines, double expandButtonWidth,
                                                const TextMeasuring& measurer);
CandidateLayoutResult calculateVerticalLayout(const CandidateRowsRequest& request,
                                              const TextMeasuring& measurer);

// "1." to "9.", "0."; or "a." onwards.
std::string candidateLabel(int index, bool letters);
std::string formatCandidateComment(const std::string& comment);
// Room right of a measured text: glyphs may reach beyond their advance.
double renderSlack(double rowHeight);
double recommendationMarkWidth(double rowHeight);
int glossFontPoint(int fontSize);

}  // namespace kolva
