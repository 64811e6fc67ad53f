#pragma once

// The inside of the plugin host.
//
// One thread owns all plugins, calls and timers. It sleeps until something is due, and
// then takes one turn: everything out of the mailboxes at once, then the work. Public
// calls and the plugins' readers only fill the mailboxes and wake it.
//
//   host.cpp           public calls that ask or choose
//   host_requests.cpp  public calls that plugins answer, and how answers are read
//   host_thread.cpp    the turns
//   host_start.cpp     checks before a start, and the start
//   host_calls.cpp     the way of a call on the host's thread
//   host_failures.cpp  time limits, failures, stops
//   host_status.cpp    what is told to the outside
//   host_voice.cpp     holds, one-shot recognition;  host_stream.cpp  streams
//
// The host's lock and a plugin's Signals are never held together, and no callback runs
// and no process ends under the lock.

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <set>
#include <thread>

#include "service/plugins/host.h"
#include "service/plugins/line_reader.h"
#include "service/plugins/process.h"

namespace mivora::plugin {

using Clock = std::chrono::steady_clock;
using Time = SteadyTime;
inline constexpr Time kNever = Time::max();

inline Time later(Time time, int64_t ms) {
  return time == kNever ? kNever : time + std::chrono::milliseconds(ms);
}

inline constexpr size_t at(Capability capability) { return static_cast<size_t>(capability); }

template <typename T>
using ForEach = std::array<T, kCapabilities>;  // by capability

inline constexpr const char* kBadUtf8 =
    "the answer was not valid UTF-8 (an invalid byte or a lone surrogate)";
inline constexpr const char* kNotAcknowledged = "confirm voice in Settings to use this plugin for ";
inline constexpr int32_t kMethodNotFound = -32601;
inline constexpr int32_t kRequestCancelled = -32800;

enum class PluginState : int32_t {
  idle = 0,
  starting = 1,
  running = 2,
  stopping = 3,
  restarting = 4,  // failed; waits before the next start
  disabled = 5,    // failed too often
  needs_consent = 6,
  invalid = 7,
};

// Set while nobody waits, it ends the next wait at once.
class WakeEvent {
 public:
  void set();
  void wait_until(Time deadline);

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool signalled_ = false;
};

using OnAnswer = std::function<void(const Outcome& outcome, const nlohmann::json* result)>;

// A call that has not been sent.
struct Job {
  std::string params;  // JSON; of a recognition, all of the request behind its id
  OnAnswer on_answer;  // called once
  uint64_t token = 0;
  int64_t timeout_ms = 0;
  std::function<bool(const nlohmann::json& result)> accepts;
  uint64_t hold = 0;
  Time from{};
  Time send_by = kNever;
  std::string session;
};

// A call that waits for its answer.
struct Flight {
  uint64_t id = 0;
  std::string plugin;
  Time sent_at{};
  Time deadline = kNever;
  int tries = 1;
  Job job;
};

// A call that was given up, whose answer may still come.
struct Zombie {
  std::string plugin;
  uint64_t serial = 0;
  uint64_t id = 0;
  Capability capability = Capability::next;
  Time deadline{};
};

struct Hold {
  uint64_t id = 0;
  std::string plugin;
  Time expires{};
  VoiceManifest manifest;
  HoldStatus status{HoldState::waiting, Cause::none};
  bool broken() const { return status.state == HoldState::broken; }
};

struct VoiceInFlight {
  uint64_t token = 0;
  uint64_t request = 0;
  std::shared_ptr<Signals> signals;
};

// What callers have put in for the stream.
struct StreamInbox {
  uint64_t token = 0;
  std::string session;
  bool open = true;
  uint64_t seq = 0;
  uint64_t offset = 0;  // samples taken
  uint64_t limit = 0;   // and allowed
  std::deque<std::string> audio;
  bool ending = false;
  Time end_by{};
  int64_t end_timeout_ms = 0;
  std::string reason;
  std::shared_ptr<Signals> signals;
};

struct Stream {
  enum class State : int32_t { waiting = 0, beginning = 1, streaming = 2, ending = 3 };
  Job job;
  State state = State::waiting;
  std::string plugin;
  uint64_t serial = 0;
  uint64_t request = 0;  // that waits for an answer; 0: none
  Time deadline = kNever;
  Time began_at{};
  Time end_sent_at{};
  bool begun() const { return state != State::waiting; }
};

struct Plugin {
  PluginState state = PluginState::idle;
  std::string last_error;
  std::unique_ptr<Process> process;
  uint64_t serial = 0;

