/*
 * Shows a short text in a badge near the caret and takes it away after displayMilliseconds. Each
 * call of show asks for the current theme, passes its colours on through the palette that
 * paintEvent reads, then measures, places and cuts the badge before it becomes visible. One
 * single-shot timer ends the display; a new show starts it afresh and hide stops it.
 */
#include "KolvaIME/panel/panel_status_indicator.h"

#include <QFontMetrics>
#include <QPainter>
#include <algorithm>
#include <utility>

#include "KolvaIME/panel/candidate_fonts.h"
#include "KolvaIME/panel/panel_painter.h"
#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/panel/x11_windows.h"

namespace kolva {
namespace {

// Used for the drawn outline and for the mask, which have to agree.
constexpr double cornerRadius = 6;

}  // namespace

PanelStatusIndicator::Badge::Badge() {
  // The badge must not take focus from the program being typed into, nor catch clicks meant for
  // what lies beneath.
  setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint |
                 Qt::WindowDoesNotAcceptFocus | Qt::BypassWindowManagerHint |
                 Qt::WindowTransparentForInput);
  setAttribute(Qt::WA_TranslucentBackground);
  setAttribute(Qt::WA_ShowWithoutActivating);
  setAttribute(Qt::WA_X11DoNotAcceptFocus);
  setAlignment(Qt::AlignCenter);
  // Otherwise a text that looks like markup would be rendered as such.
  setTextFormat(Qt::PlainText);
  QFont font = candidateFont({"Segoe UI", 16});
  font.setWeight(QFont::Medium);
  setFont(font);
}

void PanelStatusIndicator::Badge::paintEvent(QPaintEvent* event) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setBrush(palette().color(QPalette::Window));
  painter.setPen(palette().color(QPalette::Mid));
  // Half a unit inwards, the line of width 1 falls on whole units and is not cut at the edge.
  painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), cornerRadius,
                          cornerRadius);
  // QLabel opens a painter of its own on the same widget, and two must not be active at once.
  painter.end();
  QLabel::paintEvent(event);
}

PanelStatusIndicator::PanelStatusIndicator(std::function<Theme()> look) : look_(std::move(look)) {
  end_.setSingleShot(true);
  end_.setInterval(displayMilliseconds);
  end_.callOnTimeout([this] { badge_.hide(); });
}

void PanelStatusIndicator::show(const std::string& text, const Rect& caretRect, int) {
  const Theme theme = look_();
  QPalette colors;
  colors.setColor(QPalette::Window, qtColor(theme.background));
  colors.setColor(QPalette::Mid, qtColor(theme.border));
  colors.setColor(QPalette::WindowText, qtColor(theme.text));
  badge_.setPalette(colors);
  badge_.setText(displayText(text));
  const QFontMetrics metrics(badge_.font());
  // Measured after setText, as it reads the badge's text. An advance of 10 gives the minimum width
  // of 36, one of 30 gives 50.
  const Size size{std::max(metrics.horizontalAdvance(badge_.text()) + 20.0, 36.0),
                  metrics.height() + 12.0};
  const Rect caret = resolvedCaret(caretRect);
  // Without a calculated place the badge goes below the caret: y grows upwards and the origin is
  // the bottom left corner, so height and gap are both subtracted.
  const Point origin = calculateIndicatorOrigin(caret, size, currentScreens(), pixelScaleAt(caret))
                           .value_or(Point{caret.x, caret.y - size.height - candidateCaretGap});
  badge_.setGeometry(QRect(toQtScreen(origin, size),
                           QSize(static_cast<int>(size.width), static_cast<int>(size.height))));
  if (compositorRuns()) {
    badge_.clearMask();
  } else {
    // Without a compositor the translucent corners cannot blend with what is behind, so they are
    // cut off.
    badge_.setMask(roundedShape(badge_.size(), cornerRadius));
  }
  badge_.show();
  end_.start();
}

void PanelStatusIndicator::hide() {
  end_.stop();
  badge_.hide();
}

}  // namespace kolva
