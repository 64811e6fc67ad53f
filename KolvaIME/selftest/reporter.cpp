/*
 * Prints and counts the results of checks, and moves the process into a temporary home through
 * environment variables that child processes can inherit.
 */
#include "KolvaIME/selftest/reporter.h"

#include <cstdio>
#include <cstdlib>

#include "KolvaIME/app/process_exit.h"
#include "bridge/kvb_service.h"

namespace kolva {

void Reporter::check(bool passed, const std::string& what, const std::string& detail) {
  if (passed) return say(what);
  failures_++;
  std::printf("%s: FAIL %s%s%s\n", name_.c_str(), what.c_str(), detail.empty() ? "" : ": ",
              detail.c_str());
  std::fflush(stdout);
}

void Reporter::say(const std::string& what) const {
  std::printf("%s: ok   %s\n", name_.c_str(), what.c_str());
  std::fflush(stdout);
}

int Reporter::finish(const std::string& name) const {
  if (failures_ == 0) {
    std::printf("%s: PASSED\n", name.c_str());
  } else {
    std::printf("%s: FAILED (%d)\n", name.c_str(), failures_);
  }
  std::fflush(stdout);
  return failures_ == 0 ? 0 : 1;
}

ScratchHome::ScratchHome(const std::string& prefix) {
  const char* given = std::getenv("KOLVA_HOME");
  // A variable that is set but empty counts as not set.
  if (given && *given) return;
  made_.emplace(prefix);
  // Without a folder the environment stays as it was, and error() gives the reason.
  if (made_->path().empty()) return;
  ::setenv("KOLVA_HOME", made_->path().c_str(), 1);
  // These would lead out of it again.
  for (const char* folder : {"KOLVA_USER_DATA_DIR", "KOLVA_LOCAL_DATA_DIR", "KOLVA_LOG_DIR"}) {
    ::unsetenv(folder);
  }
}

ScratchHome::~ScratchHome() {
  // The folder is a member and is removed after this body, so model loads get their time to finish
  // while it still exists.
  if (made_) kvb::KVBService::finishModelLoadsForExitWithTimeout(ProcessExit::modelLoadLimit);
}

}  // namespace kolva
