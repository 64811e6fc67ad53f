/*
 * Builds the running input method from the engine's host, the shared environment and the
 * controller, and takes it down in an order that lets each part still use what it needs. The
 * host's callbacks are set before the host starts, and the bus starts last, when there is a
 * controller to take its events. Settings then flow from the host into the environment, and bus
 * events into the controller.
 */
#include "KolvaIME/delegate/app_delegate.h"

#include <utility>

#include "KolvaIME/app/log.h"
#include "KolvaIME/app/start_failure.h"
#include "platform/system_facts.h"

namespace kolva {

AppDelegate::AppDelegate(ProductIdentity identity, LaunchOptions options)
    : identity_(std::move(identity)),
      options_(std::move(options)),
      host_(identity_, options_.dataDirectory) {}

AppDelegate::~AppDelegate() { terminate(); }

// Wraps the onStarted that the host has at this moment, so it must be called after that one is
// set; a later assignment would cut the reporter off. Both callbacks share one reporter, which
// lives as long as they do.
void AppDelegate::reportStartFailures(
    ServiceHost& host, const std::string& title,
    std::function<void(const std::string& title, const std::string& message)> show) {
  const auto reporter =
      std::make_shared<StartFailureReporter>([title, show](const StartFailure& failure) {
        show(title, failure.message(platform::user_interface_is_chinese()));
      });
  host.onStartFailed = [reporter](const StartFailure& failure) { reporter->failed(failure); };
  host.onStarted = [reporter, before = std::exchange(host.onStarted, {})] {
    reporter->started();
    if (before) before();
  };
}

void AppDelegate::launch() {
  host_.controlChannel = options_.controlChannel;
  host_.voiceDevices = options_.voiceDevices;
  host_.setSystemIsLight(options_.systemIsLight);
  environment_ = std::make_unique<AppEnvironment>(
      identity_,
      EnvironmentParts{
          .host = &host_,
          .window = options_.window,
          .indicator = options_.indicator,
          .modifierState =
              [bus = options_.bus] { return bus ? bus->modifiers() : ModifierFlags::none; },
          .applicationCommand = options_.applicationCommand,
      });
  AppEnvironment* environment = environment_.get();
  host_.onSettingsChange = [environment](const std::string& runtimeJSON) {
    environment->applyRuntimeConfig(runtimeJSON);
  };
  host_.onStarted = [environment] { environment->loadConfiguration(); };
  host_.onPluginQuestion = [this](const kvb::KVBPluginQuestion& question,
                                  std::function<void(bool)> answer) {
    pluginConfirmation_.ask(pluginQuestionText(question), std::move(answer));
  };
  host_.onPluginQuestionWithdrawn = [this] { pluginConfirmation_.withdraw(); };
  if (options_.showStartFailure) {
    reportStartFailures(host_, identity_.displayName, options_.showStartFailure);
  }
  host_.onRetryFailed = [environment] { environment->registry().startFailureReported = false; };
  host_.start();
  isRunning_ = true;

  controller_ = std::make_unique<InputController>(*environment_);
  if (options_.bus) {
    InputBusEvents events = controller_->events();
    // Handlers have to be added here, before the events are moved into the bus.
    if (options_.busEvents) options_.busEvents(events);
    options_.bus->start(std::move(events));
  }
  Log::info("the input method is up");
}

void AppDelegate::terminate() {
  // Does nothing without a launch or the second time, so the destructor may follow an explicit
  // call.
  if (!std::exchange(isRunning_, false)) return;
  // Goes first, so that closing the adapters cannot reach the menu any more.
  environment_->statusMayHaveChanged = {};
  environment_->closeAllAdapters();
  if (options_.bus) options_.bus->stop();
  // The controller's destructor closes its fields' adapters once more and uses the environment,
  // which must still be there.
  controller_.reset();
  pluginConfirmation_.withdraw();
  host_.stop();
}

}  // namespace kolva
