// Tells how long people wait for lists of 50 schemes and 50 skins, and for the picture of
// another keyboard, with the real tools behind the window.
//
//   packages_speed HELPERS
//
// HELPERS is the folder of the tools.

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/speed/figures.h"
#include "KolvaSettings/ui/parts/keyboard_picture.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/scheme_list.h"
#include "KolvaSettings/ui/parts/skin_list.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/event_loop.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/test_folder.h"

using namespace kolva;
using namespace kolva::settings;

namespace {

// Also the number by which the waits in `main` know that a list is filled.
constexpr int packages = 50;
constexpr int rounds = 7;

// Copies a JSON file into a folder of its own under another identity, so that one pack can stand
// for many.
void copyAs(const std::string& file, const std::string& folder, const std::string& name,
            const std::string& oldID, const std::string& newID) {
  std::string text;
  platform::read_file(file, 1 << 20, &text);
  // Only the first place is changed, and a text without `oldID` is copied as it is. The scheme's
  // ID is passed with its quotes, so that it matches a whole JSON string and not the beginning of
  // a longer one.
  if (const size_t at = text.find(oldID); at != text.npos) text.replace(at, oldID.size(), newID);
  platform::create_directories(folder);
  platform::write_file_atomically(folder + "/" + name, text);
}

void waitUntil(const std::function<bool()>& isDone) {
  while (!isDone()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 1);
}

// From `act` until `isDone`, the drawing included.
Wait measureUntil(const std::function<void()>& act, const std::function<bool()>& isDone) {
  // `measure` would not do here: it stops after a few turns without drawing, and these contents
  // come from other processes, while which the window may have nothing to draw. So the condition
  // ends the wait.
  const Stopwatch watch;
  act();
  waitUntil(isDone);
  // The condition can hold before the widgets are painted. Without this pass the time would leave
  // out the drawing.
  QCoreApplication::processEvents();
  return watch.elapsed();
}

// Knows nothing yet, as when the window has just been opened.
PageParts freshParts(const AppContext& context, const std::string& helpers,
                     const std::string& user) {
  // A copy in which only the tools and the two controllers are replaced. The model and the router
  // stay those of the context, so what `main` sets on them reaches the window made from these
  // parts.
  PageParts parts = context.parts();
  const std::vector<std::string> folder = {"--user-data", user};
  // Both tools are replaced before the controllers are made, as those take them from `parts` at
  // that moment and would otherwise get the ones of the context.
  parts.schemeTool = std::make_shared<ProcessHelperTool>(helpers + "/kolva-scheme", folder);
  parts.skinTool = std::make_shared<ProcessHelperTool>(helpers + "/kolva-skin", folder);
  // Says that it worked and opens nothing.
  const auto open = [](const std::string&) { return true; };
  parts.schemes = std::make_shared<SchemeController>(SchemeController::Parts{
      parts.model, parts.schemeTool, parts.staging,
      std::make_shared<SchemeCatalog>(SchemeCatalog::Parts{parts.schemeTool, parts.folder, ""}),
      open});
  parts.skins = std::make_shared<SkinController>(SkinController::Parts{
      parts.model, parts.skinTool, parts.staging, parts.folder, open, [] { return false; }});
  return parts;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "packages_speed HELPERS\n");
    return 2;
  }
  const std::string helpers = argv[1];
  const std::string data = helpers + "/../Resources/data";
  const platform::TestFolder user;
  // Makes pack-0 to pack-49 of each kind in the user's folder, which the tools get as
  // `--user-data`. The folder object lives until `main` ends, so the packs are there in every
  // round.
  for (int i = 0; i < packages; ++i) {
    const std::string id = "pack-" + std::to_string(i);
    copyAs(data + "/schemes/shuangpin/xiaohe_shuangpin/scheme.json",
           user / ("schemes/shuangpin/" + id), "scheme.json", "\"xiaohe_shuangpin\"",
           "\"" + id + "\"");
    copyAs(data + "/skins/templates/basic/skin.json", user / ("skins/" + id), "skin.json",
           "My skin", id);
  }

  if (!qEnvironmentVariableIsSet("DISPLAY")) qputenv("QT_QPA_PLATFORM", "offscreen");
  QApplication application(argc, argv);
  desktop::serveMainQueue();
  look::apply(application, false);
  AppContext context({"--fake-backend", "--ui-dir", KOLVA_TEXTS});
  const auto& model = context.parts().model;
  const auto& router = context.parts().router;
  context.open();
  waitUntil([&] { return model->loadState() == ConfigModel::LoadState::ready; });
  model->set(ConfigKey("engine.input_style"), "shuangpin");

  Figures figures;
  for (int i = 0; i < rounds; ++i) {
    // New controllers for each round, so that no list is left over from the round before. Declared
    // before the window, they also outlive it.
    const PageParts parts = freshParts(context, helpers, user.path());
    // The router is shared by all rounds and was left at the general page by the last one; each
    // window starts from the same page instead.
    router->select(SettingsPage::about);
    SettingsWindow window(parts);
    window.resize(980, 900);
    window.show();
    figures.add("list of 50 skins", 300,
                measureUntil([&] { router->select(SettingsPage::skin); },
                             [&] {
                               // Looked up at every check, as the list need not exist before its
                               // page is made. 50 rows do not end the wait but 51 do: something
                               // besides the copies must be shown too.
                               const auto* list = window.findChild<SkinListView*>();
                               return list && list->count() > packages;
                             }));
    router->select(SettingsPage::general);
    figures.add("list of 50 schemes", 300,
                measureUntil([&] { parts.schemes->open(SchemeKind::shuangpin); },
                             [&] {
                               const auto* list = window.findChild<SchemeListView*>();
                               return list && list->count() > packages;
                             }));
    parts.schemes->close();
    // Waited for outside the measurements, so that this load does not run into the times of the
    // keyboards.
    const Task<void> loading = parts.schemes->load();
    waitUntil([&] { return loading.finished(); });
    QTest::qWait(300);

    const auto* picture = window.findChild<KeyboardPicture*>();
    // Each scheme differs from the one before it, also from the last of one round to the first of
    // the next. With the same one twice in a row the picture would not change, and the wait below
    // has no time limit.
    for (const char* scheme : {"microsoft_shuangpin", "ziranma_shuangpin", "xiaohe_shuangpin"}) {
      const QString before = picture->accessibleDescription();
      const auto isAnother = [&] {  // empty while the keys are asked for
        const QString shown = picture->accessibleDescription();
        // Both tests are needed: from "A" over an empty text to "B", the first refuses the gap and
        // the second the old picture, so only "B" ends the wait.
        return !shown.isEmpty() && shown != before;
      };
      figures.add("another keyboard", 100,
                  measureUntil([&] { model->set(ConfigKey("engine.shuangpin_scheme"), scheme); },
                               isAnother));
    }
  }
  // The lists have 7 waits each, but the keyboards share one line with 3 * 7 = 21, whose median is
  // the eleventh.
  figures.print();
  return 0;
}
