/*
 * Draws the voice panel from a stored VoiceContent and reports clicks on its stop button. apply()
 * takes new content, chooses the font, works out the width and cuts the partial text to it;
 * painting then reads these stored results. It returns the width without resizing the widget,
 * which is left to the caller. The mouse handlers keep the hover and pressed flags that colour the
 * button, and call stopClicked after a full click.
 */
#include "KolvaIME/voice/overlay_view.h"

#include <QFontInfo>
#include <QFontMetricsF>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

namespace kolva {
namespace {

using Mode = VoiceContent::Mode;
using Palette = mivora::VoiceLook::Palette;

// 26 serves three purposes: the vertical centre, the radius of the capsule's round ends, and the
// distance of both round buttons' centres from the nearer side.
constexpr double middle = VoiceOverlayView::height / 2.0;
constexpr double button = 34;
constexpr double textStart = 57;      // behind the microphone
constexpr double partialStart = 123;  // and behind the level bars
constexpr int narrow = 236;
constexpr int wide = 560;

// Red is in the lowest byte: 0xD86313 is red 0x13, green 0x63, blue 0xD8.
QColor color(uint32_t value, double alpha = 1) {
  QColor made(static_cast<int>(value & 0xFF), static_cast<int>(value >> 8 & 0xFF),
              static_cast<int>(value >> 16 & 0xFF));
  made.setAlphaF(static_cast<float>(alpha));
  return made;
}

// `share` is the part of b. A channel of 247 mixed with one of 21 at 0.1 gives 224.4, rounded to
// 224.
QColor mixed(uint32_t a, uint32_t b, double share) {
  const auto channel = [&](int shift) {
    return static_cast<int>(
        std::lround((1 - share) * (a >> shift & 0xFF) + share * (b >> shift & 0xFF)));
  };
  return {channel(0), channel(8), channel(16)};
}

// Rounds up, so that a text does not lose its last fraction of a point.
int between(double value, int least, int most) {
  return static_cast<int>(std::ceil(std::clamp<double>(value, least, most)));
}

}  // namespace

Palette voicePalette(bool dark) {
  if (dark) return {0x2F2825, 0x13100F, 0xF8F4F2, 0xDFD6D1, 0xF7C4A1, 0x331A0B};
  return {0xFAF8F7, 0xD5D3D2, 0x221915, 0x483C36, 0xD86313, 0xFFFFFF};
}

VoiceOverlayView::VoiceOverlayView() {
  // The panel must leave the keyboard focus with the field that the user is dictating into, hence
  // the flags and attributes against focus and activation.
  setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint |
                 Qt::WindowDoesNotAcceptFocus | Qt::BypassWindowManagerHint);
  // Without this the corners outside the capsule would not be see-through.
  setAttribute(Qt::WA_TranslucentBackground);
  setAttribute(Qt::WA_ShowWithoutActivating);
  setAttribute(Qt::WA_X11DoNotAcceptFocus);
  setAccessibleName(QStringLiteral("Kolva IME Voice"));
  // Otherwise move events come only while a button is held, and hovering would go unnoticed.
  setMouseTracking(true);
  resize(narrow, height);
}

// Equal content costs no layout and no repaint. A width of 0 means that nothing has been laid out
// yet. The order matters: the mode and font are compared before content_ is replaced, and
// neededWidth() measures with the new font and content.
int VoiceOverlayView::apply(const VoiceContent& content) {
  if (content == content_) return width_;
  // A press begun on the stop button must not survive into another mode.
  if (content.mode != content_.mode) resetPointer();
  if (content.font != content_.font || width_ == 0) {
    QFont font;
    if (!content.font.isEmpty()) {
      QFont wanted(content.font);
      // Qt quietly substitutes another family for one that is not installed; the default font is
      // used then.
      if (QFontInfo(wanted).family() == content.font) font = wanted;
    }
    font.setPixelSize(13);
    setFont(font);
  }
  content_ = content;
  width_ = neededWidth();
  partial_.clear();
  if (!content_.partial.isEmpty()) {
    // The same edges as in drawing. Listening leaves 560 - 55 - 123 = 382; recognizing with a
    // label 120 wide leaves 560 - 9 - 218 = 333.
    const double room = content_.mode == Mode::listening ? width_ - 55 - partialStart
                                                         : width_ - 9 - (textWidth(label()) + 98);
    partial_ = fittedTail(content_.partial, std::max(room, 0.0),
                          [this](const QString& text) { return textWidth(text); });
  }
  update();
  return width_;
}