  ForEach<bool> declares{true, true, true, true, true};  // as far as we know
  ForEach<bool> offered{};                               // to the running process
  ForEach<bool> withheld{};                              // it doesn't know the method
  bool generates = false;

  uint64_t initialize_id = 0;
  Time deadline{};  // of the start or of the stop
  Time last_used{};
  Time last_heard{};
  Time ready_since{};
  Time restart_at{};

  std::deque<Time> failures;
  std::deque<Time> timeout_restarts;
  ForEach<int32_t> timeouts_in_row{};
  int32_t failed_pages = 0;
  Time paused_until{};

  uint64_t calls = 0;
  std::deque<double> latencies;  // ms, of the last 100 answers
  std::string status_text;
  int64_t status_time = 0;

  Manifest manifest;
  int64_t call_timeout_ms = 10'000;
  std::string name;
  VoiceOptions voice_options;
  bool voice_mode_accepted = false;
  bool needs_voice_ack = false;
  std::string consent_hash;
  std::string started_digest;
  bool consent_withdrawn = false;

  std::string snapshot;  // of the folder that `digest` belongs to
  PackageDigest digest;

  std::shared_ptr<Signals> signals = std::make_shared<Signals>();

  bool is_up() const {
    return process && (state == PluginState::starting || state == PluginState::running);
  }
  bool is_refused() const {
    return state == PluginState::disabled || state == PluginState::needs_consent ||
           state == PluginState::invalid;
  }
};

// The plugin that the settings name for it; empty when there is none.
std::string chosen_in(const Config::PluginsConfig& config, Capability capability);

bool voice_result_shape(const nlohmann::json& result);
OnAnswer voice_job_done(std::function<void(VoiceResult)> done);
std::string dump(const nlohmann::json& json);  // one line, whatever is in its texts
std::string request_line(uint64_t id, const std::string& method, const std::string& params);
std::string notification_line(const char* method, const nlohmann::json& params);

struct Host::Impl {
  explicit Impl(HostOptions host_options) : options(std::move(host_options)) {}

  // Everything that the host's thread takes over in one step.
  struct Mail {
    std::optional<Config::PluginsConfig> config;
    ForEach<std::optional<Job>> pending;
    std::optional<Job> stream_job;
    std::vector<Job> dropped;
    std::vector<uint64_t> abandoned;
    ForEach<bool> start_requested{};
    std::deque<Event> events;
    std::vector<Hold> new_holds;
    std::vector<uint64_t> released;
  };

  const HostOptions options;
  WakeEvent wake;
  std::mutex stop_mutex;  // one stop at a time
  std::thread thread;
  std::atomic<std::thread::id> thread_id;

  mutable std::mutex mutex;  // guards all up to `voice_in_flight`
  bool stopped = false;
  bool configured = false;
  bool thread_running = false;
  Config::PluginsConfig wanted;
  Config::PluginsConfig applied;
  uint64_t epoch = 0;
  std::array<int32_t, 4> context_caps{256, 128, 128, 32};
  uint64_t next_token = 0;
  Mail mail;
  ForEach<bool> usable{};
  ForEach<bool> ready{};
  bool compose_generates = false;
  std::string status_json = "{}";
  std::set<std::string> processes;
  std::optional<VoiceManifest> voice_manifest;
  std::map<uint64_t, std::pair<HoldStatus, VoiceMode>> hold_states;
  std::optional<StreamInbox> stream_inbox;
  std::optional<VoiceInFlight> voice_in_flight;

  std::atomic<bool> stream_waits_for_writer{false};

  // From here on the host's thread alone.
  Config::PluginsConfig current;
  bool has_current = false;
  std::map<std::string, Plugin> plugins;
  ForEach<std::optional<Job>> slots;  // wait to be sent
  ForEach<std::optional<Flight>> flights;
  std::vector<Zombie> zombies;
  std::vector<Hold> holds;
  std::optional<Stream> stream;
  uint64_t next_id = 0;
  uint64_t next_serial = 0;
  std::string written_status;
  std::string written_summary;
  Time last_publish{};
  bool publish_pending = false;
  Time next_consent_check{};
  std::optional<std::pair<int64_t, int64_t>> consent_stamp;

