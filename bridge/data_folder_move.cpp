// A move of the user's data folder. The main thread stops the engine, writes the
// pointer and starts a new engine; the copying and deleting happens on the move
// queue. The pointer changes only after the copy is complete, and the old folder
// goes only after an engine runs at the new one: whatever happens in between, one
// of the two holds everything.

#include <atomic>
#include <future>
#include <utility>

#include "bridge/guarded.h"
#include "bridge/kvb_service.h"
#include "platform/main_queue.h"
#include "service/datamove/copy.h"
#include "service/datamove/data_folder.h"
#include "service/datamove/move_status.h"

namespace kvb {

using datamove::move_step;
using kolva::platform::main_queue;

// One move. The queue that works on it hands it over by posting to the other one;
// only the atomics are shared at the same time.
struct MoveRun {
  const datamove::Plan plan;
  const std::string old_pointer;
  std::atomic<bool> cancel{false};
  std::atomic<uint64_t> copied{0};

  datamove::Undo undo;
  bool undone = false;
  bool pointer_written = false;  // the move holds, whatever comes

  MoveRun(const datamove::Plan& plan, std::string pointer)
      : plan(plan), old_pointer(std::move(pointer)) {}

  void undo_once() {
    if (std::exchange(undone, true)) return;
    datamove::undo_copy(plan, undo);
    move_step("undone");
  }
};

void KVBService::runDataMove(const datamove::Plan& plan, const CoreRef& from) {
  if (!isCurrent(from) || run_ || !ownsProcessSlot_) {
    return datamove::set_failed(plan.id, "stopped");
  }
  const Run run = std::make_shared<MoveRun>(plan, datamove::read_pointer(plan.name));
  run_ = run;
  datamove::set_state(plan.id, "stopping");
  const bool stopped =
      guarded("stop before a data folder move", false, [&] { return core_->stop(); });
  sessions_.clear();
  move_step("stopped");
  // Some part of the engine may still write into the old folder.
  if (!stopped) return restartAfterFailedMove(run, "stopped");

  datamove::set_state(plan.id, "copying");
  moveQueue_.post([run, service = weak_from_this()] {
    std::string error;
    const bool copied =
        datamove::copy_data(run->plan, &run->undo, &error, run->cancel, &run->copied);
    if (!copied) run->undo_once();
    datamove::update_status(run->plan.id,
                            [&](datamove::Status& status) { status.copied_bytes = run->copied; });
    move_step("copied");
    main_queue().post([run, service, copied, error] {
      const auto self = service.lock();
      if (!self || self->run_ != run) return;
      if (copied) {
        self->finishDataMoveCopy(run);
      } else {
        self->restartAfterFailedMove(run, error);
      }
    });
  });
}

void KVBService::finishDataMoveCopy(const Run& run) {
  const datamove::Plan& plan = run->plan;
  datamove::set_state(plan.id, "starting");
  if (!datamove::write_pointer(plan.name, plan.to_default ? "" : plan.to)) {
    return undoDataMove(run, "switch_failed");
  }
  run->pointer_written = true;
  if (!restartCoreAt(plan.to)) return takePointerBack(run);

  move_step("started");
  datamove::set_state(plan.id, "deleting_old");
  moveQueue_.post([run, service = weak_from_this()] {
    const uint64_t left =
        datamove::drop_aside(run->plan, run->undo) + datamove::remove_tree(run->plan.from);
    move_step("deleted");
    main_queue().post([run, service, left] {
      const auto self = service.lock();
      if (self && self->run_ == run) self->run_ = nullptr;
      datamove::update_status(run->plan.id, [&](datamove::Status& status) {
        status.state = "done";
        status.left = left;
      });
    });
  });
}

// The engine did not start at the new folder.
void KVBService::takePointerBack(const Run& run) {
  const datamove::Plan& plan = run->plan;
  run->pointer_written = false;
  bool undo = plan.mode != datamove::Mode::use_existing;
  if (!datamove::write_pointer(plan.name, run->old_pointer)) {
    log_error("the old data folder could not be chosen again");
    // The next start still goes to the new folder. Without the copy it must find
    // no folder there at all, and then takes the default place.
    const bool leaves_nothing = run->undo.aside.empty() && !run->undo.created.empty() &&
                                run->undo.created.front() == datamove::without_slash(plan.to);
    undo = undo && leaves_nothing &&
           datamove::same_folder(plan.from, datamove::default_dir(plan.name));
  }
  run->undone = !undo;  // what lies there stays
  undoDataMove(run, "start_failed");
}

void KVBService::undoDataMove(const Run& run, const std::string& error) {
  moveQueue_.post([run, error, service = weak_from_this()] {
    run->undo_once();
    main_queue().post([run, error, service] {
      const auto self = service.lock();
      if (self && self->run_ == run) self->restartAfterFailedMove(run, error);
    });
  });
}

void KVBService::restartAfterFailedMove(const Run& run, const std::string& error) {
  datamove::set_failed(run->plan.id, error);
  if (!restartCoreAt(run->plan.from)) releaseLostEngine();
  run_ = nullptr;
}

bool KVBService::restartCoreAt(const std::string& folder) {
  StartParams params = params_;
  params.user_dir = folder;
  StartFailure failure;
  if (!guarded("start after a data folder move", false,
               [&] { return startCoreWithParams(params, &failure); })) {
    log_error("the engine did not start again after a data folder move");
    return false;
  }
  params_ = std::move(params);
  core_->deliver_config(core_->runtime_json());
  return true;
}

void KVBService::releaseLostEngine() {
  engineLost_ = true;
  sessions_.clear();
  releaseProcessSlot();
}

void KVBService::loseEngineForTesting() {
  if (const auto core = currentCore()) guarded("stop", false, [&] { return core->stop(); });
  releaseLostEngine();
}

// Waits for the move queue, which never waits for the main thread.
void KVBService::abandonDataMove() {
  const Run run = std::exchange(run_, nullptr);
  if (!run) return;
  run->cancel = true;
  const auto idle = std::make_shared<std::promise<void>>();
  moveQueue_.post([idle] { idle->set_value(); });
  idle->get_future().wait();
  if (run->pointer_written) return;
  run->undo_once();
  datamove::update_status(run->plan.id, [](datamove::Status& status) {
    if (status.state == "failed") return;
    status.state = "failed";
    status.error = "stopped";
  });
}

}  // namespace kvb
