#pragma once

// Between Qt's screens, whose y grows downwards, and ours, whose y grows upwards.
// Both count in points, from the left bottom or left top of the primary screen.

#include <QPoint>
#include <QRect>
#include <QRegion>
#include <optional>

#include "KolvaIME/values/geometry.h"
#include "KolvaIME/window/placement.h"

namespace kolva {

Rect fromQtScreen(const QRectF& rect);
// Where Qt puts a window of that size that has its bottom-left corner here.
QPoint toQtScreen(Point origin, Size size);

Screens currentScreens();
// Pixels in a point on the screen that holds the rectangle; 1 without one.
double pixelScaleAt(const Rect& rect);

Point mousePosition();
// The rectangle itself, or the mouse when the program reports none.
Rect resolvedCaret(const Rect& caretRect, Point mouse = mousePosition());

// For a window that is cut to its shape.
QRegion roundedShape(QSize size, double radius);

}  // namespace kolva
