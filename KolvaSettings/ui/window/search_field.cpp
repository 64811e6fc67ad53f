/*
 * Connects a line edit and a list of results through one search controller. Typing sets the query
 * there; each refresh() reads the controller's state back into its widget and has to be called
 * from outside. The arrow keys stay with the field and move the controller's active result, which
 * the list then selects. Return and a click both end in `choose` with an index into the results,
 * so the list's rows must keep their order.
 */
#include "KolvaSettings/ui/window/search_field.h"

#include <QtCore/QSignalBlocker>
#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtGui/QTextDocument>
#include <QtWidgets/QApplication>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QStyledItemDelegate>
#include <QtWidgets/QVBoxLayout>

#include "KolvaSettings/ui/parts/look.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

constexpr int inset = 8;

// Names, titles and snippets end up inside HTML, where an unescaped `<` or `&` would be read as
// markup.
QString escaped(const std::string& text) { return QString::fromStdString(text).toHtmlEscaped(); }

QString marked(const QString& text) {
  return QString("<b style='color:%1'>%2</b>").arg(look::colors().accent.name(), text);
}

QString secondary(const QString& text) {
  return QString("<span style='color:%1'>%2</span>").arg(look::colors().second.name(), text);
}

// Marks are positions of whole graphemes, not bytes, so the title is walked by grapheme and each
// is escaped only after the split. With positions 0 and 1 marked, "Keys" gets a bold "K" and "e"
// and a plain "ys". A result that is itself a page gets no page name in front.
QString resultText(const SearchResult& result) {
  QString text = result.isPage ? QString() : secondary(escaped(result.pageName) + " › ");
  int position = 0;
  for (const std::string_view& character : platform::graphemes(result.title)) {
    const QString one = escaped(std::string(character));
    text += result.marked.contains(position++) ? marked(one) : one;
  }
  if (result.snippet) {
    text +=
        QString("<br><small>%1%2%3</small>")
            .arg(secondary(escaped(result.snippet->before)), marked(escaped(result.snippet->match)),
                 secondary(escaped(result.snippet->after)));
  }
  return text;
}

// Measuring and painting build the same document through fill(), so the height of a row fits what
// is drawn in it.
class ResultDelegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    QTextDocument document;
    fill(document, option, index);
    // The 10 are the 5 that paint() leaves above the text and as many below.
    return {0, qCeil(document.size().height()) + 10};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    if (option.state & QStyle::State_Selected) {
      QColor accent = look::colors().accent;
      accent.setAlphaF(0.18);
      painter->setPen(Qt::NoPen);
      painter->setBrush(accent);
      painter->drawRoundedRect(QRectF(option.rect).adjusted(0, 1, 0, -1), 6, 6);
    }
    QTextDocument document;
    fill(document, option, index);
    painter->translate(option.rect.left() + inset, option.rect.top() + 5);
    document.drawContents(painter);
    painter->restore();
  }

 private:
  static void fill(QTextDocument& document, const QStyleOptionViewItem& option,
                   const QModelIndex& index) {
    // A document has a margin of its own by default, which would add to the insets used here.
    document.setDocumentMargin(0);
    document.setDefaultFont(option.font);
    document.setDefaultStyleSheet(QString("body { color: %1 }").arg(look::colors().text.name()));
    document.setHtml("<body>" + index.data(Qt::UserRole).toString() + "</body>");
    // The width decides where lines break and so the height: a list 260 wide leaves 244 for the
    // text.
    document.setTextWidth(option.widget->width() - 2 * inset);
  }
};

}  // namespace

SearchField::SearchField(std::shared_ptr<SearchController> search, std::function<void(int)> choose,
                         QWidget* parent)
    : QLineEdit(parent),
      search_(std::move(search)),
      choose_(std::move(choose)),
      focused_(search_->focusRequests()) {
  connect(this, &QLineEdit::textChanged, this,
          [this](const QString& text) { search_->setQuery(text.toStdString()); });
}

void SearchField::refresh(const std::string& placeholder) {
  setPlaceholderText(QString::fromStdString(placeholder));
  setAccessibleName(placeholderText());
  const QString query = QString::fromStdString(search_->query());
  // While somebody types, both are equal and the field is left alone; setText() would put the
  // cursor at the end and drop the undo history. When they differ, the new text goes back to the
  // controller as the same query.
  if (text() != query) setText(query);
  // Stores the new count and compares the old one with it. Several requests between two refreshes
  // thus move the focus once.
  if (std::exchange(focused_, search_->focusRequests()) == search_->focusRequests()) return;
  // Waits until control is back in the event loop. Everything is selected so that typing replaces
  // the old query.
  QTimer::singleShot(0, this, [this] {
    setFocus();
    selectAll();
  });
}

// While somebody composes a word the keys belong to the input method and don't arrive here.
void SearchField::keyPressEvent(QKeyEvent* event) {
  // The keys handled here don't reach the line edit.
  switch (event->key()) {
    case Qt::Key_Up:
      return search_->move(-1);
    case Qt::Key_Down:
      return search_->move(1);
    case Qt::Key_Return:
    case Qt::Key_Enter:
      return choose_(search_->active());
    case Qt::Key_Escape:
      return search_->cancel();
    default:
      QLineEdit::keyPressEvent(event);
  }
}

SearchResults::SearchResults(std::shared_ptr<SearchController> search,
                             std::function<void(int)> choose, QWidget* parent)
    : QWidget(parent), search_(std::move(search)), list_(new QListWidget(this)) {
  auto* down = new QVBoxLayout(this);
  down->setContentsMargins(0, 0, 0, 0);
  down->addWidget(list_);
  list_->setItemDelegate(new ResultDelegate(list_));
  list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  list_->setFocusPolicy(Qt::NoFocus);
  list_->viewport()->setAutoFillBackground(false);
  // The row number serves as index into the results, because refresh() adds one item for each in
  // their order.
  connect(list_, &QListWidget::itemClicked, this,
          [this, choose = std::move(choose)](QListWidgetItem* item) { choose(list_->row(item)); });
}

void SearchResults::refresh(const std::string& nothingFound) {
  const std::vector<SearchResult>& results = search_->results();
  list_->clear();
  for (const SearchResult& result : results) {
    auto* item = new QListWidgetItem(list_);
    item->setData(Qt::UserRole, resultText(result));
    // Screen readers get the plain title, as the other role holds HTML.
    item->setData(Qt::AccessibleTextRole, QString::fromStdString(result.title));
  }
  if (results.empty()) {
    auto* item = new QListWidgetItem(list_);
    item->setData(Qt::UserRole, secondary(escaped(nothingFound)));
    // Without flags the line can't be selected like a result.
    item->setFlags(Qt::NoItemFlags);
  } else {
    list_->setCurrentRow(search_->active());
    list_->scrollToItem(list_->currentItem());
  }
}

}  // namespace kolva::settings
