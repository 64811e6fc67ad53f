// The input method's program: as an input method, or in one of its diagnostic
// modes.

#include <csignal>
#include <cstdio>
#include <vector>

#include "KolvaIME/app/command_line.h"
#include "KolvaIME/app/process_exit.h"
#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/bus/registration.h"
#include "KolvaIME/delegate/run_application.h"
#include "KolvaIME/headless/headless_typing.h"
#include "KolvaIME/selftest/selftest.h"
#include "KolvaIME/selftest/selftest_lifecycle.h"
#include "KolvaIME/selftest/selftest_window.h"
#include "platform/crash_report.h"
#include "platform/directories.h"
#include "platform/main_queue.h"

// Picks the run mode from the command line and ends the process with the result of that mode. The
// branches rely on ProcessExit::end not returning, since nothing else keeps control from running
// on into the next mode. The steps before them are shared: signal handling, the main queue, the
// command line and, for all modes but registration, the identity.
int main(int argc, char** argv) {
  using namespace kolva;
  std::signal(SIGPIPE, SIG_IGN);  // a peer that dies is an error of the write
  platform::main_queue();         // belongs to the thread that first asks for it
  // argc may be 0; then nothing is skipped, since the start of the range would otherwise lie
  // behind its end.
  const CommandLine line = CommandLine::parse({argv + (argc > 0 ? 1 : 0), argv + argc});
  if (line.mode == RunMode::registerInputSource) ProcessExit::end(registerInputSource());
  const LoadedIdentity identity = ProductIdentity::load();

  if (line.mode == RunMode::application) {
    // Only this mode turns a failed identity into an exit code of 1 here; headless typing and the
    // self-test receive the result as it is, error included.
    if (const auto* error = std::get_if<IdentityError>(&identity)) {
      std::fprintf(stderr, "kolva: %s\n", error->description().c_str());
      ProcessExit::end(1);
    }
    const auto& known = std::get<ProductIdentity>(identity);
    platform::write_crash_reports(known.bundleIdentifier, known.version);
    ProcessExit::end(runApplication(known, argc, argv));
  }
  if (line.mode == RunMode::headlessTyping) {
    ProcessExit::end(HeadlessTyping::run(identity, line));
  }
  if (line.mode == RunMode::selfTest) {
    ProcessExit::end(SelfTest::run(identity, line.dataDirectory));
  }
  if (line.mode == RunMode::selfTestWindow) ProcessExit::end(SelfTestWindow::run(argc, argv));
  const auto* known = std::get_if<ProductIdentity>(&identity);
  if (line.mode == RunMode::lifecycleChild && known) {
    ProcessExit::end(SelfTestLifecycle::runChild(*known, line.dataDirectory, argc, argv));
  }
  ProcessExit::end(
      SelfTestLifecycle::run(identity, line.dataDirectory, platform::executable_path()));
}
