#pragma once

// Runs the program `llama-server` with a translation model, on a port of this machine,
// and turns candidates into translations.
//
// One thread uses it: the server ends with the thread that started it. Only `cancel` may
// come from elsewhere.

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/cancel_signal.h"
#include "platform/child_process.h"
#include "platform/loopback_http.h"
#include "protocols/translation.h"

namespace mivora::mt {

// Settings may still name a graphics device, "metal"; here it means the processor too.
inline constexpr const char* kCpuDevice = "cpu";
inline constexpr const char* kMetalDevice = "metal";

struct InstalledModel {
  std::string dir;     // the version's folder, with a final "/"
  std::string model;   // the model file, its whole path
  std::string server;  // the program
  uint32_t version = 0;
  std::string name;
  std::string prompt;  // kStudentPrompt, or empty for a model that chats
};

struct Runtime {
  std::string server_program;  // empty: the one that comes with Kolva
  std::string translator_dir;  // empty: the one in the user's folder
  int32_t start_timeout_ms = 60'000;
  int32_t warmup_timeout_ms = 30'000;
  int32_t request_timeout_ms = 10'000;
  int32_t retry_after_ms = 300'000;
};

class LlamaServer {
 public:
  explicit LlamaServer(Runtime runtime = {}) : runtime_(std::move(runtime)) {}
  ~LlamaServer() { stop(); }

  // Stops what runs, and returns when the new server has translated a first word.
  bool start(const InstalledModel& model, const std::string& device, std::string* error = nullptr);
  void stop();
  bool running() { return child_.running(); }

  // Of the running server, as `start` was told it; empty when there is none.
  const std::string& device() const { return device_; }

  // One translation for each item.
  std::vector<Translation> translate(const std::vector<Item>& items, const std::string& context,
                                     int32_t timeout_ms);

  // Ends whatever is under way at once, and for good: make a new object to go on.
  void cancel();

  uint64_t responses() const { return http_.responses(); }  // complete answers so far
  int process_id() { return child_.pid(); }

 private:
  std::string try_start(const InstalledModel& model);  // what went wrong; empty: nothing
  std::string wait_until_ready();
  std::string warm_up();
  void translate_together(const std::vector<Item>& items, const std::string& context,
                          int32_t timeout_ms, std::vector<Translation>* translations);
  void translate_one(const Item& item, const std::string& context, int32_t timeout_ms,
                     Translation* translation);

  const Runtime runtime_;
  kolva::platform::CancelSignal cancel_;
  kolva::platform::ChildProcess child_;
  kolva::platform::LoopbackHttp http_{child_, cancel_};
  std::string device_;
  std::string prompt_;
  std::string last_page_;  // context and languages of the last page that could go as one request
};

}  // namespace mivora::mt
