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

  double minX() const { return x; }
  double minY() const { return y; }
  double midX() const { return x + width / 2; }
  double midY() const { return y + height / 2; }
  double maxX() const { return x + width; }
  double maxY() const { return y + height; }

  bool contains(Point p) const { return p.x >= x && p.x < maxX() && p.y >= y && p.y < maxY(); }

  bool operator==(const Rect&) const = default;
};

}  // namespace kolva
