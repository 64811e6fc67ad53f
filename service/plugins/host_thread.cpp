// The turns of the host's thread.

#include <algorithm>

#include "platform/json.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {

// Repeats turns until one returns false, which turn does after shut_down. thread_id is set first,
// so it names this thread before a turn can run a callback.
void Host::Impl::run() {
  thread_id = std::this_thread::get_id();
  while (turn()) {
  }
}

// One pass: sleep until something is due, take the whole mail in one swap, then work through it in
// a fixed order. Answers are given outside the lock, so a callback may call the host's public
// methods, which take the same mutex.
bool Host::Impl::turn() {
  wait();
  // Exits are noted before the mail is taken and handled after its events, so an answer posted by
  // then is still matched to its request before handle_exit runs.
  std::vector<std::string> exited;
  for (auto& [id, plugin] : plugins) {
    if (!plugin.process || !plugin.process->exited()) continue;
    plugin.process->drain();
    exited.push_back(id);
  }
  Mail taken;
  bool last = false;
  {
    std::lock_guard lock(mutex);
    std::swap(taken, mail);
    if (taken.config) applied = *taken.config;
    last = stopped;
  }
  const Outcome cancelled{Status::cancelled};
  for (const Job& job : taken.dropped) job.on_answer(cancelled, nullptr);
  if (last) {
    for (auto& job : taken.pending) finish(job, Status::unavailable, Cause::stopping);
    finish(taken.stream_job, Status::unavailable, Cause::stopping);
    shut_down();
    return false;
  }
  if (taken.config) apply(*taken.config);
  for (const uint64_t hold : taken.released) let_go(hold);
  for (Hold& hold : taken.new_holds) adopt_hold(std::move(hold));
  // A slot keeps one waiting job for its capability. A newer job takes its place and the older one
  // is answered as cancelled; a request already in flight is left alone here.
  for (size_t i = 0; i < kCapabilities; ++i) {
    if (!taken.pending[i]) continue;
    finish(slots[i], Status::cancelled, Cause::none);
    slots[i] = std::move(taken.pending[i]);
  }
  if (taken.stream_job) {
    abandon_stream(cancelled);
    stream.emplace();
    stream->job = std::move(*taken.stream_job);
  }
  // The new jobs are in their slots by now, so a job posted and abandoned between two turns is
  // found. This also comes before the events, so giving up wins over an answer taken in the same
  // turn.
  for (const uint64_t token : taken.abandoned) abandon_token(token);
  for (const Event& event : taken.events) handle_event(event);
  for (const std::string& id : exited) handle_exit(id);
  check_timers();
  check_consent();
  if (std::any_of(holds.begin(), holds.end(), [](const Hold& hold) { return !hold.broken(); })) {
    start_for(Capability::voice);
  }
  for (const Capability capability : kAllCapabilities) {
    if (taken.start_requested[at(capability)]) start_for(capability);
    dispatch(capability);
  }
  dispatch_stream();
  update_holds();
  publish(false);
  return true;
}

// An empty slot is skipped, so callers can pass slots unchecked. The job is moved out and the slot
// emptied before the callback runs, so the callback finds the slot free.
void Host::Impl::finish(std::optional<Job>& slot, Status status, Cause cause) {
  if (!slot) return;
  const Job job = std::move(*slot);
  slot.reset();
  job.on_answer({status, cause, 0}, nullptr);
}

// Waiting

void Host::Impl::wait() {
  // The earliest of the times gathered below ends the wait. With nothing due, it lasts until wake
  // is set, as hold and release do after posting mail.
  Time deadline = next_due();
  bool watches_consents = !holds.empty();
  for (const auto& [id, plugin] : plugins) {
    if (plugin.state == PluginState::starting || plugin.state == PluginState::stopping) {
      deadline = std::min(deadline, plugin.deadline);
    } else if (plugin.state == PluginState::running) {
      deadline = std::min(deadline, ready_deadline(id, plugin));
    }
    watches_consents = watches_consents || plugin.is_up() || (plugin.needs_voice_ack && chosen(id));
  }
  if (publish_pending) {
    deadline = std::min(deadline, later(last_publish, options.publish_interval_ms));
  }
  if (watches_consents) deadline = std::min(deadline, next_consent_check);
  wake.wait_until(deadline);
}

Time Host::Impl::next_due() const {
  Time due = kNever;
  for (const auto& flight : flights) {
    if (flight) due = std::min(due, flight->deadline);
  }
  for (const Zombie& zombie : zombies) due = std::min(due, zombie.deadline);
  if (const auto& voice = slots[at(Capability::voice)]) due = std::min(due, voice->send_by);
  if (stream) due = std::min(due, stream->begun() ? stream->deadline : stream->job.send_by);
  for (const Hold& hold : holds) {
    due = std::min(due, hold.expires);
    const auto plugin = plugins.find(hold.plugin);
    // restart_at ends the wait when an unbroken hold needs the plugin; without one, the restart is
    // left out of the deadline.
    if (!hold.broken() && plugin != plugins.end() &&
        plugin->second.state == PluginState::restarting) {
      due = std::min(due, plugin->second.restart_at);
    }
  }
  return due;
}

