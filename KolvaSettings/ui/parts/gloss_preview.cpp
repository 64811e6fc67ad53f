/*
 * Draws a sample of numbered words with their glosses, either one to a line or as cells that flow
 * into rows. `show` stores the texts, and `cells` works out where each goes. Both `sizeHint` and
 * `paintEvent` use that result, so the space asked for and the drawing agree.
 */
#include "KolvaSettings/ui/parts/gloss_preview.h"

#include <QtGui/QPainter>
#include <algorithm>

#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {
namespace {

constexpr int kWidth = 340;
constexpr int kWidestCell = 182;
constexpr int kMargin = 8;  // of the box
constexpr int kInset = 6;   // of a cell
constexpr int kGap = 10;
constexpr int kWrapped = Qt::AlignLeft | Qt::AlignTop | Qt::TextWordWrap;

}  // namespace

void GlossPreviewBox::show(const Rows& rows, bool isHorizontal) {
  std::vector<std::pair<QString, QString>> now;
  QString spoken;
  for (const auto& [word, gloss] : rows) {
    // Numbers start at 1. The word is put in last, so a percent sign in it isn't taken for a
    // placeholder.
    const QString label = QString("%1. %2").arg(now.size() + 1).arg(QString::fromStdString(word));
    now.emplace_back(label, QString::fromStdString(gloss));
    spoken += label + " " + now.back().second + "\n";
  }
  // Equal content causes neither a new layout nor a repaint.
  if (now == rows_ && isHorizontal == isHorizontal_) return;
  rows_ = std::move(now);
  isHorizontal_ = isHorizontal;
  setAccessibleDescription(spoken);
  updateGeometry();
  update();
}

std::vector<GlossPreviewBox::Cell> GlossPreviewBox::cells() const {
  const QFontMetrics metrics(font());
  const QFontMetrics small(look::hintFont());
  const int line = metrics.height() + kInset;
  std::vector<Cell> cells;
  // `lowest` is the bottom of the deepest cell so far, below which the next row starts.
  int x = kMargin, y = kMargin, lowest = kMargin;
  for (const auto& [label, gloss] : rows_) {
    const int word = metrics.horizontalAdvance(label);
    if (!isHorizontal_) {
      // A word 40 wide puts its gloss at 8 + 6 + 40 + 10 = 64 and leaves it 340 - 8 - 6 - 64 =
      // 262.
      const int left = kMargin + kInset + word + kGap;
      cells.push_back({{kMargin, y, kWidth - 2 * kMargin, line},
                       {left, y, kWidth - kMargin - kInset - left, line}});
      y += line;
      lowest = y;
      continue;
    }
    // No gloss is broken but where it is wider than a cell may be.
    const QSize text =
        gloss.isEmpty()
            ? QSize()
            : small.boundingRect(QRect(0, 0, kWidestCell, 1000), kWrapped, gloss).size();
    // An empty gloss has the size -1 by -1, so the height is raised to 0 to keep the cell one line
    // high.
    const QSize size(std::max(word, text.width()) + 2 * kInset, line + std::max(text.height(), 0));
    // The right limit is 332. Of three cells 150 wide, two end at 158 and 318; the third would end
    // at 478 and starts a new row. The first cell of a row stays even if it is too wide, as
    // another row wouldn't help.
    if (x > kMargin && x + size.width() > kWidth - kMargin) {
      x = kMargin;
      y = lowest + kInset;
    }
    cells.push_back({{QPoint(x, y), size}, {QPoint(x + kInset, y + line - kInset / 2), text}});
    x += size.width() + kGap;
    lowest = std::max(lowest, y + size.height());
  }
  return cells;
}

QSize GlossPreviewBox::sizeHint() const {
  int height = kMargin;
  // `QRect::bottom()` is the last pixel inside, hence the 1.
  for (const Cell& cell : cells()) height = std::max(height, cell.area.bottom() + 1 + kMargin);
  return {kWidth, height};
}

void GlossPreviewBox::paintEvent(QPaintEvent*) {
  const look::Colors& colors = look::colors();
  const QFont small = look::hintFont();
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(colors.line);
  painter.setBrush(colors.window);
  // Half a pixel inwards, the outline one pixel wide covers whole pixels and stays sharp.
  painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), 6, 6);
  // There is one cell for each row in the same order, so `i` serves for `rows_` as well.
  const std::vector<Cell> all = cells();
  for (size_t i = 0; i < all.size(); ++i) {
    const auto& [area, gloss] = all[i];
    const bool isFirst = i == 0;  // the one that the next key would take
    if (isFirst) {
      painter.setPen(Qt::NoPen);
      painter.setBrush(colors.accent);
      painter.drawRoundedRect(area, 4, 4);
    }
    painter.setFont(font());
    painter.setPen(isFirst ? QColor(Qt::white) : colors.text);
    const int line = QFontMetrics(font()).height() + kInset;
    painter.drawText(QRect(area.left() + kInset, area.top(), area.width(), line), Qt::AlignVCenter,
                     rows_[i].first);
    painter.setFont(small);
    // The gloss of the first cell keeps the white pen, to be readable on the accent colour.
    if (!isFirst) painter.setPen(colors.second);
    if (isHorizontal_) {
      // Uses the flags with which `cells` measured the gloss, so the lines break in the same
      // places.
      painter.drawText(gloss, kWrapped, rows_[i].second);
    } else {
      painter.drawText(
          gloss, Qt::AlignVCenter,
          QFontMetrics(small).elidedText(rows_[i].second, Qt::ElideRight, gloss.width()));
    }
  }
}

}  // namespace kolva::settings
