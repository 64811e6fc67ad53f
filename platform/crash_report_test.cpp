/*
 * Crashes child processes on purpose and reads the reports they leave. Each round forks, installs
 * the reporter in the child, raises one signal there, and lets the parent check both the exit
 * status and the report. The home folder is a temporary one, shared by the rounds.
 */
#include "platform/crash_report.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/files.h"
#include "platform/json.h"
#include "platform/test_folder.h"

namespace kolva::platform {
namespace {

// Also when somebody else sends the signal, and the program itself is well.
TEST(CrashReport, TellsWhereAndLeavesTheSignalItsWay) {
  const TestFolder home;
  for (const int signal : {SIGSEGV, SIGABRT}) {
    // The crash has to happen in a child, since the signal ends the process that raises it.
    const pid_t child = ::fork();
    if (child == 0) {
      ::setenv("KOLVA_HOME", home.path().c_str(), 1);
      ::signal(signal, SIG_DFL);  // the sanitizers have it
      // The default action must be back before this call, because a signal that has a handler is
      // left to it.
      write_crash_reports("org.test", "1.2.3");
      ::raise(signal);
      ::_exit(0);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    // False if the child outlived the signal and reached `_exit(0)`.
    ASSERT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(WTERMSIG(status), signal);

    std::vector<DirectoryEntry> reports;
    const std::string folder = home / "Library/Logs/DiagnosticReports";
    ASSERT_TRUE(list_directory(folder, &reports));
    ASSERT_EQ(reports.size(), 1u);
    std::string text;
    ASSERT_TRUE(read_file(folder + "/" + reports[0].name, 1 << 20, &text));
    // The next round expects exactly one report in the same folder.
    remove_file(folder + "/" + reports[0].name);
    // The first line is a JSON document of its own, and the rest is a second one.
    const size_t line = text.find('\n');
    const auto header = nlohmann::json::parse(text.substr(0, line));
    const auto body = nlohmann::json::parse(text.substr(line + 1));
    EXPECT_EQ(header["bundleID"], "org.test");
    EXPECT_EQ(body["exception"]["signal"], signal == SIGSEGV ? "SIGSEGV" : "SIGABRT");
    const std::string name = body["procName"];
    EXPECT_TRUE(reports[0].name.starts_with(name + "-2")) << reports[0].name;
    const auto& frames = body["threads"][0]["frames"];
    ASSERT_GT(frames.size(), 3u);
    // A frame may lack an image, so the index is looked up only where there is one.
    const bool knows_program = std::any_of(frames.begin(), frames.end(), [&](const auto& frame) {
      return frame.contains("imageIndex") &&
             body["usedImages"][frame["imageIndex"].template get<size_t>()]["name"] == name;
    });
    EXPECT_TRUE(knows_program);
  }
}

}  // namespace
}  // namespace kolva::platform
