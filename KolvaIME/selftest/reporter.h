#pragma once

// What the self-tests share: the lines they print and the home they work in.

#include <optional>
#include <string>

#include "KolvaIME/selftest/temporary_folder.h"

namespace kolva {

// Prints one line for each check and counts those that failed.
class Reporter {
 public:
  explicit Reporter(std::string name = "selftest") : name_(std::move(name)) {}

  // The detail is only printed when the check failed.
  void check(bool passed, const std::string& what, const std::string& detail = "");
  void say(const std::string& what) const;  // a good line that is no check
  int failures() const { return failures_; }

  // The line that sums up, and the exit status.
  int finish() const { return finish(name_); }
  int finish(const std::string& name) const;

 private:
  const std::string name_;
  int failures_ = 0;
};

// A home folder that goes away with the object, so that a self-test touches nothing of
// the person's. This process and the programs it starts live in it. With KOLVA_HOME set
// that folder is used as it is, and stays.
class ScratchHome {
 public:
  explicit ScratchHome(const std::string& prefix);
  ~ScratchHome();
  ScratchHome(const ScratchHome&) = delete;
  ScratchHome& operator=(const ScratchHome&) = delete;

  // Why there is no home to work in; empty when there is one.
  std::string error() const { return made_ ? made_->error() : ""; }

 private:
  std::optional<TemporaryFolder> made_;
};

}  // namespace kolva
