/*
 * Makes the input adapters and gives each the same engine, window, indicator and settings. It
 * knows them by weak references, so their owners decide how long they live. The themes are read
 * once by loadConfiguration; a later change of the settings goes through applyRuntimeConfig alone
 * and is laid over the themes already read.
 */
#include "KolvaIME/delegate/app_environment.h"

#include <algorithm>
#include <utility>

namespace kolva {

AppEnvironment::AppEnvironment(ProductIdentity identity, EnvironmentParts parts)
    : identity_(std::move(identity)),
      parts_(std::move(parts)),
      // A first start that fails speaks the person's language, too.
      settings_(parts_.host->appSettings("")) {}

template <class Action>
void AppEnvironment::forEachAdapter(Action action) {
  // Walks a copy, since an action that leads to makeAdapter or forget would change the list under
  // the loop. The lock keeps an adapter alive during its action.
  for (const auto& weak : std::vector(adapters_)) {
    if (const auto adapter = weak.lock()) action(*adapter);
  }
}

std::shared_ptr<InputAdapter> AppEnvironment::makeAdapter() {
  // An adapter may outlive the environment. Its settings callback then answers the defaults, and
  // its status callback does nothing.
  const std::weak_ptr<AppEnvironment*> weak = self_;
  auto adapter = InputAdapter::create({
      .sessionFactory = [host = parts_.host] { return host->makeSession(); },
      .engineRuns = [host = parts_.host] { return host->isRunning(); },
      .window = parts_.window,
      .indicator = parts_.indicator,
      .registry = &registry_,
      .settings =
          [weak] {
            const auto self = weak.lock();
            return self ? (*self)->settings_.adapter : AdapterSettings();
          },
      .clock = systemUptime,
      .voiceKeys = parts_.host->makeVoiceKeys(),
      .modifierState = parts_.modifierState,
  });
  adapter->imeStatusDidChange = [weak] {
    const auto self = weak.lock();
    if (self && (*self)->statusMayHaveChanged) (*self)->statusMayHaveChanged();
  };
  // A living adapter is never null, so this drops just the expired references before the list
  // grows.
  forget(nullptr);
  adapters_.push_back(adapter);
  return adapter;
}

void AppEnvironment::forget(const InputAdapter* adapter) {
  std::erase_if(adapters_, [&](const auto& weak) {
    const auto known = weak.lock();
    return !known || known.get() == adapter;
  });
}

void AppEnvironment::closeAllAdapters() {
  forEachAdapter([](InputAdapter& adapter) { adapter.close(); });
  // Owners may still hold their adapters, but later changes of the settings no longer reach them.
  adapters_.clear();
  parts_.window->hide();
  parts_.indicator->hide();
}

void AppEnvironment::loadConfiguration() {
  themes_ = loadThemeCatalog(parts_.host->dataDirectory());
  applyRuntimeConfig(parts_.host->runtimeConfigJSON());
}

void AppEnvironment::applyRuntimeConfig(const std::string& runtimeJSON) {
  // Replaced before the adapters are told, because they read the new values back through their
  // settings callback.
  settings_ = parts_.host->appSettings(runtimeJSON);
  parts_.window->configure(settings_.style, themes_.overlaid(settings_.colorSchemes));
  forEachAdapter([](InputAdapter& adapter) { adapter.settingsDidChange(); });
  if (statusMayHaveChanged) statusMayHaveChanged();
}

void AppEnvironment::systemDidChange(const SystemChange& change) {
  if (const auto adapter = registry_.active()) adapter->systemDidChange(change);
}

// Lets through the three commands that concern the whole program and drops the others, which are
// the active adapter's to perform.
void AppEnvironment::performApplicationCommand(MenuCommand command) {
  const bool isOurs = command == MenuCommand::settings || command == MenuCommand::about ||
                      command == MenuCommand::exit;
  if (isOurs && parts_.applicationCommand) parts_.applicationCommand(command);
}

}  // namespace kolva
