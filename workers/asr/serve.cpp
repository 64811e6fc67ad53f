/*
 * Answers framed requests with two threads. A detached reader collects one whole frame at a time,
 * checks its header and puts it into an inbox with a single place. The calling thread takes it,
 * checks the payload, calls the backend and writes the reply under the same id. Exceptions from
 * the backend go back as failed answers, while a malformed frame or a lost client ends the process
 * at once. Since the reader has its own thread, a lost client is noticed even during a long job.
 */
#include "workers/asr/serve.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>
#include <utility>

namespace kolva::asr {
namespace {

constexpr int kClientGone = 0;
constexpr int kBadRequest = 2;
constexpr int kParentCheckMs = 500;

std::atomic<int> reply_fd{-1};

// Destructors and the other thread must not get in the way.
[[noreturn]] void leave(int status) { ::_exit(status); }

struct Request {
  Header header;
  std::string payload;
};

// Holds one request between the thread that reads and the one that works.
class Inbox {
 public:
  void put(Request request) {
    {
      std::lock_guard lock(mutex_);
      if (full_) leave(kBadRequest);  // nobody sends before the last answer
      request_ = std::move(request);
      full_ = true;
    }
    changed_.notify_one();
  }
  // The wait tests full_ before it sleeps, so a request that was put before this call is not
  // missed.
  Request take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return full_; });
    full_ = false;
    return std::move(request_);
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool full_ = false;
  Request request_;
};

// Returns only when all bytes are there; every other outcome ends the process. The poll wakes at
// least every half second, so a changed parent is noticed even while someone else holds the pipe
// open.
void read_exactly(char* out, size_t size, pid_t parent) {
  while (size > 0) {
    pollfd input{STDIN_FILENO, POLLIN, 0};
    const int ready = ::poll(&input, 1, kParentCheckMs);
    // Saved at once, before another call can change it.
    const int error = errno;
    // When the parent dies the system gives this process another one, so the number changes.
    if (::getppid() != parent) leave(kClientGone);
    if (ready < 0 && error != EINTR) leave(kClientGone);
    if (ready <= 0) continue;
    const ssize_t got = ::read(STDIN_FILENO, out, size);
    // Zero bytes mean that the input was closed; an interrupted read is simply tried again.
    if (got == 0 || (got < 0 && errno != EINTR && errno != EAGAIN)) leave(kClientGone);
    if (got < 0) continue;
    out += got;
    size -= static_cast<size_t>(got);
  }
}

[[noreturn]] void read_requests(Inbox& inbox, pid_t parent) {
  for (;;) {
    std::array<char, kHeaderSize> head;
    read_exactly(head.data(), head.size(), parent);
    Request request;
    // The length is checked before memory is taken for it.
    if (!parse_header(head, &request.header) || request.header.length > kMaxRequestBytes) {
      leave(kBadRequest);
    }
    try {
      request.payload.resize(request.header.length);
    } catch (const std::bad_alloc&) {
      leave(kBadRequest);
    }
    read_exactly(request.payload.data(), request.payload.size(), parent);
    inbox.put(std::move(request));
  }
}

// One write may take only part of the bytes, so it goes on from where the last one stopped.
void write_all(const char* bytes, size_t size) {
  while (size > 0) {
    const ssize_t written = ::write(reply_fd, bytes, size);
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) leave(kClientGone);
    bytes += written;
    size -= static_cast<size_t>(written);
  }
}

// The payload is checked first, outside of what may throw an answer.
Result answer(Backend& backend, const Request& request) {
  // The number comes straight from the header. One outside the known kinds passes neither branch
  // below, so good stays false and the process ends.
  const auto kind = static_cast<Kind>(request.header.kind);
  LoadRequest load;
  SpeechRequest speech;
  bool good = false;
  if (kind == Kind::load) {
    good = parse_load(request.payload, &load);
  } else if (kind >= Kind::transcribe && kind <= Kind::finish) {
    good = parse_speech(kind, request.payload, &speech);
  }
  if (!good) leave(kBadRequest);
  switch (kind) {
    case Kind::load:
      return backend.load(load.model, load.threads, load.device, load.paths);
    case Kind::transcribe:
      return backend.transcribe(speech.language, speech.itn, speech.samples);
    case Kind::start:
      return backend.start(speech.language);
    case Kind::partial:
      return backend.partial(speech.samples);
    case Kind::finish:
      return backend.finish(speech.samples);
  }
  leave(kBadRequest);
}

// Libraries print to standard output; the answers have a descriptor of their own.
bool claim_output() {
  // Takes the lowest free descriptor from 3 up, which keeps it clear of the standard three. This
  // must come before standard output is pointed elsewhere, or the way to the client would be lost.
  reply_fd = ::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3);
  const int nowhere = ::open("/dev/null", O_WRONLY | O_CLOEXEC);
  const bool done =
      reply_fd >= 0 && nowhere >= 0 && ::dup2(nowhere, STDOUT_FILENO) == STDOUT_FILENO;
  // If descriptor 1 was free, open may have returned it; closing it then would undo the
  // redirection.
  if (nowhere > STDOUT_FILENO) ::close(nowhere);
  return done;
}

}  // namespace

int reply_descriptor() { return reply_fd; }

void serve(Backend& backend) {
  ::signal(SIGPIPE, SIG_IGN);
  const pid_t parent = ::getppid();
  if (!claim_output()) leave(kBadRequest);
  // Static, because the detached thread keeps a reference to it.
  static Inbox inbox;
  try {
    std::thread([parent] { read_requests(inbox, parent); }).detach();
  } catch (const std::system_error&) {
    leave(kBadRequest);
  }
  for (;;) {
    const Request request = inbox.take();
    Result result;
    try {
      result = answer(backend, request);
    } catch (const std::exception& problem) {
      result = {false, "", problem.what()};
    }
    const std::string payload = reply_payload(result);
    const auto head = header_bytes({static_cast<uint16_t>(request.header.kind | kReplyBit),
                                    request.header.id, static_cast<uint32_t>(payload.size())});
    write_all(head.data(), head.size());
    write_all(payload.data(), payload.size());
  }
}

}  // namespace kolva::asr