bool Host::Impl::has_endless_flight(const std::string& id) const {
  return std::any_of(flights.begin(), flights.end(), [&](const auto& flight) {
    return flight && flight->plugin == id && flight->deadline == kNever;
  });
}

// When a running plugin has been silent, or idle, for too long.
Time Host::Impl::ready_deadline(const std::string& id, const Plugin& plugin) const {
  // A flight with deadline kNever has no limit of its own, so silence is measured instead: from
  // the oldest such request or from last_heard, whichever is later. Sent at 10 s, last heard at 4
  // s and answer_timeout_ms 3000 give 13 s, so quiet before the request doesn't count.
  Time sent_at = kNever;
  for (const auto& flight : flights) {
    if (flight && flight->plugin == id && flight->deadline == kNever) {
      sent_at = std::min(sent_at, flight->sent_at);
    }
  }
  if (sent_at != kNever) {
    return later(std::max(sent_at, plugin.last_heard), options.answer_timeout_ms);
  }
  // Other flights, zombies and a begun stream have their deadlines in next_due, and a held plugin
  // has to stay up, so the idle time doesn't apply to them.
  if (owes(id) || is_held(id)) return kNever;
  return later(plugin.last_used, options.idle_timeout_ms);
}

bool Host::Impl::owes(const std::string& id) const {
  return std::any_of(flights.begin(), flights.end(),
                     [&](const auto& flight) {
                       return flight && flight->plugin == id && flight->deadline != kNever;
                     }) ||
         std::any_of(zombies.begin(), zombies.end(),
                     [&](const Zombie& zombie) { return zombie.plugin == id; }) ||
         (stream && stream->begun() && stream->plugin == id);
}

bool Host::Impl::is_held(const std::string& id) const {
  return std::any_of(holds.begin(), holds.end(),
                     [&](const Hold& hold) { return !hold.broken() && hold.plugin == id; });
}

bool Host::Impl::chosen(const std::string& id) const {
  return std::any_of(kAllCapabilities.begin(), kAllCapabilities.end(),
                     [&](Capability capability) { return chosen_for(capability) == id; });
}

// Work

void Host::Impl::apply(const Config::PluginsConfig& config) {
  const bool reload = has_current && config.generation != current.generation;
  const auto voice_serial = [this]() -> uint64_t {  // 0: it isn't up
    const auto plugin = plugins.find(chosen_for(Capability::voice));
    return plugin != plugins.end() && plugin->second.is_up() ? plugin->second.serial : 0;
  };
  // Read before plugins are stopped and compared with the serial afterwards, to tell whether the
  // same process still serves voice.
  const uint64_t voice_before = voice_serial();
  current = config;
  has_current = true;

  for (const Capability capability : kAllCapabilities) {
    const auto& flight = flights[at(capability)];
    if (flight && flight->plugin != chosen_for(capability)) {
      end_flight(capability, {Status::unavailable, Cause::not_chosen});
    }
  }
  if (stream && stream->begun() && stream->plugin != chosen_for(Capability::voice)) {
    abandon_stream({Status::unavailable, Cause::not_chosen});
  }
  for (auto& [id, plugin] : plugins) {
    // A new generation stops even the chosen plugins and clears their record of failures and
    // withheld capabilities, so one that was given up gets another chance. Otherwise just those no
    // longer chosen stop.
    if (reload || !chosen(id)) stop_gracefully(id, plugin);
    if (!reload) continue;
    plugin.last_error.clear();
    plugin.failures.clear();
    plugin.latencies.clear();
    plugin.timeout_restarts.clear();
    plugin.calls = 0;
    plugin.withheld = {};
    plugin.timeouts_in_row = {};
    plugin.failed_pages = 0;
    plugin.paused_until = {};
    if (!plugin.process) plugin.state = PluginState::idle;
  }
  for (const Capability capability : kAllCapabilities) {
    const std::string id = chosen_for(capability);
    if (id.empty()) continue;
    Plugin& plugin = plugins[id];
    if (!plugin.process) {
      evaluate(id, plugin);
    } else if (!reload) {
      refresh_offers(id, plugin);
      restart_if_capabilities_changed(id, plugin);
    }
  }
  const std::string voice = chosen_for(Capability::voice);
  // Holds can stay if voice was down before (0) or the same process still serves it. Serial 7
  // before and 7 after keeps them; 7 before and 0 after, when the plugin was stopped, breaks them.
  // A hold on a plugin that is no longer the voice choice breaks in either case.
  const bool keeps_holds = !reload && (voice_before == 0 || voice_before == voice_serial());
  for (Hold& hold : holds) {
    if (!keeps_holds || hold.plugin != voice) break_hold(hold, Cause::not_chosen);
  }
}

// Searches the stream, then the slot and flight of each capability, and stops at the first match;
// an unknown token does nothing. A job in a slot is not with the plugin, so finish is enough,
// while one in flight goes through abandon_flight because an answer may still come.
void Host::Impl::abandon_token(uint64_t token) {
  if (stream && stream->job.token == token) return abandon_stream({Status::cancelled});
  for (const Capability capability : kAllCapabilities) {
    std::optional<Job>& slot = slots[at(capability)];
    if (slot && slot->token == token) return finish(slot, Status::cancelled, Cause::none);
    const auto& flight = flights[at(capability)];
    if (flight && flight->job.token == token) return abandon_flight(capability, Status::cancelled);
  }
}

