/*
 * Draws a keyboard that fits the widget's width, with the initials and finals of a layout on its
 * character keys. show() stores the layout, describes it for screen readers and asks for a
 * repaint. paintEvent() then walks the fixed table in rows(), paints the named keys itself and
 * passes the characters to paintLetter(), which looks them up in keyboard_. The size hints come
 * from the same table and constants, so picture and layout agree on the height.
 */
#include "KolvaSettings/ui/parts/keyboard_picture.h"

#include <QtGui/QPainter>
#include <algorithm>

#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {
namespace {

constexpr double kKeyHeight = 40;
constexpr double kGap = 3;
// Each row in rows() adds up to this: the first has 13 characters of one unit and a backspace of
// 1.5. A changed row has to keep the sum, or its last key is stretched or squeezed to make up for
// it.
constexpr double kRowUnits = 14.5;
// Sets how many gaps are taken off the width before it is divided into units. The first two rows
// have this many keys, the others fewer.
constexpr int kMostKeys = 14;  // in a row
constexpr double kLeastUnit = 18;
constexpr double kRadius = 5;
constexpr double kSmallestShare = 0.6;  // of a text's size, to make it fit

// The width also decides how a key is painted. 0 sends it to paintLetter(), while "fn" is just as
// wide but says 1, and so it gets the small label of a named key.
struct Key {
  const char* text;
  double width = 0;  // in units; 0: a character of one
};

using Row = std::vector<Key>;

// Built once and then shared, as paintEvent() needs it at each repaint.
const std::vector<Row>& rows() {
  static const std::vector<Row> all = {{{"`"},
                                        {"1"},
                                        {"2"},
                                        {"3"},
                                        {"4"},
                                        {"5"},
                                        {"6"},
                                        {"7"},
                                        {"8"},
                                        {"9"},
                                        {"0"},
                                        {"-"},
                                        {"="},
                                        {"backspace", 1.5}},
                                       {{"tab", 1.5},
                                        {"q"},
                                        {"w"},
                                        {"e"},
                                        {"r"},
                                        {"t"},
                                        {"y"},
                                        {"u"},
                                        {"i"},
                                        {"o"},
                                        {"p"},
                                        {"["},
                                        {"]"},
                                        {"\\"}},
                                       {{"caps lock", 1.75},
                                        {"a"},
                                        {"s"},
                                        {"d"},
                                        {"f"},
                                        {"g"},
                                        {"h"},
                                        {"j"},
                                        {"k"},
                                        {"l"},
                                        {";"},
                                        {"'"},
                                        {"enter", 1.75}},
                                       {{"shift", 2.25},
                                        {"z"},
                                        {"x"},
                                        {"c"},
                                        {"v"},
                                        {"b"},
                                        {"n"},
                                        {"m"},
                                        {","},
                                        {"."},
                                        {"/"},
                                        {"shift", 2.25}},
                                       {{"fn", 1},
                                        {"ctrl", 1.25},
                                        {"super", 1.25},
                                        {"alt", 1.5},
                                        {"space", 5.5},
                                        {"alt", 1.5},
                                        {"super", 1.25},
                                        {"ctrl", 1.25}}};
  return all;
}

QString joined(const std::vector<std::string>& texts) {
  QStringList list;
  for (const std::string& text : texts) list += QString::fromStdString(text);
  return list.join(' ');
}

QFont sized(QFont font, double pixels, QFont::Weight weight = QFont::Normal) {
  font.setPixelSize(static_cast<int>(pixels));
  font.setWeight(weight);
  return font;
}

// On one line, smaller when it is too long.
void paintFitting(QPainter* painter, const QRectF& area, QFont font, const QString& text) {
  // The font must have its size in pixels, as sized() gives it, because pixelSize() is -1 for a
  // font set in points. A text 50 wide in an area of 40 goes from 12 pixels to 9, rounded down
  // from 9.6. One 100 wide in 50 stops at the share of 0.6, and so may still be too long.
  const double wanted = QFontMetricsF(font).horizontalAdvance(text);
  if (wanted > area.width()) {
    const double share = std::max(area.width() / wanted, kSmallestShare);
    font.setPixelSize(std::max(1, static_cast<int>(font.pixelSize() * share)));
  }
  painter->setFont(font);
  painter->drawText(area, Qt::AlignLeft | Qt::AlignVCenter, text);
}

}  // namespace

