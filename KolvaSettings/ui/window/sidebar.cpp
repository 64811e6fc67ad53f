/*
 * Puts a search field above a stack that shows either the list of pages or the search results. A
 * click on a page goes to the router, a chosen result to the search, which gets the router along
 * with it. Changes in the search come back through a subscription as refresh(), which picks the
 * side of the stack and rewrites the texts. The router holds the selection and the list only
 * mirrors it, so refresh() has to silence the list while it sets the current row.
 */
#include "KolvaSettings/ui/window/sidebar.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QPainter>
#include <QtGui/QShortcut>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QStackedWidget>
#include <QtWidgets/QStyledItemDelegate>
#include <QtWidgets/QVBoxLayout>

#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/search_field.h"

namespace kolva::settings {
namespace {

constexpr int sidebarWidth = 190;
constexpr int rowHeight = 32;
// Qt::UserRole itself holds the page number, so the symbol's name needs a role of its own.
constexpr int symbolRole = Qt::UserRole + 1;

class PageDelegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override {
    // A width of 0 asks for no room, so a long title does not widen the list; the height is what
    // counts.
    return {0, rowHeight};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    const look::Colors& colors = look::colors();
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    const bool isSelected = option.state & QStyle::State_Selected;
    if (isSelected) {
      QColor accent = colors.accent;
      accent.setAlphaF(look::isDark() ? 0.4 : 0.18);
      painter->setPen(Qt::NoPen);
      painter->setBrush(accent);
      // One pixel less above and below makes a bar of 30 pixels in a row of 32, which keeps it off
      // the neighbouring rows.
      painter->drawRoundedRect(QRectF(option.rect).adjusted(0, 1, 0, -1), 6, 6);
    }
    const QByteArray symbol = index.data(symbolRole).toByteArray();
    const qreal scale = option.widget->devicePixelRatioF();
    const QPixmap pixmap = look::symbol(symbol.constData(), colors.text, 18, scale);
    // In a row from y = 0 to 31 the centre is 15, so an 18 pixel symbol starts at 7 and leaves 7
    // pixels on both sides. It ends at x = 26, 8 pixels before the text.
    painter->drawPixmap(option.rect.left() + 8, option.rect.center().y() - 8, pixmap);
    painter->setPen(colors.text);
    painter->setFont(option.font);
    painter->drawText(option.rect.adjusted(34, 0, -4, 0), Qt::AlignVCenter | Qt::TextSingleLine,
                      index.data().toString());
    painter->restore();
  }
};

}  // namespace

Sidebar::Sidebar(const PageParts& parts, QWidget* parent) : QWidget(parent), parts_(parts) {
  setObjectName("sidebar");
  // Without this attribute a subclass of QWidget does not draw the background that a style sheet
  // gives it.
  setAttribute(Qt::WA_StyledBackground);
  setFixedWidth(sidebarWidth);
  auto* down = new QVBoxLayout(this);
  down->setContentsMargins(10, 12, 10, 10);
  down->setSpacing(10);
  const auto chosen = [this](int result) { choose(result); };
  field_ = new SearchField(parts_.search, chosen, this);
  stack_ = new QStackedWidget(this);
  // Neither the list nor the results get a parent here; the stack takes them over in addWidget.
  pages_ = new QListWidget;
  results_ = new SearchResults(parts_.search, chosen, nullptr);
  down->addWidget(field_);
  down->addWidget(stack_, 1);
  stack_->addWidget(pages_);
  stack_->addWidget(results_);
  auto* find = new QShortcut(QKeySequence::Find, this);
  find->setContext(Qt::WindowShortcut);
  connect(find, &QShortcut::activated, this, [search = parts_.search] { search->focus(); });
  pages_->setItemDelegate(new PageDelegate(pages_));
  // Holds because PageDelegate::sizeHint gives the same size for every row.
  pages_->setUniformItemSizes(true);
  pages_->viewport()->setAutoFillBackground(false);
  // The rows get no title yet; refresh() sets it, so that a change of language needs no new rows.
  for (const PageInfo& page : PageRegistry::sidebar()) {
    auto* item = new QListWidgetItem(pages_);
    item->setData(Qt::UserRole, static_cast<int>(page.page));
    item->setData(symbolRole, QByteArray(page.symbol));
  }
  connect(pages_, &QListWidget::currentItemChanged, this, [this](const QListWidgetItem* item) {
    if (item) parts_.router->select(static_cast<SettingsPage>(item->data(Qt::UserRole).toInt()));
  });
  following_ = parts_.search->subscribe([this] { refresh(); });
  refresh();
}

void Sidebar::choose(int result) {
  std::set<std::string> hidden;
  if (!parts_.model->boolean("advanced.aux_code")) hidden.insert("aux-scheme");
  parts_.search->choose(result, *parts_.router, hidden);
}

void Sidebar::refresh() {
  const UIStrings& strings = parts_.text->strings();
  // language_ is empty at first, and is replaced before follow() runs: a refresh() from within
  // that call would not start it again.
  if (std::exchange(language_, strings.language()) != strings.language()) {
    parts_.search->follow(strings, parts_.text->directory());
  }
  field_->refresh(strings("web.search"));
  const bool isSearching = parts_.search->searching();
  stack_->setCurrentWidget(isSearching ? static_cast<QWidget*>(results_) : pages_);
  if (isSearching) results_->refresh(strings("web.search_none"));
  // Without the blocker, setCurrentItem below would emit currentItemChanged and send the router
  // its own selection back.
  const QSignalBlocker silent(pages_);
  pages_->setAccessibleName(
      QString::fromStdString(parts_.text->tr(std::string_view("window.title"))));
  for (int i = 0; i < pages_->count(); ++i) {
    QListWidgetItem* item = pages_->item(i);
    const auto page = static_cast<SettingsPage>(item->data(Qt::UserRole).toInt());
    const QString title = QString::fromStdString(
        parts_.text->tr(std::string_view(PageRegistry::info(page).titleKey)));
    if (item->text() != title) item->setText(title);
    if (page == parts_.router->selection()) pages_->setCurrentItem(item);
  }
}

}  // namespace kolva::settings
