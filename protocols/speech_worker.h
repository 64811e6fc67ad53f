#pragma once

// A speech worker that this program started, asked one thing at a time. It ends with
// the object, and by itself when this program goes away.

#include <cstdint>
#include <string>

#include "platform/child_process.h"
#include "protocols/control_socket.h"
#include "protocols/speech_frame.h"

namespace kolva::asr {

// How many threads a speech model may use here.
int cpu_threads();
int cpu_threads(unsigned processors);

class SpeechWorker {
 public:
  SpeechWorker() = default;
  ~SpeechWorker() { stop(); }
  SpeechWorker(const SpeechWorker&) = delete;
  SpeechWorker& operator=(const SpeechWorker&) = delete;

  // Beside this program.
  static std::string default_program();

  // 0, or the errno value.
  int start(const std::string& program, bool low_priority = false);

  // Waits for the answer. A worker that is broken or too late cannot be asked again.
  enum class Outcome { answered, broken, timed_out };
  Outcome call(Kind kind, const std::string& payload, int64_t timeout_ms, Result* reply);

  void stop();  // closes its input and gives it half a second

  // Any thread, also during a call, which then is broken at once.
  void kill_now() { child_.kill_now(); }
  int pid() { return child_.pid(); }

 private:
  platform::ChildProcess child_;
  mivora::control_socket::Fd channel_;
  uint32_t last_id_ = 0;
};

}  // namespace kolva::asr
