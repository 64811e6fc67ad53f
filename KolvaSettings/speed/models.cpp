// Tells how long people with 50 plugins, 14 language packs and all models wait for the pages
// about them, and how long the window answers nobody while a plugin is copied or a model is
// tried, with the real programs that run models.
//
//   models_speed CONTENTS MODEL
//
// CONTENTS is the folder in the input method's bundle, MODEL a translation model.

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <string>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/app/everything_installed.h"
#include "KolvaSettings/app/turn_watch.h"
#include "KolvaSettings/speed/figures.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/event_loop.h"

using namespace kolva;
using namespace kolva::settings;

namespace {

// Each round adds one wait to a line of the tables. With seven sorted waits the median is the one
// at 7 / 2 = 3, so three are at or below it and three at or above.
constexpr int rounds = 7;
// Given to the table as the limit of each job. Only the best round is held against it: longest
// turns of 15, 17 and 20 pass, while 17, 18 and 20 are marked.
constexpr int longestTurn = 16;  // milliseconds

// Asks before each turn of the event loop, so a condition that holds already lets no event run.
// There is no time limit: the condition must come true through events or through work elsewhere,
// or the program stays here.
void waitUntil(const std::function<bool()>& isDone) {
  while (!isDone()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 1);
}

// The longest turn from `act`, which starts something, until that is done.
Wait measureTurns(const std::function<void()>& act, const std::function<bool()>& isDone) {
  // Made before `act` and read after the last wait, so that its life spans the whole job.
  const TurnWatch turns;
  act();
  // If the job is over when `act` returns, the wait below ends at once and the figure tells
  // nothing about the job. It is still added to the table, so this message is the only sign of it.
  if (isDone()) std::printf("nothing was started\n");
  waitUntil(isDone);
  QTest::qWait(20);  // what it changed is drawn
  // `Wait` holds the longest turn here, not the time from start to end. The first value fills
  // best, median and worst and is held against the limit.
  return {turns.longest(), turns.longestWork()};
}

// The window is made anew in each round, so the first pass shows every page for the first time in
// that window. The second pass gives the same pages lines of their own, as "page voice" and then
// "page voice again".
void measurePages(const PageParts& parts, Figures& figures) {
  // None of the measured pages, so that the first measured choice really changes the page.
  parts.router->select(SettingsPage::about);
  SettingsWindow window(parts);
  window.show();
  QTest::qWait(20);
  for (const char* visit : {"", " again"}) {
    for (const char* page : {"models", "voice", "learning"}) {
      figures.add(std::string("page ") + page + visit, 50,
                  measure([&] { parts.router->select(page); }));
    }
  }
}

// Runs up to three jobs one after another in one window. Each must be over before the next starts,
// as they share the event loop whose turns are measured.
void measureWork(const EverythingInstalled& everything, const std::string& package,
                 Figures& figures) {
  const PageParts& parts = everything.parts();
  SettingsWindow window(parts);
  window.show();
  parts.router->select(SettingsPage::models);
  // The page is built and drawn in this time, before the turns are watched; otherwise that would
  // count as part of the copying.
  QTest::qWait(100);
  figures.add("plugin copied", longestTurn,
              measureTurns([&] { parts.models->importPlugin(package); },
                           [&] { return !parts.models->isBusy(); }));
  parts.models->answer("");  // it is there already
  // Not being busy is not enough here, as the measurement above ends on that with the question
  // still to be answered.
  waitUntil([&] { return !parts.models->isBusy() && !parts.models->question(); });

  parts.router->select(SettingsPage::voice);
  QTest::qWait(100);
  const PackSubject speech = PackSubject::voice(VoiceModelKind::senseVoice);
  figures.add("speech model tried", longestTurn,
              measureTurns(
                  [&] {
                    // Only tells that the pack is installed; nothing is fetched here. The trial
                    // which that sets off is followed through `isTesting`.
                    parts.packs->events({PackEvent::Kind::installed, speech});
                  },
                  [&] { return !parts.voice->isTesting(); }));
  if (parts.voice->trialFailed()) std::printf("the speech model does not work\n");

  // Leaves before the line is added, so the table then has no row for the translator.
  if (!parts.packs->translatorServerAvailable()) return;
  parts.router->select(SettingsPage::learning);
  QTest::qWait(100);
  figures.add("translator tried", longestTurn,
              measureTurns([&] { parts.models->setFeature(ModelFeature::translate, true); },
                           [&] { return !parts.learning->isTesting(); }));
  if (parts.learning->failed()) std::printf("the translator does not work\n");
  // Off again, so that switching it on in the next round is a change and starts another trial.
  parts.models->setFeature(ModelFeature::translate, false);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "models_speed CONTENTS MODEL\n");
    return 2;
  }
  // Both paths are made absolute before the working folder changes below, or relative arguments
  // would then point elsewhere. With CONTENTS as /a/b/c the working folder becomes /a.
  const std::filesystem::path contents = std::filesystem::absolute(argv[1]);
  const std::string model = std::filesystem::absolute(argv[2]);
  // Where the small models are.
  std::filesystem::current_path(contents.parent_path().parent_path());
  // Qt reads this when the application object is made, so it must be set before that.
  if (!qEnvironmentVariableIsSet("DISPLAY")) qputenv("QT_QPA_PLATFORM", "offscreen");
  qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
  QApplication application(argc, argv);
  desktop::serveMainQueue();
  look::apply(application, false);
  AppContext context({"--fake-backend", "--ui-dir", KOLVA_TEXTS});
  const EverythingInstalled everything(
      context, PackApplication::around(contents / "Helpers/KolvaSettings.app"), model);
  context.open();
  waitUntil([&] { return context.parts().model->loadState() == ConfigModel::LoadState::ready; });
  const auto loading = everything.parts().packs->load();
  waitUntil([&] { return loading.finished(); });

  const platform::TestFolder folder;
  const std::string package = folder / "assistant-10.zip";
  {
    // The block ends the life of the stream, which writes out what is buffered and closes the file
    // before a round imports it. 256 pieces of 1 MiB make 256 MiB, enough for a copy to take a
    // while.
    std::ofstream file(package, std::ios::binary);
    const std::string piece(1 << 20, 'k');
    for (int i = 0; i < 256; ++i) file << piece;
  }

  // Two tables, as the same columns mean whole waits in one and single turns in the other.
  Figures pages;
  Figures turns;
  for (int i = 0; i < rounds; ++i) {
    measurePages(everything.parts(), pages);
    measureWork(everything, package, turns);
  }
  pages.print();
  std::printf("\nThe longest turn of the event loop while a\n");
  turns.print();
  if (!everything.parts().packs->translatorServerAvailable()) {
    std::printf("script/llama-server builds the program that runs translators\n");
  }
  return 0;
}
