/*
 * Keeps copies of the layout, theme and style last given to apply, paints from them, and turns
 * mouse and wheel events into calls of the handlers. apply redraws the whole panel, while changes
 * of hover, caret and star redraw only their own rectangles. updateSparkle starts or stops the
 * timer of the star, whose ticks read the same clock.
 */
#include "KolvaIME/panel/panel_view.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QStyle>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

#include "KolvaIME/panel/panel_painter.h"

namespace kolva {
namespace {

using Kind = CandidateHit::Kind;

Point at(const QPointF& position) { return {position.x(), position.y()}; }

}  // namespace

CandidatePanelView::CandidatePanelView() {
  // Must run before updateSparkle or a tick reads it; the star's times are seconds since this
  // moment.
  clock_.start();
  sparkleTimer_.setInterval(static_cast<int>(std::lround(sparkleFrameInterval * 1000)));
  sparkleTimer_.callOnTimeout([this] { tickSparkle(); });
}

void CandidatePanelView::apply(const CandidateWindowLayout& layout, const Theme& theme,
                               const CandidateStyle& style, PanelSurface surface,
                               SkinPictures* pictures) {
  // Compared before layout_ is replaced. What was scrolled in one state must not count towards a
  // step in the other.
  if (layout.expandedOpen != layout_.expandedOpen) scrollPaging_.reset();
  layout_ = layout;
  theme_ = surface == PanelSurface::glass ? theme.forGlass() : theme;
  style_ = style;
  surface_ = surface;
  // Set only when the style has a skin, which is what lets paint dereference style_.skin.
  pictures_ = theme.skinned && style.skin ? pictures : nullptr;
  // An empty rectangle means that the hovered part is not in the new layout, so the hover is
  // dropped.
  if (layout_.rect(hover_) == Rect()) hover_ = {};
  update();
}

void CandidatePanelView::setCursorEmphasized(bool emphasized) {
  if (emphasized == cursorEmphasized_) return;
  cursorEmphasized_ = emphasized;
  if (layout_.preedit) redraw(layout_.preedit->cursorRect, 2);
}

double CandidatePanelView::cornerRadius() const {
  const double configured = layout_.config.roundCornerEx;
  // A skin keeps the configured radius; otherwise the surface has a say in it.
  return theme_.skinned ? configured : PanelGlass::windowRadius(surface_, configured);
}

void CandidatePanelView::paint(QPainter& painter, const QRegion&) {
  paintPanel(painter, {.layout = layout_,
                       .theme = theme_,
                       .style = style_,
                       .cornerRadius = cornerRadius(),
                       .hover = hover_,
                       .cursorEmphasized = cursorEmphasized_,
                       .sparkleTime = sparkleTime_,
                       .skin = pictures_ ? &*style_.skin : nullptr,
                       .pictures = pictures_});
}

void CandidatePanelView::redraw(const Rect& rect, double margin) {
  // Without this, the margin would turn an empty rectangle into a small update at the origin.
  if (rect == Rect()) return;
  // Rounds outwards so that no partly covered pixel is missed: x 10.3 with width 5 and margin 1
  // spans 9.3 to 16.3 and updates 9 to 17.
  update(QRectF(rect.x, rect.y, rect.width, rect.height)
             .adjusted(-margin, -margin, margin, margin)
             .toAlignedRect());
}

void CandidatePanelView::setHover(const CandidateHit& hit) {
  if (hit == hover_) return;
  // Taken while hover_ still has the old value, because the part that loses the hover needs
  // redrawing as well.
  const Rect old = layout_.rect(hover_);
  hover_ = hit;
  redraw(old, 1);
  redraw(layout_.rect(hover_), 1);
}

bool CandidatePanelView::event(QEvent* event) {
  if (event->type() == QEvent::Enter) {
    // Sets the hover on entry, without waiting for the first move.
    setHover(layout_.hit(at(static_cast<QEnterEvent*>(event)->position())));
  } else if (event->type() == QEvent::Leave) {
    setHover({});
  }
  // The base class must still get the event, as it passes mouse and wheel events on to the
  // handlers below.
  return FloatingWindow::event(event);
}

void CandidatePanelView::mouseMoveEvent(QMouseEvent* event) {
  setHover(layout_.hit(at(event->position())));
}

// The handlers are copied: a click may replace them while it is handled.
void CandidatePanelView::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  const CandidateHit hit = layout_.clickAction(at(event->position()));
  const CandidateWindowHandlers now = handlers;
  const auto call = [](const auto& handler, auto argument) {
    if (handler) handler(argument);
  };
  switch (hit.kind) {
    case Kind::candidate:
      return call(now.onCandidateSelected, hit.index);
    case Kind::globalCandidate:
      return call(now.onGlobalCandidateSelected, hit.index);
    case Kind::previousPage:
      return call(now.onPageRequested, CandidatePageDirection::previous);
    case Kind::nextPage:
      return call(now.onPageRequested, CandidatePageDirection::next);
    case Kind::expandButton:
      return call(now.onExpandedPanelAction, layout_.expandButtonAction());
    case Kind::none:
      return;
  }
}

