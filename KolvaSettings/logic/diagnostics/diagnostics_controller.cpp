/*
 * Leads from idle through collecting and ready to saved, with the slow work on a worker and the
 * state changed between the waits. Each prepare() has a stop source of its own; after a wait, a
 * stopped token means that the state now belongs to somebody else and must stay as it is.
 */
#include "KolvaSettings/logic/diagnostics/diagnostics_controller.h"

#include <ctime>

#include "KolvaSettings/logic/data/backup_texts.h"
#include "platform/files.h"

namespace kolva::settings {

void DiagnosticsController::enter(State state) {
  state_ = state;
  if (state != State::ready) bundle_ = {};
  changed();
}

Task<void> DiagnosticsController::prepare() {
  // Keeps the controller alive while the coroutine waits, even if its owner lets go of it.
  const auto self = shared_from_this();
  if (!gather_ || state_ == State::collecting || isSaving_) co_return;
  run_.request_stop();
  run_ = std::stop_source();
  const std::stop_token stop = run_.get_token();
  failure_.reset();
  enter(State::collecting);
  auto gathering = gather_();
  const DiagnosticsInput input = co_await gathering;
  if (stop.stop_requested()) co_return;
  auto collecting = on_worker([input, stop] { return DiagnosticsCollector::collect(input, stop); });
  const auto bundle = co_await collecting;
  if (stop.stop_requested()) co_return;
  if (bundle) bundle_ = *bundle;
  enter(bundle ? State::ready : State::idle);
}

void DiagnosticsController::cancel() {
  run_.request_stop();
  failure_.reset();
  enter(State::idle);
}

std::string DiagnosticsController::proposedName() {
  return "kolva-diagnostics-" + BackupNaming::stamp(std::time(nullptr)) + ".zip";
}

Task<void> DiagnosticsController::save(std::string path) {
  const auto self = shared_from_this();
  if (state_ != State::ready || isSaving_) co_return;
  isSaving_ = true;
  failure_.reset();
  changed();
  const std::stop_token stop = run_.get_token();
  // The worker gets a copy, since cancel() empties bundle_ while the write goes on. The write
  // itself isn't interrupted.
  auto writing = on_worker([bundle = bundle_, path] {
    const auto zip = bundle.zip();
    return zip && platform::write_file_atomically(path, *zip);
  });
  const bool isWritten = co_await writing;
  isSaving_ = false;
  if (stop.stop_requested()) {
    changed();
  } else if (isWritten) {
    savedPath_ = path;
    enter(State::saved);
  } else {
    // The state stays ready and the bundle is kept, so another path can be tried at once.
    failure_ = LocalText::failure(SettingsError::fileWrite(path));
    changed();
  }
}

}  // namespace kolva::settings
