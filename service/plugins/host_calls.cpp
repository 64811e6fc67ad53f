// The way of a call on the host's thread: from its slot to the plugin and back.

#include <algorithm>

#include "platform/json.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {

using nlohmann::json;

namespace {

constexpr int kMostTries = 3;
constexpr size_t kKeptLatencies = 100;

std::string seconds(int64_t ms) { return std::to_string((ms + 999) / 1000); }

}  // namespace

// Whether the plugin can take a call now. Starts it, or starts it anew, when that helps.
// That may fail, and with it the call that asked.
Host::Impl::Road Host::Impl::road_to(Capability capability, const std::string& id, Plugin& plugin) {
  if (plugin.withheld[at(capability)]) return Road::not_offered;
  if (plugin.state == PluginState::idle || plugin.state == PluginState::restarting) {
    start_for(capability);
  }
  switch (plugin.state) {
    case PluginState::starting:
    case PluginState::stopping:
      return Road::wait;
    case PluginState::restarting:  // a recording can wait for the next start
      return capability == Capability::voice ? Road::wait : Road::not_running;
    case PluginState::running:
      if (plugin.offered[at(capability)]) return Road::open;
      if (!plugin.declares[at(capability)]) return Road::not_offered;
      stop_gracefully(id, plugin);
      return Road::wait;
    default:
      return Road::not_running;
  }
}

void Host::Impl::dispatch(Capability capability) {
  std::optional<Job>& slot = slots[at(capability)];
  if (!slot || flights[at(capability)]) return;
  if (capability == Capability::voice) {
    if (const auto refusal = voice_refusal(slot->hold)) {
      return finish(slot, refusal->status, refusal->cause);
    }
  }
  const std::string id = chosen_for(capability);
  if (id.empty()) return finish(slot, Status::unavailable, Cause::not_chosen);
  Plugin& plugin = plugins[id];
  if (capability == Capability::translate && Clock::now() < plugin.paused_until) {
    return finish(slot, Status::unavailable, Cause::paused);
  }
  const Road road = road_to(capability, id, plugin);
  if (road == Road::wait || !slot) return;
  if (road == Road::not_offered) return finish(slot, Status::unavailable, Cause::not_offered);
  if (road == Road::not_running) return finish(slot, Status::unavailable, Cause::not_running);

  Flight flight;
  flight.id = ++next_id;
  flight.plugin = id;
  flight.sent_at = Clock::now();
  flight.job = std::move(*slot);
  slot.reset();
  if (capability == Capability::translate) {
    int64_t& limit = flight.job.timeout_ms;
    if (limit < 1) limit = plugin.call_timeout_ms;
    limit = std::max(limit, options.min_call_timeout_ms);
    flight.deadline = later(flight.sent_at, limit);
  } else if (capability == Capability::voice) {
    flight.deadline = later(std::max(flight.job.from, flight.sent_at), flight.job.timeout_ms);
    std::lock_guard lock(mutex);
    voice_in_flight = {flight.job.token, flight.id, plugin.signals};
  }
  send(capability, plugin, flight);
  plugin.last_used = Clock::now();
  flights[at(capability)] = std::move(flight);
}

void Host::Impl::send(Capability capability, Plugin& plugin, const Flight& flight) {
  if (capability == Capability::voice) {
    plugin.process->write(R"({"jsonrpc":"2.0","id":)" + std::to_string(flight.id),
                          flight.job.params, flight.id);
  } else {
    plugin.process->write(request_line(flight.id, capability_name(capability), flight.job.params),
                          flight.id);
  }
}

void Host::Impl::handle_flight_answer(Capability capability, Plugin& plugin, const Event& event) {
  const std::string name = capability_name(capability);
  const Time now = Clock::now();
  plugin.last_used = now;
  if (event.kind == Event::Kind::bad_utf8) return handle_bad_utf8(capability, plugin);

  Flight& flight = *flights[at(capability)];
  ++plugin.calls;
  plugin.latencies.push_back(
      std::chrono::duration<double, std::milli>(now - flight.sent_at).count());
  if (plugin.latencies.size() > kKeptLatencies) plugin.latencies.pop_front();

  const json& answer = *event.message;
  const auto error = answer.find("error");
  if (error != answer.end() && !error->is_null()) {
    return end_flight(capability, read_error(capability, name, plugin, *error));
  }
  plugin.timeouts_in_row[at(capability)] = 0;
  const auto result = answer.find("result");
  const bool has_result = result != answer.end();
  if (flight.job.accepts && (!has_result || !flight.job.accepts(*result))) {
    plugin.last_error = name + ": the answer has the wrong shape";
    if (capability == Capability::translate) translate_failed(plugin);
    return end_flight(capability, {Status::error});
  }
  if (capability == Capability::translate) plugin.failed_pages = 0;
  if (!has_result || result->is_null()) return end_flight(capability, {Status::empty});
  end_flight(capability, {Status::ok}, &*result);
}

