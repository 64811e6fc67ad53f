// Tells how long people wait for the settings window: from the start to the first page, for
// another page, for a table, a key in the search, another language, other colours.
//
//   settings_speed PROGRAM FIRST_PAGE [NAME]
//
// PROGRAM is the settings application, FIRST_PAGE the library that watches its start. With
// NAME only what has it in its name is measured.
//
// Every page of the sidebar is measured by itself, as soon as it is shown there. A table or
// another sheet that a page opens needs one line in `openings`.

#include <QtCore/QProcess>
#include <QtCore/QSortFilterProxyModel>
#include <QtCore/QStringListModel>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListView>
#include <QtWidgets/QPushButton>
#include <chrono>
#include <cstdio>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/speed/figures.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/sheet.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/event_loop.h"

using namespace kolva;
using namespace kolva::settings;

namespace {

constexpr int rounds = 7;

// A sheet that the button of a row opens.
struct Opening {
  const char* name;
  SettingsPage page;
  const char* row;  // its anchor
  double limit;     // milliseconds
};
constexpr Opening openings[] = {
    {"punctuation table", SettingsPage::advanced, "punctuation", 100},
};

// The program itself, as a person starts it.
void measureStart(const QString& program, const QString& watcher, Figures& figures) {
  double most = 0;
  double own = 0;
  for (int i = 0; i < rounds; ++i) {
    QProcess process;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LD_PRELOAD", watcher);
    environment.insert("KOLVA_STARTED",
                       QString::number(std::chrono::steady_clock::now().time_since_epoch() /
                                       std::chrono::nanoseconds(1)));
    process.setProcessEnvironment(environment);
    process.start(program, {"--fake-backend"});
    process.waitForFinished();
    const QStringList told = QString(process.readAllStandardOutput()).simplified().split(' ');
    if (told.size() != 4) {
      std::fprintf(stderr, "%s drew no page\n", program.toUtf8().constData());
      std::exit(1);
    }
    figures.add("start", 300, {told[0].toDouble(), told[1].toDouble()});
    most = std::max(most, told[2].toDouble());
    own = std::max(own, told[3].toDouble());
  }
  std::printf("memory with the first page %.0f MB, of which %.0f MB its own; limit 60\n\n", most,
              own);
}

void measureOpenings(const AppContext& context, SettingsWindow& window, Figures& figures) {
  for (const Opening& opening : openings) {
    measure([&] { context.parts().router->select(opening.page); });
    auto* row = window.detailPane()->findChild<Row*>(opening.row);
    auto* button = row ? row->findChild<QPushButton*>() : nullptr;
    if (!button) {
      std::fprintf(stderr, "no button in %s\n", opening.row);
      std::exit(1);
    }
    figures.add(opening.name, opening.limit, measure([&] { button->click(); }));
    if (auto* sheet = qobject_cast<QDialog*>(QApplication::activeModalWidget())) {
      measure([&] { sheet->reject(); });
    }
  }
}

// Each letter of "ci12" in a field over a list of 5,000 words.
void measureWordList(SettingsWindow& window, Figures& figures) {
  if (!figures.wants("key over 5,000 words")) return;
  Observable none;
  QStringList words;
  for (int i = 0; i < 5000; ++i) words << QString("词语%1  ci yu %1").arg(i);
  QStringListModel all(words);
  QSortFilterProxyModel found;
  found.setSourceModel(&all);
  Sheet sheet(
      &window, none, [] { return std::string("词库"); }, [] { return true; }, [] {});
  auto* field = new QLineEdit;
  auto* list = new QListView;
  list->setUniformItemSizes(true);
  list->setMinimumSize(500, 300);
  list->setModel(&found);
  sheet.add(field);
  sheet.fill(list);
  QObject::connect(field, &QLineEdit::textChanged, &found,
                   &QSortFilterProxyModel::setFilterFixedString);
  measure([&] { sheet.refresh(); });
  field->setFocus();
  for (const char key : {'c', 'i', ' ', 'y', 'u', ' ', '1', '2'}) {
    figures.add("key over 5,000 words", 16, measure([&] { QTest::keyClick(field, key); }));
  }
}

void measureWindow(QApplication& application, const AppContext& context, Figures& figures) {
  const PageParts& parts = context.parts();
  parts.router->select(SettingsPage::general);
  SettingsWindow window(parts);
  measure([&] { window.show(); });
  for (const PageInfo& page : PageRegistry::sidebar()) {
    if (page.page == SettingsPage::general) continue;
    figures.add(std::string("page ") + page.id, 50,
                measure([&] { parts.router->select(page.page); }));
  }
  // With all pages made, and the longest of the everyday ones shown.
  measure([&] { parts.router->select(SettingsPage::general); });
  for (const char* language : {"en-US", "zh-CN"}) {
    figures.add("language", 50, measure([&] { parts.model->set("ui.language", language); }));
  }
  for (const bool isDark : {true, false}) {
    figures.add("colours", 50, measure([&] {
                  look::apply(application, isDark);
                  window.refresh();
                }));
  }
  auto* search = window.findChild<QLineEdit*>();
  for (const char key : {'s', 'r', 'f', 's'}) {
    figures.add("key in the search", 8, measure([&] { QTest::keyClick(search, key); }));
  }
  search->clear();
  measureOpenings(context, window, figures);
  measureWordList(window, figures);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) {
    std::fprintf(stderr, "settings_speed PROGRAM FIRST_PAGE [NAME]\n");
    return 2;
  }
  if (!qEnvironmentVariableIsSet("DISPLAY")) qputenv("QT_QPA_PLATFORM", "offscreen");
  qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
  QApplication application(argc, argv);
  desktop::serveMainQueue();
  const QString program = argv[1];
  Figures figures(argc > 3 ? argv[3] : "");
  if (figures.wants("start")) measureStart(program, argv[2], figures);

  look::apply(application, false);
  const std::string texts = KOLVA_TEXTS;
  AppContext context({"--fake-backend", "--ui-dir", texts});
  context.open();
  while (context.parts().model->loadState() != ConfigModel::LoadState::ready) QTest::qWait(1);
  for (int i = 0; i < rounds; ++i) measureWindow(application, context, figures);
  figures.print();
  return 0;
}
