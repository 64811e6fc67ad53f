/*
 * Runs the speech worker as a child process and exchanges one request and one answer at a time
 * with it. start() makes a socket pair and gives one end to the child as both its input and
 * output; call() sends a header and payload over the other end and reads the reply. After a failed
 * call the stream may stand in the middle of a message, so the worker has to be started anew.
 */
#include "protocols/speech_worker.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <thread>

#include "platform/directories.h"

namespace kolva::asr {
namespace {

using mivora::control_socket::Deadline;
using mivora::control_socket::Fd;
using mivora::control_socket::read_exact;
using mivora::control_socket::write_exact;

constexpr double kGraceSeconds = 0.5;

// A socket where a pipe would do: writing to one whose reader is gone raises no signal.
// Neither end is one of the child's first three descriptors.
int make_channel(Fd* ours, Fd* theirs) {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return errno;
  const Fd first(ends[0]);
  const Fd second(ends[1]);
  // Duplicates onto the lowest free descriptor from 3 up, as socketpair may return 0 to 2 when
  // those are closed in this process.
  ours->reset(::fcntl(ends[0], F_DUPFD_CLOEXEC, 3));
  theirs->reset(::fcntl(ends[1], F_DUPFD_CLOEXEC, 3));
  // Only our end stops blocking, which lets a call keep its deadline; the child may use plain
  // blocking reads.
  if (!*ours || !*theirs || ::fcntl(ours->get(), F_SETFL, O_NONBLOCK) != 0) return errno;
  return 0;
}

}  // namespace

int cpu_threads() { return cpu_threads(std::thread::hardware_concurrency()); }

int cpu_threads(unsigned processors) {
  // 6 processors give 3 threads, 64 give 4; 0, when the number is unknown, gives 1.
  return processors <= 1 ? 1 : static_cast<int>(std::min(processors / 2, 4u));
}

std::string SpeechWorker::default_program() {
  return platform::executable_directory() + "../Helpers/kolva-asr-worker";
}

int SpeechWorker::start(const std::string& program, bool low_priority) {
  // A second start replaces the running worker, and the ids begin at 1 again.
  stop();
  last_id_ = 0;
  Fd theirs;
  if (const int error = make_channel(&channel_, &theirs)) return error;
  platform::ChildOptions options;
  options.program = program;
  options.input = theirs.get();
  options.output = theirs.get();
  options.low_priority = low_priority;
  const int error = child_.start(options);
  if (error != 0) channel_.reset();
  return error;
}

SpeechWorker::Outcome SpeechWorker::call(Kind kind, const std::string& payload, int64_t timeout_ms,
                                         Result* reply) {
  // One deadline covers both writes and both reads; a negative timeout counts as 0.
  const Deadline deadline = Deadline::after_ms(std::max<int64_t>(timeout_ms, 0));
  const auto failed = [](int error) {
    return error == ETIMEDOUT ? Outcome::timed_out : Outcome::broken;
  };
  Header request{static_cast<uint16_t>(kind), ++last_id_, static_cast<uint32_t>(payload.size())};
  const auto head = header_bytes(request);
  const int fd = channel_.get();
  if (const int error = write_exact(fd, -1, deadline, head.data(), head.size())) {
    return failed(error);
  }
  if (const int error = write_exact(fd, -1, deadline, payload.data(), payload.size())) {
    return failed(error);
  }

  std::array<char, kHeaderSize> answer_head;
  if (const int error = read_exact(fd, -1, deadline, answer_head.data(), answer_head.size())) {
    return failed(error);
  }
  Header answer;
  // The answer to a load, kind 1, must have kind 0x8001 and the same id. The length is checked
  // before memory is reserved for it.
  if (!parse_header(answer_head, &answer) || answer.kind != (request.kind | kReplyBit) ||
      answer.id != request.id || answer.length > kMaxReplyBytes) {
    return Outcome::broken;
  }
  std::string bytes(answer.length, '\0');
  if (const int error = read_exact(fd, -1, deadline, bytes.data(), bytes.size())) {
    return failed(error);
  }
  // An answer that reports an error is also `answered`; the caller still has to look at reply->ok.
  return parse_reply(bytes, reply) ? Outcome::answered : Outcome::broken;
}

void SpeechWorker::stop() {
  // Closed first, so that the worker sees the end of its input and can leave within the grace
  // period.
  channel_.reset();
  child_.stop(kGraceSeconds);
}

}  // namespace kolva::asr
