/*
 * Runs a plugin under a guard process and moves lines between it and the caller. Process::start()
 * spawns the guard, sends it a request and begins the pipe threads once the guard answers with the
 * plugin's id. Callers queue lines that one thread writes to the plugin's input; other threads
 * split its output into lines, log its errors and wait for the guard's end. mutex_ covers the
 * queue and the ids used for signals, and callbacks run on these threads with it released.
 * Destruction closes the request pipe, wakes the threads and joins them.
 */
#include "service/plugins/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <system_error>

#include "protocols/plugin_guard.h"

namespace mivora::plugin {
namespace {

using control_socket::Deadline;
using control_socket::Fd;
using control_socket::wait_fd;
using std::chrono::milliseconds;

// Shared by sending the request and reading the answer, not granted to each.
constexpr int kGuardAnswerMs = 5000;
constexpr milliseconds kGuardGrace(2000);
constexpr milliseconds kLastLinesGrace(2000);

std::string reason(int error) { return " (" + std::generic_category().message(error) + ")"; }

// A plugin that stops reading must not end the thread that writes to it.
void block_sigpipe() {
  sigset_t pipe;
  ::sigemptyset(&pipe);
  ::sigaddset(&pipe, SIGPIPE);
  ::pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
}

// The child's end lies above the numbers that it gets there.
bool make_pipe(Fd* read_end, Fd* write_end) {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return false;
  for (int& end : ends) {
    // spawn_guard() copies the child's ends to 0 to 4 one after the other. An end that already had
    // such a number could be overwritten before its turn, so all are moved to 10 or above.
    const int above = ::fcntl(end, F_DUPFD_CLOEXEC, 10);
    ::close(end);
    end = above;
  }
  read_end->reset(ends[0]);
  write_end->reset(ends[1]);
  // A failed fcntl() leaves -1 in its place, which makes that end false here.
  return *read_end && *write_end;
}

int spawn_guard(const std::string& path, const std::array<int, 5>& descriptors, int* pid) {
  posix_spawn_file_actions_t actions;
  posix_spawnattr_t attributes;
  ::posix_spawn_file_actions_init(&actions);
  ::posix_spawnattr_init(&attributes);
  // The place in the array is the number in the guard: input, output, errors, request and answer,
  // from 0 to 4.
  for (int i = 0; i < 5; ++i) {
    ::posix_spawn_file_actions_adddup2(&actions, descriptors[static_cast<size_t>(i)], i);
  }
  ::posix_spawn_file_actions_addclosefrom_np(&actions, 5);
  ::posix_spawn_file_actions_addchdir_np(&actions, "/");
  // The launching thread blocks SIGPIPE, and a signal mask is inherited by the new program. The
  // guard starts with nothing blocked and default handling instead.
  sigset_t signals;
  ::sigemptyset(&signals);
  ::posix_spawnattr_setsigmask(&attributes, &signals);
  ::sigfillset(&signals);
  ::posix_spawnattr_setsigdefault(&attributes, &signals);
  ::posix_spawnattr_setpgroup(&attributes, 0);
  ::posix_spawnattr_setflags(
      &attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);
  std::string name = "kolva-plugin-guard";
  char* arguments[] = {name.data(), nullptr};
  // The guard gets no variables of this process; those for the plugin travel in the request.
  char* environment[] = {nullptr};
  const int error = ::posix_spawn(pid, path.c_str(), &actions, &attributes, arguments, environment);
  ::posix_spawnattr_destroy(&attributes);
  ::posix_spawn_file_actions_destroy(&actions);
  // posix_spawn() returns the error number itself, so callers use this and not errno.
  return error;
}

bool send_all(int fd, std::string_view text, const Deadline& deadline) {
  while (!text.empty()) {
    const ssize_t sent = ::write(fd, text.data(), text.size());
    if (sent > 0) {
      text.remove_prefix(static_cast<size_t>(sent));
    } else if (sent == 0 || errno == EAGAIN) {
      // The request pipe does not block: when it is full, this waits for room until the deadline.
      if (wait_fd(fd, POLLOUT, -1, deadline) != 0) return false;
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}

std::string read_line(int fd, const Deadline& deadline) {
  std::string line;
  // Ends at a newline, at 256 bytes or more, at the deadline or at the end of the pipe. The text
  // can therefore be incomplete, and ask_guard() checks for the newline.
  while (line.size() < 256 && line.find('\n') == std::string::npos) {
    char bytes[128];
    if (wait_fd(fd, POLLIN, -1, deadline) != 0) break;
    const ssize_t got = ::read(fd, bytes, sizeof(bytes));
    if (got == 0 || (got < 0 && errno != EINTR)) break;
    if (got > 0) line.append(bytes, static_cast<size_t>(got));
  }
  return line;
}

std::string guard_failure(const std::string& answer) {
  // Holds the 15 characters that the format allows and the closing zero; the two must change
  // together.
  char stage[16] = "";
  int number = 0;
  // "error spawn 2" gives the stage "spawn" and the error number 2, whose system message goes into
  // the text. An empty answer yields no fields and ends here.
  if (std::sscanf(answer.c_str(), "error %15s %d", stage, &number) != 2) {
    return "the plugin guard did not answer";
  }
  const std::string_view name = stage;
  if (name == "separation") {
    return "the plugin could not be kept apart from the input method; it was not started";
  }
  if (name == "spawn") return "cannot start the program" + reason(number);
  return "the plugin guard refused the request";
}

std::vector<std::string> environment_texts(const Environment& environment) {
  std::vector<std::string> texts;
  for (const auto& [name, value] : environment) {
    // The "=" belongs to the comparison, so that "A" does not match "AB=1". A repeated name keeps
    // its first place and gets the last value: A=1, B=2, A=3 becomes A=3, B=2.
    const std::string start = name + "=";
    const auto earlier = std::find_if(texts.begin(), texts.end(), [&](const std::string& text) {
      return text.starts_with(start);
    });
    if (earlier == texts.end()) {
      texts.push_back(start + value);
    } else {
      *earlier = start + value;
    }
  }
  return texts;
}

int mapped_status(int status) {
  if (WIFEXITED(status)) return WEXITSTATUS(status);
  // The convention of shells: a guard killed by signal 9 gives 137.
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : 1;
}

// Follows no link and writes into nobody else's file.
int open_log(int folder) {
  if (folder < 0) return -1;
  // O_NONBLOCK keeps the open from hanging when the name is a pipe without a reader. The check
  // below then takes only a regular file of this user with a single name, so a hard link to
  // another file is refused too.
  const int fd = ::openat(folder, "plugin.log",
                          O_WRONLY | O_NONBLOCK | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
  struct stat status;
  if (fd < 0 || (::fstat(fd, &status) == 0 && S_ISREG(status.st_mode) &&
                 status.st_uid == ::geteuid() && status.st_nlink == 1)) {
    return fd;
  }
  ::close(fd);
  return -1;
}

// Begins anew when the log would grow over `limit`.
void append_log(int fd, std::string_view text, uint64_t limit) {
  struct stat status;
  if (fd < 0 || ::fstat(fd, &status) != 0) return;
  off_t offset = status.st_size;
  // With a limit of 1000, a log of 900 bytes and 200 new ones, the file is emptied and holds just
  // the 200. A text longer than the limit keeps its last part.
  if (static_cast<uint64_t>(offset) + text.size() > limit) {
    if (::ftruncate(fd, 0) != 0) return;
    offset = 0;
    if (text.size() > limit) text.remove_prefix(text.size() - limit);
  }
  while (!text.empty()) {
    const ssize_t written = ::pwrite(fd, text.data(), text.size(), offset);
    if (written <= 0 && errno != EINTR) return;
    if (written <= 0) continue;
    offset += written;
    text.remove_prefix(static_cast<size_t>(written));
  }
}

}  // namespace

std::unique_ptr<Process> Process::start(ProcessSpec spec, std::string* error) {
  std::unique_ptr<Process> process(new Process(std::move(spec)));
  const std::string problem = process->launch();
  if (problem.empty()) return process;
  // Returning destroys the process, whose destructor also ends a guard that was started before the
  // failure.
  if (error) *error = problem;
  return nullptr;
}

std::string Process::launch() {
  block_sigpipe();
  Fd child_input;
  Fd child_output;
  Fd child_errors;
  Fd child_request;
  Fd child_answer;
  Fd answer;
  // Each pair is ordered as read end, write end, so the child's end comes first for input and
  // request and second for the others.
  if (!stop_.ok() || !make_pipe(&child_input, &input_) || !make_pipe(&output_, &child_output) ||
      !make_pipe(&errors_, &child_errors) || !make_pipe(&child_request, &request_) ||
      !make_pipe(&answer, &child_answer) || ::fcntl(input_.get(), F_SETFL, O_NONBLOCK) != 0 ||
      ::fcntl(request_.get(), F_SETFL, O_NONBLOCK) != 0) {
    return "cannot make the plugin's pipes" + reason(errno);
  }
  const int error = spawn_guard(spec_.guard_path,
                                {child_input.get(), child_output.get(), child_errors.get(),
                                 child_request.get(), child_answer.get()},
                                &guard_);
  if (error != 0) {
    // No waiter exists in this case, and the id must not be left with a value that was never a
    // child.
    guard_ = -1;
    return "the plugin guard cannot be started" + reason(error);
  }
  // While this process held a copy of the child's output end, read_loop() would never see the end
  // of the output.
  for (Fd* end : {&child_input, &child_output, &child_errors, &child_request, &child_answer}) {
    end->reset();
  }
  // Started before the guard is asked, so that the destructor can wait for the guard and have it
  // reaped even when the request fails.
  waiter_ = std::thread([this] { wait_loop(); });
  if (std::string problem = ask_guard(answer.get()); !problem.empty()) return problem;
  writer_ = std::thread([this] { write_loop(); });
  reader_ = std::thread([this] { read_loop(); });
  error_reader_ = std::thread([this] { error_loop(); });
  return "";
}

std::string Process::ask_guard(int answer) {
  const Deadline deadline = Deadline::after_ms(kGuardAnswerMs);
  const std::string request = plugin_guard::encode_request(
      {spec_.program, spec_.working_folder, spec_.arguments, environment_texts(spec_.environment)});
  if (request.empty()) return "the plugin guard refused the request";
  const bool sent = send_all(request_.get(), request, deadline);
  // Read even if sending failed, because the guard may have given its reason before it closed the
  // pipe.
  const std::string line = read_line(answer, deadline);
  unsigned long long start_time = 0;
  unsigned long long unused = 0;
  int plugin = 0;
  if (!sent || !line.ends_with('\n') ||
      std::sscanf(line.c_str(), "ok %d %llu %llu", &plugin, &start_time, &unused) != 3 ||
      plugin <= 1) {
    return guard_failure(line);
  }
  std::lock_guard lock(mutex_);  // the waiter reads them
  plugin_ = plugin;
  start_time_ = start_time;
  return "";
}

// Must not run on one of the object's own threads, for instance from a callback, since a thread
// cannot join itself.
Process::~Process() {
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
    queue_.clear();
    request_.reset();  // the guard ends everything
  }
  queue_changed_.notify_all();
  stop_.signal();
  if (waiter_.joinable()) {
    {
      std::unique_lock lock(mutex_);
      // Waiting releases the mutex, which wait_loop() needs to set reaped_. If the guard is not
      // gone in time, it is killed; the waiter then sees the signal in its status and kills the
      // plugin's group.
      if (!state_changed_.wait_for(lock, kGuardGrace, [this] { return reaped_; })) {
        ::kill(guard_, SIGKILL);
      }
    }
    waiter_.join();
  }
  for (std::thread* thread : {&writer_, &reader_, &error_reader_}) {
    if (thread->joinable()) thread->join();
  }
}

// Input

void Process::write(std::string text, uint64_t id) {
  push({std::move(text) + "\n", "", id}, false);
}

void Process::write(std::string head, std::string tail, uint64_t id) {
  // The two parts are written in turn without being joined. Only the tail gets the newline, so
  // together they form one line.
  push({std::move(head), std::move(tail) + "\n", id}, false);
}

// The id 0 stands for none, so drop_unwritten() cannot remove such a line.
void Process::write_front(std::string text) { push({std::move(text) + "\n", "", 0}, true); }

void Process::push(Line line, bool front) {
  {
    std::lock_guard lock(mutex_);
    // Dropped without a word to the caller; nothing can follow once the input is closed.
    if (input_closed_ || stopping_) return;
    if (front) {
      queue_.push_front(std::move(line));
    } else {
      queue_.push_back(std::move(line));
    }
  }
  queue_changed_.notify_one();
}

size_t Process::drop_unwritten(uint64_t id) {
  // Reaches only lines still in the queue. One that write_loop() has taken out is written whole,
  // so no line is cut in half.
  std::lock_guard lock(mutex_);
  return id == 0 ? 0 : std::erase_if(queue_, [id](const Line& line) { return line.id == id; });
}

size_t Process::queued(uint64_t id) {
  std::lock_guard lock(mutex_);
  return static_cast<size_t>(std::count_if(queue_.begin(), queue_.end(),
                                           [id](const Line& line) { return line.id == id; }));
}

void Process::close_input() {
  {
    std::lock_guard lock(mutex_);
    input_closed_ = true;
  }
  queue_changed_.notify_one();
}

void Process::write_loop() {
  block_sigpipe();
  for (;;) {
    Line line;
    {
      std::unique_lock lock(mutex_);
      queue_changed_.wait(lock, [this] { return stopping_ || input_closed_ || !queue_.empty(); });
      if (stopping_) return;
      // Reached with an empty queue only after close_input(). Lines queued before that are still
      // written, and then the plugin sees the end of its input.
      if (queue_.empty()) break;
      line = std::move(queue_.front());
      queue_.pop_front();
    }
    if (!write_whole(line.text) || !write_whole(line.tail)) return;
    // Comes once for each whole line, after its last byte went into the pipe and outside the
    // mutex.
    if (spec_.on_written) spec_.on_written();
  }
  input_.reset();
}

bool Process::write_whole(std::string_view text) {
  constexpr size_t kPiece = 1 << 20;
  while (!text.empty()) {
    // The input does not block, so a plugin that stops reading holds the thread here, where stop_
    // can wake it, and not inside write().
    if (wait_fd(input_.get(), POLLOUT, stop_.read_fd(), {}) != 0) return false;
    const ssize_t written = ::write(input_.get(), text.data(), std::min(text.size(), kPiece));
    if (written < 0 && errno != EINTR && errno != EAGAIN) return false;
    if (written > 0) text.remove_prefix(static_cast<size_t>(written));
  }
  return true;
}

// Output

void Process::read_loop() {
  std::string buffer;
  // How much of the buffer was already searched, so that a long line arriving in pieces is not
  // searched from its start each time.
  size_t searched = 0;
  std::array<char, 16384> bytes;
  while (wait_fd(output_.get(), POLLIN, stop_.read_fd(), {}) == 0) {
    const ssize_t got = ::read(output_.get(), bytes.data(), bytes.size());
    if (got == 0 || (got < 0 && errno != EINTR && errno != EAGAIN)) break;
    if (got < 0) continue;
    buffer.append(bytes.data(), static_cast<size_t>(got));
    if (!take_lines(&buffer, &searched)) {
      if (!stopping_) spec_.on_overlong();
      break;
    }
  }
  {
    std::lock_guard lock(mutex_);
    ++readers_done_;
  }
  state_changed_.notify_all();
}

// False when a line is too long.
bool Process::take_lines(std::string* buffer, size_t* searched) {
  size_t start = 0;
  // With "ab" in the buffer and "c\nd" arriving, the search begins at 2, passes on "abc" and
  // leaves "d" with 1 byte searched.
  for (size_t end = buffer->find('\n', *searched); end != std::string::npos;
       end = buffer->find('\n', start)) {
    std::string line = buffer->substr(start, end - start);
    start = end + 1;
    if (line.ends_with('\r')) line.pop_back();
    if (line.size() > spec_.max_line_bytes) return false;
    // The flag is cleared by the first line whether or not it has a byte order mark; later lines
    // keep theirs.
    if (std::exchange(first_line_, false) && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
    if (!line.empty() && !stopping_) spec_.on_line(line);
  }
  buffer->erase(0, start);
  *searched = buffer->size();
  // One byte more is allowed, since the last one may be a "\r" that is removed when its newline
  // arrives.
  return buffer->size() <= spec_.max_line_bytes + 1;
}

void Process::error_loop() {
  std::array<char, 4096> bytes;
  Fd log;
  bool opened = false;
  while (wait_fd(errors_.get(), POLLIN, stop_.read_fd(), {}) == 0) {
    const ssize_t got = ::read(errors_.get(), bytes.data(), bytes.size());
    if (got == 0 || (got < 0 && errno != EINTR && errno != EAGAIN)) break;
    if (got < 0) continue;
    // Tried once, at the first output, so a silent plugin does not touch the log. If it fails, the
    // loop goes on reading, or a full pipe would stop the plugin.
    if (!std::exchange(opened, true)) log.reset(open_log(log_folder_.get()));
    append_log(log.get(), {bytes.data(), static_cast<size_t>(got)}, spec_.max_log_bytes);
  }
  {
    std::lock_guard lock(mutex_);
    ++readers_done_;
  }
  state_changed_.notify_all();
}

// The end

void Process::wait_loop() {
  siginfo_t info{};
  // WNOWAIT leaves the ended guard as a zombie, which keeps its id from being given to another
  // process until waitpid() runs under the mutex.
  while (::waitid(P_PID, static_cast<id_t>(guard_), &info, WEXITED | WNOWAIT) != 0 &&
         errno == EINTR) {
  }
  int status = 0;
  {
    std::lock_guard lock(mutex_);  // nobody signals the guard's id once it is free
    while (::waitpid(guard_, &status, 0) < 0 && errno == EINTR) {
    }
    // Set under the same mutex as the destructor's kill(), which therefore reaches the guard or is
    // not sent.
    reaped_ = true;
    // A guard that was killed could not end the plugin's process group.
    if (!WIFEXITED(status)) kill_plugin();
  }
  exit_code_ = mapped_status(status);
  exited_ = true;
  state_changed_.notify_all();
  if (spec_.on_exit) spec_.on_exit();
}

// The plugin itself goes with its guard, so its id may be free; its group's id is not
// given away while a process is in it.
void Process::kill_plugin() const {
  if (plugin_ <= 1) return;
  const uint64_t now = plugin_guard::process_start_time(plugin_);
  // A start time of 0 is taken for a plugin that is gone, whose group may still have members. A
  // different one means that the id now belongs to a stranger, and nothing is signalled.
  if (now == 0 || now == start_time_) ::kill(-plugin_, SIGKILL);
}

// Lets the readers take what is left in the pipes before they are stopped. It also stops the
// writer and joins the readers, so it must not be called from on_line or on_overlong.
void Process::drain() {
  {
    std::unique_lock lock(mutex_);
    // Both readers count themselves when they end. The limit is needed because a process that the
    // plugin left behind can hold the pipes open.
    state_changed_.wait_for(lock, kLastLinesGrace, [this] { return readers_done_ == 2; });
  }
  stop_.signal();
  if (reader_.joinable()) reader_.join();
  if (error_reader_.joinable()) error_reader_.join();
}

}  // namespace mivora::plugin
