/*
 * Runs the program from the choice of Qt's platform to the end of its event loop. It connects to
 * the bus, picks either its own candidate window or the one the desktop draws, and hands both to
 * the delegate, which does the rest. Changes of the status arm a timer, which builds the menu
 * afresh and sends it over the bus. The order of the local variables matters: bus and windows come
 * before the delegate, which points to them and so has to be destroyed first.
 */
#include "KolvaIME/delegate/run_application.h"

#include <QtCore/QTimer>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>
#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "KolvaIME/app/log.h"
#include "KolvaIME/bus/active_program.h"
#include "KolvaIME/bus/component.h"
#include "KolvaIME/bus/ibus_connection.h"
#include "KolvaIME/bus/lookup_table_window.h"
#include "KolvaIME/delegate/app_delegate.h"
#include "KolvaIME/delegate/bus_menu.h"
#include "KolvaIME/menu/about_panel.h"
#include "KolvaIME/menu/settings_launcher.h"
#include "KolvaIME/panel/candidate_panel.h"
#include "KolvaIME/panel/panel_candidate_window.h"
#include "KolvaIME/panel/panel_status_indicator.h"
#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/voice/voice_notices.h"
#include "KolvaIME/voice/voice_overlay.h"
#include "desktop/appearance.h"
#include "desktop/event_loop.h"
#include "desktop/notices.h"
#include "desktop/system_events.h"
#include "platform/system_facts.h"

