// The handler runs in a program that is broken: it allocates nothing, takes no lock of
// ours, and uses only what was made ready before.

#include "platform/crash_report.h"

#include <execinfo.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/utsname.h>
#include <ucontext.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <csignal>
#include <cstdint>
#include <cstring>
#include <ctime>
#include <string_view>

#include "platform/directories.h"
#include "platform/files.h"
#include "platform/system_facts.h"

namespace kolva::platform {
namespace {

// Leaves a JSON report behind when one of the signals in kSignals ends the process.
// write_crash_reports does the work that needs the heap ahead of time: the fixed strings, the UTC
// offset and a stack for the handler. On a signal, handle names a file after the local time, fills
// the image table from /proc/self/maps and prints everything through a Writer, whose buffer is on
// the stack. The table must be full before frames are written, because write_frame looks up
// addresses in it. At the end the signal is raised again, so the process still dies of it.
constexpr size_t kStackSize = 256 << 10;
constexpr size_t kMostFrames = 128;
constexpr size_t kMostImages = 256;
constexpr size_t kLongestPath = 256;
constexpr unsigned kMostSeconds = 10;  // then the program ends without a whole report

struct Signal {
  int number;
  const char* name;
};
// Both the installing loop and the lookup in handle go by this table, so a signal added here needs
// no other change.
constexpr Signal kSignals[] = {{SIGSEGV, "SIGSEGV"}, {SIGBUS, "SIGBUS"},   {SIGILL, "SIGILL"},
                               {SIGFPE, "SIGFPE"},   {SIGABRT, "SIGABRT"}, {SIGTRAP, "SIGTRAP"}};

// A file of the program in memory.
struct Image {
  uintptr_t base = 0;
  uintptr_t end = 0;
  std::array<char, kLongestPath> path{};
};

// Filled in completely before a handler is installed and only read from then on.
struct Prepared {
  std::string file_start;  // the report's path without its time
  std::string process;     // these are JSON already
  std::string program;
  std::string header;
  // In seconds east of UTC, so 3600 is one hour ahead.
  long utc_offset = 0;
};
// Also tells write_crash_reports that it has already run.
Prepared* prepared = nullptr;
// Static, so that the handler needs neither the heap nor much stack for it.
std::array<Image, kMostImages> images;
size_t image_count = 0;

std::string quoted(std::string_view text) {
  std::string out = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') out += '\\';
    // Control characters are dropped, not escaped. Without the cast, bytes of UTF-8 from 0x80 up
    // would be negative where char is signed, and would be lost too.
    if (static_cast<unsigned char>(c) >= 0x20) out += c;
  }
  return out + "\"";
}

class Writer {
 public:
  explicit Writer(int file) : file_(file), at_(buffer_.data()), size_(buffer_.size()) {}
  // Into memory: what doesn't fit is left out.
  Writer(char* memory, size_t size) : file_(-1), at_(memory), size_(size) {}
  // What is still in the buffer goes out here, so a Writer on a file must end before the file is
  // closed. write_report sees to that by keeping its Writer local.
  ~Writer() { flush(); }
  // A copy would still point at the first one's buffer through at_.
  Writer(const Writer&) = delete;
  Writer& operator=(const Writer&) = delete;

  Writer& operator<<(std::string_view text) {
    for (const char c : text) put(c);
    return *this;
  }
  Writer& operator<<(uint64_t number) {
    // The largest 64-bit number, 18446744073709551615, has 20 digits.
    std::array<char, 20> digits;
    size_t count = 0;
    // The digits come out last one first and are then put in reverse. Testing at the end lets 0
    // print as "0".
    do {
      digits[count++] = static_cast<char>('0' + number % 10);
      number /= 10;
    } while (number > 0);
    while (count > 0) put(digits[--count]);
    return *this;
  }
  // Filled up with zeros.
  void padded(uint64_t number, int width) {
    // Puts one zero for each power of ten below the width that the number doesn't reach: 7 with
    // width 2 is under 10 and gives "07", while 2024 with width 4 gets none. A longer number is
    // never cut.
    for (uint64_t limit = 10; --width > 0; limit *= 10) {
      if (number < limit) put('0');
    }
    *this << number;
  }
  void quote(const char* text) {
    put('"');
    for (; *text; ++text) {
      if (*text == '"' || *text == '\\') put('\\');
      if (static_cast<unsigned char>(*text) >= 0x20) put(*text);
    }
    put('"');
  }

