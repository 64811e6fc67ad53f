#include "service/savers.h"

#include <chrono>
#include <utility>

#include "platform/diagnostics.h"

namespace mivora {

bool CandidatePreferenceSaveWorker::start(Save save) {
  if (!save || thread_.joinable()) return false;
  save_ = std::move(save);
  stopping_ = false;
  thread_ = std::thread([this] { run(); });
  return true;
}

void CandidatePreferenceSaveWorker::stop() {
  if (!thread_.joinable()) return;
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  wake_.notify_all();
  thread_.join();
  save_ = nullptr;
}

void CandidatePreferenceSaveWorker::run() {
  std::unique_lock lock(mutex_);
  while (!wake_.wait_for(lock, std::chrono::seconds(1), [this] { return stopping_; })) {
    lock.unlock();
    save_(false);
    lock.lock();
  }
  lock.unlock();
  save_(true);
}

void DiagnosticLogMaintenanceWorker::start() {
  if (thread_.joinable()) return;
  stopping_ = false;
  thread_ = std::thread([this] { run(); });
}

void DiagnosticLogMaintenanceWorker::stop() {
  if (!thread_.joinable()) return;
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  wake_.notify_all();
  thread_.join();
}

void DiagnosticLogMaintenanceWorker::run() {
  std::unique_lock lock(mutex_);
  do {
    lock.unlock();
    cleanup_diagnostic_log_directory(diagnostic_log_directory(),
                                     diagnostic_log_retention_options(diagnostics_config()));
    lock.lock();
  } while (!wake_.wait_for(lock, std::chrono::hours(6), [this] { return stopping_; }));
}

}  // namespace mivora
