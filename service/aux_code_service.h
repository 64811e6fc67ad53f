#pragma once

// Keeps the table of shape codes loaded while the settings ask for it. A thread of
// its own looks for changed files, makes the table and replaces the current one;
// it withdraws the table when shape codes are switched off.

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "engine/aux/aux_code_table.h"

namespace mivora {

class AuxCodeService {
 public:
  // What is left empty gets the usual value when the service starts.
  struct Options {
    std::string user_folder;
    std::string data_folder;
    std::function<std::shared_ptr<const AuxCodeTable>()> loader;  // null keeps the current table
    std::function<void(std::shared_ptr<const AuxCodeTable>)> publish;
    AuxPackRoots roots;
    uint32_t reload_interval_ms = 2000;  // at least so long between two loads
    uint32_t poll_interval_ms = 2000;
  };

  AuxCodeService() = default;
  explicit AuxCodeService(Options options);
  ~AuxCodeService();
  AuxCodeService(const AuxCodeService&) = delete;
  AuxCodeService& operator=(const AuxCodeService&) = delete;

  // The settings: codes may be typed, codes are shown, the scheme.
  void start(bool aux_code, bool aux_code_show, const std::string& scheme);
  void update_config(bool aux_code, bool aux_code_show, const std::string& scheme);
  void stop();

  std::string scheme() const;
  // Changes with the scheme and with every file that feeds its table.
  std::string fingerprint() const;

 private:
  void set_config(bool aux_code, bool aux_code_show, const std::string& scheme);
  void watch();

  Options options_;
  std::atomic<bool> enabled_{false};
  mutable std::mutex scheme_mutex_;
  std::string scheme_;     // empty: the combined data
  std::mutex wake_mutex_;  // guards the two requests
  std::condition_variable wake_;
  bool stop_requested_ = false;
  bool reload_requested_ = false;
  std::thread watcher_;
};

}  // namespace mivora
