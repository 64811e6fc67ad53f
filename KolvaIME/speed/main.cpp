// Types sentences letter by letter through the whole program, as the desktop would
// deliver the keys, and tells how long each key took.
//
//   speed PROGRAM SENTENCES    figures for each key, the memory and the start
//   speed --endurance COUNT SENTENCES
//                              types COUNT sentences and watches memory and time
//
// KOLVA_HOME names the scratch folder to work in.

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/accuracy/sentences.h"
#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/engine/service_host.h"
#include "KolvaIME/headless/script_player.h"
#include "platform/main_queue.h"

namespace {

using namespace kolva;
using Clock = std::chrono::steady_clock;

double millisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// What the process holds for itself alone.
double privateMegabytes() {
  // Linux writes this line as a label, spaces, a number and "kB". substr(8) drops the label, stod
  // skips the spaces and stops at the unit, and dividing by 1024 gives megabytes.
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("RssAnon:")) return std::stod(line.substr(8)) / 1024;
  }
  // Zero stands for "not found", on a system without this file or this line.
  return 0;
}

// Collects times in the order of typing. print sorts them in place, so that order is lost after
// the first call.
struct Keys {
  std::vector<double> milliseconds;

  void print(const char* name) {
    // With no samples, size() - 1 would wrap round and back() would have nothing to return.
    if (milliseconds.empty()) return;
    std::sort(milliseconds.begin(), milliseconds.end());
    // Picks from the sorted times by a truncated index, without interpolation. With 200 samples,
    // 0.95 * 199 = 189.05 reads index 189.
    const auto share = [&](double part) {
      return milliseconds[static_cast<size_t>(part * static_cast<double>(milliseconds.size() - 1))];
    };
    std::printf("%-22s %7zu keys  median %6.3f  95%% %6.3f  99%% %6.3f  worst %7.3f ms\n", name,
                milliseconds.size(), share(0.5), share(0.95), share(0.99), milliseconds.back());
  }
};

// One text field's worth of typing. The player's callbacks hold `this`, so a Typist must stay
// where it was built and must not outlive the host.
class Typist {
 public:
  explicit Typist(ServiceHost& host)
      : host_(host),
        settings_(host.appSettings(host.runtimeConfigJSON())),
        player_({.sessionFactory = [this] { return host_.makeSession(); },
                 .engineRuns = [this] { return host_.isRunning(); },
                 .settings = [this] { return settings_.adapter; },
                 .clock = systemUptime}) {}

  // Calls `tell(letters so far, milliseconds)` for each key.
  template <class Tell>
  void type(std::string_view letters, const Tell& tell) {
    // The added space is a key like the others and is told to `tell` too, so 24 letters give a
    // count of 25.
    const auto steps = parseScript(std::string(letters) + " ");
    int count = 0;
    for (const ScriptStep& step : *steps) {
      // Built before the clock starts, so that the allocation does not count as typing time.
      const std::vector<ScriptStep> one = {step};
      const auto start = Clock::now();
      player_.play(one);
      tell(++count, millisecondsSince(start));
    }
    while (player_.adapter().isComposing()) player_.play(*parseScript(" "));
    platform::main_queue().drain();  // as the desktop's event loop would
  }

 private:
  ServiceHost& host_;
  const AppSettings settings_;
  ScriptPlayer player_;
};

// The stretches between punctuation marks.
std::vector<std::string> stretches(const std::vector<Sentence>& sentences) {
  std::vector<std::string> out;
  for (const Sentence& sentence : sentences) {
    std::string letters;
    // The added full stop ends a last stretch that has no mark of its own. Whatever is not a to z
    // divides, so "nihao, shijie" gives "nihao" and "shijie"; the empty stretch between comma and
    // space is skipped.
    for (const char c : sentence.typed + ".") {
      if (c >= 'a' && c <= 'z') {
        letters += c;
      } else if (!letters.empty()) {
        out.push_back(std::exchange(letters, ""));
      }
    }
  }
  return out;
}

