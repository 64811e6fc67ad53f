#pragma once

// Points, sizes and rectangles of the application layer, in points.
//
// The layouts of the candidate window work in the window's own coordinates: the
// origin at the top left, y downwards. Rectangles on the screen (carets, windows,
// monitors) have y upwards and their origin at the bottom left.

namespace kolva {

struct Point {
  double x = 0;
  double y = 0;

  bool operator==(const Point&) const = default;
};

struct Size {
  double width = 0;
  double height = 0;

  bool operator==(const Size&) const = default;
};

// Width and height are never negative. The far edges lie outside.
struct Rect {
  double x = 0;
  double y = 0;
  double width = 0;
  double height = 0;

  // On the screen.
  double minX() const { return x; }
  double minY() const { return y; }
  double maxX() const { return x + width; }
  double maxY() const { return y + height; }

  // In the window.
  static Rect edges(double left, double top, double right, double bottom) {
    return {left, top, right - left, bottom - top};
  }
  double left() const { return x; }
  double top() const { return y; }
  double right() const { return x + width; }
  double bottom() const { return y + height; }

  Rect settingLeft(double edge) const { return edges(edge, top(), right(), bottom()); }
  Rect settingRight(double edge) const { return edges(left(), top(), edge, bottom()); }
  Rect settingBottom(double edge) const { return edges(left(), top(), right(), edge); }
  Rect shiftedRight(double by) const { return {x + by, y, width, height}; }
  // The zero rectangle stands for "not there" and stays.
  Rect shiftedDown(double by) const {
    return *this == Rect() ? *this : Rect{x, y + by, width, height};
  }

  bool contains(Point p) const { return p.x >= x && p.x < maxX() && p.y >= y && p.y < maxY(); }

  bool operator==(const Rect&) const = default;
};

}  // namespace kolva
