/*
 * Keeps a column of cards up to date, sized to the page and scrolled to the row asked for. Changes
 * in followed objects, visits and new widths all end in refresh(), which updates the cards, then
 * repairs the Tab order if the number of rows changed, and then fits the height. The scroll area
 * doesn't resize the column itself, so resizeEvent() sets its width and fitHeight() its height.
 */
#include "KolvaSettings/ui/parts/page.h"

#include <QtCore/QTimer>
#include <QtGui/QGuiApplication>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QVBoxLayout>
#include <algorithm>
#include <numeric>
#include <utility>

#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {
namespace {

constexpr int widestColumn = 680;
constexpr int margin = 30;
constexpr int scrollBarRoom = 10;  // always kept, so that nothing jumps
constexpr int scrollAfter = 150;   // milliseconds; the page takes its size first

}  // namespace

Page::Page(Text title, QWidget* parent)
    : QScrollArea(parent),
      title_(std::move(title)),
      titleLabel_(nullptr),
      column_(new QWidget),
      layout_(new QVBoxLayout(column_)) {
  look::dress(this);
  setFrameShape(QFrame::NoFrame);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setFocusPolicy(Qt::NoFocus);
  titleLabel_ = plainLabel(column_);
  titleLabel_->setFont(look::titleFont());
  layout_->setContentsMargins(margin, 24, 0, 28);
  layout_->setSpacing(18);
  layout_->addWidget(titleLabel_);
  layout_->addStretch();
  // From here on the scroll area owns the column and filters its events, which is how
  // eventFilter() hears of layout requests.
  setWidget(column_);
  viewport()->setAutoFillBackground(false);
  column_->setAutoFillBackground(false);
}

Card& Page::card(Text header) {
  auto* card = new Card(std::move(header), column_);
  // The last item is the stretch, which has to stay below the cards to keep them at the top.
  layout_->insertWidget(layout_->count() - 1, card);
  cards_.push_back(card);
  return *card;
}

void Page::follow(const Observable& object) {
  following_.push_back(object.subscribe([this] { refreshSoon(); }));
}

void Page::onVisit(std::function<void()> begins, std::function<void()> ends) {
  if (begins) begins_.push_back(std::move(begins));
  if (ends) ends_.push_back(std::move(ends));
}

void Page::onVisitOrReturn(std::function<void()> begins) {
  connect(qGuiApp, &QGuiApplication::applicationStateChanged, this,
          [this, begins](Qt::ApplicationState state) {
            if (state == Qt::ApplicationActive && isVisible()) begins();
          });
  onVisit(std::move(begins));
}

void Page::refreshSoon() {
  isStale_ = true;
  // Three changes in one turn start one timer. A hidden page starts none, as showEvent() refreshes
  // anyway.
  if (!isVisible() || std::exchange(isScheduled_, true)) return;
  QTimer::singleShot(0, this, [this] {
    isScheduled_ = false;
    if (isStale_ && isVisible()) refresh();
  });
}

void Page::refresh() {
  isStale_ = false;
  titleLabel_->setText(QString::fromStdString(title_()));
  const auto count = [this] {
    return std::accumulate(cards_.begin(), cards_.end(), size_t{0},
                           [](size_t sum, Card* card) { return sum + card->rows().size(); });
  };
  // 0 means not counted yet. The first count is taken before the cards refresh, so rows they add
  // right then are noticed: 6 before and 8 after call orderKeys().
  if (orderedRows_ == 0) orderedRows_ = count();
  for (Card* card : cards_) card->refresh();
  const size_t old = std::exchange(orderedRows_, count());
  if (old != orderedRows_) orderKeys();
  fitHeight();
}

// Rows that were made later would come last for the Tab key.
void Page::orderKeys() {
  QWidget* last = nullptr;
  for (Card* card : cards_) {
    for (Row* row : card->rows()) {
      for (auto* control : row->findChildren<QWidget*>()) {
        // Controls that Tab skips, or that pass their focus on to another widget, would break the
        // chain.
        if (!(control->focusPolicy() & Qt::TabFocus) || control->focusProxy()) continue;
        if (last) setTabOrder(last, control);
        last = control;
      }
    }
  }
}

void Page::fitHeight() {
  // Not positive when the layout's height doesn't depend on its width; the size hint serves then.
  const int height = column_->heightForWidth(column_->width());
  column_->setFixedHeight(height > 0 ? height : column_->sizeHint().height());
}

bool Page::eventFilter(QObject* object, QEvent* event) {
  if (object == column_ && event->type() == QEvent::LayoutRequest) fitHeight();
  return QScrollArea::eventFilter(object, event);
}

void Page::showTarget(const std::string& anchor, int serial) {
  const QString name = QString::fromStdString(anchor);
  for (Card* card : cards_) {
    for (Row* row : card->rows()) row->setLit(!name.isEmpty() && row->objectName() == name);
  }
  // The row is lit at each call, but a serial scrolls once, so a repeated call doesn't undo the
  // user's own scrolling.
  if (name.isEmpty() || std::exchange(shownTarget_, serial) == serial) return;
  QTimer::singleShot(scrollAfter, this, [this, name, serial] {
    auto* row = column_->findChild<QWidget*>(name);
    // Within the delay the row may have gone, the page may have been left or another target may
    // have come.
    if (!row || serial != shownTarget_ || !isVisible()) return;
    const int middle = row->mapTo(column_, QPoint(0, row->height() / 2)).y();
    verticalScrollBar()->setValue(middle - viewport()->height() / 2);
  });
}

void Page::showEvent(QShowEvent* event) {
  QScrollArea::showEvent(event);
  // Run before the refresh, so what they update is on the page at once.
  for (const auto& begins : begins_) begins();
  refresh();
}

void Page::hideEvent(QHideEvent* event) {
  QScrollArea::hideEvent(event);
  for (const auto& ends : ends_) ends();
}

void Page::resizeEvent(QResizeEvent* event) {
  QScrollArea::resizeEvent(event);
  // The column includes the left margin but not the right one. A page 800 wide gives 680 + 30 =
  // 710, one 600 wide gives 530 + 30 = 560.
  const int width = std::min(widestColumn, this->width() - 2 * margin - scrollBarRoom) + margin;
  if (column_->width() == width) return;
  column_->setFixedWidth(width);
  if (isVisible()) refresh();
}

}  // namespace kolva::settings
