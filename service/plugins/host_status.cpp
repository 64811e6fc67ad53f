// What the host tells the engine, the settings application and the user.

#include <algorithm>
#include <cmath>
#include <ctime>

#include "platform/files.h"
#include "platform/json.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {

using nlohmann::json;

namespace {

// Gathers what is known about the chosen plugins into one JSON document, and works out which
// capabilities can be used and which are ready. publish() reads the plugins on the host's thread,
// takes the host's lock once to hand over the results, and leaves the file to write_status() after
// the lock is released. Words for states are looked up by the enum's number, so the list of words
// must keep the order of PluginState.
const char* state_word(PluginState state) {
  constexpr const char* kWords[] = {"idle",       "starting", "running",       "stopping",
                                    "restarting", "disabled", "needs_consent", "invalid"};
  return kWords[static_cast<size_t>(state)];
}

// To one decimal place.
double percentile(std::deque<double> values, double p) {
  if (values.empty()) return 0;
  std::sort(values.begin(), values.end());
  // The nearest rank, counted from 1: of 3 values, p = 0.5 gives ceil(1.5) = 2, the middle one,
  // and p = 0.95 gives ceil(2.85) = 3, the largest.
  const auto rank = static_cast<size_t>(std::ceil(p * static_cast<double>(values.size())));
  return std::round(values[std::max<size_t>(rank, 1) - 1] * 10) / 10;
}

json entry_of(const Plugin& plugin, bool is_voice) {
  json entry = {{"state", state_word(plugin.state)},
                {"last_error", plugin.last_error},
                {"calls", plugin.calls},
                {"p50_ms", percentile(plugin.latencies, 0.5)},
                {"p95_ms", percentile(plugin.latencies, 0.95)}};
  if (plugin.consent_withdrawn && plugin.is_up()) entry["consent_withdrawn"] = true;
  if (!plugin.timeout_restarts.empty()) entry["timeout_restarts"] = plugin.timeout_restarts.size();
  if (plugin.needs_voice_ack && is_voice) entry["needs_voice_ack"] = true;
  const uint64_t refused = plugin.signals->refused_count;
  if (refused != 0) entry["dropped_notifications"] = refused;
  return entry;
}

}  // namespace

void Host::Impl::publish(bool force) {
  json document = json::object();
  std::string summary;
  ForEach<bool> now_usable{};
  ForEach<bool> now_ready{};
  bool generates = false;
  std::optional<VoiceManifest> voice;
  for (const Capability capability : kAllCapabilities) {
    const std::string id = chosen_for(capability);
    if (id.empty()) continue;
    const size_t i = at(capability);
    Plugin& plugin = plugins[id];
    const bool serves = !plugin.is_refused() && !plugin.withheld[i];
    // A plugin that is idle or starting still counts as usable; ready also demands that it runs
    // and was offered the capability.
    now_usable[i] = serves && plugin.declares[i];
    now_ready[i] = serves && plugin.state == PluginState::running && plugin.offered[i];
    if (capability == Capability::compose) generates = now_usable[i] && plugin.generates;
    if (capability == Capability::voice && now_usable[i]) {
      voice = {id, plugin.consent_hash, plugin.name, plugin.voice_options};
    }
    // Voice is decided by the id and not by the capability of this round. A plugin chosen for
    // several capabilities so gets the same entry each time, and its time isn't renewed by the
    // loop itself.
    json entry = entry_of(plugin, chosen_for(Capability::voice) == id);
    // Compared before the time is added, so "time" tells when the rest of the entry last changed.
    if (std::string text = dump(entry); text != plugin.status_text) {
      plugin.status_text = std::move(text);
      plugin.status_time = std::time(nullptr);
    }
    entry["time"] = plugin.status_time;
    document[id] = std::move(entry);
    summary += id + "\n" + state_word(plugin.state) + "\n" + plugin.last_error + "\n";
  }
  std::set<std::string> running;
  for (const auto& [id, plugin] : plugins) {
    if (plugin.process) running.insert(id);
  }
  const std::string text = dump(document);
  {
    std::lock_guard lock(mutex);
    status_json = text;
    processes = std::move(running);
    // With a new configuration in the mail, these results belong to the old choice and must not
    // replace the flags that callers see.
    if (!stopped && !mail.config) {
      usable = now_usable;
      ready = now_ready;
      compose_generates = generates;
      voice_manifest = std::move(voice);
    }
  }
  write_status(text, summary, force);
}

// At once when a state or an error is new, else only now and then.
void Host::Impl::write_status(const std::string& text, const std::string& summary, bool force) {
  publish_pending = false;
  // Without chosen plugins, no file is created just to hold "{}".
  if (options.status_file.empty() || text == written_status ||
      (written_status.empty() && text == "{}")) {
    return;
  }
  const Time now = Clock::now();
  // The summary holds only ids, states and errors. New call counts or latencies alone wait for the
  // interval, and publish_pending remembers that they are unwritten.
  if (!force && summary == written_summary &&
      now < later(last_publish, options.publish_interval_ms)) {
    publish_pending = true;
    return;
  }
  last_publish = now;
  // The written texts are remembered only on success; otherwise the same text would be skipped as
  // already written.
  if (kolva::platform::write_file_atomically(options.status_file, text + "\n")) {
    written_status = text;
    written_summary = summary;
  } else {
    publish_pending = true;
  }
}

}  // namespace mivora::plugin
