#pragma once

// Installs, confirms, lists and removes plugins for the settings application. Requests
// and answers are JSON objects. What takes time runs as one job at a time, on a thread of
// its own, and is asked about by its number.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "service/plugin_question.h"
#include "service/plugins/host.h"

namespace mivora::plugin {

struct AdminOptions {
  HostOptions host;
  std::string data_dir;  // holds the texts of the questions
  std::string version;   // of the input method; its status tells it
  bool available = true;
  std::string reason;  // why plugins can't run here
  int64_t answer_timeout_ms = 600'000;
  int64_t exit_wait_ms = 5000;  // for a plugin that is to be replaced or removed
  int64_t stale_age_s = 3600;   // of what an import has left behind
};

// Called on the job's thread. They may post to the main thread, and never wait for it:
// `stop` joins the job there. Any may be empty.
struct AdminHooks {
  std::function<std::shared_ptr<const Config>()> config;
  std::function<bool(const std::string& json)> patch;  // returns when it is in force
  std::function<bool(const std::string& path)> trash;
  // True when the question is shown. `answer` counts once, from any thread.
  std::function<bool(const Question& question, std::function<void(bool)> answer)> ask;
  std::function<void()> withdraw;
};

class Admin {
 public:
  // `host` may be null, and outlives this.
  Admin(AdminOptions options, AdminHooks hooks, const Host* host);
  ~Admin();  // stops
  Admin(const Admin&) = delete;
  Admin& operator=(const Admin&) = delete;

  std::string handle(const std::string& request);  // any thread; always answers
  void stop();

  struct Impl;

 private:
  std::unique_ptr<Impl> impl_;
};

}  // namespace mivora::plugin
