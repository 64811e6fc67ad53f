// Takes finished trace lines from the threads that run queries to the file.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/diagnostics.h"
#include "platform/encodings.h"
#include "platform/mpsc_queue.h"
#include "platform/query_trace.h"

namespace mivora {
namespace {

// The number of lines that can wait at once. The slots are allocated with the queue, so a burst
// costs dropped lines and no further memory.
constexpr int kSlots = 256;
constexpr int kBatch = 32;

struct Line {
  std::array<char, 1024> text;
  int32_t length = 0;

  std::string_view view() const { return {text.data(), static_cast<size_t>(length)}; }
};

// The inherited link serves both the free list and the filled queue, so a slot may be in only one
// of them at a time.
struct Slot : MPSCQueue::Node {
  Line line;
};

// Slots without a line: taken under the control mutex, given back by the writer.
// With one taker at a time, a slot cannot return to the top unseen.
class FreeSlots {
 public:
  void push(Slot* slot) {
    MPSCQueue::Node* top = top_.load(std::memory_order_relaxed);
    do {
      // A failed exchange loads the new top, so the link has to be set again on each try.
      slot->next.store(top, std::memory_order_relaxed);
    } while (!top_.compare_exchange_weak(top, slot, std::memory_order_release,
                                         std::memory_order_relaxed));
  }

  // Null when no slot is free. With a second taker, A could be removed and put back between the
  // reading of its next, B, and the exchange; B would then become the top although it is in use.
  Slot* pop() {
    MPSCQueue::Node* top = top_.load(std::memory_order_acquire);
    while (top && !top_.compare_exchange_weak(top, top->next.load(std::memory_order_relaxed),
                                              std::memory_order_acquire)) {
    }
    return static_cast<Slot*>(top);
  }

 private:
  std::atomic<MPSCQueue::Node*> top_{nullptr};
};

// Shifts the numbered files up by one, starting at the highest so that none is overwritten too
// early. With three files: .3 is removed, .2 becomes .3, .1 becomes .2 and the live file becomes
// .1. It leaves no file open, so the caller must open one before writing.
void rotate_log_file(std::FILE*& file, unsigned long& size, const DiagnosticsConfig& config) {
  if (file) std::fclose(file);
  file = nullptr;
  size = 0;
  const std::string path = get_trace_path();
  const auto rotated = [&](int number) { return path + "." + std::to_string(number); };
  std::remove(rotated(config.log_max_files).c_str());
  for (int k = config.log_max_files; k >= 2; --k) {
    std::rename(rotated(k - 1).c_str(), rotated(k).c_str());
  }
  std::rename(path.c_str(), rotated(1).c_str());
}

// The live file, used by the writer thread alone.
class TraceFile {
 public:
  ~TraceFile() {
    if (file_) std::fclose(file_);
  }

  // Opens anew when somebody removed the file.
  void write(const Line* lines, int count) {
    struct stat status;
    // A removed file stays writable through its open descriptor, but its link count is 0 and
    // nobody could find the lines.
    if (file_ && ::fstat(::fileno(file_), &status) == 0 && status.st_nlink == 0) {
      std::fclose(file_);
      file_ = nullptr;
    }
    for (int i = 0; i < count; ++i) {
      // Without a file the rest of the batch is given up; the next batch tries to open it again.
      if (!file_ && !open()) return;
      const std::string_view line = lines[i].view();
      const DiagnosticsConfig config = diagnostics_config();
      // The line feed counts as well: with a limit of 1000 and 990 bytes written, a line of 9
      // still fits and one of 10 rotates. A line longer than the limit still goes into the fresh
      // file.
      if (size_ + line.size() + 1 > config.log_max_size) {
        rotate_log_file(file_, size_, config);
        if (!open()) return;
      }
      std::fwrite(line.data(), 1, line.size(), file_);
      std::fputc('\n', file_);
      size_ += line.size() + 1;
    }
    std::fflush(file_);
  }

 private:
  // Only the user may read what was typed.
  bool open() {
    const std::string path = get_trace_path();
    if (path.empty()) return false;
    const int fd = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
    if (fd < 0) return false;
    struct stat status;
    // Appending goes on in an existing file, so its present size must count towards the limit.
    size_ = ::fstat(fd, &status) == 0 ? static_cast<unsigned long>(status.st_size) : 0;
    file_ = ::fdopen(fd, "a");
    // Once fdopen succeeds, fclose closes the descriptor too; until then it is ours to close.
    if (!file_) ::close(fd);
    return file_ != nullptr;
  }

  std::FILE* file_ = nullptr;
  unsigned long size_ = 0;
};

class TraceQueue {
 public:
  TraceQueue() {
    for (Slot& slot : slots_) free_.push(&slot);
  }