void Host::Impl::handle_event(const Event& event) {
  const auto found = plugins.find(event.plugin);
  if (found == plugins.end()) return;
  auto& [id, plugin] = *found;
  // Events of an earlier process can still be in the mail after a restart; the serial tells them
  // apart.
  if (!plugin.process || plugin.serial != event.serial) return;
  switch (event.kind) {
    case Event::Kind::not_a_message:
      plugin.last_error = "stdout had a line that is not a message (logs belong on stderr)";
      break;
    case Event::Kind::overflow:
      if (plugin.state == PluginState::stopping) {
        become_idle(id, plugin);
      } else {
        failed(id, plugin,
               "an output line over " + std::to_string(options.max_line_bytes) + " bytes");
      }
      break;
    case Event::Kind::refused:
      // Lets the reader post the next refusal. Until then it just counts them, so a noisy plugin
      // has one such event waiting at a time.
      plugin.signals->refusal_posted = false;
      break;
    case Event::Kind::flood:
      if (plugin.is_up()) {
        timeout_restart(id, plugin,
                        "voice: too many notifications for " +
                            std::to_string((options.flood_window_ms + 999) / 1000) +
                            " s; restarted");
      }
      break;
    case Event::Kind::message:
    case Event::Kind::bad_utf8:
      // Reading "id" from a const object needs the key to exist; LineReader::read posts these two
      // kinds only when it does.
      if (plugin.state != PluginState::stopping && (*event.message)["id"].is_number_integer()) {
        handle_answer(id, plugin, event);
      }
      break;
  }
}

void Host::Impl::handle_answer(const std::string& id, Plugin& plugin, const Event& event) {
  const nlohmann::json& answer = *event.message;
  const auto request = answer["id"].get<uint64_t>();
  const Time now = Clock::now();
  if (plugin.state == PluginState::starting) {
    if (request != plugin.initialize_id) return;
    const auto result = answer.find("result");
    if (event.kind == Event::Kind::bad_utf8) {
      failed(id, plugin, std::string("\"initialize\": ") + kBadUtf8);
    } else if (result == answer.end() || !result->is_object() || !result->contains("protocol") ||
               !(*result)["protocol"].is_number() || (*result)["protocol"] != 0) {
      failed(id, plugin, "\"initialize\" was not answered with protocol 0");
    } else {
      plugin.state = PluginState::running;
      plugin.last_used = plugin.last_heard = plugin.ready_since = now;
    }
    return;
  }
  for (const Capability capability : kAllCapabilities) {
    const auto& flight = flights[at(capability)];
    if (flight && flight->plugin == id && flight->id == request) {
      plugin.last_heard = now;
      return handle_flight_answer(capability, plugin, event);
    }
  }
  if (stream && stream->request != 0 && stream->request == request && stream->plugin == id &&
      stream->serial == event.serial) {
    plugin.last_heard = now;
    return stream_answer(plugin, event);
  }
  const auto zombie = std::find_if(zombies.begin(), zombies.end(), [&](const Zombie& other) {
    return other.plugin == id && other.serial == event.serial && other.id == request;
  });
  // An answer nobody waits for doesn't renew last_heard, so it can't hide that the real one is
  // overdue. A zombie's late answer does, and it ends what the plugin owes for that request.
  if (zombie == zombies.end()) return;
  zombies.erase(zombie);
  plugin.last_heard = now;
}

// Answers the open work with the cause stopping, then ends the plugins together. One deadline
// covers them all: a stop_grace_ms of 5000 is cut to 1500, and 800 stays 800.
void Host::Impl::shut_down() {
  constexpr int64_t kLongestStopMs = 1500;
  for (const Capability capability : kAllCapabilities) {
    finish(slots[at(capability)], Status::unavailable, Cause::stopping);
    end_flight(capability, {Status::unavailable, Cause::stopping});
  }
  end_stream({Status::unavailable, Cause::stopping});
  zombies.clear();
  holds.clear();
  {
    // Public calls read these under the mutex; once they are cleared, hold returns 0 and
    // hold_state gives a default status.
    std::lock_guard lock(mutex);
    hold_states.clear();
    voice_manifest.reset();
    stream_inbox.reset();
  }
  for (auto& [id, plugin] : plugins) stop_gracefully(id, plugin);
  const Time deadline = later(Clock::now(), std::min(options.stop_grace_ms, kLongestStopMs));
  const auto all_exited = [this] {
    return std::all_of(plugins.begin(), plugins.end(), [](const auto& entry) {
      return !entry.second.process || entry.second.process->exited();
    });
  };
  while (!all_exited() && Clock::now() < deadline) wake.wait_until(deadline);
  for (auto& [id, plugin] : plugins) {
    plugin.process.reset();
    if (!plugin.is_refused()) plugin.state = PluginState::idle;
  }
  publish(true);
}

}  // namespace mivora::plugin