// Asks again, but not for ever.
void Host::Impl::handle_bad_utf8(Capability capability, Plugin& plugin) {
  const std::string problem = std::string(capability_name(capability)) + ": " + kBadUtf8;
  Flight& flight = *flights[at(capability)];
  if (capability == Capability::voice) {
    plugin.last_error = problem;
  } else if (flight.tries < kMostTries) {
    ++flight.tries;
    flight.id = ++next_id;
    plugin.last_error = problem + "; sent again";
    return send(capability, plugin, flight);
  } else {
    plugin.last_error =
        problem + " " + std::to_string(kMostTries) + " times; the request was given up";
    if (capability == Capability::translate) translate_failed(plugin);
  }
  end_flight(capability, {Status::error});
}

// `method` names the call in the plugin's last error.
Outcome Host::Impl::read_error(Capability capability, const std::string& method, Plugin& plugin,
                               const json& error) {
  int32_t code = 0;
  if (error.is_object() && error.contains("code") && error["code"].is_number_integer()) {
    code = static_cast<int32_t>(error["code"].get<int64_t>());
  }
  if (code != kRequestCancelled) plugin.timeouts_in_row[at(capability)] = 0;
  if (code == kMethodNotFound) {
    plugin.withheld[at(capability)] = true;
    plugin.last_error = method + ": method not found";
    return {Status::unavailable, Cause::not_offered, code};
  }
  plugin.last_error = method + ": error " + std::to_string(code);
  if (capability == Capability::translate) translate_failed(plugin);
  return {Status::error, Cause::none, code};
}

void Host::Impl::end_flight(Capability capability, const Outcome& outcome, const json* result) {
  std::optional<Flight>& slot = flights[at(capability)];
  if (!slot) return;
  const Flight flight = std::move(*slot);
  slot.reset();
  {
    std::lock_guard lock(mutex);
    if (voice_in_flight && voice_in_flight->token == flight.job.token) voice_in_flight.reset();
  }
  flight.job.on_answer(outcome, result);
}

void Host::Impl::fail_flights(const std::string& id, Status status, Cause cause) {
  for (const Capability capability : kAllCapabilities) {
    const auto& flight = flights[at(capability)];
    if (flight && flight->plugin == id) end_flight(capability, {status, cause});
  }
}

// Nobody waits for the answer any more: takes the request back, or tells the plugin.
void Host::Impl::abandon_flight(Capability capability, Status status) {
  const Flight& flight = *flights[at(capability)];
  const std::string id = flight.plugin;
  const int64_t limit = flight.job.timeout_ms;
  const Time now = Clock::now();
  const bool timed_out = status == Status::timed_out;
  Plugin& plugin = plugins[id];
  if (plugin.is_up() && plugin.process->drop_unwritten(flight.id) == 0) {
    plugin.process->write_front(notification_line("cancel", {{"id", flight.id}}));
    const Time answer_by = timed_out ? now : std::max(now, flight.deadline);
    zombies.push_back(
        {id, plugin.serial, flight.id, capability, later(answer_by, options.zombie_grace_ms)});
  }
  end_flight(capability, {status});
  if (!timed_out) return;
  plugin.last_error =
      std::string(capability_name(capability)) + ": no answer within " + seconds(limit) + " s";
  if (capability == Capability::translate) translate_failed(plugin);
  count_timeout(capability, id, plugin);
}

void Host::Impl::count_timeout(Capability capability, const std::string& id, Plugin& plugin) {
  const int32_t count = ++plugin.timeouts_in_row[at(capability)];
  if (count >= std::max(options.timeouts_before_restart, 1) &&
      plugin.state == PluginState::running) {
    timeout_restart(id, plugin,
                    std::string(capability_name(capability)) + ": " + std::to_string(count) +
                        " timeouts in a row; restarted");
  }
}

void Host::Impl::translate_failed(Plugin& plugin) {
  const int32_t most = std::max(options.translate_failures_before_pause, 1);
  if (++plugin.failed_pages < most) return;
  plugin.failed_pages = 0;
  plugin.paused_until = later(Clock::now(), options.translate_pause_ms);
  plugin.last_error = "translate: " + std::to_string(most) + " failed pages in a row; paused for " +
                      seconds(options.translate_pause_ms) + " s";
}

}  // namespace mivora::plugin