double VoiceOverlayView::textWidth(const QString& text) const {
  return QFontMetricsF(font()).horizontalAdvance(text);
}

QString VoiceOverlayView::label() const {
  // The widest label that neededWidth() can hold: wide - textStart - 50 = 560 - 57 - 50.
  constexpr double room = 453;
  if (!content_.wait) return recognizingText(content_.english);
  return waitingText(content_.wait->plugin, content_.wait->seconds, content_.english, room,
                     [this](const QString& text) { return textWidth(text); });
}

int VoiceOverlayView::neededWidth() const {
  if (content_.mode == Mode::message) {
    return between(textWidth(voiceMessageText(content_.message, content_.english)) + 55 + 22, 200,
                   700);
  }
  // A fixed width once there is text, so the panel does not change its size with new words.
  if (!content_.partial.isEmpty()) return wide;
  if (!content_.wait) return narrow;
  // A label 120 wide needs 227 and gets the least width, 236; one of 200 gets 307.
  return between(textWidth(label()) + textStart + 50, narrow, wide);
}

// Pointer

bool VoiceOverlayView::isOverStop(const QPointF& at) const {
  // Two more than the radius of the drawn button.
  constexpr double reach = 19;
  return content_.mode == Mode::listening &&
         std::hypot(at.x() - (width_ - middle), at.y() - middle) <= reach;
}

void VoiceOverlayView::resetPointer() {
  if (!hover_ && !pressed_) return;
  hover_ = pressed_ = false;
  unsetCursor();
  update();
}

void VoiceOverlayView::mouseMoveEvent(QMouseEvent* event) {
  const bool over = isOverStop(event->position());
  if (over == hover_) return;
  hover_ = over;
  setCursor(over ? Qt::PointingHandCursor : Qt::ArrowCursor);
  update();
}

void VoiceOverlayView::leaveEvent(QEvent*) { resetPointer(); }

void VoiceOverlayView::mousePressEvent(QMouseEvent* event) {
  pressed_ = isOverStop(event->position());
  update();
}

void VoiceOverlayView::mouseReleaseEvent(QMouseEvent* event) {
  // A click needs both the press and the release on the button; moving off before the release
  // cancels it. The flag is cleared before the callback runs.
  const bool clicked = std::exchange(pressed_, false) && isOverStop(event->position());
  update();
  if (clicked && stopClicked) stopClicked();
}

// Drawing

void VoiceOverlayView::paintEvent(QPaintEvent*) {
  if (content_.mode == Mode::hidden) return;
  const Palette& palette = content_.palette;
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setFont(font());
  const QRectF capsule(0, 0, width_, height);
  painter.setPen(Qt::NoPen);
  painter.setBrush(color(palette.background, 0.98));
  painter.drawRoundedRect(capsule, middle, middle);
  painter.setPen(color(palette.border));
  painter.setBrush(Qt::NoBrush);
  // The pen is centred on its path, so half a point inwards keeps the line whole.
  painter.drawRoundedRect(capsule.adjusted(0.5, 0.5, -0.5, -0.5), middle - 0.5, middle - 0.5);
  drawMicrophone(painter);
  if (content_.mode == Mode::listening) return drawListening(painter);
  if (content_.mode == Mode::recognizing) return drawRecognizing(painter);
  drawText(painter, voiceMessageText(content_.message, content_.english), 55, width_ - 16,
           palette.text);
}