void CandidatePanelView::wheelEvent(QWheelEvent* event) {
  event->accept();
  if (event->phase() == Qt::ScrollBegin) scrollPaging_.reset();
  // A step of a wheel is 120; trackpads and smooth wheels send parts of it.
  const double angle = event->angleDelta().y();
  // 120 and 240 are whole steps of a wheel, 30 is a part and counts as precise.
  const bool precise = std::fmod(angle, 120) != 0;
  // Brings both kinds to one measure: a full step of 120 becomes preciseStep, and 30 a quarter of
  // it.
  const double delta = angle * PageScrollAccumulator::preciseStep / 120;
  const bool momentum = event->phase() == Qt::ScrollMomentum;
  const CandidateWindowHandlers now = handlers;

  // An open expanded panel takes the scrolling for itself and never turns pages, unless no handler
  // is set for it.
  if (layout_.expandedOpen && now.onExpandedPanelAction) {
    if (const auto step = scrollPaging_.add(delta, precise, momentum)) {
      now.onExpandedPanelAction(stepAction(*step));
    }
    return;
  }
  const auto direction = PageScrollAccumulator::direction(delta);
  // Scrolling without a vertical direction or against the last page drops what was gathered, so
  // that turning back does not first have to work it off.
  if (!direction || !layout_.canPage(*direction)) return scrollPaging_.reset();
  const auto step = scrollPaging_.add(delta, precise, momentum);
  // The step is checked again, since it comes from the accumulator and not from this event alone.
  if (step && layout_.canPage(*step) && now.onPageRequested) now.onPageRequested(*step);
}

void CandidatePanelView::updateSparkle(const std::vector<CandidateItem>& items) {
  const double now = clock_.elapsed() / 1000.0;
  // Qt has no setting for less motion; its animation time of 0 says the same.
  const bool reducesMotion =
      !QApplication::style()->styleHint(QStyle::SH_Widget_Animation_Duration);
  // The clock gets the items first; the time and the running state read below depend on them.
  sparkle_.show(items, now, reducesMotion);
  sparkleTime_ = sparkle_.time(now);
  if (!sparkle_.isRunning()) {
    sparkleTimer_.stop();
  } else if (!sparkleTimer_.isActive()) {
    sparkleTimer_.start();
  }
}

void CandidatePanelView::tickSparkle() {
  sparkleTime_ = sparkle_.time(clock_.elapsed() / 1000.0);
  // The redraw below still happens after the timer stops, so the star's final state gets painted.
  if (!sparkle_.isRunning()) sparkleTimer_.stop();
  for (const CandidateRow& row : layout_.rows) {
    if (!row.recommended) continue;
    redraw(row.highlightRect, 2);
    redraw(row.markRect, 2);
  }
}

}  // namespace kolva