// Types each stretch by itself, then joins stretches into runs of 64 letters to see how long
// compositions behave. Letters left over at the end that do not fill a run are typed as stretches
// but not as a run.
void measureKeys(ServiceHost& host, const std::vector<std::string>& typed) {
  constexpr size_t kLongest = 64;
  constexpr int kUsual = 24;
  Keys usual;
  Keys longer;
  Keys longest;
  Typist typist(host);
  std::string run;
  for (const std::string& letters : typed) {
    typist.type(letters, [&](int count, double ms) {
      (count <= kUsual ? usual : longer).milliseconds.push_back(ms);
    });
    run += letters;
    if (run.size() < kLongest) continue;
    // A run of 60 letters joined by a stretch of 10 is cut from 70 to 64.
    run.resize(kLongest);
    typist.type(run, [&](int count, double ms) {
      // Keeps the last eight letters and leaves out the closing space, which is key 65.
      if (count > 56 && count <= static_cast<int>(kLongest)) longest.milliseconds.push_back(ms);
    });
    run.clear();
  }
  usual.print("up to 24 letters");
  longer.print("more in a sentence");
  longest.print("57 to 64 letters");
  std::printf("private memory %.1f MB\n", privateMegabytes());
}

// From the start of the program until a word stands in the text.
void measureStart(const std::string& program) {
  std::vector<double> times;
  for (int i = 0; i < 7; i++) {
    // Taken before popen, so that the shell and the creation of the process count as well.
    const auto start = Clock::now();
    FILE* answer =
        ::popen(("printf 'nihao \\n' | '" + program + "' --headless-typing").c_str(), "r");
    if (answer == nullptr) return;
    // Waits for the first output, at most ten seconds; a figure near 10000 ms means that nothing
    // came. The time is taken before pclose, which waits for the program to end.
    pollfd ready{::fileno(answer), POLLIN, 0};
    ::poll(&ready, 1, 10'000);
    times.push_back(millisecondsSince(start));
    ::pclose(answer);
  }
  // Indexes 3 and 6 are the middle and the last of seven sorted runs, so they must change with the
  // loop's count.
  std::sort(times.begin(), times.end());
  std::printf("from start to the first word: median %.0f ms, worst %.0f ms\n", times[3], times[6]);
}

void endure(ServiceHost& host, const std::vector<std::string>& typed, int count) {
  // At least one, since the remainder below divides by it. 1000 sentences are reported in stages
  // of 100, and fewer than ten after each sentence.
  const int stage = std::max(count / 10, 1);
  Keys keys;
  for (int i = 0; i < count; i++) {
    Typist typist(host);  // another text field
    typist.type(typed[static_cast<size_t>(i) % typed.size()],
                [&](int, double ms) { keys.milliseconds.push_back(ms); });
    if ((i + 1) % stage != 0) continue;
    keys.print((std::to_string(i + 1) + " sentences").c_str());
    std::printf("%22s private memory %.1f MB\n", "", privateMegabytes());
    // Each stage stands alone, so that a slowdown shows instead of being averaged away.
    keys.milliseconds.clear();
  }
}

}  // namespace

int main(int argc, char** argv) {
  platform::main_queue();  // belongs to the thread that first asks for it
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  const bool endurance = arguments.size() == 3 && arguments[0] == "--endurance";
  std::vector<Sentence> sentences;
  // The count is checked first, so back() is reached with two or three arguments and names the
  // sentences in both forms.
  if ((!endurance && arguments.size() != 2) || std::getenv("KOLVA_HOME") == nullptr ||
      !readSentences(arguments.back(), &sentences)) {
    std::fputs("usage: KOLVA_HOME=FOLDER speed PROGRAM SENTENCES\n", stderr);
    return 1;
  }
  const std::vector<std::string> typed = stretches(sentences);

  // Runs before this process starts its own engine, so that the two do not compete while the start
  // is timed.
  if (!endurance) measureStart(arguments[0]);
  ProductIdentity identity;
  identity.appSupportDirectory = "KolvaIME";
  ServiceHost host(identity, KOLVA_DATA);
  if (!host.start()) {
    std::fputs("speed: the engine did not start\n", stderr);
    return 1;
  }
  if (endurance) {
    endure(host, typed, std::stoi(arguments[1]));
  } else {
    measureKeys(host, typed);
  }
  // The Typists lived inside the functions above, so none still refers to the host here.
  host.stop();
  return 0;
}
