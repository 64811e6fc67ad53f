#include <QtWidgets/QApplication>
#include <csignal>
#include <cstdlib>
#include <ctime>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/app/single_window.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/appearance.h"
#include "desktop/event_loop.h"

using namespace kolva;
using namespace kolva::settings;

namespace {

bool isSet(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

}  // namespace

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);
  // People type Chinese into this window as well.
  if (!isSet("QT_IM_MODULE")) setenv("QT_IM_MODULE", "ibus", 1);
  if (!isSet("QT_QPA_PLATFORM") && !isSet("DISPLAY") && !isSet("WAYLAND_DISPLAY")) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
  }
  QApplication application(argc, argv);
  QApplication::setQuitOnLastWindowClosed(false);
  desktop::serveMainQueue();

  AppContext context(std::vector<std::string>(argv + 1, argv + argc));
  const auto& model = context.parts().model;

  std::unique_ptr<SettingsWindow> window;
  SingleWindow single(context.identifier(), [&window] {
    if (!window) return;
    window->show();
    window->raise();
    window->activateWindow();
  });
  if (single.isElsewhere()) return 0;

  std::unique_ptr<desktop::Appearance> appearance;
  const auto dress = [&] {
    const WindowLook look = model->windowLook();
    const bool dark =
        look == WindowLook::dark || (look == WindowLook::system && appearance->isDark());
    if (window && dark == look::isDark()) return;
    look::apply(application, dark);
    if (window) window->refresh();
  };
  appearance = std::make_unique<desktop::Appearance>(dress);
  dress();

  // Closing waits for the last edit. When that can't be saved the window comes back and
  // says so; closing it again then ends the program.
  const auto closing = [&] {
    const bool isSaving = model->finishBeforeQuit([&window](bool failed) {
      if (failed) {
        window->show();
      } else {
        QApplication::quit();
      }
    });
    if (isSaving) {
      window->hide();
    } else {
      QApplication::quit();
    }
    return !isSaving;
  };
  window = std::make_unique<SettingsWindow>(context.parts(), closing);
  const Subscription following = model->subscribe(dress);

  desktop::onEndRequest([&model] {
    if (!model->finishBeforeQuit([](bool) { QApplication::quit(); })) QApplication::quit();
  });

  start_worker(
      [staging = &context.staging(), now = std::time(nullptr)] { staging->removeStale(now); });
  window->show();
  context.open();
  const int status = QApplication::exec();
  context.staging().discardAll();
  window.reset();
  return status;
}
