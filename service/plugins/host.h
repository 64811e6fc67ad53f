#pragma once

// The one object through which the input method reaches plugin programs. It starts them
// when they are needed, ends them when they aren't, and gives up on those that fail.
//
// Nothing here waits for a plugin but the `_blocking` calls. Callbacks run once, on the
// host's thread, without a lock; from there the `_blocking` calls answer "unavailable" at
// once. Any thread may call; a thread exists only once a plugin is chosen.

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/config/config.h"
#include "service/plugins/manifest.h"
#include "service/plugins/package_digest.h"

namespace mivora::plugin {

struct HostOptions {
  std::string plugins_dir;  // one folder for each plugin
  std::string consent_file;
  std::string status_file;  // empty: none is written
  std::string data_dir;     // a private folder for each plugin; empty: none
  std::string client_version = "1.8.3";

  int64_t start_timeout_ms = 120'000;
  int64_t answer_timeout_ms = 60'000;  // of silence, while a call without a limit waits
  int64_t idle_timeout_ms = 600'000;
  int64_t stop_grace_ms = 2000;

  std::vector<int64_t> restart_delays_ms{1000, 5000, 30'000};
  int64_t failure_window_ms = 600'000;
  int32_t max_failures = 3;          // in the window; then it stays off until a reload
  int32_t max_timeout_restarts = 5;  // the same for restarts after silence
  int32_t timeouts_before_restart = 3;
  int64_t zombie_grace_ms = 10'000;  // how late a cancelled call may still be answered

  int64_t publish_interval_ms = 2000;
  int64_t consent_check_interval_ms = 2000;

  int64_t translate_pause_ms = 60'000;
  int32_t translate_failures_before_pause = 3;
  int64_t min_call_timeout_ms = 1000;

  int64_t max_notification_bytes = 16'384;
  int64_t notification_rate = 65'536;  // bytes a second
  int64_t flood_window_ms = 10'000;

  int64_t hold_margin_ms = 190'000;
  int32_t voice_modes = -1;  // one bit for each VoiceMode; negative: all that we know

  std::function<PackageDigest(const std::string& folder, const std::function<bool()>& stop)>
      package_digest;  // in place of the real one
  uint64_t max_line_bytes = 1'048'576;
  uint64_t max_log_bytes = 1'048'576;
  std::string guard_program;  // empty: the one beside this program
  bool allow_plugins = true;

  static HostOptions for_user();  // in the user's data folder
};

enum class Status : int32_t {
  ok = 0,
  empty = 1,      // an answer without anything usable
  cancelled = 2,  // by a newer call or by the caller
  unavailable = 3,
  error = 4,
  timed_out = 5,
  expired = 6,  // too late to be sent
};

// Why a call was unavailable or failed.
enum class Cause : int32_t {
  none = 0,
  stopping = 1,
  not_chosen = 2,
  not_offered = 3,
  not_running = 4,
  restarted = 5,
  paused = 6,
};

struct Outcome {
  Status status = Status::ok;
  Cause cause = Cause::none;
  int32_t code = 0;  // of an error that the plugin answered
};

struct NextRequest {
  std::string lang;
  std::string context;
  int count = 0;
  double min_p = 0;
};
struct NextResult {
  Status status = Status::unavailable;
  std::vector<std::string> words;
};

struct RankCandidate {
  std::string text;
  bool sentence = false;
};
struct RankRequest {
  std::string scheme;
  std::string input;
  std::string pinyin;
  std::string context;
  std::vector<RankCandidate> candidates;
};
struct RankSentence {
  std::string text;
  double score = 0;
};
struct RankResult {
  Status status = Status::unavailable;
  std::vector<std::optional<double>> scores;  // one for each candidate, or none at all
  std::vector<RankSentence> sentences;
};

struct TranslateItem {
  std::string text;
  std::string source;
  std::string target;
};
struct TranslateRequest {
  std::string context;
  std::vector<TranslateItem> items;
};
struct PosTag {
  std::string tag;
  double p = 0;
};
struct Gloss {
  std::string text;
  std::vector<PosTag> pos;
};
struct Translation {
  std::string text;
  std::vector<PosTag> pos;
  std::vector<Gloss> alternatives;
};
struct TranslateResult {
  Outcome outcome;
  std::vector<std::optional<Translation>> translations;  // one for each item when ok
};

// What a hold pins for one recording.
struct VoiceManifest {
  std::string id;
  std::string consent;  // its hash
  std::string name;
  VoiceOptions voice;
};
enum class HoldState : int32_t { waiting = 0, ready = 1, broken = 2 };
struct HoldStatus {
  HoldState state = HoldState::broken;
  Cause cause = Cause::none;
};

using SteadyTime = std::chrono::steady_clock::time_point;

struct VoiceRecognizeRequest {
  uint64_t hold = 0;
  std::string params;  // from `voice_recognize_body`
  SteadyTime from{};   // the time limit counts from here
  SteadyTime send_by = SteadyTime::max();
  int64_t timeout_ms = 0;
};
struct VoiceStreamRequest {
  uint64_t hold = 0;
  std::string language;
  std::optional<bool> itn;
  int32_t max_seconds = 0;
  SteadyTime send_by = SteadyTime::max();
};
struct VoiceResult {
  Status status = Status::unavailable;
  Cause cause = Cause::none;
  int32_t code = 0;
  std::string text;
};

class Host {
 public:
  explicit Host(HostOptions options);
  ~Host();  // stops
  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;

