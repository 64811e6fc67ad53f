/*
 * Holds the current look of the application and brings widgets in line with it. apply() picks
 * light or dark, sets the palette, builds the style sheet and passes it to the dressed parts that
 * are visible; a hidden part catches up at its next show event. writeIn() changes the font and
 * Qt's own texts with the language, apart from the colours. isDarkNow and sheet are shared by all
 * this, and apply() has to set them before anything reads them.
 */
#include "KolvaSettings/ui/parts/look.h"

#include <QtCore/QEvent>
#include <QtCore/QFile>
#include <QtCore/QLibraryInfo>
#include <QtCore/QLocale>
#include <QtCore/QSet>
#include <QtCore/QTranslator>
#include <QtGui/QFontInfo>
#include <QtGui/QPainter>
#include <QtGui/QPalette>
#include <QtGui/QPixmapCache>
#include <QtSvg/QSvgRenderer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QStyleFactory>
#include <QtWidgets/QWidget>
#include <algorithm>
#include <string>
#include <utility>

namespace kolva::settings::look {
namespace {

constexpr const char* chineseFont = "Noto Sans CJK SC";  // else Han characters get Japanese forms
constexpr double smallestFont = 10;                      // points

const Colors light = {.window = "#f4f4f7",
                      .sidebar = "#e9e9ef",
                      .card = "#ffffff",
                      .line = "#dcdce2",
                      .text = "#1b1b1f",
                      .second = "#66666f",
                      .field = "#ffffff",
                      .off = "#c9c9d1",
                      .accent = "#2f6fe0",
                      .warning = "#b45309",
                      .error = "#c62828"};
const Colors dark = {.window = "#1d1d21",
                     .sidebar = "#26262b",
                     .card = "#2a2a2f",
                     .line = "#3b3b42",
                     .text = "#f0f0f3",
                     .second = "#a3a3ad",
                     .field = "#35353b",
                     .off = "#55555e",
                     .accent = "#5b93f5",
                     .warning = "#f0a45d",
                     .error = "#f28b82"};
// Chosen by apply(); colors(), isDark() and the arrow pictures in the style sheet go by it.
bool isDarkNow = false;
bool isStyled = false;

QPalette palette(const Colors& colors) {
  QPalette palette;
  palette.setColor(QPalette::Window, colors.window);
  palette.setColor(QPalette::Base, colors.field);
  palette.setColor(QPalette::AlternateBase, colors.card);
  palette.setColor(QPalette::Button, colors.field);
  palette.setColor(QPalette::ToolTipBase, colors.card);
  for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText,
                          QPalette::ToolTipText, QPalette::BrightText}) {
    // Without a group this sets the colour for all states, so the one for disabled controls must
    // come after it.
    palette.setColor(role, colors.text);
    palette.setColor(QPalette::Disabled, role, colors.off);
  }
  palette.setColor(QPalette::PlaceholderText, colors.second);
  palette.setColor(QPalette::Link, colors.accent);
  palette.setColor(QPalette::Highlight, colors.accent);
  palette.setColor(QPalette::HighlightedText, Qt::white);
  return palette;
}

// The colours come from the argument, but the arrow pictures are chosen by isDarkNow, so that has
// to be set to match before the call.
QString styleSheet(const Colors& c) {
  return QString(R"(
QFrame#card { background: %1; border: 1px solid %2; border-radius: 10px; }
QFrame#banner { background: rgba(250, 200, 40, 38); }
QFrame#hairline { background: %2; border: none; }
QWidget#sidebar { background: %3; }
QWidget#sidebarEdge { background: %2; }
QLineEdit, QPlainTextEdit, QPushButton, QComboBox, QSpinBox {
  background: %4; border: 1px solid %2; border-radius: 6px; padding: 4px 10px; }
QLineEdit:focus, QPlainTextEdit:focus, QPushButton:focus, QComboBox:focus, QSpinBox:focus { border-color: %5; }
QPushButton:pressed { background: %2; }
QPushButton:default { background: %5; color: white; border-color: %5; }
QPushButton:checked { background: %5; color: white; border-color: %5; }
QPushButton:disabled, QComboBox:disabled { color: %6; }
QPushButton:default:disabled { background: %4; border-color: %2; }
QComboBox { combobox-popup: 0; }
QComboBox::drop-down { border: none; width: 24px; }
QComboBox::down-arrow { image: url(:/symbols/chevron-down-%7.svg); width: 14px; height: 14px; }
QSpinBox { padding-right: 0; }
QSpinBox::up-button, QSpinBox::down-button { border: none; width: 24px; }
QSpinBox::up-arrow { image: url(:/symbols/chevron-up-%7.svg); width: 11px; height: 11px; }
QSpinBox::down-arrow { image: url(:/symbols/chevron-down-%7.svg); width: 11px; height: 11px; }
QComboBox QAbstractItemView {
  background: %4; border: 1px solid %2; outline: none; padding: 0 4px;
  selection-background-color: %5; selection-color: white;
}
QScrollBar:vertical { background: transparent; width: 10px; margin: 0; }
QScrollBar::handle:vertical { background: %6; border-radius: 4px; min-height: 30px; margin: 1px; }
QScrollBar::add-line, QScrollBar::sub-line { height: 0; }
QListView { background: transparent; border: none; outline: none; }
)")
      .arg(c.card.name(), c.line.name(), c.sidebar.name(), c.field.name(), c.accent.name(),
           c.off.name(), isDarkNow ? "dark" : "light");
}