  // Never waits for the file: when all slots are taken the line is dropped and counted. The text
  // must fit a slot, which enqueue_server_trace_json checks beforehand.
  void enqueue(std::string_view text) {
    std::lock_guard lock(control_);
    if (!enabled_ || !writer_runs()) return;
    Slot* slot = queued_ < kSlots ? free_.pop() : nullptr;
    if (!slot) {
      ++dropped_;
      return;
    }
    std::copy(text.begin(), text.end(), slot->line.text.begin());
    slot->line.length = static_cast<int32_t>(text.size());
    filled_.push(slot);
    // Counted after the push, so the writer may take the slot first and bring the count to -1 for
    // a moment. The type is therefore signed, and the writer waits for a count above 0.
    ++queued_;
    wake();
  }

  // Enabling starts no thread; the first line does. Disabling asks the writer to stop but does not
  // wait for it.
  void set_enabled(bool enabled) {
    std::lock_guard lock(control_);
    enabled_ = enabled;
    if (!enabled) request_stop();
  }

  // Returns once the writer has worked through the queue and ended. A second call finds no thread
  // to join.
  void shutdown() {
    std::thread ending;
    {
      std::lock_guard lock(control_);
      enabled_ = false;
      request_stop();
      ending.swap(thread_);
    }
    // The writer needs the control mutex for its last step.
    if (ending.joinable()) ending.join();
  }

  uint64_t dropped() const { return dropped_; }

 private:
  enum class State { stopped, running, stopping };

  // The control mutex is held. False when this line has no writer.
  bool writer_runs() {
    // While the writer is stopping, new lines are passed over without being counted as dropped.
    if (state_ != State::stopped) return state_ == State::running;
    // The writer sets stopped under the control mutex as its last step, so it no longer needs the
    // mutex held here and this join is short.
    if (thread_.joinable()) thread_.join();  // it has ended
    // Must be cleared before the thread starts, or the new writer would leave its loop at once.
    stop_requested_ = false;
    try {
      thread_ = std::thread([this] { write_until_stopped(); });
    } catch (const std::system_error&) {
      return false;
    }
    state_ = State::running;
    // A static is initialized once, so later restarts of the writer do not register the handler
    // again.
    static const int registered = std::atexit(QueryTrace::shutdown);
    static_cast<void>(registered);
    return true;
  }

  // Called with the control mutex held. Only the writer itself moves the state on to stopped.
  void request_stop() {
    if (state_ != State::running) return;
    state_ = State::stopping;
    stop_requested_ = true;
    wake();
  }

  void wake() {
    // Whoever is about to sleep has looked at the counters, or sleeps already.
    { std::lock_guard lock(wake_mutex_); }
    changed_.notify_one();
  }

  void write_until_stopped() {
    {
      // The inner scope closes the file before the state becomes stopped, so a following writer
      // never shares it with this one.
      TraceFile file;
      while (!stop_requested_) {
        {
          std::unique_lock lock(wake_mutex_);
          changed_.wait(lock, [this] { return stop_requested_ || queued_ > 0; });
        }
        write_queued(&file);
      }
      // Takes the lines queued before the stop. None can follow, because enqueue refuses them once
      // the state is stopping.
      write_queued(&file);
    }
    std::lock_guard lock(control_);
    state_ = State::stopped;
  }

  void write_queued(TraceFile* file) {
    for (;;) {
      int count = 0;
      while (count < kBatch) {
        auto* slot = static_cast<Slot*>(filled_.pop());
        if (!slot) break;
        // Copied out so that the slot is free again before the slow write to the file.
        batch_[count++] = slot->line;
        free_.push(slot);
        // Lowered only after the slot went back, so a count below kSlots means that the free list
        // has a slot.
        --queued_;
      }
      if (count == 0) return;
      file->write(batch_.data(), count);
    }
  }

  std::array<Slot, kSlots> slots_;
  std::array<Line, kBatch> batch_;  // the writer's
  FreeSlots free_;
  MPSCQueue filled_;
  std::atomic<int> queued_{0};
  std::atomic<uint64_t> dropped_{0};
  std::atomic<bool> stop_requested_{false};

  std::mutex control_;  // guards the next three; never held while writing or joining
  bool enabled_ = false;
  State state_ = State::stopped;
  std::thread thread_;

  std::mutex wake_mutex_;
  std::condition_variable changed_;
};

TraceQueue& trace_queue() {
  static TraceQueue& queue = *new TraceQueue;  // queries may still run at exit
  return queue;
}

}  // namespace

void QueryTrace::set_enabled(bool enabled) { trace_queue().set_enabled(enabled); }
void QueryTrace::shutdown() { trace_queue().shutdown(); }
uint64_t QueryTrace::dropped_count() { return trace_queue().dropped(); }

void enqueue_server_trace_json(const char* text, int length) {
  constexpr int kLongest = static_cast<int>(std::tuple_size_v<decltype(Line::text)>) - 1;
  // The longest line is 1023 bytes. Null, empty and longer ones are ignored and do not show in the
  // dropped count.
  if (text && length >= 1 && length <= kLongest) {
    trace_queue().enqueue({text, static_cast<size_t>(length)});
  }
}

std::string get_trace_path() {
  const std::wstring folder = diagnostic_log_directory();
  // An empty path tells TraceFile::open that there is nowhere to write.
  return folder.empty() ? "" : kolva::platform::wide_to_utf8(folder) + "/server-trace.jsonl";
}

}  // namespace mivora
