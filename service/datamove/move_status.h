#pragma once

// How far the last move of the data folder has come. There is one record in the
// process, which the settings application asks for while it waits. Any thread.

#include <cstdint>
#include <functional>
#include <string>

namespace kvb::datamove {

struct Plan;

// "none", then for each move "scheduled", "stopping", "copying", "starting" and
// "deleting_old" while it is active, and "done" or "failed" at its end.
struct Status {
  uint64_t id = 0;
  std::string state = "none";
  std::string mode;
  std::string from;
  std::string to;
  std::string error;  // of a failed one
  uint64_t total_bytes = 0;
  uint64_t copied_bytes = 0;
  uint64_t left = 0;  // items of the old folder that could not be deleted
};

uint64_t begin_status(const Plan& plan);  // the id of the new move; 0 while one is active
Status status();
bool move_active();

// Changes the record of one move; nothing when another one has begun since.
void update_status(uint64_t id, const std::function<void(Status&)>& change);
void set_state(uint64_t id, const char* state);
void set_failed(uint64_t id, const std::string& error);

}  // namespace kvb::datamove