// What each dressed part should carry now. Dress compares a part's own sheet with this to see
// whether it is out of date.
QString sheet;

// Keeps a part in the colours of the moment.
class Dress : public QObject {
 public:
  // The part is the parent and deletes this object with itself; the destructor then takes it out
  // of the set, so that updateAll() meets no dead part.
  explicit Dress(QWidget* part) : QObject(part), part_(part) {
    all.insert(this);
    part->installEventFilter(this);
    update();
  }
  ~Dress() override { all.remove(this); }

  // A style sheet also reaches the children of its widget, so a dressed ancestor is enough. The
  // search starts with the widget itself, which makes a second dress() for the same part do
  // nothing.
  static bool covers(const QWidget* widget) {
    for (; widget; widget = widget->parentWidget()) {
      for (const Dress* dress : all) {
        if (dress->part_ == widget) return true;
      }
    }
    return false;
  }
  static void updateAll() {
    for (Dress* dress : all) {
      if (dress->part_->isVisible()) dress->update();
    }
  }

  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Show) update();
    return false;
  }

 private:
  void update() {
    // Show events come at each visit, and setting a sheet restyles everything inside, so an
    // unchanged one is not set again.
    if (part_->styleSheet() != sheet) part_->setStyleSheet(sheet);
  }

  static inline QSet<Dress*> all;
  QWidget* const part_;
};

}  // namespace

void dress(QWidget* part) {
  if (!Dress::covers(part)) new Dress(part);  // the part owns it
}

bool isDark() { return isDarkNow; }

const Colors& colors() { return isDarkNow ? dark : light; }

// What Qt itself says, in menus of text fields and in the dialog for files.
static void translateQt(std::string_view language) {
  // Belongs to qApp, so the application object must exist before the first call.
  static auto* translator = new QTranslator(qApp);
  static std::string now;
  if (now == language) return;
  now = language;
  // Taken out before load() replaces its contents. If there is no translation for the language, it
  // stays out and Qt's texts remain in English.
  QCoreApplication::removeTranslator(translator);
  const QLocale locale(QString::fromStdString(now));
  const QString folder = QLibraryInfo::path(QLibraryInfo::TranslationsPath);
  if (translator->load(locale, "qtbase", "_", folder)) {
    QCoreApplication::installTranslator(translator);
  }
}

void writeIn(std::string_view language) {
  translateQt(language);
  // Read once, at the first call, before setFont() below changes it. Each later language starts
  // from the desktop's font and not from the result of the last one.
  static const QFont desktopFont = QApplication::font();
  QStringList families = desktopFont.families();
  // "Sans Serif" is no family, and a Chinese font draws “ and ” as wide as a character.
  if (!language.starts_with("zh")) families.prepend(QFontInfo(desktopFont).family());
  families.append(chineseFont);
  // The family put in front may be in the list already; the first mention is kept, and with it the
  // order of preference.
  families.removeDuplicates();
  QFont font = desktopFont;
  font.setFamilies(families);
  // A desktop font of 9 points becomes 10, and one of 11 stays. A font sized in pixels reports -1
  // and so gets 10.
  font.setPointSizeF(std::max(font.pointSizeF(), smallestFont));
  if (QApplication::font() != font) QApplication::setFont(font);
}

void apply(QApplication& application, bool darkNow) {
  // Comes first because colors() and styleSheet() read it. In the same way the new sheet must be
  // in place before updateAll() hands it out.
  isDarkNow = darkNow;
  // Style and first font are set once; later calls change just the colours, and the language
  // chosen since then stays.
  if (!std::exchange(isStyled, true)) {
    QApplication::setStyle(QStyleFactory::create("Fusion"));
    writeIn("en");
  }
  application.setPalette(palette(colors()));
  sheet = styleSheet(colors());
  Dress::updateAll();
}

// These leave the family open: it follows the language.
QFont titleFont() {
  QFont font;
  font.setPointSizeF(QApplication::font().pointSizeF() * 1.5);
  font.setWeight(QFont::DemiBold);
  return font;
}

QFont hintFont() {
  QFont font;
  font.setPointSizeF(QApplication::font().pointSizeF() * 0.9);
  return font;
}

// Draws the symbol in the given colour at the screen's resolution and keeps it in the pixmap
// cache. The key names all that the picture depends on. Transparency is in neither the key nor the
// picture, as name() gives red, green and blue alone.
QPixmap symbol(const char* name, const QColor& color, int size, qreal scale) {
  const QString key = QString("symbol %1 %2 %3 %4").arg(name, color.name()).arg(size).arg(scale);
  QPixmap pixmap;
  if (QPixmapCache::find(key, &pixmap)) return pixmap;
  QFile file(QString(":/symbols/%1.svg").arg(name));
  // An unknown name gives a null pixmap, which is not cached.
  if (!file.open(QIODevice::ReadOnly)) return pixmap;
  QSvgRenderer renderer(file.readAll().replace("currentColor", color.name().toUtf8()));
  // In device pixels: size 14 at a scale of 1.5 gives 21. The ratio set below makes it count as 14
  // again in layouts. It is set after painting, so that the renderer fills the plain 21 pixels.
  pixmap = QPixmap(qRound(size * scale), qRound(size * scale));
  pixmap.fill(Qt::transparent);
  QPainter painter(&pixmap);
  renderer.render(&painter);
  painter.end();
  pixmap.setDevicePixelRatio(scale);
  QPixmapCache::insert(key, pixmap);
  return pixmap;
}

}  // namespace kolva::settings::look
