#pragma once

// Two threads that keep the disk up to date while people type: one saves what was
// learned, the other removes old diagnostic logs.

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace mivora {

class CandidatePreferenceSaveWorker {
 public:
  using Save = std::function<bool(bool final)>;

  CandidatePreferenceSaveWorker() = default;
  ~CandidatePreferenceSaveWorker() { stop(); }

  // Calls `save` about once a second. False when it runs already.
  bool start(Save save);
  void stop();  // after a last call, with `final`

 private:
  void run();

  Save save_;
  std::mutex mutex_;  // guards `stopping_`
  std::condition_variable wake_;
  bool stopping_ = false;
  std::thread thread_;
};

class DiagnosticLogMaintenanceWorker {
 public:
  DiagnosticLogMaintenanceWorker() = default;
  ~DiagnosticLogMaintenanceWorker() { stop(); }

  void start();
  void stop();

 private:
  void run();

  std::mutex mutex_;  // guards `stopping_`
  std::condition_variable wake_;
  bool stopping_ = false;
  std::thread thread_;
};

}  // namespace mivora
