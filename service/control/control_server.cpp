/*
 * Runs a socket server with one thread that accepts connections and another for each client. A
 * change of the settings ends up in publish, which raises the revision, stores the new packet and
 * queues it at each subscriber; the subscriber's own thread writes it, so a slow reader doesn't
 * hold up the publisher. Wakeups carry the signals between the threads: to stop, to join clients
 * that have ended, and to send a queued snapshot. Stopping joins the accept thread before the
 * clients, so that no client can be added meanwhile.
 */
#include "service/control/control_server.h"

#include <poll.h>

#include <atomic>
#include <cerrno>
#include <exception>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "platform/system_facts.h"
#include "platform/wire_errno.h"

namespace mivora {

using control_socket::Deadline;
using control_socket::Fd;
using control_socket::Wakeup;
using Packet = std::vector<uint8_t>;

namespace {

// One connection, held by the list and by its own thread. `finished` is the last thing the thread
// sets here, and whoever then takes the client off the list has to join the thread.
struct Client {
  explicit Client(int socket) : fd(socket) {}

  // Of several snapshots that wait only the newest is sent.
  void queue_snapshot(uint64_t revision, const Packet& packet) {
    {
      std::lock_guard lock(mutex);
      // Drops a revision that is already queued or sent. If a subscription meets the publishing of
      // revision 5, both may queue 5, and the second is ignored. Revisions start at 1, so the
      // first one always passes the initial 0.
      if (queued_revision >= revision) return;
      queued_revision = revision;
      pending = packet;
    }
    wakeup.signal();
  }

  Packet take_pending() {
    // Drained before the packet is taken. A signal that comes in between then costs one empty
    // round at most; the other way round, the drain could swallow the signal of a packet that was
    // queued just after the take, and it would lie there unsent.
    wakeup.drain();
    std::lock_guard lock(mutex);
    return std::exchange(pending, {});
  }

  Fd fd;
  Wakeup wakeup;  // a snapshot is queued
  std::thread thread;
  std::atomic<bool> subscribed{false};
  std::atomic<bool> finished{false};
  std::mutex mutex;  // guards the next two
  uint64_t queued_revision = 0;
  Packet pending;
};

// These types have their answer's type at the next number, which handle_request relies on. A new
// request type has to be added here, or handle_message ignores it.
bool is_request(ControlMessageType type) {
  switch (type) {
    case ControlMessageType::lexiconRequest:
    case ControlMessageType::userBackupRequest:
    case ControlMessageType::wordListRequest:
    case ControlMessageType::dataFolderRequest:
    case ControlMessageType::pluginRequest:
      return true;
    default:
      return false;
  }
}

// False makes handle_message end the connection.
bool is_valid_subscription(const std::string& payload) {
  ControlSubscribe subscribe;
  return decode_control_subscribe(payload, &subscribe) && subscribe.process_id != 0 &&
         (subscribe.pointer_size == 4 || subscribe.pointer_size == 8) && subscribe.reserved == 0;
}

// Tells two starts of the server apart, as both begin at revision 1: a client that connects again
// can't mistake the new settings for the old. The result is never 0.
uint64_t new_epoch() {
  uint64_t epoch = 0;
  kolva::platform::random_bytes(&epoch, sizeof(epoch));
  return epoch == 0 ? 1 : epoch;
}

}  // namespace

struct ControlServer::Impl {
  using Clients = std::list<std::shared_ptr<Client>>;

  // The options and the handlers are set by start before accept_thread exists, so the threads read
  // them without a lock.
  ControlSocketOptions options;
  Snapshot snapshot;
  MutationHandler mutation_handler;
  RequestHandler request_handler;
  control_socket::Listener listener;
  Wakeup stop_wakeup;
  Wakeup reap_wakeup;  // a client's thread has ended
  // Set before the accept thread starts and cleared by stop; the loops test it between two rounds,
  // while stop_wakeup gets them out of a wait.
  std::atomic<bool> running{false};
  std::thread accept_thread;

  // Taken in this order; a client's own mutex comes last.
  std::mutex start_mutex;    // one start or stop at a time
  std::mutex publish_mutex;  // from copying the settings to queueing them
  std::mutex state_mutex;    // guards the next three
  ConfigGeneration generation;
  std::string snapshot_text;
  Packet snapshot_packet;
  std::mutex clients_mutex;  // guards `clients`
  Clients clients;

  int open(const std::string& path);
  bool publish(ConfigGeneration* published);
  ConfigGeneration current_generation() {
    std::lock_guard lock(state_mutex);
    return generation;
  }

  void accept_loop();
  void accept_pending();
  void add_client(int fd);
  void reap_finished_clients();

