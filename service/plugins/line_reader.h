#pragma once

// What a plugin writes, line by line on the thread that reads it: answers go on to the
// host's thread, notes of a voice plugin are kept where its callers look for them.

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

namespace mivora::plugin {

struct Event {
  enum class Kind : int32_t {
    message = 0,
    not_a_message = 1,
    overflow = 2,
    bad_utf8 = 3,  // only the id of the answer is left
    refused = 4,   // notes over the budget
    flood = 5,
  };
  std::string plugin;
  uint64_t serial = 0;  // of its process
  Kind kind = Kind::message;
  std::shared_ptr<const nlohmann::json> message;
};

// One for each plugin, shared by its reader, the host's thread and callers.
struct Signals {
  using Time = std::chrono::steady_clock::time_point;

  std::atomic<uint64_t> refused_count{0};
  std::atomic<bool> refusal_posted{false};

  std::mutex mutex;              // guards the rest
  std::optional<double> budget;  // bytes of notes; absent: full
  Time refilled_at{};
  std::optional<Time> first_refusal;
  bool flood_reported = false;

  int64_t progress_id = -1;
  std::string progress_session;
  Time progress_at{};
  std::string session;  // the stream that may write partial texts
  std::optional<std::string> partial;
  bool partial_fresh = false;
};

struct LineReaderOptions {
  std::string plugin;
  uint64_t serial = 0;
  bool serves_voice = false;
  int64_t max_notification_bytes = 0;
  int64_t notification_rate = 0;
  int64_t flood_window_ms = 0;
  std::shared_ptr<Signals> signals;
  std::function<void(Event)> post;
};

class LineReader {
 public:
  explicit LineReader(LineReaderOptions options) : options_(std::move(options)) {}
  void read(const std::string& line);

 private:
  void post(Event::Kind kind, std::shared_ptr<const nlohmann::json> message = nullptr) const;
  void note(const nlohmann::json& message, size_t size);
  bool within_budget(size_t size, bool* flood);

  const LineReaderOptions options_;
  bool not_a_message_reported_ = false;
};

// At most 2,047 bytes of a text that was spoken, fit to be shown.
std::string voice_text(const std::string& text);

}  // namespace mivora::plugin
