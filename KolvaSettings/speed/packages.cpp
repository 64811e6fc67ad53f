// Tells how long people wait for lists of 50 schemes and 50 skins, and for the picture of
// another keyboard, with the real tools behind the window.
//
//   packages_speed HELPERS
//
// HELPERS is the folder of the tools.

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "KolvaSettings/app/app_context.h"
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

constexpr int packages = 50;
constexpr int rounds = 7;

void copyAs(const std::string& file, const std::string& folder, const std::string& name,
            const std::string& oldID, const std::string& newID) {
  std::string text;
  platform::read_file(file, 1 << 20, &text);
  if (const size_t at = text.find(oldID); at != text.npos) text.replace(at, oldID.size(), newID);
  platform::create_directories(folder);
  platform::write_file_atomically(folder + "/" + name, text);
}

// Milliseconds from `act` until `isDone`, the drawing included.
template <class Act, class Done>
double measure(const Act& act, const Done& isDone) {
  const auto start = std::chrono::steady_clock::now();
  act();
  while (!isDone()) QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
  QCoreApplication::processEvents();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
      .count();
}

void print(const char* name, std::vector<double> times, double limit) {
  std::sort(times.begin(), times.end());
  // On a machine that has other things to do the best time tells most.
  std::printf("%-22s %7.1f %7.1f %7.1f  %5.0f%s\n", name, times.front(), times[times.size() / 2],
              times.back(), limit, times.front() > limit ? "  TOO SLOW" : "");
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
  PageParts parts = context.parts();
  const std::vector<std::string> folder = {"--user-data", user.path()};
  parts.schemeTool = std::make_shared<ProcessHelperTool>(helpers + "/kolva-scheme", folder);
  parts.skinTool = std::make_shared<ProcessHelperTool>(helpers + "/kolva-skin", folder);
  parts.schemes = std::make_shared<SchemeController>(SchemeController::Parts{
      parts.model, parts.schemeTool, parts.staging,
      std::make_shared<SchemeCatalog>(SchemeCatalog::Parts{parts.schemeTool, parts.folder, ""}),
      [](const std::string&) { return true; }});
  parts.skins = std::make_shared<SkinController>(
      SkinController::Parts{parts.model, parts.skinTool, parts.staging, parts.folder,
                            [](const std::string&) { return true; }, [] { return false; }});
  context.open();
  while (parts.model->loadState() != ConfigModel::LoadState::ready) QTest::qWait(1);
  parts.model->set(ConfigKey("engine.input_style"), "shuangpin");

  std::vector<double> skins, schemes, keyboards;
  for (int i = 0; i < rounds; ++i) {
    parts.router->select(SettingsPage::general);
    SettingsWindow window(parts);
    window.resize(980, 900);
    window.show();
    auto* picture = window.findChild<KeyboardPicture*>();
    // The layouts differ in what they say of the key for "ing".
    for (const char* scheme : {"microsoft_shuangpin", "ziranma_shuangpin", "xiaohe_shuangpin"}) {
      const QString before = picture->accessibleDescription();
      keyboards.push_back(
          measure([&] { parts.model->set(ConfigKey("engine.shuangpin_scheme"), scheme); },
                  [&] { return picture->accessibleDescription() != before; }));
    }
    schemes.push_back(measure([&] { parts.schemes->open(SchemeKind::shuangpin); },
                              [&] {
                                auto* list = window.findChild<SchemeListView*>();
                                return list && list->count() > packages;
                              }));
    parts.schemes->close();
    skins.push_back(measure([&] { parts.router->select(SettingsPage::skin); },
                            [&] {
                              auto* list = window.findChild<SkinListView*>();
                              return list && list->count() > packages;
                            }));
  }
  std::printf("%-22s %7s %7s %7s  %s\n", "milliseconds", "best", "median", "worst", "limit");
  print("list of 50 skins", skins, 300);
  print("list of 50 schemes", schemes, 300);
  print("another keyboard", keyboards, 100);
  return 0;
}