KeyboardPicture::KeyboardPicture(QWidget* parent) : QWidget(parent) {
  // The width may grow, and the keys with it; the height stays at that of the size hint.
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void KeyboardPicture::show(const SchemeKeyboard& keyboard, const std::string& name,
                           const std::string& zeroText) {
  setAccessibleName(QString::fromStdString(name));
  // The name is set before this test because it isn't part of the comparison: it can change while
  // the layout stays the same.
  if (keyboard == keyboard_ && zeroText == zeroText_) return;
  keyboard_ = keyboard;
  zeroText_ = zeroText;
  QStringList spoken;
  // One entry for each key with a legend: a key "q" with the initial "q" and the final "iu" reads
  // "q: q iu".
  for (const auto& [key, legend] : keyboard_.keys) {
    spoken +=
        QString::fromStdString(key) + ": " + joined(legend.initials) + ' ' + joined(legend.finals);
  }
  setAccessibleDescription(spoken.join(", "));
  update();
}

QSize KeyboardPicture::sizeHint() const { return {600, minimumSizeHint().height()}; }

QSize KeyboardPicture::minimumSizeHint() const {
  const auto count = static_cast<double>(rows().size());
  // With five rows this is 18 * 14.5 + 13 * 3 = 300 wide and 5 * 40 + 4 * 3 = 212 high.
  return {static_cast<int>(kLeastUnit * kRowUnits + (kMostKeys - 1) * kGap),
          static_cast<int>(count * kKeyHeight + (count - 1) * kGap)};
}

void KeyboardPicture::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  const look::Colors& colors = look::colors();
  // At a width of 600 a unit is (600 - 39) / 14.5, about 38.7. Below 300 it stays at 18.
  const double unit = std::max((width() - (kMostKeys - 1) * kGap) / kRowUnits, kLeastUnit);
  double y = 0;
  for (const Row& row : rows()) {
    double x = 0;
    for (const Key& key : row) {
      // A named key also covers the gaps that the single keys in its place would have between
      // them: 1.5 units take in half a gap. The first row thus comes out half a gap, 1.5 pixels,
      // wider than the widget.
      double across = key.width > 0 ? key.width * unit + (key.width - 1) * kGap : unit;
      // Gaps make some rows a little too long: their last key gives way.
      if (&key == &row.back()) across = std::max(width() - x, 1.0);
      const QRectF area(x, y, across, kKeyHeight);
      x += across + kGap;
      if (key.width == 0) {
        paintLetter(&painter, area, key.text);
        continue;
      }
      QColor ground = colors.second;
      ground.setAlphaF(0.12);
      painter.setPen(Qt::NoPen);
      painter.setBrush(ground);
      painter.drawRoundedRect(area, kRadius, kRadius);
      painter.setPen(colors.second);
      paintFitting(&painter, area.adjusted(5, kKeyHeight - 17, -3, -3), sized(font(), 10),
                   QString::fromUtf8(key.text));
    }
    y += kKeyHeight + kGap;
  }
}

// Paints one character key: the letter at the top left and up to three lines of legend, stacked
// from the bottom upwards. A key is lit when the layout has an entry for it or when it is the zero
// key.
void KeyboardPicture::paintLetter(QPainter* painter, const QRectF& area,
                                  const std::string& key) const {
  const look::Colors& colors = look::colors();
  const auto found = keyboard_.keys.find(key);
  // A layout without a zero key leaves zeroKey empty. The zero key counts as lit even if keys has
  // no entry for it.
  const bool isZero = !keyboard_.zeroKey.empty() && key == keyboard_.zeroKey;
  const bool isLit = isZero || found != keyboard_.keys.end();
  QColor ground = colors.second;
  ground.setAlphaF(0.12);
  if (isLit) ground = look::isDark() ? QColor(77, 111, 166) : QColor(188, 211, 245);
  painter->setPen(Qt::NoPen);
  painter->setBrush(ground);
  painter->drawRoundedRect(area, kRadius, kRadius);
  painter->setPen(!isLit ? colors.text : look::isDark() ? QColor(Qt::white) : QColor(11, 58, 128));

  struct Line {
    QString text;
    QFont::Weight weight;
  };
  std::vector<Line> lines;
  if (found != keyboard_.keys.end()) {
    if (!found->second.initials.empty()) {
      lines.push_back({joined(found->second.initials), QFont::Bold});
    }
    if (!found->second.finals.empty())
      lines.push_back({joined(found->second.finals), QFont::Normal});
  }
  if (isZero) lines.push_back({QString::fromStdString(zeroText_), QFont::Normal});

  const QRectF inside = area.adjusted(4, 2, -3, -3);
  // The inside of a key is 35 high. The letter takes 13 and two lines take 22, which fills it
  // exactly, so a third line has to move up beside the letter.
  const bool isFull = lines.size() > 2;  // the letter shares its line
  paintFitting(painter, QRectF(inside.topLeft(), QSizeF(isFull ? 9 : inside.width(), 13)),
               sized(font(), 12, QFont::Medium), QString::fromStdString(key).toUpper());
  double bottom = inside.bottom();
  // Goes from the last line to the first, each 11 above the one before. The entry at rend() - 1 is
  // the first line, the initials, and it is the one that moves beside the letter when there are
  // three.
  for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
    const bool isBeside = isFull && line == lines.rend() - 1;
    const QRectF room = isBeside
                            ? QRectF(inside.left() + 12, inside.top() + 1, inside.width() - 12, 12)
                            : QRectF(inside.left(), bottom - 11, inside.width(), 11);
    paintFitting(painter, room, sized(font(), 10, line->weight), line->text);
    bottom -= 11;
  }
}

}  // namespace kolva::settings
