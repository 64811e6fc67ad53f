/*
 * Shows rows of two text lines, painted by a delegate that reads them from the list by index. The
 * items themselves hold only the text for screen readers, so item i must stand for row i; `show`
 * keeps both in step. A new current row is reported by its id when the user picks it, but not when
 * `show` sets it.
 */
#include "KolvaSettings/ui/parts/scheme_list.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QPainter>
#include <QtWidgets/QStyledItemDelegate>
#include <algorithm>

#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/tag.h"

namespace kolva::settings {
namespace {

constexpr int kRowHeight = 50;
constexpr int kMargin = 10;

class Delegate : public QStyledItemDelegate {
 public:
  explicit Delegate(SchemeListView* list) : QStyledItemDelegate(list), list_(list) {}

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
    return {200, kRowHeight};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    const SchemeRow& row = list_->rows().at(index.row());
    const look::Colors& colors = look::colors();
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    if ((option.state & QStyle::State_Selected) != 0) {
      QColor ground = colors.accent;
      ground.setAlphaF(0.16);
      painter->setPen(Qt::NoPen);
      painter->setBrush(ground);
      painter->drawRoundedRect(option.rect.adjusted(2, 1, -2, -1), 6, 6);
    }
    const QRect area = option.rect.adjusted(kMargin, 5, -kMargin, -5);
    // The two lines share the height: a row of 50 less 5 at top and bottom leaves 40, so 20 for
    // each.
    const QRect upper = area.adjusted(0, 0, 0, -area.height() / 2);
    QRect lower = area.adjusted(0, area.height() / 2, 0, 0);

    // Each tag hands back the room that is left beside it, so the order counts: source, then the
    // mark for the one in use, then the name in what remains.
    QRect room = paintTag(painter, upper, row.source, colors.second);
    if (row.isInUse) room = paintTag(painter, room, list_->inUse(), colors.accent);
    paintText(painter, room, option.font, colors.text, row.name, Qt::AlignLeft);

    const QFont small = look::hintFont();
    const QColor tone = row.tone == SchemeRow::Tone::error     ? colors.error
                        : row.tone == SchemeRow::Tone::warning ? colors.warning
                                                               : colors.second;
    // What is wrong matters more than who made it.
    const int wanted = QFontMetrics(small).horizontalAdvance(QString::fromStdString(row.state)) + 2;
    QRect state = lower;
    // The state takes the width it wants, up to the whole line. If the line runs from 10 to 209
    // and the state wants 60, it starts at 149 and the facts end at 139. If it takes the whole
    // line, the width left is negative and the facts are dropped.
    state.setLeft(std::max(lower.right() - wanted, lower.left()));
    paintText(painter, state, small, tone, row.state, Qt::AlignRight);
    lower.setRight(state.left() - kMargin);
    if (lower.width() > 0) {
      paintText(painter, lower, small, colors.second, row.facts, Qt::AlignLeft);
    }
    painter->restore();
  }

 private:
  static void paintText(QPainter* painter, const QRect& area, const QFont& font,
                        const QColor& color, const std::string& text, Qt::Alignment side) {
    painter->setFont(font);
    painter->setPen(color);
    painter->drawText(
        area, side | Qt::AlignVCenter,
        QFontMetrics(font).elidedText(QString::fromStdString(text), Qt::ElideRight, area.width()));
  }

  SchemeListView* const list_;
};

}  // namespace

SchemeListView::SchemeListView(std::function<void(const std::string& ref)> select, QWidget* parent)
    : QListWidget(parent) {
  setItemDelegate(new Delegate(this));
  setUniformItemSizes(true);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollMode(ScrollPerPixel);
  connect(this, &QListWidget::currentRowChanged, this, [this, select](int row) {
    // The row is -1 when nothing is current. The id is passed as a copy, which stays valid even if
    // `select` leads to a `show` that replaces rows_.
    if (row >= 0 && row < static_cast<int>(rows_.size())) select(std::string(rows_[row].id));
  });
}

void SchemeListView::show(std::vector<SchemeRow> rows, const std::string& chosen,
                          const std::string& inUse) {
  // Adding or removing items and setting the current row would otherwise call `select`.
  const QSignalBlocker quiet(this);
  // Both comparisons need the old rows, so they come before the move. The second looks at ids and
  // their order alone: if just the contents differ, the list isn't scrolled.
  const bool isSame = rows == rows_ && inUse == inUse_;
  const bool isSameList = std::ranges::equal(rows, rows_, {}, &SchemeRow::id, &SchemeRow::id);
  rows_ = std::move(rows);
  inUse_ = inUse;
  while (count() > static_cast<int>(rows_.size())) delete takeItem(count() - 1);
  while (count() < static_cast<int>(rows_.size())) addItem(QString());
  for (int i = 0; !isSame && i < count(); ++i) {
    const SchemeRow& row = rows_[i];
    QStringList spoken = {QString::fromStdString(row.name), QString::fromStdString(row.source),
                          QString::fromStdString(row.state)};
    // Goes right behind the name, so that a screen reader says name, mark, source, state.
    if (row.isInUse) spoken.insert(1, QString::fromStdString(inUse_));
    item(i)->setData(Qt::AccessibleTextRole, spoken.join(", "));
  }
  const auto at = std::ranges::find(rows_, chosen, &SchemeRow::id);
  // An id that isn't in the list leaves no row current.
  setCurrentRow(at == rows_.end() ? -1 : static_cast<int>(at - rows_.begin()));
  if (!isSameList && currentItem()) scrollToItem(currentItem());
  // The delegate paints from rows_, and the view can't notice a change there by itself.
  viewport()->update();
}

}  // namespace kolva::settings
