// Plugins that crash, hang or are no longer wanted.

#include <unistd.h>

#include <algorithm>

#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "service/plugins/consents.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {
namespace {

constexpr const char* kStopsAtReload = "; it stops at the next reload and is not started again";

std::string seconds(int64_t ms) { return std::to_string((ms + 999) / 1000); }

// How many there are in the window, this one included.
size_t count_in_window(std::deque<Time>* times, Time now, int64_t window_ms) {
  times->push_back(now);
  while (now - times->front() > std::chrono::milliseconds(window_ms)) times->pop_front();
  return times->size();
}

}  // namespace

void Host::Impl::handle_exit(const std::string& id) {
  Plugin& plugin = plugins[id];
  if (!plugin.process || !plugin.process->exited()) return;
  if (plugin.state == PluginState::stopping) return become_idle(id, plugin);
  failed(id, plugin,
         "the program exited (code " + std::to_string(plugin.process->exit_code()) + ")");
}

void Host::Impl::check_timers() {
  const Time now = Clock::now();
  for (const Capability capability : kAllCapabilities) {
    const auto& flight = flights[at(capability)];
    if (flight && flight->deadline <= now) abandon_flight(capability, Status::timed_out);
  }
  std::optional<Job>& voice = slots[at(Capability::voice)];
  if (voice && voice->send_by <= now) finish(voice, Status::expired, Cause::none);
  if (stream && !stream->begun() && stream->job.send_by <= now) {
    end_stream({Status::expired});
  } else if (stream && stream->begun() && stream->deadline <= now) {
    abandon_stream({Status::timed_out}, true);
  }
  check_zombies(now);
  for (auto& [id, plugin] : plugins) check_plugin_timers(id, plugin, now);
}

void Host::Impl::check_zombies(Time now) {
  const auto expired = [now](const Zombie& zombie) { return zombie.deadline <= now; };
  std::vector<Zombie> late;
  std::copy_if(zombies.begin(), zombies.end(), std::back_inserter(late), expired);
  for (const Zombie& zombie : late) {
    Plugin& plugin = plugins[zombie.plugin];
    if (plugin.process && plugin.serial == zombie.serial) {
      timeout_restart(zombie.plugin, plugin,
                      std::string(capability_name(zombie.capability)) +
                          ": a cancelled request was not answered in time; restarted");
    }
  }
  std::erase_if(zombies, expired);
}

void Host::Impl::check_plugin_timers(const std::string& id, Plugin& plugin, Time now) {
  if (plugin.state == PluginState::stopping && plugin.deadline <= now) {
    become_idle(id, plugin);
  } else if (plugin.state == PluginState::starting && plugin.deadline <= now) {
    failed(id, plugin, "did not start within " + seconds(options.start_timeout_ms) + " s");
  } else if (plugin.state == PluginState::running && ready_deadline(id, plugin) <= now) {
    const bool is_wanted =
        std::any_of(kAllCapabilities.begin(), kAllCapabilities.end(), [&](Capability capability) {
          return slots[at(capability)] && chosen_for(capability) == id;
        });
    if (has_endless_flight(id)) {
      failed(id, plugin, "no answer within " + seconds(options.answer_timeout_ms) + " s");
    } else if (!is_wanted) {
      stop_gracefully(id, plugin);
    }
  }
}

void Host::Impl::drop_process(const std::string& id, Plugin& plugin) {
  plugin.process.reset();
  std::erase_if(zombies, [&](const Zombie& zombie) { return zombie.plugin == id; });
  clear_voice_tmp(id);
  plugin.consent_withdrawn = false;
}

// After a stop that was asked for.
void Host::Impl::become_idle(const std::string& id, Plugin& plugin) {
  drop_process(id, plugin);
  plugin.state = PluginState::idle;
  if (chosen(id)) evaluate(id, plugin);
}

void Host::Impl::failed(const std::string& id, Plugin& plugin, const std::string& reason) {
  drop_process(id, plugin);
  end_work_of(id);
  const Time now = Clock::now();
  const size_t count = count_in_window(&plugin.failures, now, options.failure_window_ms);
  if (count >= static_cast<size_t>(std::max(options.max_failures, 1))) {
    plugin.state = PluginState::disabled;
    plugin.last_error =
        reason + "; stopped after " + std::to_string(count) + " failures, reload to try again";
  } else {
    const auto& delays = options.restart_delays_ms;
    plugin.state = PluginState::restarting;
    plugin.last_error = reason;
    plugin.restart_at =
        delays.empty() ? now : later(now, delays[std::min(count, delays.size()) - 1]);
  }
  fail_work_of(id);
}