 private:
  void put(char c) {
    // With a file this makes room again. In memory flush does nothing, the buffer stays full and
    // the next line drops the character.
    if (used_ == size_) flush();
    if (used_ < size_) at_[used_++] = c;
  }
  void flush() {
    if (file_ < 0) return;
    [[maybe_unused]] const ssize_t written = ::write(file_, at_, used_);
    used_ = 0;
  }

  const int file_;
  std::array<char, 4096> buffer_{};
  char* const at_;
  const size_t size_;
  size_t used_ = 0;
};

// The local time, which the C library can't be asked for here.
struct Moment {
  int year, month, day, hour, minute, second;
};

// Turns seconds since 1970 into a calendar date with integers alone, for times from 1970 on.
// 719468 is the number of days from March 1 of year 0 to January 1, 1970, and 146097 the days in
// 400 years. Time 0 gives era 4, day 135080 of it, year 369, day 306 of that year and month 10,
// which is January. As January and February belong to the next calendar year, the result is 369 +
// 1600 + 1 = 1970.
Moment moment(std::time_t utc, long offset) {
  constexpr int64_t kDay = 86400;
  const int64_t time = utc + offset;
  const int64_t seconds = time % kDay;
  // Years begin in March, so that the odd day comes last.
  const int64_t days = time / kDay + 719468;
  const int64_t era = days / 146097;
  const int64_t of_era = days % 146097;
  const int64_t year = (of_era - of_era / 1460 + of_era / 36524 - of_era / 146096) / 365;
  const int64_t of_year = of_era - (365 * year + year / 4 - year / 100);
  const int64_t month = (5 * of_year + 2) / 153;
  const int64_t calendar_month = month < 10 ? month + 3 : month - 9;
  return {static_cast<int>(year + era * 400 + (calendar_month <= 2)),
          static_cast<int>(calendar_month),
          static_cast<int>(of_year - (153 * month + 2) / 5 + 1),
          static_cast<int>(seconds / 3600),
          static_cast<int>(seconds / 60 % 60),
          static_cast<int>(seconds % 60)};
}

// The separators make one function serve both uses: " " and ":" give "2024-05-06 07:08:09" for the
// report, "-" and "" give "2024-05-06-070809" for the file name.
void write_moment(Writer& out, const Moment& at, const char* between, const char* colon) {
  out.padded(static_cast<uint64_t>(at.year), 4);
  out << "-";
  out.padded(static_cast<uint64_t>(at.month), 2);
  out << "-";
  out.padded(static_cast<uint64_t>(at.day), 2);
  out << between;
  out.padded(static_cast<uint64_t>(at.hour), 2);
  out << colon;
  out.padded(static_cast<uint64_t>(at.minute), 2);
  out << colon;
  out.padded(static_cast<uint64_t>(at.second), 2);
}

// Moves `at` to the first character that is no lowercase hex digit, so the caller can check what
// follows. "7f-" gives 127 and stops at the dash.
uintptr_t read_hex(const char*& at) {
  uintptr_t value = 0;
  for (;; ++at) {
    const int digit = *at >= '0' && *at <= '9'   ? *at - '0'
                      : *at >= 'a' && *at <= 'f' ? *at - 'a' + 10
                                                 : -1;
    if (digit < 0) return value;
    value = value * 16 + static_cast<uintptr_t>(digit);
  }
}

// "start-end rwxp offset dev inode path"
void take_mapping(const char* line) {
  const uintptr_t start = read_hex(line);
  if (*line++ != '-') return;
  const uintptr_t end = read_hex(line);
  // Mappings without a file, such as the heap, have no slash and are left out.
  const char* path = std::strchr(line, '/');
  if (!path) return;
  // A file is mapped in several pieces, one after the other. They become one image that keeps the
  // first piece's base, which offsets are counted from, and takes the end of the last. Paths are
  // compared only as far as they are stored.
  if (image_count > 0 &&
      std::strncmp(images[image_count - 1].path.data(), path, kLongestPath - 1) == 0) {
    images[image_count - 1].end = end;
  } else if (image_count < images.size()) {
    Image& image = images[image_count++];
    image.base = start;
    image.end = end;
    // At most 255 characters are copied, so the last byte stays the zero it began as.
    std::strncpy(image.path.data(), path, kLongestPath - 1);
  }
}

void find_images() {
  const int maps = ::open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
  if (maps < 0) return;
  std::array<char, 4096> line;
  size_t length = 0;
  std::array<char, 4096> buffer;
  for (ssize_t got; (got = ::read(maps, buffer.data(), buffer.size())) > 0;) {
    for (ssize_t i = 0; i < got; ++i) {
      if (buffer[static_cast<size_t>(i)] != '\n') {
        // `line` outlives the inner loop because a read may end in the middle of a line.
        // Characters beyond its size are dropped, with one byte kept for the closing zero.
        if (length + 1 < line.size()) line[length++] = buffer[static_cast<size_t>(i)];
        continue;
      }
      line[length] = '\0';
      take_mapping(line.data());
      length = 0;
    }
  }
  ::close(maps);
}

uintptr_t program_counter(const void* context) {
  [[maybe_unused]] const auto& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
#if defined(__x86_64__)
  return static_cast<uintptr_t>(machine.gregs[REG_RIP]);
#elif defined(__aarch64__)
  return static_cast<uintptr_t>(machine.pc);
#else
  return 0;
#endif
}

void write_frame(Writer& out, uintptr_t address, bool first) {
  // An address in an image is told as index and offset: 0x1234 in an image based at 0x1000 has
  // offset 0x234, printed as 564. One outside all images is given whole, without an index.
  for (size_t i = 0; i < image_count; ++i) {
    if (address < images[i].base || address >= images[i].end) continue;
    out << (first ? "" : ",") << "{\"imageIndex\":" << uint64_t{i}
        << ",\"imageOffset\":" << uint64_t{address - images[i].base} << "}";
    return;
  }
  out << (first ? "" : ",") << "{\"imageOffset\":" << uint64_t{address} << "}";
}

void write_frames(Writer& out, const void* context) {
  std::array<void*, kMostFrames> frames;
  const int count = ::backtrace(frames.data(), static_cast<int>(frames.size()));
  // Ours come first; the one that crashed is where the signal found the program.
  const uintptr_t crashed = program_counter(context);
  int first = 0;
  while (first < count &&
         reinterpret_cast<uintptr_t>(frames[static_cast<size_t>(first)]) != crashed) {
    ++first;
  }
  write_frame(out, crashed, true);
  // With the crashed address third in the list, writing goes on from the fourth. If the unwinder
  // didn't list it at all, every frame is kept after it, ours included.
  for (int i = first == count ? 0 : first + 1; i < count; ++i) {
    write_frame(out, reinterpret_cast<uintptr_t>(frames[static_cast<size_t>(i)]), false);
  }
}

void write_report(int file, const Signal& signal, const void* context, const Moment& now) {
  Writer out(file);
  // The file holds two JSON objects: a header on the first line, then the report itself.
  out << "{" << prepared->header << ",\"timestamp\":\"";
  write_moment(out, now, " ", ":");
  out << "\"}\n{\"procName\":" << prepared->process << ",\"procPath\":" << prepared->program
      << ",\"captureTime\":\"";
  write_moment(out, now, " ", ":");
  out << "\",\"exception\":{\"type\":\"EXC_CRASH\",\"signal\":\"" << signal.name
      << "\"},\"faultingThread\":0,\"threads\":[{\"id\":" << uint64_t(::gettid())
      << ",\"triggered\":true,\"frames\":[";
  write_frames(out, context);
  out << "]}],\"usedImages\":[";
  for (size_t i = 0; i < image_count; ++i) {
    out << (i == 0 ? "{\"path\":" : ",{\"path\":");
    out.quote(images[i].path.data());
    const char* slash = std::strrchr(images[i].path.data(), '/');
    out << ",\"name\":";
    out.quote(slash ? slash + 1 : images[i].path.data());
    out << ",\"base\":" << uint64_t{images[i].base}
        << ",\"size\":" << uint64_t{images[i].end - images[i].base} << "}";
  }
  out << "]}\n";
}

void handle(int number, siginfo_t*, void* context) {
  // Never cleared, so one process writes at most one report.
  static std::atomic_flag busy = ATOMIC_FLAG_INIT;
  while (busy.test_and_set()) ::pause();  // another thread is at it, and ends us all
  ::alarm(kMostSeconds);
  // The search has no end test. It relies on handle being installed only for signals in the table.
  const Signal* signal = std::begin(kSignals);
  while (signal->number != number) ++signal;

  const Moment now = moment(::time(nullptr), prepared->utc_offset);
  std::array<char, 4096> path{};
  // One byte less than the array, so that the path ends in a zero however long it gets.
  Writer name(path.data(), path.size() - 1);
  name << prepared->file_start;
  write_moment(name, now, "-", "");
  name << ".ips";
  // O_EXCL keeps an older report of the same name; then nothing is written and the signal is still
  // raised below.
  const int file = ::open(path.data(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file >= 0) {
    find_images();
    write_report(file, *signal, context, now);
    ::close(file);
  }
  // The default action stands again; it comes when this function returns.
  ::raise(number);
}

}  // namespace

void write_crash_reports(const std::string& identifier, const std::string& version) {
  const std::string folder = home_directory() + "Library/Logs/DiagnosticReports";
  // With no home directory the folder would be relative, and nothing is installed.
  if (prepared || !folder.starts_with('/') || !create_directories(folder)) return;
  utsname system{};
  ::uname(&system);
  auto* made = new Prepared;  // for the rest of the process
  const std::string name = process_name();
  made->file_start = folder + "/" + name + "-";
  made->process = quoted(name);
  made->program = quoted(executable_path());
  made->header = "\"app_name\":" + quoted(name) + ",\"name\":" + quoted(name) +
                 ",\"app_version\":" + quoted(version) + ",\"bundleID\":" + quoted(identifier) +
                 ",\"os_version\":" + quoted(std::string(system.sysname) + " " + system.release);
  made->utc_offset = local_time(::time(nullptr)).tm_gmtoff;
  // Must come before any handler is installed, since handle uses the pointer without a check.
  prepared = made;

  // The first call loads what unwinds the stack.
  std::array<void*, 1> frame;
  ::backtrace(frame.data(), 1);

  stack_t stack{};
  stack.ss_size = kStackSize;
  // After a stack overflow the handler would have no room on the normal stack. The alternate one
  // counts only for the thread that calls this.
  stack.ss_sp =
      ::mmap(nullptr, kStackSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (stack.ss_sp != MAP_FAILED) ::sigaltstack(&stack, nullptr);
  struct sigaction action {};
  action.sa_sigaction = handle;
  // SA_RESETHAND brings the default action back as the handler starts, which lets the raise at its
  // end kill the process.
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESETHAND;
  for (const Signal& signal : kSignals) {
    struct sigaction old {};
    ::sigaction(signal.number, nullptr, &old);
    // A signal that someone already handles or ignores is left to them. The flag is tested first
    // because it tells which of the two handler fields is in use.
    const bool is_free = (old.sa_flags & SA_SIGINFO) == 0 && old.sa_handler == SIG_DFL;
    if (is_free) ::sigaction(signal.number, &action, nullptr);
  }
}

}  // namespace kolva::platform
