#include "engine/config/config_write_coordinator.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <future>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/files.h"
#include "platform/problem_log.h"

namespace mivora {
namespace {

// Long enough to gather the patches of one gesture, too short to be noticed.
constexpr std::chrono::milliseconds kBatchWindow{16};

struct Outcome {
  bool succeeded = false;
  uint64_t error = ECANCELED;
  std::string text;
};

struct Request {
  std::optional<ConfigMutation> change;  // none to read the user's document
  std::chrono::steady_clock::time_point enqueued_at = std::chrono::steady_clock::now();
  std::promise<Outcome> outcome;

  bool is_patch() const { return change && change->kind == UserConfigMutationKind::Patch; }
};

using Batch = std::vector<std::unique_ptr<Request>>;

thread_local const void* writing_for = nullptr;  // the coordinator whose writer this thread is

bool is_acceptable(UserConfigMutationKind kind, const std::string& text) {
  return (kind == UserConfigMutationKind::Replace || kind == UserConfigMutationKind::Patch) &&
         !text.empty() && text.size() <= kMaxUserSettingsBytes;
}

bool hand_back(Outcome outcome, std::string* text, uint64_t* error) {
  if (text) *text = std::move(outcome.text);
  if (error) *error = outcome.error;
  return outcome.succeeded;
}

}  // namespace

struct ConfigWriteCoordinator::Implementation {
  ConfigStore* store = nullptr;
  Publish publish;
  Prepare prepare;
  Cancel cancel;
  std::thread thread;

  std::mutex mutex;  // guards the next three and is never held while a callback runs
  std::condition_variable arrived;
  std::deque<std::unique_ptr<Request>> queue;
  bool running = false;

  bool enqueue(std::unique_ptr<Request> request);
  Outcome wait_for(std::unique_ptr<Request> request);
  void run();
  Batch next_batch();
  Outcome apply(const Batch& batch);
};

bool ConfigWriteCoordinator::Implementation::enqueue(std::unique_ptr<Request> request) {
  const std::lock_guard lock(mutex);
  if (!running) return false;
  queue.push_back(std::move(request));
  arrived.notify_one();
  return true;
}

Outcome ConfigWriteCoordinator::Implementation::wait_for(std::unique_ptr<Request> request) {
  // A callback that waited for its own thread would wait forever.
  if (writing_for == this) return {false, EDEADLK, {}};
  std::future<Outcome> outcome = request->outcome.get_future();
  return enqueue(std::move(request)) ? outcome.get() : Outcome{};
}

// Empty once the coordinator was stopped and everything is done.
Batch ConfigWriteCoordinator::Implementation::next_batch() {
  std::unique_lock lock(mutex);
  arrived.wait(lock, [&] { return !running || !queue.empty(); });
  if (queue.empty()) return {};

  const auto first_other = [&] {
    return std::find_if(queue.begin(), queue.end(),
                        [](const auto& request) { return !request->is_patch(); });
  };
  auto end = queue.begin() + 1;
  if (queue.front()->is_patch()) {
    arrived.wait_until(lock, queue.front()->enqueued_at + kBatchWindow,
                       [&] { return !running || first_other() != queue.end(); });
    end = first_other();
  }
  Batch batch(std::make_move_iterator(queue.begin()), std::make_move_iterator(end));
  queue.erase(queue.begin(), end);
  return batch;
}

Outcome ConfigWriteCoordinator::Implementation::apply(const Batch& batch) {
  std::vector<ConfigMutation> changes;
  for (const auto& request : batch) changes.push_back(*request->change);

  PreparedConfigUpdate update;
  uint64_t error = 0;
  bool saved = store->prepare_update(changes, &update, &error);
  if (saved && prepare) saved = prepare(update.config, &error);
  if (saved && !store->commit_update(update, &error)) {
    saved = false;
    if (cancel) cancel();
  }
  if (!saved) {
    log_problem("config", "saving the settings failed: " +
                              kolva::platform::error_text(static_cast<int>(error)));
    return {false, error, {}};
  }
  publish(update.config);
  return {true, 0, update.config->to_runtime_json()};
}

void ConfigWriteCoordinator::Implementation::run() {
  writing_for = this;
  for (;;) {
    const Batch batch = next_batch();
    if (batch.empty()) return;
    const Outcome outcome =
        batch.front()->change ? apply(batch) : Outcome{true, 0, store->user_settings()};
    for (const auto& request : batch) request->outcome.set_value(outcome);
  }
}

ConfigWriteCoordinator::ConfigWriteCoordinator()
    : implementation(std::make_unique<Implementation>()) {}

ConfigWriteCoordinator::~ConfigWriteCoordinator() { stop(); }

bool ConfigWriteCoordinator::start(ConfigStore* store, Publish publish, Prepare prepare,
                                   Cancel cancel) {
  Implementation& self = *implementation;
  if (!store || !publish || !prepare != !cancel || self.thread.joinable()) return false;
  self.store = store;
  self.publish = std::move(publish);
  self.prepare = std::move(prepare);
  self.cancel = std::move(cancel);
  const std::lock_guard lock(self.mutex);
  try {
    self.thread = std::thread([&self] { self.run(); });
  } catch (const std::system_error&) {
    return false;
  }
  self.running = true;
  return true;
}

void ConfigWriteCoordinator::stop() {
  Implementation& self = *implementation;
  if (!self.thread.joinable()) return;
  {
    const std::lock_guard lock(self.mutex);
    self.running = false;
  }
  self.arrived.notify_all();
  self.thread.join();
}

bool ConfigWriteCoordinator::submit(UserConfigMutationKind kind, const std::string& text,
                                    std::string* runtime_json, uint64_t* error) {
  if (!is_acceptable(kind, text)) return hand_back({false, EINVAL, {}}, runtime_json, error);
  auto request = std::make_unique<Request>();
  request->change = ConfigMutation{kind, text};
  return hand_back(implementation->wait_for(std::move(request)), runtime_json, error);
}

bool ConfigWriteCoordinator::enqueue_patch(const std::string& text) {
  if (!is_acceptable(UserConfigMutationKind::Patch, text)) return false;
  auto request = std::make_unique<Request>();
  request->change = ConfigMutation{UserConfigMutationKind::Patch, text};
  return implementation->enqueue(std::move(request));
}

bool ConfigWriteCoordinator::snapshot_user_config(std::string* text, uint64_t* error) {
  if (!text) return hand_back({false, EINVAL, {}}, nullptr, error);
  return hand_back(implementation->wait_for(std::make_unique<Request>()), text, error);
}

}  // namespace mivora
