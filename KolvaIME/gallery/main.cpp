// Shows the candidate window to people and measures how long it takes to draw.
//
//   gallery FOLDER [SCALE]        writes pictures of the window
//   gallery FOLDER SCALE SKIN     of the whole screen, with the skin in that folder
//   gallery --time SCALE [SKIN]   from new candidates to the window drawn on DISPLAY

#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QScreen>
#include <QTemporaryDir>
#include <QWidget>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <random>
#include <string_view>
#include <utility>

#include "KolvaIME/app/app_settings.h"
#include "KolvaIME/panel/candidate_panel.h"
#include "engine/config/config.h"
#include "engine/skins/skin_decode.h"
#include "engine/skins/skin_load.h"
#include "service/core.h"

using namespace kolva;

namespace {

// A page with difficult texts: a character outside the basic plane, an emoji with a skin tone, a
// long Latin word, and items with and without a comment. In UTF-8 the first character of the
// preedit takes 3 bytes, so offset 3 is where the pinyin begins and 8 lies before its last letter.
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
  // The numbers agree with each other: five pages of six make the 30 known candidates, and the
  // second page starts at offset 6.
  content.pageCurrent = 2;
  content.pageTotal = 5;
  content.page.pageOffset = 6;
  return content;
}

// Opens the grid below the same page. The first row starts at 6 and holds 6, so the rest starts at
// 12.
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
    // The first row repeats the page's items and later rows cycle through the texts. Cell 13 lands
    // in row 2, column 1 with texts[1].
    grid.cells.push_back(i < 6 ? content.page.items[i] : CandidateItem{texts[i % 6]});
    grid.places.push_back({.row = i / 6, .column = i % 6});
  }
  return content;
}

// Goes through the same JSON that the program reads, so the pictures show what real settings give.
// The choices are made after loading, so the files cannot overwrite them, and the skin is applied
// on top of the theme. KOLVA_SETTINGS has to be a string literal to join the file names.
AppSettings settings(CandidateOrientation orientation, const char* theme, const char* skin) {
  mivora::Config config;
  config.load(KOLVA_SETTINGS "/default.json");
  config.load_themes(KOLVA_SETTINGS "/themes.json");
  config.theme = theme;
  config.style_layout = orientation == CandidateOrientation::vertical ? "vertical" : "horizontal";
  if (skin) mivora::apply_skin_to_config(&config, mivora::load_skin_folder(skin).package);
  return AppSettings::read(kvb::runtime_json_of(config), true);
}

// Until the window has settled on the screen.
void wait(int milliseconds) {
  // Runs the event loop instead of sleeping, since the window could not paint otherwise.
  QElapsedTimer clock;
  clock.start();
  while (clock.elapsed() < milliseconds) QApplication::processEvents(QEventLoop::AllEvents, 5);
}

// Without a skin the panel is drawn straight into a picture. With one the real screen is captured,
// and a plain window covering it serves as the background.
void writePictures(const QDir& folder, const char* skin) {
  QWidget desktop(nullptr, Qt::FramelessWindowHint | Qt::BypassWindowManagerHint);
  desktop.setPalette(QColor(150, 180, 205));
  desktop.setGeometry(QGuiApplication::primaryScreen()->geometry());
  if (skin) desktop.show();
  for (const bool dark : {false, true}) {
    const char* theme = dark ? "moon_dark" : "moon_light";
    CandidatePanel panel;
    const auto write = [&](const char* name, double caretY = 400) {
      // Hidden and placed anew for each picture, so that no position is carried over from the one
      // before.
      panel.hide();
      panel.resetPlacement();
      panel.show({100, caretY, 2, 20});
      // The window system needs time to show the window before the screen is captured.
      if (skin) wait(1000);
      QApplication::processEvents();
      const QPixmap picture =
          skin ? QGuiApplication::primaryScreen()->grabWindow(0) : panel.view().grab();
      // Names look like vertical-dark-2.png. The last part is the scale that main puts into the
      // environment.
      picture.save(folder.filePath(QStringLiteral("%1-%2-%3.png")
                                       .arg(QString::fromLatin1(name))
                                       .arg(dark ? "dark" : "light")
                                       .arg(qEnvironmentVariable("QT_SCALE_FACTOR"))));
    };
    const auto dress = [&](CandidateOrientation orientation) {
      const AppSettings all = settings(orientation, theme, skin);
      panel.configure(all.style, all.colorSchemes);
    };
    dress(CandidateOrientation::vertical);
    panel.update(greeting());
    write("vertical");
    // The caret is close to the top edge here, to show where the window goes then.
    if (skin) write("above", 20);
    dress(CandidateOrientation::horizontal);
    panel.update(greeting());
    write("horizontal");
    panel.update(openGrid());
    write("grid");
    if (skin) break;  // it has its own colours
  }
}

