#pragma once

// Small labels behind a name, for lists that paint their rows. Main thread only.

#include <string>

class QColor;
class QPainter;
class QRect;

namespace kolva::settings {

// Paints it at the right end of `room`, and gives the room that is left.
QRect paintTag(QPainter* painter, const QRect& room, const std::string& text, const QColor& color);

}  // namespace kolva::settings