// Like a failure, but counted apart: the plugin runs, it only doesn't answer.
void Host::Impl::timeout_restart(const std::string& id, Plugin& plugin, const std::string& reason) {
  drop_process(id, plugin);
  end_work_of(id);
  const Time now = Clock::now();
  plugin.timeouts_in_row = {};
  const size_t count = count_in_window(&plugin.timeout_restarts, now, options.failure_window_ms);
  if (count >= static_cast<size_t>(std::max(options.max_timeout_restarts, 1))) {
    plugin.state = PluginState::disabled;
    plugin.last_error = reason + "; stopped after " + std::to_string(count) +
                        " restarts without an answer, reload to try again";
  } else {
    const auto& delays = options.restart_delays_ms;
    plugin.state = PluginState::restarting;
    plugin.last_error = reason;
    plugin.restart_at = delays.empty() ? now : later(now, delays.front());
  }
  fail_work_of(id);
}

void Host::Impl::end_work_of(const std::string& id) {
  if (stream && stream->begun() && stream->plugin == id) {
    end_stream({Status::error, Cause::restarted});
  }
  break_holds(id, Cause::restarted);
}

void Host::Impl::fail_work_of(const std::string& id) {
  fail_flights(id, Status::error, Cause::restarted);
  for (const Capability capability : kAllCapabilities) {
    if (chosen_for(capability) == id) {
      finish(slots[at(capability)], Status::unavailable, Cause::restarted);
    }
  }
}

void Host::Impl::stop_gracefully(const std::string& id, Plugin& plugin) {
  if (plugin.is_up()) {
    plugin.process->write(notification_line("shutdown", nullptr));
    plugin.process->close_input();
    plugin.state = PluginState::stopping;
    plugin.deadline = later(Clock::now(), options.stop_grace_ms);
  }
  fail_flights(id, Status::unavailable, Cause::not_chosen);
  if (stream && stream->begun() && stream->plugin == id) {
    end_stream({Status::unavailable, Cause::not_chosen});
  }
}

void Host::Impl::restart_if_capabilities_changed(const std::string& id, Plugin& plugin) {
  if (!plugin.is_up()) return;
  const bool changed =
      std::any_of(kAllCapabilities.begin(), kAllCapabilities.end(), [&](Capability capability) {
        const size_t i = at(capability);
        const bool wanted =
            chosen_for(capability) == id && plugin.declares[i] && !plugin.withheld[i];
        return wanted != plugin.offered[i];
      });
  if (changed) stop_gracefully(id, plugin);
}

// The user may have acknowledged the voice plugin, or taken that back.
void Host::Impl::refresh_offers(const std::string& id, Plugin& plugin) {
  if (plugin.consent_hash.empty() || !plugin.voice_mode_accepted) return;
  const bool acknowledged = voice_acknowledged(options.consent_file, id, plugin.consent_hash);
  const bool wanted = chosen_for(Capability::voice) == id;
  plugin.needs_voice_ack = wanted && !acknowledged;
  bool& declares = plugin.declares[at(Capability::voice)];
  if (declares == acknowledged) return;
  declares = acknowledged;
  if (acknowledged && plugin.last_error.starts_with(kNotAcknowledged)) plugin.last_error.clear();
  if (!acknowledged && wanted) plugin.last_error = std::string(kNotAcknowledged) + "voice";
  restart_if_capabilities_changed(id, plugin);
}

void Host::Impl::check_consent() {
  const bool any =
      !holds.empty() || std::any_of(plugins.begin(), plugins.end(), [this](const auto& entry) {
        return entry.second.is_up() || (entry.second.needs_voice_ack && chosen(entry.first));
      });
  const Time now = Clock::now();
  if (!any || now < next_consent_check) return;
  next_consent_check = later(now, options.consent_check_interval_ms);
  kolva::platform::FileInfo info;
  const bool exists = kolva::platform::get_file_info(options.consent_file, &info);
  const std::pair<int64_t, int64_t> stamp =
      exists ? std::pair(info.size, info.mtime_ns) : std::pair<int64_t, int64_t>(-1, 0);
  if (consent_stamp == stamp) return;
  consent_stamp = stamp;
  for (const Capability capability : kAllCapabilities) {
    const std::string id = chosen_for(capability);
    if (!id.empty()) refresh_offers(id, plugins[id]);
  }
  for (auto& [id, plugin] : plugins) {
    if (!plugin.is_up()) continue;
    std::string reason;
    const bool granted = consent_granted(options.consent_file, plugin.manifest,
                                         plugin.started_digest, nullptr, &reason);
    if (plugin.consent_withdrawn != granted) continue;
    plugin.consent_withdrawn = !granted;
    if (!granted) {
      plugin.last_error = (reason.empty() ? "consent was withdrawn" : reason) + kStopsAtReload;
    } else if (plugin.last_error.ends_with(kStopsAtReload)) {
      plugin.last_error.clear();
    }
  }
}

void Host::Impl::clear_voice_tmp(const std::string& id) const {
  const control_socket::Fd folder(options.data_dir.empty() ? -1 : open_data_folder(id, false));
  if (folder) kolva::platform::remove_beneath(folder.get(), "voice-tmp");
}

}  // namespace mivora::plugin
