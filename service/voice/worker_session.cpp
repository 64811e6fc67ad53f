/*
 * Runs speech recognition in worker processes, which are started on demand and replaced when they
 * break. The workers of all sessions stand in one registry under one mutex, so another thread can
 * kill a worker while its session waits for an answer. load() keeps its payload and each new
 * worker is given it first, so it has to come before transcribe() and step(). start() only stores
 * a request, which goes out ahead of the first live call on each worker. A restart budget allows
 * one replacement, and the next loss is reported as an error.
 */
#include "service/voice/worker_session.h"

#include <algorithm>
#include <mutex>
#include <system_error>
#include <utility>
#include <vector>

#include "protocols/speech_worker.h"
#include "service/voice/remote.h"

namespace mivora::voice {

using kolva::asr::Kind;
using kolva::asr::Result;
using kolva::asr::SpeechWorker;

namespace remote {

struct Entry {
  SpeechWorker worker;
  // Set and read under the mutex, like `killed`. The worker's own call runs without the mutex, so
  // that kill() can reach it meanwhile.
  bool busy = false;
  bool killed = false;  // by abort_requests or shutdown
};

namespace {

// Never held while a worker is talked to.
struct State {
  std::mutex mutex;
  Options options;
  std::vector<std::shared_ptr<Entry>> workers;
  bool shut_down = false;
  // Stays set until the next begin_recording(), so requests that begin after an abort are
  // cancelled too.
  bool aborted = false;
  bool recording = false;  // one has begun: from then on its budget counts for all
  RestartBudget budget;
  uint32_t started = 0;
  int last_pid = 0;

