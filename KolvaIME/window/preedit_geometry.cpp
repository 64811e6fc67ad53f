/*
 * Lays out the line of text being typed: runs with their rectangles, the caret, an optional icon
 * and the width that all this needs. LineLayout works in stages that share a pen position and one
 * growing result: it places the icon, measures the segments into runs, restyles byte ranges, opens
 * a space for the caret, and last scrolls and clips. Restyling and caret placement find their runs
 * by counting the bytes of the text, so the leading ellipsis, which is not part of it, is added
 * only at the end.
 */
#include "KolvaIME/window/preedit_geometry.h"

#include <algorithm>
#include <cmath>

#include "platform/characters.h"

namespace kolva {
namespace {

using Measure = std::function<double(std::string_view)>;
using Kind = PreeditRunKind;

// How far a run's rectangle reaches beyond its text.
double slackFor(double height) { return std::max(std::floor(height * 0.25), 2.0); }

// The same runs, with those bytes of the whole line in another style. A run that
// the range cuts through is split.
std::vector<PreeditRun> markRuns(const std::vector<PreeditRun>& runs, size_t begin, size_t end,
                                 Kind kind, const Measure& measure) {
  std::vector<PreeditRun> result;
  size_t runStart = 0;
  for (const PreeditRun& run : runs) {
    const size_t runEnd = runStart + run.text.size();
    size_t start = runStart;
    double left = run.rect.left();
    // Cuts outside the rest of the run are skipped. For a run of 6 bytes and the range 2 to 4 the
    // pieces are 0 to 2, 2 to 4 and 4 to 6, and only the middle one changes its kind.
    for (size_t cut : {begin, end, runEnd}) {
      if (cut <= start || cut > runEnd) continue;
      PreeditRun piece = run;
      piece.text = run.text.substr(start - runStart, cut - start);
      if (start >= begin && cut <= end) piece.kind = kind;
      // Only the last piece keeps the run's right edge with its slack; the others end with their
      // text.
      const double right = cut < runEnd ? left + measure(piece.text) : run.rect.right();
      piece.rect = Rect::edges(left, run.rect.top(), right, run.rect.bottom());
      result.push_back(std::move(piece));
      left = right;
      start = cut;
    }
    runStart = runEnd;
  }
  return result;
}

// Where each part of the line begins, in bytes of its text.
struct Segments {
  explicit Segments(const PreeditInput& input) {
    const int n = static_cast<int>(input.text.size());
    convertedEnd = std::min(input.convertedPrefix, n);
    // Each bound is held at or after the one before, so segments can't overlap: with a prefix of
    // 4, a focus from 2 to 7 becomes 4 to 7. An empty focus at or before the prefix's end leaves
    // the rest of the text in afterFocus.
    focusStart = std::max(std::min(input.focusedStart, n), convertedEnd);
    focusEnd = std::max(std::min(input.focusedEnd, n), focusStart);
    const std::string_view text = input.text;
    converted = text.substr(0, convertedEnd);
    beforeFocus = text.substr(convertedEnd, focusStart - convertedEnd);
    focused = text.substr(focusStart, focusEnd - focusStart);
    afterFocus = text.substr(focusEnd);
  }

  int convertedEnd;
  int focusStart;
  int focusEnd;
  std::string_view converted;
  std::string_view beforeFocus;
  std::string_view focused;
  std::string_view afterFocus;
};

class LineLayout {
 public:
  explicit LineLayout(const PreeditGeometryRequest& request)
      : r_(request),
        config_(request.config),
        measure_(request.measure),
        parts_(request.input),
        confirmedGap_(std::max(config_.preeditConfirmedGap, 0.0)),
        boundaryGap_(std::max(config_.preeditBoundaryGap, 0.0)),
        textHeight_(request.textHeight > 0 ? request.textHeight : request.rowHeight),
        slack_(slackFor(textHeight_)) {}

  PreeditGeometry run() {
    placeIcon();
    emitRuns();
    styleRuns();
    placeCursor();

    // The pen stops at the end of the measured text, while the last rectangle also has its slack,
    // or belongs to an error mark that the pen did not count.
    const double end = line_.runs.empty() ? x_ : std::max(x_, line_.runs.back().rect.right());
    line_.requiredWidth = config_.marginX + end;
    if (config_.maxWidth > 0) line_.requiredWidth = std::min(line_.requiredWidth, config_.maxWidth);
    const double visibleRight = std::max(r_.currentWidth, line_.requiredWidth) - config_.marginX;
    const double limit = std::max(visibleRight, left_);
    // The caret has to stay in sight; without one, the end of the line does.
    fit(limit, hasCursor_ ? std::min(cursorEnd_, x_) : end);

    line_.rect = Rect::edges(config_.marginX, config_.marginY, visibleRight,
                             config_.marginY + line_.contentHeight);
    // Moves the result out, so run is good for one call per object.
    return std::move(line_);
  }

