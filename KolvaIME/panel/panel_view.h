#pragma once

// The surface of the candidate window: paints a finished layout and tells what is
// clicked. It computes no geometry of its own. Main thread only.

#include <QElapsedTimer>
#include <QTimer>
#include <functional>
#include <optional>
#include <vector>

#include "KolvaIME/adapter/candidate_window.h"
#include "KolvaIME/panel/floating_window.h"
#include "KolvaIME/skins/sparkle.h"
#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/theme.h"
#include "KolvaIME/window/page_scroll.h"
#include "KolvaIME/window/window_layout.h"

namespace kolva {

class SkinPictures;

class CandidatePanelView : public FloatingWindow {
 public:
  CandidatePanelView();

  CandidateWindowHandlers handlers;

  // `theme` is the one to render with; on glass it becomes a glass theme here. The
  // pictures are those of the style's skin, and are used until the next call.
  void apply(const CandidateWindowLayout& layout, const Theme& theme, const CandidateStyle& style,
             PanelSurface surface, SkinPictures* pictures);
  // The caret shows its full colour, because it has just moved.
  void setCursorEmphasized(bool emphasized);

  void updateSparkle(const std::vector<CandidateItem>& items);
  bool isSparkling() const { return sparkleTimer_.isActive(); }

  double cornerRadius() const;
  const CandidateHit& hover() const { return hover_; }

 protected:
  void paint(QPainter& painter, const QRegion& region) override;
  bool event(QEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  void setHover(const CandidateHit& hit);
  void redraw(const Rect& rect, double margin);
  void tickSparkle();

  CandidateWindowLayout layout_;
  Theme theme_;
  CandidateStyle style_;
  PanelSurface surface_ = PanelSurface::opaque;
  SkinPictures* pictures_ = nullptr;  // only while a skin is drawn
  CandidateHit hover_;
  bool cursorEmphasized_ = false;
  PageScrollAccumulator scrollPaging_;

  SparkleClock sparkle_;
  std::optional<double> sparkleTime_;
  QTimer sparkleTimer_;  // runs exactly while the star moves
  QElapsedTimer clock_;
};

}  // namespace kolva
