#pragma once

// A loaded speech model, in whatever worker holds it. One thread at a time.

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "protocols/speech_frame.h"

namespace mivora::voice {

namespace remote {
struct Entry;  // a worker
}

// How often a worker may be lost.
struct RestartBudget {
  bool lost = false;
  bool retried = false;
};

class WorkerSession {
 public:
  WorkerSession() = default;
  ~WorkerSession() { drop_worker(); }
  WorkerSession(const WorkerSession&) = delete;
  WorkerSession& operator=(const WorkerSession&) = delete;

  bool load(const kolva::asr::LoadRequest& request, std::string* error);

  // For one recording at once, and for one that is still going on.
  bool transcribe(std::span<const float> samples, Language language, bool itn, std::string* text,
                  std::string* error);
  void start(Language language);
  bool step(std::span<const float> samples, bool last, std::string* text, std::string* error);

 private:
  enum class Outcome { answered, broken, timed_out, cancelled };
  bool request(kolva::asr::Kind kind, const std::string& payload, size_t samples, std::string* text,
               std::string* error);
  Outcome call(kolva::asr::Kind kind, const std::string& payload, int64_t timeout_ms,
               kolva::asr::Result* reply);
  bool ensure_worker(std::string* error);
  RestartBudget& budget();  // with the lock of remote held
  bool worker_killed() const;
  void drop_worker();
  void lose_worker();

  std::string load_request_;
  std::string start_request_;
  bool started_ = false;  // start_request_ has reached this worker
  RestartBudget own_budget_;
  std::shared_ptr<remote::Entry> worker_;
};

}  // namespace mivora::voice
