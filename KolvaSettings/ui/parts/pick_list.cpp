/*
 * A list whose rows are painted from rows_ instead of from the items. show() replaces rows_,
 * matches the number of items to it and sets the current row without calling back. The delegate
 * then looks up the row by its index, so item i must stand for rows_[i]. Moves of the current row
 * by the user reach the select callback, and activating an item reaches use.
 */
#include "KolvaSettings/ui/parts/pick_list.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QPainter>
#include <QtWidgets/QStyledItemDelegate>
#include <algorithm>

#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/tag.h"

namespace kolva::settings {
namespace {

constexpr int kRowHeight = 56;
constexpr int kMostShown = 8;
constexpr int kMargin = 10;

}  // namespace

class PickList::Delegate : public QStyledItemDelegate {
 public:
  explicit Delegate(PickList* list) : QStyledItemDelegate(list), list_(list) {}

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
    return {200, kRowHeight};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    const QRect area = option.rect.adjusted(0, 2, 0, -2);
    if ((option.state & QStyle::State_Selected) != 0) {
      QColor color = look::colors().accent;
      color.setAlphaF(0.16);
      painter->setPen(Qt::NoPen);
      painter->setBrush(color);
      painter->drawRoundedRect(area, 8, 8);
    }
    const QSize picture = list_->pictureSize();
    int left = area.left() + kMargin;
    // Without a picture size nothing is drawn here, and the texts begin at the margin.
    if (!picture.isEmpty()) {
      painter->setFont(option.font);
      list_->paintPicture(
          painter, {QPoint(left, area.center().y() - picture.height() / 2), picture}, index.row());
      left += picture.width() + kMargin;
    }
    paintTexts(painter,
               QRect(QPoint(left, area.top() + 5), area.bottomRight() - QPoint(kMargin, 5)),
               list_->rows_.at(index.row()), option.font);
    painter->restore();
  }

 private:
  static void paintTexts(QPainter* painter, QRect area, const PickRow& row, const QFont& font) {
    const look::Colors& colors = look::colors();
    const QFont small = look::hintFont();
    QRect upper = area;
    // The detail takes the lower half and leaves the upper one to name and tags: of 42 pixels the
    // lower part starts 21 down. Without a detail the name is centred in the full height.
    if (!row.detail.empty()) {
      const QRect lower = area.adjusted(0, area.height() / 2, 0, 0);
      upper.setBottom(lower.top());
      painter->setFont(small);
      painter->setPen(row.isError ? colors.error : colors.second);
      painter->drawText(lower, Qt::AlignLeft | Qt::AlignVCenter,
                        QFontMetrics(small).elidedText(QString::fromStdString(row.detail),
                                                       Qt::ElideRight, lower.width()));
    }
    // Each tag is painted into the room that the call before it returned. The name comes last,
    // because it is shortened to what the tags leave.
    for (auto tag = row.tags.rbegin(); tag != row.tags.rend(); ++tag) {
      upper = paintTag(painter, upper, tag->text,
                       tag->kind == PickRow::Tag::Kind::use     ? colors.accent
                       : tag->kind == PickRow::Tag::Kind::error ? colors.error
                                                                : colors.second);
    }
    painter->setFont(font);
    painter->setPen(colors.text);
    painter->drawText(upper, Qt::AlignLeft | Qt::AlignVCenter,
                      QFontMetrics(font).elidedText(QString::fromStdString(row.name),
                                                    Qt::ElideMiddle, upper.width()));
  }

  PickList* const list_;
};

PickList::PickList(std::function<void(const std::string& id)> select,
                   std::function<void(const std::string& id)> use, QWidget* parent)
    : QListWidget(parent) {
  setItemDelegate(new Delegate(this));
  setUniformItemSizes(true);
  setFrameShape(QFrame::NoFrame);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollMode(ScrollPerPixel);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  viewport()->setAutoFillBackground(false);
  connect(this, &QListWidget::currentRowChanged, this, [this, select](int row) {
    // The row is -1 when nothing is current. The id is copied, so it stays valid if the callback
    // calls show() and rows_ is replaced.
    if (row >= 0 && row < static_cast<int>(rows_.size())) select(std::string(rows_[row].id));
  });
  connect(this, &QListWidget::itemActivated, this, [this, use](QListWidgetItem* item) {
    // The callback may be empty, unlike select, which is called without a test.
    if (use) use(std::string(rows_.at(QListWidget::row(item)).id));
  });
}

void PickList::show(std::vector<PickRow> rows, const std::string& chosen) {
  // Without this, setCurrentRow() below would call select for a choice that the user didn't make.
  const QSignalBlocker quiet(this);
  // Both comparisons need the old rows, so they come before the move.
  const bool isSameSize = rows.size() == rows_.size();
  const bool isSame = rows == rows_;
  rows_ = std::move(rows);
  while (count() > static_cast<int>(rows_.size())) delete takeItem(count() - 1);
  while (count() < static_cast<int>(rows_.size())) addItem(QString());
  // The items hold no visible text, just what a screen reader says: the name and then each tag,
  // with commas between. Equal rows keep what they have.
  for (int i = 0; !isSame && i < count(); ++i) {
    const PickRow& row = rows_[i];
    QString spoken = QString::fromStdString(row.name);
    for (const PickRow::Tag& tag : row.tags) spoken += ", " + QString::fromStdString(tag.text);
    item(i)->setData(Qt::AccessibleTextRole, spoken);
  }
  const auto at = std::find_if(rows_.begin(), rows_.end(),
                               [&](const PickRow& row) { return row.id == chosen; });
  // With an id that is not in the list no row is current; if several rows share it, the first one
  // is.
  setCurrentRow(at == rows_.end() ? -1 : static_cast<int>(at - rows_.begin()));
  // The size hint depends on the number of rows alone.
  if (!isSameSize) updateGeometry();
  // The view can't tell that rows_ has changed, so the repaint is asked for here.
  viewport()->update();
}

QSize PickList::sizeHint() const {
  // No rows still take the height of one, 56; 3 rows take 168, and from 8 on it stays at 448 and
  // the list scrolls.
  return {400, std::clamp<int>(static_cast<int>(rows_.size()), 1, kMostShown) * kRowHeight};
}

}  // namespace kolva::settings
