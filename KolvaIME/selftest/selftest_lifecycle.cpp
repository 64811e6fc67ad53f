/*
 * Starts the program again as a child, waits for its end, and judges it by three things: the lines
 * it printed, the way it ended and the files it left. Parent and child share one home through the
 * environment, which is how the parent knows where to look. Each check is made even if an earlier
 * one failed, except where there is no identity, home or child to judge.
 */
#include "KolvaIME/selftest/selftest_lifecycle.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "KolvaIME/selftest/reporter.h"
#include "bridge/kvb_service.h"
#include "platform/child_process.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva {
namespace {

constexpr double longestLife = 60;  // seconds
// 64 MiB of output; the file limit below is 16 MiB.
constexpr size_t mostOutput = 64 << 20;
constexpr uint64_t largestFile = 16 << 20;

// Shows only the child's own report lines. The last line may lack its newline: for a remaining
// "ab" the line has 2 characters, and the smaller of 3 and 2 is removed, so the view is never cut
// beyond its end.
void repeatLines(std::string_view output) {
  while (!output.empty()) {
    const std::string_view line = output.substr(0, output.find('\n'));
    output.remove_prefix(std::min(line.size() + 1, output.size()));
    if (line.starts_with("lifecycle-child:")) {
      std::printf("  %.*s\n", static_cast<int>(line.size()), line.data());
    }
  }
}

// A file that does not exist has the time 0, so one that the child creates counts as changed.
int64_t modified(const std::string& file) {
  platform::FileInfo info;
  return platform::get_file_info(file, &info) ? info.mtime_ns : 0;
}

}  // namespace

int SelfTestLifecycle::run(const LoadedIdentity& loaded,
                           const std::optional<std::string>& dataDirectory,
                           const std::string& program) {
  Reporter reporter;
  const auto* identity = std::get_if<ProductIdentity>(&loaded);
  if (!identity || program.empty()) {
    reporter.check(false, "identity and executable");
    return 1;
  }
  const ScratchHome home("kolva-lifecycle");
  if (!home.error().empty()) {
    reporter.check(false, "a home to work in", home.error());
    return 1;
  }
  // Asked after the ScratchHome is made, as that sets the home. The names below are appended
  // directly, so the path has to end in a slash.
  const std::string data =
      kvb::KVBService::defaultUserDataDirectoryNamed(identity->appSupportDirectory);
  // A home that was given may hold what somebody taught: it stays, and its date tells.
  const std::string learned = data + "learning_pinyin.tsv";
  const int64_t learnedBefore = modified(learned);

  platform::ChildOptions child{program, {"--lifecycle-child"}};
  if (dataDirectory) {
    child.arguments.insert(child.arguments.end(), {"--data-dir", *dataDirectory});
  }
  // Hands KOLVA_HOME on to the child.
  child.inherit_environment = true;
  child.ends_with_thread = true;
  platform::ProgramOutput said;
  platform::run_program(child, longestLife, mostOutput, &said);
  if (said.start_error != 0) {
    reporter.check(false, "the child starts", platform::error_text(said.start_error));
    return 1;
  }
  if (said.took_too_long) reporter.check(false, "the child exits within 60 seconds");
  repeatLines(said.output);

  const auto says = [&](const char* line) { return said.output.find(line) != std::string::npos; };
  reporter.check(says("lifecycle-child: typed and composing"),
                 "the child typed through two sessions");
  reporter.check(says("lifecycle-child: menu bar follows"),
                 "the menu bar button shows the states and switches them");
  reporter.check(says("lifecycle-child: menu bar item removed"), "the exit takes the button away");
  // 1 stands for an exit and 2 for a signal. A child killed by SIGTERM is reported as reason 2,
  // status 15.
  const int reason = said.signal == 0 ? 1 : 2;
  reporter.check(reason == 1 && said.status == 0, "the child leaves through terminate (exit 0)",
                 "reason " + std::to_string(reason) + ", status " +
                     std::to_string(reason == 1 ? said.status : said.signal));
  std::string words;
  platform::read_file(learned, largestFile, &words);
  // The word alone could come from an earlier run in a given home, and a new date alone would not
  // show that the word was learned.
  reporter.check(words.find("你好") != std::string::npos && modified(learned) != learnedBefore,
                 "learning was flushed to disk before the exit");
  reporter.check(platform::file_exists(data + "input_state.json"), "the input state was saved");
  if (reporter.failures() > 0) std::fputs((said.output + said.errors).c_str(), stderr);
  return reporter.finish("selftest-lifecycle");
}

}  // namespace kolva
