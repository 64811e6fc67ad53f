#pragma once

// The record of how the input method is used, for its user alone: off until somebody
// switches it on, and never sent anywhere. Lines of JSON in the folder of the logs:
// "experience.jsonl" tells of starts, settings and health, "input-DATE.jsonl" of keys and
// candidates when that is switched on too.
//
// Any thread. A key only counts here; files are written by a thread of their own, which
// exists once something is to be written.

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/config/config.h"
#include "engine/pages/expanded_panel.h"
#include "platform/main_queue.h"

namespace mivora {

struct RecordedCandidate {
  std::string text;
  bool recommended = false;
};

// One composition, from its first key to its commit.
struct InputRecord {
  std::string app;
  std::string window_title;
  std::string mode;
  std::vector<std::string> keys;
  std::string code;
  std::vector<RecordedCandidate> candidates;
  int32_t picked = -1;
  std::string committed;
  std::string vexa_context;
  uint32_t duration_ms = 0;
  bool plugin_ranked = false;
};

class ExperienceLog {
 public:
  static ExperienceLog& instance();

  void begin_new_run();
  void configure(const Config& config);
  void set_directory_for_testing(const std::string& folder);

  bool collects_input() const;
  void record_error();
  void record_key(uint32_t latency_us);
  void record_pick(const CandidatePick& pick);
  void record_input(const InputRecord& record);
  void flush();  // returns when all is in the files

 private:
  struct Window {
    std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    uint64_t errors = 0;
    uint64_t keys = 0;
    uint32_t max_latency_us = 0;
    std::array<uint64_t, 7> latencies{};
    std::array<uint64_t, 10> picks{};
    // By the model, then by a plugin: pages with a recommendation, and how often it
    // was taken.
    std::array<uint64_t, 2> offered{};
    std::array<uint64_t, 2> taken{};
    uint64_t vexa_calls = 0;  // at its start
    uint64_t vexa_reordered = 0;
  };

  // With the mutex held.
  void write_window();
  void write(bool input, std::string line);

  mutable std::mutex mutex_;  // guards all
  bool enabled_ = false;
  bool collect_input_ = false;
  bool started_ = false;
  std::string last_settings_;
  std::string folder_;  // with a final "/"; empty: none
  int last_vexa_state_ = -1;
  Window window_;
  std::unique_ptr<kolva::platform::SerialQueue> writer_;
};

}  // namespace mivora