 private:
  void placeIcon() {
    const double rowHeight = r_.rowHeight > 0 ? r_.rowHeight : textHeight_;
    double height = std::max({textHeight_, rowHeight, 0.0});
    left_ = config_.marginX;
    if (const auto& icon = r_.icon) {
      height = std::max({icon->height, rowHeight, textHeight_});
      left_ += icon->width + icon->gap;
      line_.iconRect = {config_.marginX, std::floor((height - icon->height) / 2) + config_.marginY,
                        icon->width, icon->height};
    }
    line_.contentHeight = height;
    // Text and icon are each centred in the same height, rounded down to whole points.
    top_ = std::floor((height - textHeight_) / 2) + config_.marginY;
    x_ = left_;
  }

  void emit(std::string_view text, Kind kind, bool focused) {
    if (text.empty()) return;
    const double width = measure_(text);
    // The rectangle is wider than the pen's advance by the slack, so it can reach under the next
    // run without moving that run's text.
    line_.runs.push_back({std::string(text),
                          Rect::edges(x_, top_, x_ + width + slack_, top_ + textHeight_), kind,
                          focused});
    x_ += width;
  }

  void emitLetters(std::string_view segment, bool focused) {
    // With boundaries, ni'hao becomes ni, ' and hao. Two apostrophes in a row give an empty
    // syllable, which emit drops.
    while (r_.input.hasSyllableBoundaries && !segment.empty()) {
      const std::string_view syllable = segment.substr(0, segment.find('\''));
      emit(syllable, Kind::active, focused);
      segment.remove_prefix(syllable.size());
      if (segment.empty()) return;
      emit("'", Kind::separator, focused);
      segment.remove_prefix(1);
    }
    emit(segment, Kind::active, focused);
  }

  void emitRuns() {
    emit(parts_.converted, Kind::converted, false);
    // cursorLeft has to count the same gaps as this method, or the caret drifts away from its
    // letter.
    if (!parts_.converted.empty()) x_ += confirmedGap_;
    emitLetters(parts_.beforeFocus, false);
    if (!parts_.focused.empty()) {
      if (!parts_.beforeFocus.empty()) x_ += boundaryGap_;
      emitLetters(parts_.focused, true);
      if (!parts_.afterFocus.empty()) x_ += boundaryGap_;
    }
    emitLetters(parts_.afterFocus, false);
  }

  void styleRuns() {
    const PreeditInput& input = r_.input;
    if (input.correctedStart < input.correctedEnd) {
      line_.runs =
          markRuns(line_.runs, input.correctedStart, input.correctedEnd, Kind::corrected, measure_);
    }
    // Applied after the correction, so the suffix's style wins where both cover the same bytes.
    if (input.auxSuffixBytes > 0) {
      const size_t n = input.text.size();
      line_.runs = markRuns(line_.runs, n - input.auxSuffixBytes, n,
                            r_.auxError ? Kind::auxError : Kind::auxSuffix, measure_);
    }
    if (r_.auxError && r_.markAuxError && !line_.runs.empty()) {
      static constexpr std::string_view cross = "×";
      const PreeditRun& last = line_.runs.back();
      // Starts where the last text ends, not at its rectangle's edge, which includes slack.
      const double left = last.rect.left() + measure_(last.text);
      line_.runs.push_back(
          {std::string(cross),
           Rect::edges(left, last.rect.top(), left + measure_(cross) + slackFor(last.rect.height),
                       last.rect.bottom()),
           Kind::auxError, last.focused});
    }
  }

  // Left edge of the caret: the segment that it lies in, and the text before it
  // there.
  double cursorLeft() const {
    const int cursor = r_.input.cursor;
    const std::string_view text = r_.input.text;
    const auto upToCursor = [&](int start) { return measure_(text.substr(start, cursor - start)); };
    const auto& p = parts_;

    double base = left_;
    // At a border between segments the caret takes the far side of the gap, except at the end of
    // the focus, where it stays with the focused text.
    if (cursor < p.convertedEnd) return base + upToCursor(0);
    if (!p.converted.empty()) base += measure_(p.converted) + confirmedGap_;
    if (cursor < p.focusStart) return base + upToCursor(p.convertedEnd);
    base += measure_(p.beforeFocus);
    if (!p.beforeFocus.empty() && !p.focused.empty()) base += boundaryGap_;
    if (cursor <= p.focusEnd) return base + upToCursor(p.focusStart);
    if (!p.focused.empty()) base += boundaryGap_ + measure_(p.focused);
    return base + upToCursor(p.focusEnd);
  }

