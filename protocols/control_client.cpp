/*
 * Sends single requests over a socket and keeps one long-lived subscription going on a background
 * thread. run() connects, passes the descriptor to converse(), reports how that ended, and pauses
 * for as long as control_pause() says before the next attempt. converse() sleeps in poll until a
 * stop, a frame or a waiting patch wakes it; take_frame() handles what arrives and send_patch()
 * writes. in_flight_ links the two directions, so that at most one patch is unanswered on a
 * connection. ControlClient adds a queue of patches and answers the thread's events from it.
 */
#include "protocols/control_client.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <deque>
#include <system_error>
#include <vector>

namespace mivora {

using control_socket::Deadline;
using control_socket::Fd;

// Each deadline starts with its own step, so a call can last as long as the three limits together.
// A payload too long for a frame fails before a connection is tried.
int send_control_request(const std::string& socket_path, const ControlSocketOptions& options,
                         const ControlRequestLimits& limits, ControlMessageType type,
                         const std::string& payload, int wake_fd, ControlMessage* answer) {
  std::vector<uint8_t> packet;
  if (!build_control_packet(type, {}, payload, &packet)) return EOVERFLOW;
  Fd fd;
  if (const int error = control_socket::connect_socket(
          socket_path, options, Deadline::after_ms(limits.connect_ms), wake_fd, &fd)) {
    return error;
  }
  if (const int error = control_socket::write_frame(
          fd.get(), wake_fd, Deadline::after_ms(options.io_timeout_ms), packet)) {
    return error;
  }
  return control_socket::read_frame(fd.get(), wake_fd, Deadline::after_ms(limits.answer_ms),
                                    answer);
}

ControlPause control_pause(int32_t current_ms, bool healthy, const ControlSocketOptions& options) {
  // Both bounds are repaired first: a least pause of 0 would stay 0 when doubled and make run()
  // spin, and std::clamp needs its upper bound to be no smaller than the lower.
  const int32_t least = std::max(options.reconnect_min_ms, 1);
  const int32_t most = std::max(options.reconnect_max_ms, least);
  ControlPause pause;
  pause.wait_ms = healthy ? least : std::clamp(current_ms, least, most);
  // Comparing with half the maximum caps the pause and keeps the doubling from overflowing. With
  // bounds 100 and 2000, a wait of 800 is followed by 1600, but 1600 is over 1000 and is followed
  // by 2000.
  pause.next_ms = pause.wait_ms > most / 2 ? most : pause.wait_ms * 2;
  return pause;
}

ControlConnection::ControlConnection() = default;
ControlConnection::~ControlConnection() { stop(); }

bool ControlConnection::start(const std::string& socket_path, const ControlSocketOptions& options,
                              ControlConnectionEvents* events) {
  std::lock_guard lock(start_mutex_);
  int error = 0;
  if (running_) {
    error = EALREADY;
  } else if (!stop_.ok() || !patch_.ok() || !retry_.ok()) {
    error = EMFILE;
  } else {
    // A malformed path is reported to the caller here; the thread would only retry it again and
    // again.
    error = control_socket::split_socket_path(socket_path, nullptr, nullptr);
  }
  if (error != 0) {
    errno = error;
    return false;
  }
  path_ = socket_path;
  options_ = options;
  if (options_.io_timeout_ms <= 0) options_.io_timeout_ms = ControlSocketOptions().io_timeout_ms;
  events_ = events;
  // The signal of an earlier stop() is still set and would cancel the new thread's first wait.
  // Draining patch_ loses no patch, since converse() asks for one right after subscribing.
  stop_.drain();
  patch_.drain();
  // Must come before the thread exists, because run() returns at once when it finds this false.
  running_ = true;
  try {
    thread_ = std::thread([this] { run(); });
  } catch (const std::system_error&) {
    running_ = false;
    errno = EAGAIN;
    return false;
  }
  return true;
}

void ControlConnection::stop() {
  std::lock_guard lock(start_mutex_);
  // The exchange lets just one call join the thread, so stopping twice, or stopping before the
  // destructor does, is harmless. Called from an event, the join would have the thread wait for
  // itself.
  if (!running_.exchange(false)) return;
  stop_.signal();
  thread_.join();
}

void ControlConnection::patches_waiting() { patch_.signal(); }
void ControlConnection::try_now() { retry_.signal(); }

void ControlConnection::run() {
  int32_t current_ms = 0;
  while (running_) {
    // Drained before the attempt, not after it: a try_now() that comes while connecting or talking
    // still cuts the next pause short.
    retry_.drain();
    events_->connecting();
    Fd fd;
    bool healthy = false;
    int error = control_socket::connect_socket(
        path_, options_, Deadline::after_ms(options_.io_timeout_ms), stop_.read_fd(), &fd, false);
    if (error == 0) {
      events_->connected();
      // An answer owed on the previous connection can't come any more. Left true, this would keep
      // every later patch back.
      in_flight_ = false;
      error = converse(fd.get(), &healthy);
      fd.reset();
    }
    events_->disconnected(error, healthy);
    const ControlPause pause = control_pause(current_ms, healthy, options_);
    current_ms = pause.next_ms;
    // Time running out and try_now() both lead to the next attempt; only a stop ends the thread. A
    // stop that already ended converse() is noticed here too, as its signal hasn't been drained.
    if (control_socket::wait_fd(retry_.read_fd(), POLLIN, stop_.read_fd(),
                                Deadline::after_ms(pause.wait_ms)) == ECANCELED) {
      return;
    }
  }
}

// Until the connection ends; why it did.
int ControlConnection::converse(int fd, bool* healthy) {
  ControlSubscribe subscribe;
  subscribe.process_id = static_cast<uint32_t>(::getpid());
  std::vector<uint8_t> packet;
  build_control_packet(ControlMessageType::subscribe, {}, encode_control_subscribe(subscribe),
                       &packet);
  if (const int error = control_socket::write_frame(
          fd, stop_.read_fd(), Deadline::after_ms(options_.io_timeout_ms), packet)) {
    return error;
  }
  bool ask = true;
  for (;;) {
    if (ask && !in_flight_) {
      if (const int error = send_patch(fd)) return error;
    }
    // Cleared even if a patch is in flight and nothing was asked. The answer sets it again, so the
    // waiting patch isn't forgotten.
    ask = false;
    pollfd waits[] = {{stop_.read_fd(), POLLIN, 0}, {fd, POLLIN, 0}, {patch_.read_fd(), POLLIN, 0}};
    if (::poll(waits, 3, -1) < 0) {
      if (errno == EINTR) continue;
      return errno;
    }
    if (waits[0].revents != 0) return ECANCELED;
    // poll also reports hangups and errors here, unasked, and leaves it to the read to find out
    // what happened.
    if (waits[1].revents != 0) {
      if (const int error = take_frame(fd, healthy, &ask)) return error;
    }
    if (waits[2].revents != 0) {
      // Drain first, ask afterwards: a patch queued in between signals again and costs one more
      // round at most. The other order could swallow its signal.
      patch_.drain();
      ask = true;
    }
  }
}

int ControlConnection::take_frame(int fd, bool* healthy, bool* ask) {
  ControlMessage message;
  if (const int error = control_socket::read_frame(
          fd, stop_.read_fd(), Deadline::after_ms(options_.io_timeout_ms), &message)) {
    return error;
  }
  // Frames of other types are read and ignored. `healthy` is still false while the first snapshot
  // is delivered, which is how the event learns that it is the first.
  if (message.type == ControlMessageType::configSnapshot) {
    if (message.generation.epoch == 0 || message.generation.revision == 0 ||
        message.payload.empty() ||
        !events_->snapshot(message.generation, message.payload, !*healthy)) {
      return EILSEQ;
    }
    *healthy = true;
    *ask = true;
  } else if (message.type == ControlMessageType::mutationResult) {
    ControlMutationResult result;
    // An answer without a patch in flight, such as a second one to the same patch, means that both
    // ends disagree, so the connection is given up.
    if (!in_flight_ || !decode_control_mutation_result(message.payload, &result)) return EILSEQ;
    in_flight_ = false;
    if (!events_->patch_answered(message.generation, result)) return EILSEQ;
    *ask = true;
  }
  return 0;
}

int ControlConnection::send_patch(int fd) {
  std::string json;
  if (!events_->next_patch(&json)) return 0;
  std::vector<uint8_t> packet;
  // next_patch() must not offer such a text: it would end this connection and, offered again, the
  // next one. patch_user_config() keeps them out of its queue.
  if (!build_control_packet(ControlMessageType::patchUserConfig, {}, json, &packet)) {
    return EOVERFLOW;
  }
  in_flight_ = true;
  return control_socket::write_frame(fd, stop_.read_fd(),
                                     Deadline::after_ms(options_.io_timeout_ms), packet);
}

struct ControlClient::Impl final : ControlConnectionEvents {
  SnapshotCallback on_snapshot;
  std::mutex mutex;  // guards `patches`
  std::deque<std::string> patches;
  ControlConnection connection;  // last, so that its thread ends first

