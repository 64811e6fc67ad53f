// Writes pictures of the candidate window, for people to look at:
// gallery FOLDER [SCALE]

#include <QApplication>
#include <QDir>
#include <cstdio>

#include "KolvaIME/panel/candidate_panel.h"
#include "platform/files.h"

using namespace kolva;

namespace {

CandidateWindowContent greeting() {
  CandidateWindowContent content;
  content.preedit = PreeditInput::make(
      "你ni'hao",
      {.cursor = 8, .convertedPrefix = 3, .focusedStart = 3, .hasSyllableBoundaries = true});
  content.page.items = {{"你好"},
                        {.text = "拟好", .recommended = true},
                        {.text = "𠮷", .comment = "ji"},
                        {"👍🏽"},
                        {"internationalization"},
                        {.text = "妮", .comment = "ni"}};
  content.page.highlighted = 0;
  content.page.extent = {.knownCount = 30};
  content.pageCurrent = 2;
  content.pageTotal = 5;
  content.page.pageOffset = 6;
  return content;
}

CandidateWindowContent openGrid() {
  CandidateWindowContent content = greeting();
  ExpandedPanelInput& grid = content.expanded.emplace();
  grid.allowed = grid.expandable = grid.open = true;
  grid.columns = 6;
  grid.row0Offset = 6;
  grid.row0Count = 6;
  grid.gridOffset = 12;
  grid.firstIndex = 6;
  grid.knownRows = 8;
  grid.highlighted = 14;
  const char* texts[] = {"尼", "泥", "𠮷祥", "霓", "逆", "👍🏽"};
  for (int i = 0; i < 30; i++) {
    grid.cells.push_back(i < 6 ? content.page.items[i] : CandidateItem{texts[i % 6]});
    grid.places.push_back({.row = i / 6, .column = i % 6});
  }
  return content;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return std::fprintf(stderr, "usage: gallery FOLDER [SCALE]\n"), 2;
  qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("QT_SCALE_FACTOR", argc > 2 ? argv[2] : "1");
  const QDir folder(QString::fromLocal8Bit(argv[1]));
  const QString scale = QString::fromLocal8Bit(qgetenv("QT_SCALE_FACTOR"));
  QApplication app(argc, argv);
  std::string themes;
  platform::read_file(KOLVA_THEMES, 1 << 20, &themes);
  const ThemeCatalog catalog = ThemeCatalog::parse(themes).value_or(ThemeCatalog());

  for (const bool dark : {false, true}) {
    CandidatePanel panel({.isDark = [&] { return dark; }, .displayOptions = {}});
    const auto write = [&](const char* name) {
      panel.show({100, 400, 2, 20});
      QApplication::processEvents();
      panel.view().grab().save(folder.filePath(QStringLiteral("%1-%2-%3.png")
                                                   .arg(QString::fromLatin1(name))
                                                   .arg(dark ? "dark" : "light")
                                                   .arg(scale)));
    };
    CandidateStyle style;
    style.themeName = dark ? "moon_dark" : "moon_light";
    panel.configure(style, catalog);
    panel.update(greeting());
    write("vertical");
    style.orientation = CandidateOrientation::horizontal;
    panel.configure(style, catalog);
    write("horizontal");
    panel.update(openGrid());
    write("grid");
  }
}
