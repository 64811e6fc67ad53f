#pragma once

// One running plugin program: lines in, lines out, and its log. It is started and
// ended by the guard (protocols/plugin_guard.h), so that nothing of it is left behind.
//
// One thread uses the object. The callbacks come from its own threads and must not
// destroy it. Lines queue without a limit: callers bound what they write.

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "protocols/control_socket.h"
#include "service/plugins/manifest.h"

namespace mivora::plugin {

struct ProcessSpec {
  std::string guard_path;
  std::string program;
  std::vector<std::string> arguments;  // the first is the program
  std::string working_folder;
  Environment environment;  // all of it; the last value of a name counts
  int log_folder = -1;      // descriptor of the folder for "plugin.log"; the Process closes it
  uint64_t max_line_bytes = 1 << 20;
  uint64_t max_log_bytes = 1 << 20;

  std::function<void(const std::string& line)> on_line;  // without its end
  std::function<void()> on_overlong;                     // nothing is read after that
  std::function<void()> on_written;                      // a line has left whole
  std::function<void()> on_exit;
};

class Process {
 public:
  // Null with the reason, for the user.
  static std::unique_ptr<Process> start(ProcessSpec spec, std::string* error);
  ~Process();  // ends the plugin and all that it started
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  // The id names a line that may have to be taken back; 0 for none. A long `tail`
  // follows its head without being copied.
  void write(std::string text, uint64_t id = 0);
  void write(std::string head, std::string tail, uint64_t id);
  void write_front(std::string text);  // before all lines that wait
  size_t drop_unwritten(uint64_t id);  // how many were still waiting
  size_t queued(uint64_t id);
  void close_input();  // after what is queued

  bool exited() const { return exited_; }
  int64_t exit_code() const { return exit_code_; }  // 128 and more: by a signal
  void drain();  // after the exit: waits a moment for its last lines

 private:
  struct Line {
    std::string text;
    std::string tail;
    uint64_t id = 0;
  };

  explicit Process(ProcessSpec spec) : spec_(std::move(spec)), log_folder_(spec_.log_folder) {}
  std::string launch();  // the error, or nothing
  std::string ask_guard(int answer);
  void push(Line line, bool front);
  void write_loop();
  bool write_whole(std::string_view text);
  void read_loop();
  bool take_lines(std::string* buffer, size_t* searched);
  void error_loop();
  void wait_loop();
  void kill_plugin() const;

  const ProcessSpec spec_;
  const control_socket::Fd log_folder_;
  int guard_ = -1;
  int plugin_ = -1;
  uint64_t start_time_ = 0;  // with the id it names the plugin for good
  control_socket::Fd input_;
  control_socket::Fd output_;
  control_socket::Fd errors_;
  control_socket::Fd request_;
  control_socket::Wakeup stop_;

  std::mutex mutex_;  // guards the next six
  std::condition_variable queue_changed_;
  std::condition_variable state_changed_;
  std::deque<Line> queue_;
  bool input_closed_ = false;
  bool reaped_ = false;
  int readers_done_ = 0;

  std::atomic<bool> stopping_{false};
  std::atomic<bool> exited_{false};
  std::atomic<int64_t> exit_code_{0};
  bool first_line_ = true;  // the reader's own
  std::thread writer_;
  std::thread reader_;
  std::thread error_reader_;
  std::thread waiter_;
};

}  // namespace mivora::plugin