  // Needs the mutex. The entries stay in the registry, and the session that owns one removes it in
  // drop_worker().
  void kill(bool busy_only) {
    for (const auto& entry : workers) {
      if (busy_only && !entry->busy) continue;
      entry->killed = true;
      entry->worker.kill_now();
    }
  }
};

State& state() {
  static State& one = *new State;  // threads may still use it at exit
  return one;
}

}  // namespace

void begin_recording() {
  std::lock_guard lock(state().mutex);
  state().recording = true;
  state().aborted = false;
  state().budget = {};
}

// Idle workers live on with their loaded model, though no call goes through until `aborted` is
// cleared.
void abort_requests() {
  std::lock_guard lock(state().mutex);
  state().aborted = true;
  state().kill(true);
}

bool has_worker() {
  std::lock_guard lock(state().mutex);
  const auto& workers = state().workers;
  return std::any_of(workers.begin(), workers.end(), [](const auto& w) { return !w->killed; });
}

// Unlike an abort this also kills idle workers, and no new one starts before resume().
void shutdown() {
  std::lock_guard lock(state().mutex);
  state().shut_down = true;
  state().kill(false);
}

void resume() {
  std::lock_guard lock(state().mutex);
  state().shut_down = false;
}

void set_options(Options options) {
  std::lock_guard lock(state().mutex);
  state().options = std::move(options);
}

void reset_for_test() {
  std::lock_guard lock(state().mutex);
  state().options = {};
  state().shut_down = state().aborted = state().recording = false;
  state().budget = {};
}

uint32_t workers_started() {
  std::lock_guard lock(state().mutex);
  return state().started;
}

int last_worker_pid() {
  std::lock_guard lock(state().mutex);
  return state().last_pid;
}

}  // namespace remote

namespace {

// Keeps every request below what a worker takes.
constexpr size_t kMostSamples = 0xFFFFF0;

bool fail(std::string* error, std::string message) {
  if (error) *error = std::move(message);
  return false;
}

std::unique_lock<std::mutex> locked() { return std::unique_lock(remote::state().mutex); }

remote::Options current_options() {
  const auto lock = locked();
  return remote::state().options;
}

}  // namespace

// The payload is kept for the workers that may replace this one, and forgotten if the load fails.
bool WorkerSession::load(const kolva::asr::LoadRequest& request, std::string* error) {
  load_request_ = kolva::asr::load_payload(request);
  if (ensure_worker(error)) return true;
  load_request_.clear();
  return false;
}

bool WorkerSession::transcribe(std::span<const float> samples, Language language, bool itn,
                               std::string* text, std::string* error) {
  text->clear();
  if (samples.size() > kMostSamples) return fail(error, "recording too long");
  own_budget_ = {};
  return request(Kind::transcribe,
                 kolva::asr::transcribe_payload(static_cast<uint32_t>(language), itn, samples),
                 samples.size(), text, error);
}

// Sends nothing. Clearing started_ makes request() send the new start even to a worker that has
// had an earlier one.
void WorkerSession::start(Language language) {
  own_budget_ = {};
  started_ = false;
  start_request_ = kolva::asr::start_payload(static_cast<uint32_t>(language));
}

bool WorkerSession::step(std::span<const float> samples, bool last, std::string* text,
                         std::string* error) {
  text->clear();
  if (samples.size() > kMostSamples) return fail(error, "recording too long");
  return request(last ? Kind::finish : Kind::partial, kolva::asr::samples_payload(samples),
                 samples.size(), text, error);
}

// Only a broken worker leads to another turn of the loop, and ensure_worker() ends that once the
// budget is spent. Timeouts, refusals and cancellations return at once.
bool WorkerSession::request(Kind kind, const std::string& payload, size_t samples,
                            std::string* text, std::string* error) {
  constexpr int64_t kLongestMs = 1'800'000;
  const remote::Options options = current_options();
  // Whole seconds only: two and a half seconds of sound count as two. The base time covers the
  // rest, and the sum is capped at 30 minutes.
  const int64_t seconds = static_cast<int64_t>(samples) / kSampleRate;
  const int64_t timeout =
      std::min(options.per_second_ms * seconds + options.base_timeout_ms, kLongestMs);
  const bool live = kind == Kind::partial || kind == Kind::finish;
  for (;;) {
    if (worker_killed()) drop_worker();
    if (!ensure_worker(error)) return false;
    // Starts out as a success, so that the real call goes ahead when no start request is due. A
    // refused start skips that call and its error is returned.
    Result reply{true, "", ""};
    Outcome outcome = Outcome::answered;
    if (live && !start_request_.empty() && !started_) {
      outcome = call(Kind::start, start_request_, options.base_timeout_ms, &reply);
      started_ = outcome == Outcome::answered && reply.ok;
    }
    if (outcome == Outcome::answered && reply.ok) outcome = call(kind, payload, timeout, &reply);
    switch (outcome) {
      case Outcome::answered:
        if (!reply.ok) return fail(error, reply.error);
        *text = std::move(reply.text);
        return true;
      case Outcome::timed_out:
        lose_worker();
        return fail(error, "the recognizer took too long");
      case Outcome::cancelled:
        // An abort can also stop a call before it is sent. The worker was then not busy, was not
        // killed, and is kept.
        if (worker_killed()) drop_worker();
        return fail(error, "cancelled");
      case Outcome::broken:
        lose_worker();
    }
  }
}

WorkerSession::Outcome WorkerSession::call(Kind kind, const std::string& payload,
                                           int64_t timeout_ms, Result* reply) {
  {
    const auto lock = locked();
    // The check and the setting of `busy` share one lock: an abort is either seen here or finds
    // the worker busy and kills it.
    if (worker_->killed || remote::state().aborted) return Outcome::cancelled;
    worker_->busy = true;
  }
  const SpeechWorker::Outcome outcome = worker_->worker.call(kind, payload, timeout_ms, reply);
  const auto lock = locked();
  worker_->busy = false;
  // An answer that arrived counts even if the worker was killed just after. Otherwise `killed`
  // tells a cancellation from a crash.
  if (outcome == SpeechWorker::Outcome::answered) return Outcome::answered;
  if (worker_->killed) return Outcome::cancelled;
  return outcome == SpeechWorker::Outcome::timed_out ? Outcome::timed_out : Outcome::broken;
}

bool WorkerSession::ensure_worker(std::string* error) {
  if (worker_) return true;
  const auto entry = std::make_shared<remote::Entry>();
  remote::Options options;
  {
    // The lock is held from the check to the registration, so shutdown() cannot slip in between
    // and miss the new worker.
    const auto lock = locked();
    remote::State& state = remote::state();
    if (state.shut_down || state.aborted) return fail(error, "cancelled");
    RestartBudget& restarts = budget();
    // The first loss sets `retried` and goes on. With a second loss on the same budget both flags
    // are set, and the request fails.
    if (restarts.lost) {
      if (restarts.retried) return fail(error, "the recognizer process failed");
      restarts.retried = true;
    }
    options = state.options;
    const std::string program =
        options.worker_path.empty() ? SpeechWorker::default_program() : options.worker_path;
    if (const int problem = entry->worker.start(program)) {
      return fail(error, "cannot start the recognizer process: " +
                             std::generic_category().message(problem));
    }
    state.workers.push_back(entry);
    ++state.started;
    state.last_pid = entry->worker.pid();
  }
  // Set before the load because call() works on worker_. The new process has not had the start
  // request either.
  worker_ = entry;
  started_ = false;

  Result reply;
  switch (call(Kind::load, load_request_, options.load_timeout_ms, &reply)) {
    case Outcome::answered:
      if (!reply.ok) {
        // A load that the worker refuses is an answer, not a loss, so the budget is left alone.
        drop_worker();
        return fail(error, reply.error);
      }
      break;
    case Outcome::cancelled:
      drop_worker();
      return fail(error, "cancelled");
    case Outcome::broken:
      lose_worker();
      return fail(error, "the recognizer process failed");
    case Outcome::timed_out:
      lose_worker();
      return fail(error, "the recognizer took too long");
  }
  const auto lock = locked();
  // `retried` stays set: the replacement works now, but its loss would be final until the budget
  // is renewed.
  budget().lost = false;
  return true;
}

RestartBudget& WorkerSession::budget() {
  return remote::state().recording ? remote::state().budget : own_budget_;
}

bool WorkerSession::worker_killed() const {
  const auto lock = locked();
  return worker_ && worker_->killed;
}

// The worker is stopped without the mutex, and the entry stays registered until that is over.
void WorkerSession::drop_worker() {
  if (!worker_) return;
  worker_->worker.stop();
  const auto lock = locked();
  std::erase(remote::state().workers, worker_);
  worker_.reset();
}

void WorkerSession::lose_worker() {
  if (worker_) worker_->worker.kill_now();
  drop_worker();
  // Taken only now, since drop_worker() locks the same mutex, which is not recursive.
  const auto lock = locked();
  budget().lost = true;
}

}  // namespace mivora::voice