  void placeCursor() {
    const int cursor = r_.input.cursor;
    // At the end of the text no caret rectangle is set and no room is made.
    hasCursor_ = cursor < static_cast<int>(r_.input.text.size());
    if (!hasCursor_) return;

    using namespace PreeditMetrics;
    const double left = cursorLeft();
    // Adding 50 before the division by 100 rounds to the nearest whole point.
    const double height = std::max(std::floor((textHeight_ * cursorHeightPercent + 50) / 100), 1.0);
    line_.cursorRect = {left + cursorTextGap, std::floor((textHeight_ - height) / 2) + top_,
                        r_.cursorWidth, height};
    line_.cursorInFocus =
        !parts_.focused.empty() && parts_.focusStart <= cursor && cursor <= parts_.focusEnd;
    const double shift = r_.cursorWidth + 2 * cursorTextGap;
    cursorEnd_ = left + shift;
    makeRoomForCursor(cursor, shift);
    x_ += shift;
  }

  void makeRoomForCursor(int cursor, double shift) {
    std::vector<PreeditRun> runs;
    int start = 0;
    for (PreeditRun& run : line_.runs) {
      const int end = start + static_cast<int>(run.text.size());
      // Only a run with the caret strictly inside is split: hao at bytes 2 to 5 with the caret at
      // 3 becomes h and ao. Later runs just move right by the shift. The cut is by bytes, so the
      // caret must lie between whole characters.
      if (start < cursor && cursor < end) {
        PreeditRun before = run;
        before.text.resize(cursor - start);
        before.rect = run.rect.settingRight(run.rect.left() + measure_(before.text));
        PreeditRun after = std::move(run);
        after.text.erase(0, cursor - start);
        after.rect = Rect::edges(cursorEnd_, after.rect.top(),
                                 cursorEnd_ + measure_(after.text) + slackFor(after.rect.height),
                                 after.rect.bottom());
        runs.push_back(std::move(before));
        runs.push_back(std::move(after));
      } else {
        if (start >= cursor) run.rect = run.rect.shiftedRight(shift);
        runs.push_back(std::move(run));
      }
      start = end;
    }
    line_.runs = std::move(runs);
  }

  // Scrolls until `focusX` is in sight, and cuts off what reaches beyond the line.
  void fit(double limit, double focusX) {
    double low = left_;
    if (focusX > limit) {
      // The ellipsis takes the start of the line, and text may begin only behind it.
      low = std::min(left_ + measure_("…") + slack_, limit);
      // Moves the focus point onto the limit: from 260 to 200 the text shifts left by 60.
      scroll(focusX - limit, low);
    }
    const auto clamped = [&](const Rect& rect) {
      // Runs beyond the limit stay in the list, collapsed to no width there.
      const double left = std::min(std::max(rect.left(), low), limit);
      const double right = std::min(std::max(rect.right(), left), limit);
      return Rect::edges(left, rect.top(), right, rect.bottom());
    };
    for (PreeditRun& run : line_.runs) run.rect = clamped(run.rect);
    if (hasCursor_) {
      line_.cursorRect = clamped(line_.cursorRect);
      if (line_.cursorRect.width <= 0 || line_.cursorRect.height <= 0) line_.cursorRect = {};
    }
    if (line_.scrolled) {
      line_.runs.insert(line_.runs.begin(),
                        {"…", Rect::edges(left_, top_, low, top_ + textHeight_), Kind::separator});
    }
  }

  void scroll(double by, double clipLeft) {
    line_.scrolled = true;
    if (line_.cursorRect.width > 0) line_.cursorRect = line_.cursorRect.shiftedRight(-by);
    std::vector<PreeditRun> kept;
    for (PreeditRun& run : line_.runs) {
      run.rect = run.rect.shiftedRight(-by);
      if (run.rect.left() < clipLeft) {
        // The end of the text stays fixed while characters leave its front, so the rest doesn't
        // move. With letters 10 wide, abcdef from 0 to 60 clipped at 25 loses a, b and c and
        // starts at 30.
        const double textEnd = run.rect.left() + measure_(run.text);
        double start = run.rect.left();
        while (!run.text.empty() && start < clipLeft) {
          size_t character = 0;
          mivora::utf8_code_point_at(run.text, &character);
          run.text.erase(0, character);
          start = textEnd - measure_(run.text);
        }
        if (run.text.empty()) continue;
        run.rect = run.rect.settingLeft(start);
      }
      kept.push_back(std::move(run));
    }
    line_.runs = std::move(kept);
  }

  // References into the request, so a LineLayout must not outlive it.
  const PreeditGeometryRequest& r_;
  const LayoutConfig& config_;
  const Measure& measure_;
  const Segments parts_;
  const double confirmedGap_;
  const double boundaryGap_;
  const double textHeight_;
  const double slack_;

  double left_ = 0;  // where the text begins
  double top_ = 0;
  double x_ = 0;  // the pen
  bool hasCursor_ = false;
  double cursorEnd_ = 0;
  PreeditGeometry line_;
};

}  // namespace

PreeditGeometry calculatePreeditGeometry(const PreeditGeometryRequest& request) {
  return LineLayout(request).run();
}

}  // namespace kolva