  // True when the choice of plugins is a new one.
  bool configure(const Config::PluginsConfig& config);
  void set_context_caps(const Config::ContextConfig& context);
  void stop();

  // selected: the settings name a plugin for it. usable: that plugin can serve it.
  // ready: it runs. The identity names plugin and choice, for caches.
  bool selected(Capability capability) const;
  bool usable(Capability capability) const;
  bool ready(Capability capability) const;
  bool generates(Capability capability) const;
  std::string identity(Capability capability) const;
  void start(Capability capability);  // before the first call

  uint64_t epoch() const;  // grows with each new choice
  std::string status_json() const;
  bool has_process(const std::string& id) const;

  // False: not taken, and no callback. A newer call of the same kind cancels one that
  // wasn't sent yet. `token` names the call for `abandon`.
  bool next(NextRequest request, std::function<void(NextResult)> done);
  bool rank(RankRequest request, std::function<void(RankResult)> done);
  bool compose(RankRequest request, std::function<void(RankResult)> done);
  bool translate(TranslateRequest request, int64_t timeout_ms,
                 std::function<void(TranslateResult)> done, uint64_t* token);
  void abandon(uint64_t token);
  NextResult next_blocking(NextRequest request);
  RankResult rank_blocking(RankRequest request);
  RankResult compose_blocking(RankRequest request);

  // A hold keeps the voice plugin for one recording; 0 when there is none to hold.
  uint64_t hold(VoiceManifest* manifest);
  void release(uint64_t hold);
  HoldStatus hold_state(uint64_t hold) const;
  bool voice_recognize(VoiceRecognizeRequest request, std::function<void(VoiceResult)> done,
                       uint64_t* token);
  std::optional<SteadyTime> voice_progress(uint64_t token) const;  // the last sign of life

  // Sound at 16,000 samples a second while the user speaks.
  bool voice_stream_begin(VoiceStreamRequest request, std::function<void(VoiceResult)> done,
                          uint64_t* token);
  void voice_stream_audio(uint64_t token, const float* samples, size_t count, bool speaking);
  void voice_stream_end(uint64_t token, SteadyTime end_by, int64_t timeout_ms,
                        const std::string& reason);
  std::optional<std::string> voice_partial(uint64_t token);  // each text once

  struct Impl;

 private:
  std::unique_ptr<Impl> impl_;
};

// The parameters of a one-shot recognition, with the whole recording in them.
std::string voice_recognize_body(const float* samples, size_t count, const std::string& language,
                                 std::optional<bool> itn, const std::string& reason);

// Samples from -1 to 1 as base64 of 16-bit numbers.
std::string pcm_base64(const float* samples, size_t count);

}  // namespace mivora::plugin