  // host_requests.cpp, any thread
  bool accepts_calls(Capability capability) const;  // with the lock held
  bool submit(Capability capability, Job job, nlohmann::json* params, const std::string& context,
              uint64_t* token);
  void enqueue(Capability capability, Job job);  // with the lock held
  bool rank_or_compose(Capability capability, RankRequest request,
                       std::function<void(RankResult)> done);
  void post(Event event);

  // host_thread.cpp
  void run();
  bool turn();  // false: the last one
  void wait();
  Time next_due() const;
  Time ready_deadline(const std::string& id, const Plugin& plugin) const;
  bool has_endless_flight(const std::string& id) const;
  bool owes(const std::string& id) const;
  bool is_held(const std::string& id) const;
  bool chosen(const std::string& id) const;
  std::string chosen_for(Capability capability) const { return chosen_in(current, capability); }
  void apply(const Config::PluginsConfig& config);
  void abandon_token(uint64_t token);
  void handle_event(const Event& event);
  void handle_answer(const std::string& id, Plugin& plugin, const Event& event);
  void shut_down();
  static void finish(std::optional<Job>& slot, Status status, Cause cause);

  // host_start.cpp
  bool check(const std::string& id, Plugin& plugin, Manifest* manifest, std::string* program);
  void check_offers(const std::string& id, Plugin& plugin, const Manifest& manifest);
  void digest_folder(Plugin& plugin, const std::string& folder);
  void evaluate(const std::string& id, Plugin& plugin);
  void start_for(Capability capability);
  bool start_plugin(const std::string& id, Plugin& plugin, const Manifest& manifest,
                    const std::string& program, const std::string& data_folder);
  void send_initialize(Plugin& plugin, const std::string& data_folder);
  int open_data_folder(const std::string& id, bool create) const;  // -1: none
  std::string data_folder(const std::string& id) const;

  // host_calls.cpp
  enum class Road { open, wait, not_offered, not_running };
  Road road_to(Capability capability, const std::string& id, Plugin& plugin);
  void dispatch(Capability capability);
  void send(Capability capability, Plugin& plugin, const Flight& flight);
  void handle_flight_answer(Capability capability, Plugin& plugin, const Event& event);
  void handle_bad_utf8(Capability capability, Plugin& plugin);
  Outcome read_error(Capability capability, const std::string& method, Plugin& plugin,
                     const nlohmann::json& error);
  void end_flight(Capability capability, const Outcome& outcome,
                  const nlohmann::json* result = nullptr);
  void fail_flights(const std::string& id, Status status, Cause cause);
  void abandon_flight(Capability capability, Status status);
  void count_timeout(Capability capability, const std::string& id, Plugin& plugin);
  void translate_failed(Plugin& plugin);

  // host_failures.cpp
  void handle_exit(const std::string& id);
  void check_timers();
  void check_zombies(Time now);
  void check_plugin_timers(const std::string& id, Plugin& plugin, Time now);
  void check_consent();
  void drop_process(const std::string& id, Plugin& plugin);
  void become_idle(const std::string& id, Plugin& plugin);
  void failed(const std::string& id, Plugin& plugin, const std::string& reason);
  void timeout_restart(const std::string& id, Plugin& plugin, const std::string& reason);
  void end_work_of(const std::string& id);
  void fail_work_of(const std::string& id);
  void stop_gracefully(const std::string& id, Plugin& plugin);
  void refresh_offers(const std::string& id, Plugin& plugin);
  void restart_if_capabilities_changed(const std::string& id, Plugin& plugin);
  void clear_voice_tmp(const std::string& id) const;

  // host_status.cpp
  void publish(bool force);
  void write_status(const std::string& text, const std::string& summary, bool force);

  // host_voice.cpp
  bool can_serve_voice(const std::string& id) const;
  Hold* find_hold(uint64_t id);
  std::optional<Outcome> voice_refusal(uint64_t hold);
  void update_holds();
  void adopt_hold(Hold hold);
  void let_go(uint64_t id);
  void break_hold(Hold& hold, Cause cause);
  void break_holds(const std::string& plugin, Cause cause);

  // host_stream.cpp
  void dispatch_stream();
  void begin_stream(const std::string& id, Plugin& plugin);
  void pump_stream();
  void stream_answer(Plugin& plugin, const Event& event);
  void end_stream(const Outcome& outcome, const nlohmann::json* result = nullptr);
  void abandon_stream(const Outcome& outcome, bool timed_out = false);
};

}  // namespace mivora::plugin
