#include "service/plugins/host.h"

#include <algorithm>

#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/plugin_barrier.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {

HostOptions HostOptions::for_user() {
  HostOptions options;
  const std::string local = user_data_path("local/");
  kolva::platform::create_directories(user_data_path("local"));
  options.plugins_dir = user_data_path("plugins");
  options.consent_file = local + "plugin_consent.json";
  options.status_file = local + "plugin_status.json";
  options.data_dir = local + "plugin-data";
  return options;
}

std::string chosen_in(const Config::PluginsConfig& config, Capability capability) {
  const std::string* ids[] = {&config.next, &config.rank, &config.compose, &config.translate,
                              &config.voice};
  const std::string& id = *ids[at(capability)];
  return config.enable && valid_plugin_id(id) ? id : "";
}

void WakeEvent::set() {
  {
    std::lock_guard lock(mutex_);
    signalled_ = true;
  }
  changed_.notify_one();
}

void WakeEvent::wait_until(Time deadline) {
  std::unique_lock lock(mutex_);
  const auto signalled = [this] { return signalled_; };
  if (deadline == kNever) {
    changed_.wait(lock, signalled);
  } else {
    changed_.wait_until(lock, deadline, signalled);
  }
  signalled_ = false;
}

Host::Host(HostOptions options) : impl_(std::make_unique<Impl>(std::move(options))) {}
Host::~Host() { stop(); }

bool Host::configure(const Config::PluginsConfig& config) {
  Impl& impl = *impl_;
  Config::PluginsConfig next = config;
  next.enable = config.enable && impl.options.allow_plugins &&
                (!impl.options.guard_program.empty() ||
                 kolva::platform::plugin_barrier() == kolva::platform::PluginBarrier::none);
  {
    std::lock_guard lock(impl.mutex);
    const auto choice = [](const Config::PluginsConfig& c) {
      return std::tie(c.enable, c.next, c.rank, c.compose, c.translate, c.voice, c.generation);
    };
    if (impl.stopped || (impl.configured && choice(next) == choice(impl.wanted))) return false;
    impl.wanted = next;
    impl.mail.config = next;
    impl.configured = true;
    ++impl.epoch;
    bool any = false;
    for (const Capability capability : kAllCapabilities) {
      const bool selected = !chosen_in(next, capability).empty();
      impl.usable[at(capability)] = selected && capability != Capability::voice;
      any = any || selected;
    }
    impl.ready = {};
    impl.compose_generates = false;
    impl.voice_manifest.reset();
    if (!impl.thread_running) {
      if (!any) return true;
      impl.thread = std::thread([&impl] { impl.run(); });
      impl.thread_running = true;
    }
  }
  impl.wake.set();
  return true;
}

void Host::set_context_caps(const Config::ContextConfig& context) {
  std::lock_guard lock(impl_->mutex);
  impl_->context_caps = {std::max(context.next, 0), std::max(context.rank, 0),
                         std::max(context.compose, 0), std::max(context.translate, 0)};
}

void Host::stop() {
  Impl& impl = *impl_;
  std::lock_guard one_at_a_time(impl.stop_mutex);
  {
    std::lock_guard lock(impl.mutex);
    impl.stopped = true;
    impl.usable = {};
    impl.ready = {};
  }
  impl.wake.set();
  if (impl.thread.joinable() && impl.thread_id != std::this_thread::get_id()) impl.thread.join();
}

bool Host::selected(Capability capability) const {
  std::lock_guard lock(impl_->mutex);
  return !impl_->stopped && !chosen_in(impl_->wanted, capability).empty();
}

bool Host::usable(Capability capability) const {
  std::lock_guard lock(impl_->mutex);
  return impl_->usable[at(capability)];
}

bool Host::ready(Capability capability) const {
  std::lock_guard lock(impl_->mutex);
  return impl_->ready[at(capability)];
}

bool Host::generates(Capability capability) const {
  std::lock_guard lock(impl_->mutex);
  return capability == Capability::compose && impl_->usable[at(capability)] &&
         impl_->compose_generates;
}

std::string Host::identity(Capability capability) const {
  std::lock_guard lock(impl_->mutex);
  const std::string id = chosen_in(impl_->wanted, capability);
  return id.empty() ? "" : id + "#" + std::to_string(impl_->wanted.generation);
}

void Host::start(Capability capability) {
  {
    std::lock_guard lock(impl_->mutex);
    if (!impl_->usable[at(capability)] || impl_->ready[at(capability)] || !impl_->thread_running) {
      return;
    }
    impl_->mail.start_requested[at(capability)] = true;
  }
  impl_->wake.set();
}

uint64_t Host::epoch() const {
  std::lock_guard lock(impl_->mutex);
  return impl_->epoch;
}

std::string Host::status_json() const {
  std::lock_guard lock(impl_->mutex);
  return impl_->status_json;
}

bool Host::has_process(const std::string& id) const {
  std::lock_guard lock(impl_->mutex);
  if (impl_->processes.contains(id)) return true;
  return !impl_->stopped && !id.empty() &&
         std::any_of(kAllCapabilities.begin(), kAllCapabilities.end(), [&](Capability capability) {
           return chosen_in(impl_->applied, capability) == id;
         });
}

}  // namespace mivora::plugin
