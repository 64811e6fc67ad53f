#pragma once

// All speech workers of this program. One that is lost is replaced once in a
// recording, then recognition has failed; the input method goes on in any case.
// Any thread.

#include <cstdint>
#include <string>

namespace mivora::voice::remote {

struct Options {
  std::string worker_path;  // empty: the program beside ours
  int32_t load_timeout_ms = 60'000;
  int32_t base_timeout_ms = 20'000;
  int32_t per_second_ms = 1000;  // more for each whole second of sound
};

void begin_recording();

// Ends what workers are doing for an earlier recording; nothing new begins before the
// next begin_recording().
void abort_requests();
bool has_worker();

// Kills all workers, and starts none until resume().
void shutdown();
void resume();

void set_options(Options options);
void reset_for_test();
uint32_t workers_started();
int last_worker_pid();

}  // namespace mivora::voice::remote
