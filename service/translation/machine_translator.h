#pragma once

// Translates candidates in the background, with the local model or a plugin, and keeps
// what it found for the next time that they are shown.
//
// Any thread may call. The lock is held for moments only, so that `cached` may stand on
// the road of a key press; the model and the plugin work on a thread of their own, which
// begins with the first page. Only the newest page waits for it.

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "protocols/llama_server.h"
#include "protocols/translation.h"

namespace mivora {

namespace plugin {
class Host;
}

class MachineTranslator {
 public:
  // Who translates: the plugin, or without one the local model on the device.
  struct Provider {
    std::string device;
    int32_t idle_seconds = 60;  // how long the local model stays loaded without work
    std::string plugin;
    int32_t timeout_ms = 0;  // of a plugin's call; 0: its own
  };
  // Gets candidates and their glosses, on the translator's thread and without a lock. It
  // must not call `unload` or `stop`.
  using Callback = std::function<void(const std::vector<std::pair<std::string, std::string>>&)>;

  explicit MachineTranslator(mt::Runtime runtime = {}) : runtime_(std::move(runtime)) {}
  ~MachineTranslator() { stop(); }

  static MachineTranslator& instance();

  void set_callback(Callback callback);
  void set_plugin_host(plugin::Host* host);  // outlives its use here

  // True when the answer is known; an empty gloss then says that there is no translation.
  // `plugin` is the provider's.
  bool cached(const std::string& target, const std::string& context, const std::string& text,
              const mt::PosLabels& labels, const std::string& plugin, std::string* gloss);
  void request(std::vector<mt::Item> items, std::string context, const Provider& provider,
               const mt::PosLabels& labels);

  // Ends the work under way, its thread and the model, and forgets everything.
  void unload() { end_thread(false); }
  void stop() { end_thread(true); }  // and for good

 private:
  using Clock = std::chrono::steady_clock;

  struct Page {
    std::vector<mt::Item> items;
    std::string context;
    Provider provider;
    std::string provider_key;
    mt::PosLabels labels;
  };
  struct Cached {
    std::vector<mt::Translation> translations;  // senses; one from the local model
    std::optional<Clock::time_point> expires;
  };
  // What a plugin's late answer may still find.
  struct Shared {
    std::mutex mutex;
    std::condition_variable wake;
  };
  class Worker;

  // With the lock held.
  std::string provider_key(const std::string& plugin) const;  // a plugin's changes with its setup
  void keep(const std::string& key, Cached found);

  void end_thread(bool permanent);

  const mt::Runtime runtime_;
  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();  // its mutex guards the rest
  std::thread worker_;
  bool stopping_ = false;
  bool stopped_ = false;
  std::optional<Page> page_;  // waits
  Callback callback_;
  std::unordered_map<std::string, Cached> cache_;
  std::string cache_provider_;  // whose answers the cache holds
  plugin::Host* plugin_host_ = nullptr;
  mt::LlamaServer* server_ = nullptr;  // the worker's, to cancel it
};

}  // namespace mivora