namespace kolva {
namespace {

// A variable that is set but empty counts as not set.
bool isSet(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

// Qt ends a process that finds no display.
void choosePlatform() {
  // The person's own choice stands. A Wayland session that offers X programs a display sets
  // DISPLAY as well and so gets xcb; offscreen needs no display at all.
  if (isSet("QT_QPA_PLATFORM")) return;
  setenv("QT_QPA_PLATFORM", isSet("DISPLAY") ? "xcb" : "offscreen", 1);
}

// Our own windows would be typed into through ourselves. Programs that we start get the
// person's choice back, also when there was none.
void leaveInputMethod() {
  // The old value has to be saved before QT_IM_MODULE is overwritten below. A missing one is saved
  // as an empty string.
  const char* module = std::getenv("QT_IM_MODULE");
  setenv("KOLVA_QT_IM_MODULE", module ? module : "", 1);
  // Qt's own compose module handles dead keys and compose sequences within the process and asks no
  // input method.
  setenv("QT_IM_MODULE", "compose", 1);
}

// Under Wayland no program may place a window. KOLVA_CANDIDATES forces either.
bool desktopDrawsCandidates() {
  // If set, any value but "desktop" means our own windows, even an empty one. If not, the desktop
  // draws under Wayland and where there is no X display.
  const char* forced = std::getenv("KOLVA_CANDIDATES");
  if (forced) return std::string_view(forced) == "desktop";
  return isSet("WAYLAND_DISPLAY") || !isSet("DISPLAY");
}

// Screen pixels, as programs report their carets, to the application's points.
Rect fromPixels(const Rect& pixels) {
  for (const QScreen* screen : QGuiApplication::screens()) {
    // Qt leaves a screen's corner where it is and scales its size.
    const QRectF frame = screen->geometry();
    // For example, a screen at x 1920 that is 1280 points wide with a scale of 2 covers the pixels
    // from 1920 to 4480. A caret at pixel 2920 lies 1000 pixels in, so it comes out at 1920 + 1000
    // / 2 = 2420 points.
    const double scale = screen->devicePixelRatio();
    const QRectF whole(frame.topLeft(), frame.size() * scale);
    // The caret's corner alone picks the screen; its size plays no part.
    if (!whole.contains(pixels.x, pixels.y)) continue;
    return fromQtScreen({frame.x() + (pixels.x - frame.x()) / scale,
                         frame.y() + (pixels.y - frame.y()) / scale, pixels.width / scale,
                         pixels.height / scale});
  }
  // A caret outside all screens keeps its numbers, as there is no scale to go by.
  return fromQtScreen({pixels.x, pixels.y, pixels.width, pixels.height});
}

// Where the desktop draws the candidates, the start waits for none of this.
struct OwnWindows {
  OwnWindows() {
    panel.skinCrashGuard = {kvb::KVBService::beginSkinImageUse, kvb::KVBService::endSkinImageUse};
  }

  // Empty until the launch is over, hence the check before the call.
  std::function<void()> appearanceChanged;
  // Changes come through the event loop: the panel is there by then.
  const desktop::Appearance appearance{[this] {
    panel.desktopChanged();
    if (appearanceChanged) appearanceChanged();
  }};
  // Comes after the appearance that its callbacks read, and before the window and the indicator,
  // which are built on it. Members are destroyed the other way round, so this order has to stay.
  CandidatePanel panel{
      {.isDark = [this] { return appearance.isDark(); },
       .displayOptions =
           [this] { return DisplayOptions{.increaseContrast = appearance.hasMoreContrast()}; }}};
  PanelCandidateWindow window{panel};
  PanelStatusIndicator indicator{[this] { return panel.readableLook(); }};
};

std::unique_ptr<InputBus> connectToDesktop(int argc, char** argv) {
  const auto has = [&](std::string_view argument) {
    return std::any_of(argv + 1, argv + argc, [&](const char* a) { return argument == a; });
  };
  const bool isStartedByBus = has(component::startedByBus);
  // Started by hand, the program selects itself as the input method; started by the bus, it does
  // so only if the command line asks for it.
  return std::make_unique<IBusConnection>(IBusConnection::Options{
      .isStartedByBus = isStartedByBus,
      .selects = !isStartedByBus || has(component::select),
      .toScreen = fromPixels,
      .activeProgram = activeProgram,
      // Told while we start, too, when there is no event loop yet to be ended.
      .superfluous =
          [] { QMetaObject::invokeMethod(qApp, &QApplication::quit, Qt::QueuedConnection); },
  });
}

}  // namespace

int runApplication(const ProductIdentity& identity, int argc, char** argv,
                   const ApplicationParts& parts) {
  // Both change the environment, so they run before QApplication, which reads these variables as
  // it is built, and before other threads could read them.
  choosePlatform();
  leaveInputMethod();
  QApplication application(argc, argv);
  // Otherwise Qt would end the input method when its last visible window, such as the About panel,
  // is closed.
  QApplication::setQuitOnLastWindowClosed(false);

  desktop::serveMainQueue();
  desktop::onEndRequest(&QApplication::quit);

  // A bus that the caller brings stays the caller's. Our own is held here, above everything that
  // refers to it, so that it goes last.
  const std::unique_ptr<InputBus> desktopBus = parts.bus ? nullptr : connectToDesktop(argc, argv);
  InputBus& bus = parts.bus ? *parts.bus : *desktopBus;
  LookupTableWindow table(bus);
  NoStatusIndicator noIndicator;
  // Stays empty where the desktop draws the candidates. Whether it is filled decides everywhere
  // below between our own windows and the desktop's means.
  std::optional<OwnWindows> own;
  if (!desktopDrawsCandidates()) own.emplace();
  const auto showFailure = [](const std::string& title, const std::string& message) {
    desktop::showNotice(title, message,
                        [] { Log::error("the notice of the failed start was not shown"); });
  };
  // The voice callbacks are handed to the delegate's constructor, so they cannot count on a
  // delegate; null tells them that there is none yet.
  AppDelegate* running = nullptr;
  std::string voiceSymbol;
  const auto makeVoiceUi = [&]() -> std::unique_ptr<mivora::VoiceUi> {
    const bool chinese = platform::user_interface_is_chinese();
    if (own) {
      return makeVoiceOverlay(
          {.isDark = [&own] { return own->appearance.isDark(); }, .prefersChinese = chinese});
    }
    return makeVoiceNotices({
        .showSymbol =
            [&](const std::string& symbol) {
              // The symbol is stored in any case, so one that comes too early still shows in the
              // first menu. A repeated symbol asks for no new menu.
              if (std::exchange(voiceSymbol, symbol) == symbol || !running) return;
              if (const auto& changed = running->environment().statusMayHaveChanged) changed();
            },
        .showNotice =
            [&identity](const std::string& message) {
              desktop::showBriefNotice(identity.displayName, message);
            },
        .prefersChinese = chinese,
    });
  };
  // Answers no when there is no delegate or no field has the focus.
  const auto isPasswordTyped = [&running] {
    const auto adapter = running ? running->activeAdapter() : nullptr;
    return adapter && adapter->isInPasswordField();
  };
  // The command callback refers to the delegate within its own initializer. That holds because it
  // is first called through the environment, which launch creates.
  AppDelegate delegate(
      identity,
      {
          .dataDirectory = parts.dataDirectory,
          .controlChannel = identity.controlChannel.value_or(""),
          .voiceDevices = std::make_shared<kvb::KVBVoiceDevices>(
              mivora::VoiceEnvironment{.make_ui = makeVoiceUi, .secure_input = isPasswordTyped}),
          .bus = &bus,
          .window = own ? static_cast<ConfigurableCandidateWindow*>(&own->window) : &table,
          .indicator = own ? static_cast<StatusIndicator*>(&own->indicator) : &noIndicator,
          .systemIsLight = !own || !own->appearance.isDark(),
          .showStartFailure = showFailure,
          .applicationCommand =
              [&](MenuCommand command) {
                if (command == MenuCommand::exit) return QApplication::quit();
                if (command == MenuCommand::settings) {
                  openSettings(identity);
                } else if (command == MenuCommand::about) {
                  ServiceHost& host = delegate.environment().host();
                  const auto status = host.currentStatus();
                  showAboutPanel(identity, status ? host.summary(*status) : "");
                }
              },
          .busEvents =
              [&](InputBusEvents& events) {
                // Clicks in the desktop's candidate window come back over the bus, and the table
                // that filled the window takes them.
                events.candidateClicked = [&](int index) { table.candidateClicked(index); };
                events.pageRequested = [&](bool forward) { table.pageRequested(forward); };
              },
      });
  // Set before the launch, as the engine may call for voice while it starts. By then launch has
  // made the environment, which the symbol callback uses unchecked.
  running = &delegate;
  delegate.launch();
  if (own) {
    // Uses the environment, so it is set after the launch. The state at the start was already
    // given as systemIsLight.
    own->appearanceChanged = [&] {
      delegate.environment().host().setSystemIsLight(!own->appearance.isDark());
    };
  }

  // Many changes in one turn of the event loop show the menu once.
  QTimer menu;
  menu.setSingleShot(true);
  QObject::connect(&menu, &QTimer::timeout, [&] {
    // Built when the timer fires, not when the change is told, so it shows the latest state.
    BusMenu shown = currentMenu(delegate.environment());
    // While there is a voice symbol it replaces the mode's face; tooltip and entries stay.
    if (!voiceSymbol.empty()) shown.face = voiceSymbol;
    bus.setMenu(shown);
  });
  // Changes told during the launch found no callback here, so the first menu is asked for by hand
  // on the next line.
  delegate.environment().statusMayHaveChanged = [&menu] { menu.start(0); };
  menu.start(0);
  const desktop::SystemEvents systemEvents([&](desktop::SystemEvent event) {
    using enum desktop::SystemEvent;
    // Sleep and a switch to another user are treated alike: the active field hears that the screen
    // is away. Other events are ignored.
    if (event == asleep || event == switchedOut) {
      delegate.environment().systemDidChange({SystemChange::Kind::screenAway});
    }
  });

  // Both calls wait for the event loop, so making room does not hold up the start, and the caller
  // hears of the launch once events are being served.
  if (own) QTimer::singleShot(0, [&own] { own->panel.makeRoomForGrid(); });
  if (parts.launched) QTimer::singleShot(0, [&] { parts.launched(delegate.environment()); });
  const int status = QApplication::exec();
  // Not left to the delegate's destructor: the menu timer is declared later and so destroyed
  // earlier, and the status callback that starts it has to be taken away while it still exists.
  delegate.terminate();
  return status;
}

}  // namespace kolva