// Each drawing shows other texts, so that the window changes its size like under a
// person's keys.
void measure(const char* skin) {
  // Times one layout with a panel of its own. The first showing and the wait stay outside the
  // measurement.
  const auto time = [&](const char* name, CandidateOrientation orientation, const auto& content) {
    const AppSettings all = settings(orientation, "moon_light", skin);
    CandidatePanel panel;
    panel.configure(all.style, all.colorSchemes);
    panel.update(content());
    panel.show({100, 700, 2, 20});
    wait(300);
    std::vector<double> times;
    std::vector<double> own;
    for (int i = 0; i < 1000; i++) {
      CandidateWindowContent now = content();
      // Adds 0 to 12 characters: drawing 0 adds none, drawing 1 adds 7, drawing 2 adds 14 % 13 =
      // 1. This happens before the clocks start, so building the text is not counted.
      for (int more = i * 7 % 13; more > 0; more--) now.page.items[i % 5].text += "好";
      QElapsedTimer clock;
      clock.start();
      // Counts processor time of the process, while the other clock counts elapsed time.
      const std::clock_t processor = std::clock();
      panel.update(now);
      // Delivers what update has posted before the remaining events run, so the drawing falls
      // within the measured time.
      QApplication::sendPostedEvents();
      QApplication::processEvents();
      times.push_back(static_cast<double>(clock.nsecsElapsed()) / 1e6);
      own.push_back(1e3 * static_cast<double>(std::clock() - processor) / CLOCKS_PER_SEC);
    }
    // The second tells more on a machine that has other things to do.
    for (auto [what, list] : {std::pair("", &times), std::pair("processor", &own)}) {
      // Sorted in place, so positions become ranks: of 1000 values, 500 is the median and 990 the
      // 99% mark. Both indexes depend on the number of rounds above.
      std::ranges::sort(*list);
      std::printf("%-10s %-9s median %6.2f  99%% %6.2f  worst %6.2f ms\n", name, what, (*list)[500],
                  (*list)[990], list->back());
    }
  };
  time("vertical", CandidateOrientation::vertical, greeting);
  time("horizontal", CandidateOrientation::horizontal, greeting);
  time("grid", CandidateOrientation::horizontal, openGrid);
}

// As much as a skin may hold, and hard to compress.
void writeLargestSkin(const QDir& folder) {
  // Four pictures of 2048 x 1024 pixels at 4 bytes are 8 MiB each, 32 MiB together.
  QByteArray description =
      R"({"schema_version": 1, "name": "Large", "candidate": {"decorations": [)";
  // Has the default seed, so each run makes the same pictures and the times can be compared.
  std::minstd_rand dice;
  for (int i = 0; i < 4; i++) {
    QImage picture(2048, 1024, QImage::Format_ARGB32);
    for (int y = 0; y < picture.height(); y++) {
      for (int x = 0; x < picture.width(); x++) {
        // Red and green are gradients up to 255, and blue is noise that compresses badly. Alpha is
        // 255 in the first picture and 252 in the last, so the later ones are not fully opaque.
        picture.setPixel(x, y, qRgba(x / 8, y / 4, static_cast<int>(dice() >> 8 & 255), 255 - i));
      }
    }
    const QString name = QStringLiteral("%1.png").arg(i);
    picture.save(folder.filePath(name));
    // Adds one entry, the first being {"id": "a0", "src": "0.png", "width": 100}. The comma goes
    // before each one but the first.
    description += QByteArray(i ? "," : "") + R"({"id": "a)" + QByteArray::number(i) +
                   R"(", "src": ")" + name.toUtf8() + R"(", "width": 100})";
  }
  QFile file(folder.filePath(QStringLiteral("skin.json")));
  // Closes the list, the candidate object and the whole description.
  if (file.open(QIODevice::WriteOnly)) file.write(description + "]}}");
}

void measureDecoding() {
  // Deletes the folder with the pictures when the function ends.
  const QTemporaryDir parent;
  QDir folder(parent.path());
  if (!folder.mkdir(QStringLiteral("large")) || !folder.cd(QStringLiteral("large"))) return;
  writeLargestSkin(folder);
  const std::string path = folder.path().toStdString();
  for (int i = 0; i < 5; i++) {
    QElapsedTimer clock;
    clock.start();
    const std::clock_t processor = std::clock();
    // Gives the milliseconds since its previous call. Calls at 40 and 65 return 40 and 25.
    auto lap = [&, last = qint64{0}]() mutable {
      const qint64 now = clock.elapsed();
      return static_cast<int>(now - std::exchange(last, now));
    };
    const mivora::SkinLoadResult loaded = mivora::load_skin_folder(path);
    const int checked = lap();
    // Without a package there is nothing to time, so the reasons are printed and the remaining
    // rounds are dropped.
    if (!loaded.package) {
      for (const auto& told : loaded.diagnostics) std::printf("%s\n", told.en.c_str());
      return;
    }
    const bool sound = mivora::prepare_skin_images(*loaded.package, "");
    const int prepared = lap();
    const AppSettings all = settings(CandidateOrientation::vertical, "moon_light", path.c_str());
    // Its result is thrown away, so that the time for reading the settings does not count as
    // decoding. The processor time below still includes it.
    lap();
    const SkinPictures pictures(*all.style.skin);
    std::printf(
        "32 MiB of pictures%s: checked in %d ms, tried in %d ms, decoded in %d ms; "
        "processor %ld ms\n",
        sound ? "" : " (broken)", checked, prepared, lap(),
        (std::clock() - processor) * 1000 / CLOCKS_PER_SEC);
  }
}

}  // namespace

// Answers 2 for missing arguments. Timing the decoding uses a skin made for it; the one on the
// command line only switches that part on.
int main(int argc, char** argv) {
  if (argc < 2) {
    return std::fprintf(stderr, "usage: gallery FOLDER|--time [SCALE [SKIN]]\n"), 2;
  }
  const bool measures = std::string_view(argv[1]) == "--time";
  const char* skin = argc > 3 ? argv[3] : nullptr;
  // Both variables have to be set before QApplication is built, which reads them. Plain pictures
  // need no display, but a skin is captured from the real screen.
  if (!skin && !measures) qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("QT_SCALE_FACTOR", argc > 2 ? argv[2] : "1");
  QApplication app(argc, argv);
  if (measures) {
    measure(skin);
    if (skin) measureDecoding();
  } else {
    writePictures(QDir(QString::fromLocal8Bit(argv[1])), skin);
  }
}