void VoiceOverlayView::drawMicrophone(QPainter& painter) const {
  const Palette& palette = content_.palette;
  QColor disc = color(palette.accent);
  QColor glyph = color(palette.accent_text);
  if (content_.mode == Mode::recognizing) {
    // The opacity swings between 0.3 and 1, about once a second.
    disc = color(palette.accent, 0.65 + 0.35 * std::sin(6 * content_.phase));
  } else if (content_.mode == Mode::message) {
    disc = mixed(palette.background, palette.text, 0.1);
    glyph = color(palette.comment);
  }
  painter.setPen(Qt::NoPen);
  painter.setBrush(disc);
  painter.drawEllipse(QPointF(middle, middle), button / 2, button / 2);
  painter.setBrush(glyph);
  painter.drawRoundedRect(QRectF(middle - 3.2, middle - 9, 6.4, 11.5), 3.2, 3.2);
  painter.setBrush(Qt::NoBrush);
  painter.setPen(QPen(glyph, 1.6, Qt::SolidLine, Qt::FlatCap));
  // Qt counts sixteenths of a degree, counterclockwise from the right: this is the lower half
  // circle. Its lowest point, middle + 4.5, is where the stem begins.
  painter.drawArc(QRectF(middle - 6.5, middle - 8.5, 13, 13), 180 * 16, 180 * 16);
  painter.drawLine(QPointF(middle, middle + 4.5), QPointF(middle, middle + 8));
  painter.drawLine(QPointF(middle - 3.5, middle + 8), QPointF(middle + 3.5, middle + 8));
}

void VoiceOverlayView::drawListening(QPainter& painter) const {
  const Palette& palette = content_.palette;
  const bool hasText = !content_.partial.isEmpty();
  const int bars = hasText ? 8 : voiceLevelCount;
  // Beside text, eight bars take 56 points and end at 113, before the text at 123. Without text
  // they share the space between equal margins: (236 - 114) / 22, about 5.5 each.
  const double step = hasText ? 7 : (width_ - 2 * textStart) / bars;
  painter.setPen(Qt::NoPen);
  painter.setBrush(color(palette.accent, 0.9));
  for (int i = 0; i < bars; ++i) {
    // Eight bars show the levels 14 to 21, the newest ones.
    const float level = content_.levels[static_cast<size_t>(voiceLevelCount - bars + i)];
    // Silence still shows as a bar 3 high; a level of 1 makes it 33.
    const double tall = static_cast<double>(level) * 30 + 3;
    painter.drawRoundedRect(QRectF(textStart + step * (i + 0.5) - 1.5, middle - tall / 2, 3, tall),
                            1.5, 1.5);
  }
  if (hasText) drawText(painter, partial_, partialStart, width_ - 55, palette.text);

  const QPointF stop(width_ - middle, middle);
  painter.setPen(Qt::NoPen);
  painter.setBrush(mixed(palette.background, palette.text, pressed_ ? 0.24 : hover_ ? 0.16 : 0.08));
  painter.drawEllipse(stop, button / 2, button / 2);
  painter.setBrush(color(palette.text));
  painter.drawRoundedRect(QRectF(stop.x() - 5.5, stop.y() - 5.5, 11, 11), 2, 2);
}

void VoiceOverlayView::drawRecognizing(QPainter& painter) const {
  const Palette& palette = content_.palette;
  const QString text = label();
  const double end = textStart + textWidth(text);
  drawText(painter, text, textStart, end + 3, palette.text);
  painter.setPen(Qt::NoPen);
  painter.setBrush(color(palette.comment));
  for (int dot = 0; dot < 3; ++dot) {
    // Each dot lags 0.9 behind the one before it. The maximum lets it rest during the lower half
    // of the wave.
    const double rise = std::max(3 * std::sin(7 * content_.phase - 0.9 * dot), 0.0);
    painter.drawEllipse(QPointF(end + 9 + 8 * dot, 27 - rise), 2.2, 2.2);
  }
  // 41 behind the end of the label, past the last dot at end + 25. apply() counts on the same 98
  // when it cuts the text.
  const double from = end - textStart + 98;
  if (!partial_.isEmpty() && from < width_ - 9) {
    drawText(painter, partial_, from, width_ - 9, palette.comment);
  }
}

void VoiceOverlayView::drawText(QPainter& painter, const QString& text, double from, double to,
                                uint32_t ink) const {
  const QFontMetricsF metrics(font());
  painter.save();
  // The clip is undone by restore(); otherwise the stop button, drawn after the text, would be cut
  // away.
  painter.setClipRect(QRectF(from - 1, 0, to - from + 2, height));
  painter.setPen(color(ink));
  // drawText() wants the baseline. With an ascent of 12 and a descent of 3 it is 26 + 4.5, rounded
  // to 31.
  painter.drawText(QPointF(from, std::round(middle + (metrics.ascent() - metrics.descent()) / 2)),
                   text);
  painter.restore();
}

}  // namespace kolva