  void disconnected(int /*error*/, bool /*healthy*/) override {}
  bool snapshot(const ConfigGeneration& generation, const std::string& json,
                bool /*first_of_connection*/) override {
    if (on_snapshot) on_snapshot(generation, json);
    return true;
  }
  // Copies the front and leaves it queued until patch_answered() removes it, so a patch whose
  // connection broke is offered again. New ones join at the back, so the front is still the one in
  // flight when its answer comes.
  bool next_patch(std::string* json) override {
    std::lock_guard lock(mutex);
    if (patches.empty()) return false;
    *json = patches.front();
    return true;
  }
  bool patch_answered(const ConfigGeneration& /*generation*/,
                      const ControlMutationResult& /*result*/) override {
    std::lock_guard lock(mutex);
    patches.pop_front();
    return true;
  }
};

ControlClient::ControlClient() : impl_(std::make_unique<Impl>()) {}
ControlClient::~ControlClient() { stop(); }

bool ControlClient::start(SnapshotCallback on_snapshot, const std::string& channel) {
  const std::string path = control_socket_path(channel);
  if (path.empty()) {
    errno = EINVAL;
    return false;
  }
  return start(std::move(on_snapshot), path, nullptr);
}

bool ControlClient::start(SnapshotCallback on_snapshot, const std::string& socket_path,
                          const ControlSocketOptions* options) {
  // Checked before the callback is replaced, because the running thread calls on_snapshot without
  // a lock.
  if (is_running()) {
    errno = EALREADY;
    return false;
  }
  impl_->on_snapshot = std::move(on_snapshot);
  return impl_->connection.start(socket_path, options ? *options : ControlSocketOptions(),
                                 impl_.get());
}

void ControlClient::stop() { impl_->connection.stop(); }
bool ControlClient::is_running() const { return impl_->connection.is_running(); }

// Works before start() too: the patches wait in the queue and the first connection asks for them.
void ControlClient::patch_user_config(const std::string& json) {
  if (json.empty() || json.size() > kControlMaxPayload) return;
  {
    std::lock_guard lock(impl_->mutex);
    impl_->patches.push_back(json);
  }
  impl_->connection.patches_waiting();
}

}  // namespace mivora
