// The page of a person with 100,000 phrases.

#include <benchmark/benchmark.h>

#include <QtWidgets/QApplication>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>
#include <ctime>
#include <functional>
#include <string>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/app/turn_watch.h"
#include "KolvaSettings/ui/parts/sheet.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/event_loop.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

constexpr int phraseCount = 100'000;

// 5.7 MB.
std::string manyPhrases() {
  std::string file;
  for (int i = 0; i < phraseCount; ++i) {
    std::string code;
    // Writes i in base 26 with the lowest digit first, filled up with a: 27 becomes bbaa. Four
    // letters allow 456,976 codes, so no two phrases share one.
    for (int rest = i; code.size() < 4; rest /= 26) code += static_cast<char>('a' + rest % 26);
    file += code + ",1=人民路" + std::to_string(i) + "号，请放在门口的信箱旁边\r\n";
  }
  return file;
}

// Sleeps until an event arrives and asks `done` again only then. A condition that comes true
// without an event would leave this waiting.
void waitFor(const std::function<bool()>& done) {
  while (!done()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// What passed, and what our threads worked meanwhile: on a busy machine they differ.
class Stopwatch {
 public:
  Stopwatch() { clock_.start(); }
  void note(benchmark::State& state, const std::string& what) const {
    // std::clock adds up the processor time of all threads in the process: two threads busy for
    // one second make about 2, and mere waiting adds next to nothing.
    const double worked = static_cast<double>(std::clock() - start_) / CLOCKS_PER_SEC;
    state.counters["s to " + what] = static_cast<double>(clock_.nsecsElapsed()) / 1e9;
    state.counters["worked to " + what] = worked;
  }

 private:
  QElapsedTimer clock_;
  const std::clock_t start_ = std::clock();
};

void openAndChangePhrases(benchmark::State& state) {
  const platform::TestFolder home;
  // The environment has to be complete before QApplication and the context are built. `home` is
  // declared first, so the folder outlives everything that uses it.
  qputenv("KOLVA_HOME", home.path().c_str());
  qputenv("TMPDIR", home.path().c_str());
  qputenv("QT_QPA_PLATFORM", "offscreen");
  static int argc = 1;
  static char name[] = "bench";
  static char* argv[] = {name, nullptr};
  QApplication application(argc, argv);
  desktop::serveMainQueue();
  AppContext context({"--fake-backend", "--ui-dir", KOLVA_TEXTS});
  const auto folder = context.parts().folder->dataFolder();
  waitFor([&] { return folder.finished(); });
  const std::string file = *folder.result() + "/phrases/phrases.ini";
  platform::create_directories(*folder.result() + "/phrases");
  // Written before the window exists and before open(), so the page finds the whole file when it
  // is selected.
  platform::write_file_atomically(file, manyPhrases());

  SettingsWindow window(context.parts());
  window.show();
  context.open();
  // Loading and activation both come through events. Waiting for them keeps the start of the
  // program out of the measurement.
  waitFor([&] {
    return context.parts().model->loadState() == ConfigModel::LoadState::ready &&
           QGuiApplication::applicationState() == Qt::ApplicationActive;
  });

  double longest = 0;
  for (auto unused : state) {
    const TurnWatch turns;
    const Stopwatch opening;
    context.parts().router->select(SettingsPage::phrases);
    QListWidget* list = nullptr;
    // Row and list may not exist yet right after the selection, so both are looked up anew at each
    // try. The time stops at the first entry in the list.
    waitFor([&] {
      const auto* row = window.findChild<Row*>("phrases-rows");
      list = row ? qobject_cast<QListWidget*>(row->control()) : nullptr;
      return list && list->count() > 0;
    });
    opening.note(state, "list");

    // Stands in for a double click or Return on the first phrase, which opens its editor.
    Q_EMIT list->itemActivated(list->item(0));
    auto* sheet = window.findChild<Sheet*>("phrase-editor");
    waitFor([&] { return sheet->isVisible(); });
    sheet->findChild<QPlainTextEdit*>()->setPlainText("changed");
    // Started once the sheet is open and the text is changed, so only the saving counts.
    const Stopwatch saving;
    for (auto* button : sheet->findChildren<QPushButton*>()) {
      // The button that saves is known by being the default one, not by its text. The sheet hides
      // when the save is done.
      if (button->isDefault()) button->click();
    }
    waitFor([&] { return !sheet->isVisible(); });
    saving.note(state, "save");
    longest = std::max(longest, turns.longest());
  }
  state.counters["longest turn ms"] = longest;
}
// One iteration only: a second would find the page open and its list filled, and there would be no
// opening left to time.
BENCHMARK(openAndChangePhrases)->Unit(benchmark::kSecond)->Iterations(1)->UseRealTime();

}  // namespace
}  // namespace kolva::settings
