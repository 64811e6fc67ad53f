/*
 * Starts the settings program: prepares the environment, builds the delegate with its context,
 * leaves if another instance runs, then shows the window and runs the event loop. Closing the
 * window asks the delegate, which agrees at once or answers later through replyToTerminate; an end
 * asked for from outside goes through quit instead. The environment must be set before
 * QApplication is built, since Qt reads it there.
 */
#include <QtWidgets/QApplication>
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <ctime>

#include "KolvaSettings/app/app_delegate.h"
#include "KolvaSettings/app/selftest/selftest.h"
#include "KolvaSettings/app/single_window.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/appearance.h"
#include "desktop/event_loop.h"
#include "platform/crash_report.h"

using namespace kolva;
using namespace kolva::settings;

namespace {

// A variable that is set but empty counts as not set.
bool isSet(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

// When the desktop's session ends, or somebody ends the program from outside.
Task<void> quit(std::shared_ptr<ModelsController> models, std::shared_ptr<ConfigModel> model) {
  // The coroutine's own shared pointers keep both objects alive across the wait.
  auto leaving = models->cancelImport();
  co_await leaving;
  // False means nobody will call back, so the program quits here. The callback ignores whether
  // saving worked: nothing brings the window back on this path.
  if (!model->finishBeforeQuit([](bool) { QApplication::quit(); })) QApplication::quit();
}

}  // namespace

int main(int argc, char** argv) {
  // Writing to a pipe whose reader is gone then fails with EPIPE instead of killing the process.
  std::signal(SIGPIPE, SIG_IGN);
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  if (std::find(arguments.begin(), arguments.end(), "--selftest") != arguments.end()) {
    return SelfTest::start(argc, argv);
  }
  // People type Chinese into this window as well.
  if (!isSet("QT_IM_MODULE")) setenv("QT_IM_MODULE", "ibus", 1);
  // With no display to connect to, Qt would abort while QApplication is built.
  if (!isSet("QT_QPA_PLATFORM") && !isSet("DISPLAY") && !isSet("WAYLAND_DISPLAY")) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
  }
  QApplication application(argc, argv);
  QApplication::setQuitOnLastWindowClosed(false);
  desktop::serveMainQueue();

  AppDelegate delegate(arguments);
  AppContext& context = delegate.context();
  platform::write_crash_reports(context.identifier(), context.parts().version);
  const auto& model = context.parts().model;

  std::unique_ptr<SettingsWindow> window;
  SingleWindow single(context.identifier(), [&] {
    // The window is built further down and is null until then. A pending termination is called off
    // first, or the program could quit under the window just shown.
    if (!window) return;
    delegate.cancelTermination();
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
    // Without a window the look is applied even if it seems unchanged, so the first call takes
    // effect. Later only a real change does.
    if (window && dark == look::isDark()) return;
    look::apply(application, dark);
    if (window) window->refresh();
  };
  appearance = std::make_unique<desktop::Appearance>(dress);
  dress();

  // Closing waits for the last edit. When that can't be saved the window comes back and
  // says so; closing it again then ends the program.
  delegate.replyToTerminate = [&window](bool saveFailed) {
    if (saveFailed) {
      window->show();
    } else {
      QApplication::quit();
    }
  };
  const auto closing = [&] {
    if (delegate.shouldTerminate() == AppDelegate::Termination::now) {
      QApplication::quit();
      return true;
    }
    // The answer is still to come: replyToTerminate shows the window again or quits.
    window->hide();
    return false;
  };
  window = std::make_unique<SettingsWindow>(context.parts(), closing);
  const Subscription following = model->subscribe(dress);

  desktop::onEndRequest([&context] { quit(context.parts().models, context.parts().model); });

  start_worker(
      [staging = &context.staging(), now = std::time(nullptr)] { staging->removeStale(now); });
  window->show();
  context.open();
  const int status = QApplication::exec();
  context.staging().discardAll();
  // The window goes before the subscription and the appearance, whose dress then finds no window
  // to refresh.
  window.reset();
  return status;
}