  void client_loop(Client& client);
  bool serve(Client& client);  // false: the connection is over
  bool handle_message(Client& client, const ControlMessage& message);
  bool handle_mutation(Client& client, const ControlMessage& message);
  bool handle_request(Client& client, const ControlMessage& message);
  bool send(Client& client, const Packet& packet) const;
  bool answer(Client& client, ControlMessageType type, const ConfigGeneration& of,
              const std::string& payload) const;
};

ControlServer::ControlServer() : impl_(std::make_unique<Impl>()) {}
ControlServer::~ControlServer() { stop(); }

bool ControlServer::start(Snapshot snapshot, MutationHandler mutation_handler,
                          RequestHandler request_handler, const std::string& socket_path,
                          const ControlSocketOptions& options) {
  std::lock_guard lock(impl_->start_mutex);
  // Stays the answer when the server is already running; its handlers and options are then left as
  // they were.
  int error = EALREADY;
  if (!impl_->running) {
    const ControlSocketOptions usual;
    impl_->options = options;
    // Values that make no sense are replaced: a timeout below 1 ms by the default, a limit of 0
    // clients by 1.
    if (options.io_timeout_ms < 1) impl_->options.io_timeout_ms = usual.io_timeout_ms;
    if (options.idle_timeout_ms < 1) impl_->options.idle_timeout_ms = usual.idle_timeout_ms;
    if (options.max_clients == 0) impl_->options.max_clients = 1;
    impl_->snapshot = std::move(snapshot);
    impl_->mutation_handler = std::move(mutation_handler);
    impl_->request_handler = std::move(request_handler);
    error = impl_->open(socket_path);
  }
  // Set on success too, to 0.
  errno = error;
  return error == 0;
}

// Returns 0 or an errno value. The first packet is built before the socket opens, so settings that
// are empty or too long leave no listener behind, and the first subscriber finds a packet waiting.
int ControlServer::Impl::open(const std::string& path) {
  if (!stop_wakeup.ok() || !reap_wakeup.ok()) return EMFILE;
  std::string text = snapshot ? snapshot() : "";
  if (text.empty()) return EINVAL;
  const ConfigGeneration first{new_epoch(), 1};
  Packet packet;
  if (!build_control_packet(ControlMessageType::configSnapshot, first, text, &packet)) {
    return EOVERFLOW;
  }
  if (const int error = control_socket::open_listener(path, options, &listener)) return error;
  // The last stop left its signal in stop_wakeup, as no thread drains it. Without this, the accept
  // loop of a second start would end at once.
  stop_wakeup.drain();
  reap_wakeup.drain();
  {
    std::lock_guard lock(state_mutex);
    generation = first;
    snapshot_text = std::move(text);
    snapshot_packet = std::move(packet);
  }
  // Has to come before the thread, whose loop ends as soon as it sees false.
  running = true;
  try {
    accept_thread = std::thread([this] { accept_loop(); });
  } catch (const std::system_error&) {
    running = false;
    control_socket::close_listener(&listener);
    return EAGAIN;
  }
  return 0;
}

void ControlServer::stop() {
  Impl& impl = *impl_;
  std::lock_guard lock(impl.start_mutex);
  // Only the call that turns true into false goes on, so a stop without a start, or a second one,
  // does nothing.
  if (!impl.running.exchange(false)) return;
  // The threads only poll this wakeup and don't drain it, so one signal reaches them all, also
  // those in the middle of a frame.
  impl.stop_wakeup.signal();
  // After this join nobody adds or reaps clients any more, so the list taken below is complete.
  impl.accept_thread.join();
  Impl::Clients clients;
  {
    std::lock_guard clients_lock(impl.clients_mutex);
    // Taken out of the member so that the joins run without clients_mutex. A client's thread may
    // still be in publish and need that lock to come to its end.
    clients.swap(impl.clients);
  }
  for (const auto& client : clients) client->thread.join();
  control_socket::close_listener(&impl.listener);
}

bool ControlServer::publish_snapshot(ConfigGeneration* generation) {
  return impl_->publish(generation);
}

ConfigGeneration ControlServer::generation() const { return impl_->current_generation(); }

size_t ControlServer::subscriber_count() const {
  std::lock_guard lock(impl_->clients_mutex);
  size_t count = 0;
  for (const auto& client : impl_->clients) {
    if (client->subscribed && !client->finished) ++count;
  }
  return count;
}

bool ControlServer::Impl::publish(ConfigGeneration* published) {
  // Held from reading the settings to queueing them. Otherwise a thread that read older settings
  // could overtake another and publish them last.
  std::lock_guard publishing(publish_mutex);
  std::string text = snapshot ? snapshot() : "";
  if (text.empty()) return false;
  Packet packet;
  ConfigGeneration next;
  {
    std::lock_guard lock(state_mutex);
    // Worked on as a copy, so a packet that can't be built leaves revision, text and packet as
    // they were. With unchanged text at revision 2, `next` stays at 2, the packet stays empty and
    // nothing is queued, yet the call succeeds.
    next = generation;
    if (text != snapshot_text) {
      ++next.revision;
      if (!build_control_packet(ControlMessageType::configSnapshot, next, text, &packet)) {
        return false;
      }
      generation = next;
      snapshot_text = std::move(text);
      // Copied, not moved: the same packet goes to the subscribers below, after state_mutex is
      // released.
      snapshot_packet = packet;
    }
  }
  if (!packet.empty()) {
    std::lock_guard lock(clients_mutex);
    for (const auto& client : clients) {
      if (client->subscribed && !client->finished) client->queue_snapshot(next.revision, packet);
    }
  }
  if (published) *published = next;
  return true;
}

// The accept thread

void ControlServer::Impl::accept_loop() {
  while (running) {
    pollfd waits[] = {{stop_wakeup.read_fd(), POLLIN, 0},
                      {reap_wakeup.read_fd(), POLLIN, 0},
                      {listener.fd.get(), POLLIN, 0}};
    // Waits without a limit, as each reason to go on has a descriptor of its own. Stopping is
    // looked at first, so no client is accepted once that signal is seen.
    if (::poll(waits, 3, -1) < 0) {
      if (errno == EINTR) continue;
      break;
    }
    if (waits[0].revents != 0) break;
    if (waits[1].revents != 0) {
      reap_wakeup.drain();
      reap_finished_clients();
    }
    if (waits[2].revents != 0) accept_pending();
  }
}

// Takes all connections that wait, until accept_client reports EAGAIN. The three errors excepted
// below cost one connection only, and the loop goes on with the next.
void ControlServer::Impl::accept_pending() {
  constexpr int kPauseMs = 100;  // when the system has no descriptor left
  for (;;) {
    const int fd = control_socket::accept_client(listener.fd.get(), options);
    if (fd >= 0) {
      add_client(fd);
    } else if (errno == EAGAIN) {
      return;
    } else if (errno != EACCES && errno != ECONNABORTED && errno != EPROTO) {
      // After another error the listener may stay readable, and the loop would spin without this
      // pause. Waiting on stop_wakeup lets a stop cut it short.
      control_socket::wait_fd(stop_wakeup.read_fd(), POLLIN, -1, Deadline::after_ms(kPauseMs));
      return;
    }
  }
}

void ControlServer::Impl::add_client(int fd) {
  // The client owns the descriptor from here on, so each early return below also gives up the
  // connection.
  const auto client = std::make_shared<Client>(fd);
  // Frees the places of ended clients before the limit is checked. It stands above the lock
  // because it takes the same mutex itself.
  reap_finished_clients();
  // Held from before the thread starts until the client is in the list. A publisher therefore
  // can't go through the list while a client that has just subscribed is still absent from it.
  std::lock_guard lock(clients_mutex);
  if (!client->wakeup.ok() || clients.size() >= options.max_clients) return;
  try {
    // The thread keeps its own reference, so the client lives until client_loop has returned,
    // whatever happens to the list.
    client->thread = std::thread([this, client] { client_loop(*client); });
  } catch (const std::system_error&) {
    return;
  }
  clients.push_back(client);
}

void ControlServer::Impl::reap_finished_clients() {
  Clients finished;
  {
    std::lock_guard lock(clients_mutex);
    for (auto next = clients.begin(); next != clients.end();) {
      // The iterator moves on before the splice, which carries the node over to the other list; a
      // step from there would lead into `finished`.
      const auto client = next++;
      if ((*client)->finished) finished.splice(finished.end(), clients, client);
    }
  }
  // Joined outside the lock, so that publishing and counting needn't wait for threads to end.
  for (const auto& client : finished) client->thread.join();
}

// A client's thread

void ControlServer::Impl::client_loop(Client& client) {
  while (running && serve(client)) {
  }
  // Set before the signal. In the other order the accept thread could drain the signal, find
  // nobody finished and leave this thread unjoined until something else wakes it.
  client.finished = true;
  reap_wakeup.signal();
}

// Returns after one message, so the idle time starts anew with each. Subscribers get -1, no limit,
// since they may listen for days without sending anything.
bool ControlServer::Impl::serve(Client& client) {
  const Deadline idle = Deadline::after_ms(client.subscribed ? -1 : options.idle_timeout_ms);
  for (;;) {
    pollfd waits[] = {{stop_wakeup.read_fd(), POLLIN, 0},
                      {client.wakeup.read_fd(), POLLIN, 0},
                      {client.fd.get(), POLLIN, 0}};
    // An interrupted poll leaves all revents at 0, so the round falls through to the check of the
    // idle time and polls again.
    if (::poll(waits, 3, idle.poll_timeout_ms()) < 0 && errno != EINTR) return false;
    if (waits[0].revents != 0) return false;
    if (waits[1].revents != 0) {
      const Packet pending = client.take_pending();
      if (!pending.empty() && !send(client, pending)) return false;
    }
    if (waits[2].revents != 0) {
      ControlMessage message;
      // The limit holds for the whole frame, and stop_wakeup ends the read early when the server
      // stops.
      return control_socket::read_frame(client.fd.get(), stop_wakeup.read_fd(),
                                        Deadline::after_ms(options.io_timeout_ms), &message) == 0 &&
             handle_message(client, message);
    }
    if (idle.passed()) return false;
  }
}

bool ControlServer::Impl::handle_message(Client& client, const ControlMessage& message) {
  // Generations are the server's to give: a subscription, change, ping or request that carries one
  // ends the connection.
  const bool from_client = message.generation == ConfigGeneration();
  switch (message.type) {
    case ControlMessageType::subscribe: {
      if (!from_client || !is_valid_subscription(message.payload)) return false;
      // Set before the state is read. A publish that changes the state afterwards then sees the
      // flag and queues its packet; one that changed it before has left the new packet to be read
      // here. Either way no revision is missed.
      client.subscribed = true;
      std::lock_guard lock(state_mutex);
      client.queue_snapshot(generation.revision, snapshot_packet);
      return true;
    }
    case ControlMessageType::replaceUserConfig:
    case ControlMessageType::patchUserConfig:
      return from_client && !message.payload.empty() && handle_mutation(client, message);
    case ControlMessageType::ping:
      return from_client && message.payload.empty() &&
             answer(client, ControlMessageType::pong, current_generation(), "");
    default:
      // An unknown type is ignored and the connection stays open.
      return !is_request(message.type) || (from_client && handle_request(client, message));
  }
}

bool ControlServer::Impl::handle_mutation(Client& client, const ControlMessage& message) {
  const auto kind = message.type == ControlMessageType::replaceUserConfig
                        ? UserConfigMutationKind::Replace
                        : UserConfigMutationKind::Patch;
  // The answer when there is no handler, or when it refuses without giving a reason.
  uint64_t error = EILSEQ;
  bool made = false;
  try {
    made = mutation_handler && mutation_handler(kind, message.payload, &error);
  } catch (const std::exception&) {
    error = EIO;
  }
  // A change that fails is answered with the generation that still holds.
  ConfigGeneration published = current_generation();
  if (made) {
    // Publishes before answering, so the answer names the revision that contains the change. If
    // the settings no longer fit into a frame, the editor gets EOVERFLOW and the old generation,
    // as publish then leaves `published` alone.
    error = publish(&published) ? 0 : EOVERFLOW;
  } else if (error == 0) {
    // A refusal with error 0 would look like a success to a reader of the code alone.
    error = EILSEQ;
  }
  ControlMutationResult result;
  result.succeeded = made && error == 0 ? 1 : 0;
  result.error_code = static_cast<uint32_t>(kolva::platform::wire_errno(static_cast<int>(error)));
  return answer(client, ControlMessageType::mutationResult, published,
                encode_control_mutation_result(result));
}

bool ControlServer::Impl::handle_request(Client& client, const ControlMessage& message) {
  const auto expected =
      static_cast<ControlMessageType>(static_cast<uint16_t>(message.type) + uint16_t{1});
  // Filled in beforehand, so a handler need not set it; another value in the end closes the
  // connection.
  ControlMessageType type = expected;
  std::string text;
  try {
    if (!request_handler || !request_handler(message.type, message.payload, &type, &text)) {
      return false;
    }
  } catch (const std::exception&) {
    return false;
  }
  return type == expected && !text.empty() && answer(client, type, {}, text);
}

bool ControlServer::Impl::send(Client& client, const Packet& packet) const {
  // Besides the time limit, a stop also ends a write to a client that doesn't read.
  return control_socket::write_frame(client.fd.get(), stop_wakeup.read_fd(),
                                     Deadline::after_ms(options.io_timeout_ms), packet) == 0;
}

bool ControlServer::Impl::answer(Client& client, ControlMessageType type,
                                 const ConfigGeneration& of, const std::string& payload) const {
  Packet packet;
  return build_control_packet(type, of, payload, &packet) && send(client, packet);
}

}  // namespace mivora
