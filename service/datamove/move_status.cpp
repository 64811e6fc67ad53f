/*
 * Keeps the status of the last move behind one mutex and hands out copies of it. begin_status
 * claims the record under a new id, and later changes must bring that id, so a late write for an
 * older move does nothing.
 */
#include "service/datamove/move_status.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "service/datamove/copy.h"

namespace kvb::datamove {

namespace {

constexpr std::array kActiveStates = {"scheduled", "stopping", "copying", "starting",
                                      "deleting_old"};

struct Record {
  std::mutex mutex;
  Status status;

  bool active() const {
    return std::find(kActiveStates.begin(), kActiveStates.end(), status.state) !=
           kActiveStates.end();
  }
};

Record& record() {
  static Record& only = *new Record;  // the mover's thread may still write at exit
  return only;
}

}  // namespace

uint64_t begin_status(const Plan& plan) {
  std::lock_guard lock(record().mutex);
  // Test and claim happen under one lock, so of two requests at once only one gets an id.
  if (record().active()) return 0;
  Status next;
  // The first id is 1, which leaves 0 free to mean refused.
  next.id = record().status.id + 1;
  next.state = "scheduled";
  next.mode = mode_name(plan.mode);
  next.from = plan.from;
  next.to = plan.to;
  record().status = next;
  return next.id;
}

Status status() {
  std::lock_guard lock(record().mutex);
  return record().status;
}

bool move_active() {
  std::lock_guard lock(record().mutex);
  return record().active();
}

void update_status(uint64_t id, const std::function<void(Status&)>& change) {
  std::lock_guard lock(record().mutex);
  // The change runs with the mutex held and must not call back into these functions.
  if (record().status.id == id) change(record().status);
}

void set_state(uint64_t id, const char* state) {
  update_status(id, [&](Status& status) { status.state = state; });
}

void set_failed(uint64_t id, const std::string& error) {
  update_status(id, [&](Status& status) {
    status.state = "failed";
    status.error = error;
  });
}

}  // namespace kvb::datamove
