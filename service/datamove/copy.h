#pragma once

// Copies the user's data to its new place so that it can be undone, and deletes
// the old data afterwards. The old folder is only read. Runs on the mover's
// thread.
//
// Until the copy is complete and on disk, the new folder holds a marker and
// does not count as data. Data that is to be replaced is set aside under
// another name. A preference tells the next start of a move that was killed.

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "service/datamove/check.h"

namespace kvb::datamove {

// Folders end in "/".
struct Plan {
  uint64_t id = 0;
  Mode mode = Mode::none;
  std::string from;
  std::string to;
  bool to_default = false;
  std::string name;
};

// What a copy changed at the new place.
struct Undo {
  std::vector<std::string> created;  // in order
  std::string aside;                 // where replaced data waits; empty without
};

// On failure `error` holds one word, and `undo` all that was done until then.
// `cancel` stops it; `copied` counts the bytes of files that are complete.
bool copy_data(const Plan& plan, Undo* undo, std::string* error, const std::atomic<bool>& cancel,
               std::atomic<uint64_t>* copied);
void undo_copy(const Plan& plan, const Undo& undo);

// Both return how many items could not be deleted.
uint64_t remove_tree(const std::string& path);
uint64_t drop_aside(const Plan& plan, const Undo& undo);

// Before a start: removes the half copy that a killed move left, and puts the
// data back that it was to replace.
void recover_killed_move(const std::string& name);

}  // namespace kvb::datamove
