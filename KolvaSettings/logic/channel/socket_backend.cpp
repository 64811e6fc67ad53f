/*
 * Keeps the settings in step with the input method over its control socket. The connection's
 * thread calls the channel's overrides while callers load, patch and listen; both sides meet under
 * one mutex, and results go back through the main queue. A patch waits in queue_, leaves through
 * next_patch(), and once accepted waits in awaiting_ until a snapshot carries it. Other requests
 * bypass the channel and run send_control_request() on a worker. The first load, patch or listener
 * starts the connection; stop() is final and fails whoever still waits.
 */
#include "KolvaSettings/logic/channel/socket_backend.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <mutex>

#include "KolvaSettings/logic/data/experience_records.h"
#include "platform/main_queue.h"
#include "platform/wire_errno.h"
#include "protocols/control_client.h"

namespace kolva::settings {

using mivora::ConfigGeneration;
using mivora::ControlMessageType;
using State = SocketBackendStatus::State;

namespace {

using Answer = Result<JSONValue>;
// Finished and let go of on the main thread only.
using Caller = std::shared_ptr<Completion<Answer>>;

// Posting instead of finishing here lets this be called with the mutex held, as the caller's own
// code then runs later and without it. A caller that is already finished is passed over.
void answer(Caller caller, Answer result) {
  post_to_main([caller = std::move(caller), result = std::move(result)] {
    if (!caller->finished()) caller->finish(result);
  });
}

// Revisions can be compared only within one epoch. For a wanted 3/9 (epoch/revision), 3/8 doesn't
// cover it, 3/9 does, and so does 4/1, since another epoch always counts.
bool covers(const ConfigGeneration& snapshot, const ConfigGeneration& wanted) {
  return snapshot.epoch != wanted.epoch || snapshot.revision >= wanted.revision;
}

}  // namespace

// What the connection's thread and the main thread share, under `mutex_`. Results are
// posted under it too, so that they arrive in the order in which things happened.
class SocketBackend::Channel : public mivora::ControlConnectionEvents,
                               public std::enable_shared_from_this<Channel> {
 public:
  explicit Channel(const SocketBackendOptions& options) : options_(options) {}

  void start(const std::optional<std::string>& path);
  void stop();
  void load(const Caller& caller);
  void patch(const std::string& json, const Caller& caller, std::stop_token stop);
  Subscription listen(std::function<void(const JSONValue&)> listener);

  SocketBackendStatus status() const {
    std::lock_guard lock(mutex_);
    return status_;
  }
  int connections() const {
    std::lock_guard lock(mutex_);
    return connections_;
  }

 private:
  struct Patch {
    int id = 0;
    std::string json;
    Caller caller;
    // Stays true after a lost connection, so patchNotSent() doesn't fail such a patch early.
    bool sent = false;
    ConfigGeneration target;  // the settings that carry the change
  };
  struct Snapshot {
    ConfigGeneration generation;
    JSONValue document;
  };
  using Signals = Signal<const JSONValue&>;

  // On the connection's thread.
  void connecting() override;
  void connected() override;
  void disconnected(int error, bool healthy) override;
  bool snapshot(const ConfigGeneration& generation, const std::string& json, bool first) override;
  bool next_patch(std::string* json) override;
  bool patch_answered(const ConfigGeneration& generation,
                      const mivora::ControlMutationResult& result) override;

  // With the mutex held.
  void tellChange();
  void tellHeldBack();
  void failLoads(const SettingsError& error);

  void after(double seconds, void (Channel::*work)(int), int id);
  void loadTimedOut(int id);
  void patchNotSent(int id);
  void patchTimedOut(int id) { endPatch(id, SettingsError::timedOut()); }
  void endPatch(int id, const SettingsError& error);

  const SocketBackendOptions options_;
  // The main thread's own.
  const std::shared_ptr<Signals> changes_ = std::make_shared<Signals>();

  mutable std::mutex mutex_;
  SocketBackendStatus status_;
  bool started_ = false;
  // Never cleared, like started_, so a stopped channel can't be started again.
  bool stopping_ = false;
  int connections_ = 0;
  // Loads and patches share this counter, so an id names one waiting caller only.
  int nextID_ = 0;
  // Kept when the connection is lost; load() goes on answering from it.
  std::optional<Snapshot> latest_;
  bool seen_ = false;            // a snapshot came on this connection
  std::deque<Patch> queue_;      // not yet answered, in order
  std::optional<int> inFlight_;  // the patch that was sent; it may have been given up
  std::vector<Patch> awaiting_;  // accepted, not yet in a snapshot
  bool heldBack_ = false;        // a snapshot that the listeners haven't heard of
  std::map<int, Caller> loads_;

  // Declared last and so destroyed first, while the mutex and the fields that its callbacks use
  // still exist.
  mivora::ControlConnection connection_;
};

void SocketBackend::Channel::start(const std::optional<std::string>& path) {
  {
    std::lock_guard lock(mutex_);
    // Only the first call does anything, which is why loadConfig(), applyPatch() and changes() can
    // each call start() freely.
    if (started_ || stopping_) return;
    started_ = true;
    status_ = {State::connecting, 0};
  }
  // Without a path the connection is never tried, and this value becomes the error in the status.
  errno = EINVAL;
  if (path && connection_.start(*path, options_.socket, this)) return;
  // Read before locking, as later calls may change errno.
  const int error = errno;
  std::lock_guard lock(mutex_);
  status_ = {State::unavailable, error};
}

void SocketBackend::Channel::stop() {
  {
    std::lock_guard lock(mutex_);
    if (stopping_) return;
    // From now on load() and patch() turn callers away, so nothing can join the lists between this
    // block and the clearing below.
    stopping_ = true;
  }
  // Called without the mutex, which the connection's callbacks take for themselves.
  connection_.stop();
  std::lock_guard lock(mutex_);
  // Set only after the connection was stopped, so that it replaces whatever the callbacks wrote
  // until then.
  status_ = {State::stopped, 0};
  for (Patch& patch : queue_) answer(patch.caller, SettingsError::serverUnavailable());
  for (Patch& patch : awaiting_) answer(patch.caller, SettingsError::serverUnavailable());
  queue_.clear();
  awaiting_.clear();
  failLoads(SettingsError::serverUnavailable());
}

// The weak pointer lets a waiting timer outlive the channel without keeping it alive. The work is
// called without the mutex and takes it itself.
void SocketBackend::Channel::after(double seconds, void (Channel::*work)(int), int id) {
  platform::main_queue().post_after(milliseconds(seconds), [weak = weak_from_this(), work, id] {
    if (const auto self = weak.lock()) (self.get()->*work)(id);
  });
}

void SocketBackend::Channel::load(const Caller& caller) {
  std::lock_guard lock(mutex_);
  if (stopping_) return answer(caller, SettingsError::serverUnavailable());
  // Answers at once, even while disconnected, with the last settings received.
  if (latest_) return answer(caller, latest_->document);
  if (status_.state == State::unavailable) {
    // A connection that isn't running won't bring a snapshot, so the load fails with the stored
    // error. Otherwise it asks for an attempt now and waits like the rest.
    if (!connection_.is_running()) return answer(caller, connectionError(status_.error));
    connection_.try_now();
  }
  const int id = nextID_++;
  loads_.emplace(id, caller);
  // The load now ends in one of four ways: the first snapshot, a failed connection, stop(), or
  // this timer.
  after(options_.loadTimeout, &Channel::loadTimedOut, id);
}

void SocketBackend::Channel::loadTimedOut(int id) {
  std::lock_guard lock(mutex_);
  const auto load = loads_.extract(id);
  // Already answered and taken out of the map; the timer itself is never cancelled.
  if (load.empty()) return;
  // Subscribed means connected but still without a snapshot, so the time really ran out. In the
  // other states the connection is to blame.
  const SettingsError error = status_.state == State::subscribed ? SettingsError::timedOut()
                              : status_.state == State::unavailable
                                  ? connectionError(status_.error)
                                  : SettingsError::serverUnavailable();
  answer(load.mapped(), error);
}

void SocketBackend::Channel::failLoads(const SettingsError& error) {
  // Empties the map before answering, so each load is answered once.
  for (const auto& [id, caller] : std::exchange(loads_, {})) answer(caller, error);
}

void SocketBackend::Channel::patch(const std::string& json, const Caller& caller,
                                   std::stop_token stop) {
  int id = 0;
  {
    std::lock_guard lock(mutex_);
    if (stopping_) return answer(caller, SettingsError::serverUnavailable());
    id = nextID_++;
    queue_.push_back({id, json, caller, false, {}});
  }
  after(options_.connectTimeout, &Channel::patchNotSent, id);
  // The mutex is free again here, since next_patch() locks it.
  connection_.patches_waiting();
  if (stop.stop_possible()) {
    using OnStop = std::stop_callback<std::function<void()>>;
    // Kept by the caller's task for as long as it waits.
    auto on_stop = std::make_shared<OnStop>(std::move(stop), [weak = weak_from_this(), id] {
      // A stop callback runs on the thread that asks for the stop, or right in its constructor if
      // that was asked before. Posting brings the work to the main thread in both cases.
      post_to_main([weak, id] {
        if (const auto self = weak.lock()) self->endPatch(id, SettingsError::timedOut());
      });
    });
    // An empty task whose only use is to own the callback; when the queue drops it after
    // patchTimeout, the callback is unregistered.
    platform::main_queue().post_after(milliseconds(options_.patchTimeout), [on_stop] {});
  }
}

// A patch that can't be sent fails early; one that was sent gets the rest of its time.
void SocketBackend::Channel::patchNotSent(int id) {
  std::optional<SettingsError> error;
  {
    std::lock_guard lock(mutex_);
    const auto patch =
        std::find_if(queue_.begin(), queue_.end(), [&](const Patch& one) { return one.id == id; });
    // Fails only a patch that is still queued, was never sent, and has no live connection to go
    // out on.
    if (patch != queue_.end() && !patch->sent && status_.state != State::live) {
      error = status_.state == State::unavailable ? connectionError(status_.error)
                                                  : SettingsError::serverUnavailable();
    }
  }
  // endPatch() takes the mutex itself, so it must be called after the block above has released it.
  if (error) return endPatch(id, *error);
  // With a patchTimeout of 10 and a connectTimeout of 4, the patch gets 6 more seconds. If it has
  // been answered by then, endPatch() finds nothing to do.
  after(std::max(options_.patchTimeout - options_.connectTimeout, 0.0), &Channel::patchTimedOut,
        id);
}

// Leaves inFlight_ alone. If the patch was already sent, its answer is still to come, and
// patch_answered() needs the id to recognise and drop it; until then no other patch goes out.
void SocketBackend::Channel::endPatch(int id, const SettingsError& error) {
  std::lock_guard lock(mutex_);
  const auto end = [&](auto& patches) {
    const auto patch = std::find_if(patches.begin(), patches.end(),
                                    [&](const Patch& one) { return one.id == id; });
    if (patch == patches.end()) return false;
    answer(patch->caller, error);
    patches.erase(patch);
    return true;
  };
  // The patch is in one list at most. If it was the last one outstanding, a snapshot held back for
  // its sake can go to the listeners now.
  if (end(queue_) || end(awaiting_)) tellHeldBack();
}

Subscription SocketBackend::Channel::listen(std::function<void(const JSONValue&)> listener) {
  // What was known at this moment comes first, as for all others through the main queue.
  const auto heard = std::make_shared<std::function<void(const JSONValue&)>>(std::move(listener));
  Subscription subscription =
      changes_->subscribe([heard](const JSONValue& document) { (*heard)(document); });
  std::lock_guard lock(mutex_);
  // Before the first snapshot there is nothing to post, and the listener waits for the next
  // change. Posting under the mutex keeps this document in order with later ones.
  if (latest_) {
    post_to_main([weak = std::weak_ptr(heard), document = latest_->document] {
      if (const auto first = weak.lock()) (*first)(document);
    });
  }
  return subscription;
}

// Needs latest_ to be set. The document is copied at this moment, so a later snapshot doesn't
// alter what is already on its way, and holding changes_ rather than the channel lets the task
// outlive it.
void SocketBackend::Channel::tellChange() {
  post_to_main([changes = changes_, document = latest_->document] { (*changes)(document); });
}

void SocketBackend::Channel::tellHeldBack() {
  if (!heldBack_ || !queue_.empty() || !awaiting_.empty()) return;
  heldBack_ = false;
  tellChange();
}

void SocketBackend::Channel::connecting() {
  std::lock_guard lock(mutex_);
  status_ = {State::connecting, 0};
}

void SocketBackend::Channel::connected() {
  std::lock_guard lock(mutex_);
  ++connections_;
  // Patches wait until this connection has brought a snapshot of its own, even if an earlier one
  // did.
  seen_ = false;
  status_ = {State::subscribed, 0};
}

void SocketBackend::Channel::disconnected(int error, bool healthy) {
  std::lock_guard lock(mutex_);
  inFlight_.reset();  // it stays first in the queue, and is sent again
  // stop() sets the final status and answers the callers itself.
  if (stopping_) return;
  // The loads go on waiting here, whereas an unhealthy end fails them. Queued patches stay in both
  // cases, until they are sent or their timers end them.
  if (healthy) {
    status_ = {State::connecting, 0};
    return;
  }
  status_ = {State::unavailable, error};
  failLoads(connectionError(error));
}

bool SocketBackend::Channel::snapshot(const ConfigGeneration& generation, const std::string& json,
                                      bool) {
  // Parsed before locking, so a large document doesn't hold up the main thread.
  auto document = JSONValue::parsed(json);
  if (!document || !document->isObject() || generation.epoch == 0 || generation.revision == 0) {
    return false;
  }
  std::lock_guard lock(mutex_);
  seen_ = true;
  // Set before the check for repeats, because a repeated snapshot also makes the new connection
  // ready for patches.
  status_ = {State::live, 0};
  // Repeated after a reconnection.
  if (latest_ && latest_->generation.epoch == generation.epoch &&
      latest_->generation.revision >= generation.revision) {
    return true;
  }
  latest_ = {generation, std::move(*document)};
  // Moves the patches that this snapshot carries to the back, keeping the order. With targets 3/7
  // and 3/9, a snapshot 3/8 answers the first and leaves the second waiting.
  const auto carried =
      std::stable_partition(awaiting_.begin(), awaiting_.end(),
                            [&](const Patch& patch) { return !covers(generation, patch.target); });
  const bool ours = carried != awaiting_.end();
  for (auto patch = carried; patch != awaiting_.end(); ++patch) {
    answer(patch->caller, latest_->document);
  }
  awaiting_.erase(carried, awaiting_.end());
  // While patches are outstanding, listeners aren't told: the change may belong to one of them.
  // tellHeldBack() makes up for it if the last of them fails.
  heldBack_ = !queue_.empty() || !awaiting_.empty();
  // What carries a patch goes to its caller alone.
  if (!heldBack_ && !ours) tellChange();
  // Loads wait only while latest_ is empty, so it is the first snapshot that answers them.
  for (const auto& [id, caller] : std::exchange(loads_, {})) answer(caller, latest_->document);
  return true;
}

bool SocketBackend::Channel::next_patch(std::string* json) {
  std::lock_guard lock(mutex_);
  // One patch at a time, and none before a snapshot came on this connection.
  if (!seen_ || inFlight_ || queue_.empty()) return false;
  // The patch stays at the front until it is answered, so that a lost connection leads to sending
  // it again.
  queue_.front().sent = true;
  inFlight_ = queue_.front().id;
  *json = queue_.front().json;
  return true;
}

bool SocketBackend::Channel::patch_answered(const ConfigGeneration& generation,
                                            const mivora::ControlMutationResult& result) {
  std::lock_guard lock(mutex_);
  // An answer with no patch in flight has nothing to belong to.
  if (!inFlight_) return false;
  const int id = *std::exchange(inFlight_, {});
  const auto found = std::find_if(queue_.begin(), queue_.end(),
                                  [&](const Patch& patch) { return patch.id == id; });
  if (found == queue_.end()) return true;  // given up meanwhile
  Patch patch = std::move(*found);
  queue_.erase(found);
  if (result.succeeded == 0) {
    // The patch has left the queue, so a held snapshot may be due; it is posted ahead of the
    // caller's error.
    tellHeldBack();
    answer(patch.caller, result.error_code != 0
                             ? SettingsError::serverError(static_cast<int32_t>(result.error_code))
                             : SettingsError::rejected());
    return true;
  }
  // The snapshot came before the answer. With latest_ at 3/8 and an answer of 3/8, the caller gets
  // that document now; with an answer of 3/9 it has to wait in awaiting_.
  if (latest_ && covers(latest_->generation, generation)) {
    // Nothing else is outstanding, so the held snapshot goes to this caller alone and the
    // listeners aren't told.
    if (queue_.empty() && awaiting_.empty()) heldBack_ = false;
    answer(patch.caller, latest_->document);
  } else {
    patch.target = generation;
    awaiting_.push_back(std::move(patch));
  }
  return true;
}

SocketBackend::SocketBackend(std::optional<std::string> socketPath, BackendInfo info,
                             SocketBackendOptions options)
    : socketPath_(std::move(socketPath)),
      info_(std::move(info)),
      options_(std::move(options)),
      channel_(std::make_shared<Channel>(options_)) {}

SocketBackend::~SocketBackend() { stop(); }

void SocketBackend::start() { channel_->start(socketPath_); }
void SocketBackend::stop() { channel_->stop(); }
SocketBackendStatus SocketBackend::status() const { return channel_->status(); }
int SocketBackend::connectionCount() const { return channel_->connections(); }

Task<Result<JSONValue>> SocketBackend::loadConfig() {
  start();
  const auto caller = std::make_shared<Completion<Answer>>();
  channel_->load(caller);
  return caller->task();
}

Task<Result<JSONValue>> SocketBackend::applyPatch(JSONValue patch, std::stop_token stop) {
  const std::string json = patch.serialized();
  // Too large for one message, so it is refused here and never enters the queue.
  if (json.size() > mivora::kControlMaxPayload) {
    return finished_task(Answer(SettingsError::serverError(wire::Overflow)));
  }
  start();
  const auto caller = std::make_shared<Completion<Answer>>();
  channel_->patch(json, caller, std::move(stop));
  return caller->task();
}

Task<Result<BackendInfo>> SocketBackend::info() {
  // Copied before the wait. A failed request isn't reported: the version then stays as it was
  // given.
  BackendInfo info = info_;
  const JSONValue status = JSONValue::Object{{"op", "status"}};
  auto asking = requestJSON(ControlRequestKind::plugin, status);
  const auto answer = co_await asking;
  // An older input method doesn't tell its version.
  const JSONValue* version = answer ? answer->member("version") : nullptr;
  const std::string* told = version ? version->stringValue() : nullptr;
  if (told && !told->empty()) info.version = *told;
  co_return info;
}

Subscription SocketBackend::changes(std::function<void(const JSONValue&)> listener) {
  start();
  return channel_->listen(std::move(listener));
}

Task<Result<std::string>> SocketBackend::request(ControlMessageType type, std::string payload,
                                                 double timeout, std::stop_token stop) const {
  if (!socketPath_) co_return SettingsError::errnoCode(wire::Invalid);
  const auto wakeup = std::make_shared<mivora::control_socket::Wakeup>();
  // Lives in the coroutine's frame across the wait below, so a stop at any time during the
  // exchange signals the worker.
  const std::stop_callback on_stop(stop, [wakeup] { wakeup->signal(); });
  mivora::ControlRequestLimits limits;
  limits.connect_ms = milliseconds(options_.connectTimeout).count();
  limits.answer_ms = milliseconds(timeout).count();

  using Received = std::pair<int, mivora::ControlMessage>;
  // Captures copies, the shared wakeup among them, so the worker uses nothing of this object.
  auto exchange = on_worker([=, path = *socketPath_, socket = options_.socket] {
    Received received;
    received.first = mivora::send_control_request(path, socket, limits, type, payload,
                                                  wakeup->read_fd(), &received.second);
    return received;
  });
  const Received received = co_await exchange;
  const auto& [error, message] = received;
  if (error == ECANCELED) co_return SettingsError::timedOut();
  // The same error has two meanings: here our own payload was too large, otherwise
  // connectionError() blames the reply.
  if (error == EOVERFLOW && payload.size() > mivora::kControlMaxPayload) {
    co_return SettingsError::serverError(wire::Overflow);
  }
  if (error != 0) co_return connectionError(error);
  // An answer's type follows that of its request.
  const int expected = static_cast<int>(type) + 1;
  if (static_cast<int>(message.type) != expected) {
    co_return SettingsError::malformedReply("answer of type " +
                                            std::to_string(static_cast<int>(message.type)) +
                                            ", expected " + std::to_string(expected));
  }
  co_return message.payload;
}

Task<Result<JSONValue>> SocketBackend::requestJSON(ControlRequestKind kind, JSONValue value,
                                                   std::optional<double> timeout,
                                                   std::stop_token stop) {
  // Indexed by the value of ControlRequestKind, so the order here has to match that of the enum.
  constexpr ControlMessageType kTypes[] = {
      ControlMessageType::lexiconRequest, ControlMessageType::userBackupRequest,
      ControlMessageType::wordListRequest, ControlMessageType::pluginRequest};
  auto asking = request(kTypes[static_cast<size_t>(kind)], value.serialized(),
                        timeout.value_or(options_.requestTimeout), std::move(stop));
  const auto bytes = co_await asking;
  if (!bytes) co_return bytes.error();
  const auto read = JSONValue::parsed(*bytes);
  if (!read) co_return SettingsError::malformedReply("the answer is not JSON");
  co_return *read;
}

Task<Result<std::string>> SocketBackend::dataFolderRequest(std::string payload, double timeout,
                                                           std::stop_token stop) {
  return request(ControlMessageType::dataFolderRequest, std::move(payload), timeout,
                 std::move(stop));
}

Task<Result<void>> SocketBackend::perform(SettingsAction action) {
  // A short-lived backend of its own keeps the requests going if this one goes away.
  const auto self = std::make_shared<SocketBackend>(socketPath_, info_, options_);
  if (action == SettingsAction::deleteExperienceRecords) {
    auto removing = ExperienceRecords::remove(DataFolderClient(self));
    const Result<void> removed = co_await removing;
    co_return removed;
  }
  // One after the other, ending at the first failure: if "wubi" fails, "pinyin" has already been
  // cleared.
  for (const char* kind : {"pinyin", "wubi"}) {
    const JSONValue clear = JSONValue::Object{
        {"operation", "clear"}, {"kind", kind}, {"resource", "candidate_preference"}};
    auto asking = self->requestJSON(ControlRequestKind::lexicon, clear);
    const auto cleared = co_await asking;
    if (!cleared) co_return cleared.error();
    if (const auto checked = checkSucceeded(*cleared); !checked) co_return checked.error();
  }
  co_return {};
}

// Success needs "succeeded" to be true. When it is false, an error_code of 5 becomes
// serverError(5), while a missing, unreadable or zero code becomes rejected(). An answer without a
// boolean there is malformed.
Result<void> SocketBackend::checkSucceeded(const JSONValue& answer) {
  const JSONValue* succeeded = answer.member("succeeded");
  if (!succeeded || !succeeded->boolValue()) {
    return SettingsError::malformedReply("no \"succeeded\" in the answer");
  }
  if (*succeeded->boolValue()) return {};
  const JSONValue* code = answer.member("error_code");
  const int64_t number = code ? code->intValue().value_or(0) : 0;
  if (number == 0) return SettingsError::rejected();
  return SettingsError::serverError(static_cast<int32_t>(number));
}

// ENOENT means that there is no socket file, ECONNREFUSED that nobody listens on it; both are told
// as an unavailable server. Errors not listed keep their number.
SettingsError SocketBackend::connectionError(int error) {
  switch (error) {
    case ENOENT:
    case EAGAIN:
    case ECONNREFUSED:
      return SettingsError::serverUnavailable();
    case ETIMEDOUT:
      return SettingsError::timedOut();
    case EOVERFLOW:
    case EILSEQ:
      return SettingsError::malformedReply("not a control frame (errno " +
                                           std::to_string(platform::wire_errno(error)) + ")");
    default:
      return SettingsError::systemErrno(error);
  }
}

// The first source present decides: --control-socket, then --channel, then the info dictionary.
// {"app", "--channel", "dev"} uses "dev" whatever the dictionary says, and an option with an
// unusable value gives no path instead of falling through to the next source.
std::optional<std::string> ControlChannelConfig::socketPath(
    const std::vector<std::string>& arguments,
    const std::map<std::string, std::string, std::less<>>& infoDictionary,
    const std::string& folder) {
  // Absent when there is no such option, empty when it has no value.
  const auto option = [&](const char* name) -> std::optional<std::string> {
    const auto found = std::find(arguments.begin(), arguments.end(), name);
    if (found == arguments.end()) return {};
    // An option at the very end has no value, and reading past it would leave the vector.
    return found + 1 == arguments.end() ? "" : *(found + 1);
  };
  const auto ofChannel = [&](const std::string& channel) -> std::optional<std::string> {
    std::string path = mivora::control_socket_path(channel, folder);
    if (path.empty()) return {};
    return path;
  };
  if (const auto path = option("--control-socket")) {
    // Zero means that the path could be split; the parts themselves aren't needed.
    if (mivora::control_socket::split_socket_path(*path, nullptr, nullptr) != 0) return {};
    return path;
  }
  if (const auto channel = option("--channel")) return ofChannel(*channel);
  const auto channel = infoDictionary.find(infoKey);
  if (channel == infoDictionary.end()) return {};
  return ofChannel(channel->second);
}

}  // namespace kolva::settings
