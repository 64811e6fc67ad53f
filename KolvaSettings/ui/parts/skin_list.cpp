#include "KolvaSettings/ui/parts/skin_list.h"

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
constexpr QSize kSwatch(64, 34);

QColor colorOf(const std::string& text, const QColor& otherwise) {
  const QColor color(QString::fromStdString(text));
  return color.isValid() ? color : otherwise;
}

class Delegate : public QStyledItemDelegate {
 public:
  explicit Delegate(SkinListView* list) : QStyledItemDelegate(list), list_(list) {}

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
    return {200, kRowHeight};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    const SkinRow& row = list_->rows().at(index.row());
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
    const QRect swatch(QPoint(area.left() + kMargin, area.center().y() - kSwatch.height() / 2),
                       kSwatch);
    if (row.look) paintSwatch(painter, swatch, *row.look, option.font);
    paintTexts(painter, area.adjusted(2 * kMargin + kSwatch.width(), 5, -kMargin, -5), row,
               option.font);
    painter->restore();
  }

 private:
  // A small candidate window.
  static void paintSwatch(QPainter* painter, const QRect& area, const SkinColors& look,
                          QFont font) {
    font.setPixelSize(13);
    painter->setFont(font);
    painter->setPen(colorOf(look.border, Qt::gray));
    painter->setBrush(colorOf(look.background, Qt::white));
    painter->drawRoundedRect(QRectF(area).adjusted(0.5, 0.5, -0.5, -0.5), 6, 6);
    const QRect first(area.left() + 6, area.top() + 7, 24, area.height() - 14);
    painter->setPen(Qt::NoPen);
    painter->setBrush(colorOf(look.highlightBackground, Qt::blue));
    painter->drawRoundedRect(first, 4, 4);
    painter->setPen(colorOf(look.highlightText, Qt::white));
    painter->drawText(first, Qt::AlignCenter, QStringLiteral("柯"));
    painter->setPen(colorOf(look.text, Qt::black));
    painter->drawText(first.translated(27, 0), Qt::AlignCenter, QStringLiteral("瓦"));
  }

  static void paintTexts(QPainter* painter, QRect area, const SkinRow& row, const QFont& font) {
    const look::Colors& colors = look::colors();
    const QFont small = look::hintFont();
    QRect upper = area;
    if (!row.detail.empty()) {
      const QRect lower = area.adjusted(0, area.height() / 2, 0, 0);
      upper.setBottom(lower.top());
      painter->setFont(small);
      painter->setPen(row.isError ? colors.error : colors.second);
      painter->drawText(lower, Qt::AlignLeft | Qt::AlignVCenter,
                        QFontMetrics(small).elidedText(QString::fromStdString(row.detail),
                                                       Qt::ElideRight, lower.width()));
    }
    for (auto tag = row.tags.rbegin(); tag != row.tags.rend(); ++tag) {
      upper = paintTag(painter, upper, tag->text,
                       tag->kind == SkinRow::Tag::Kind::use     ? colors.accent
                       : tag->kind == SkinRow::Tag::Kind::error ? colors.error
                                                                : colors.second);
    }
    painter->setFont(font);
    painter->setPen(colors.text);
    painter->drawText(upper, Qt::AlignLeft | Qt::AlignVCenter,
                      QFontMetrics(font).elidedText(QString::fromStdString(row.name),
                                                    Qt::ElideRight, upper.width()));
  }

  SkinListView* const list_;
};

}  // namespace

SkinListView::SkinListView(std::function<void(const std::string& id)> select,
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
    if (row >= 0 && row < static_cast<int>(rows_.size())) select(std::string(rows_[row].id));
  });
  connect(this, &QListWidget::itemActivated, this, [this, use](QListWidgetItem* item) {
    use(std::string(rows_.at(QListWidget::row(item)).id));
  });
}

void SkinListView::show(std::vector<SkinRow> rows, const std::string& chosen) {
  const QSignalBlocker quiet(this);
  const bool isSameSize = rows.size() == rows_.size();
  const bool isSame = rows == rows_;
  rows_ = std::move(rows);
  while (count() > static_cast<int>(rows_.size())) delete takeItem(count() - 1);
  while (count() < static_cast<int>(rows_.size())) addItem(QString());
  for (int i = 0; !isSame && i < count(); ++i) {
    const SkinRow& row = rows_[i];
    QString spoken = QString::fromStdString(row.name);
    for (const SkinRow::Tag& tag : row.tags) spoken += ", " + QString::fromStdString(tag.text);
    item(i)->setData(Qt::AccessibleTextRole, spoken);
  }
  const auto at = std::find_if(rows_.begin(), rows_.end(),
                               [&](const SkinRow& row) { return row.id == chosen; });
  setCurrentRow(at == rows_.end() ? -1 : static_cast<int>(at - rows_.begin()));
  if (!isSameSize) updateGeometry();
  viewport()->update();
}

QSize SkinListView::sizeHint() const {
  return {400, std::clamp<int>(static_cast<int>(rows_.size()), 2, kMostShown) * kRowHeight};
}

}  // namespace kolva::settings
