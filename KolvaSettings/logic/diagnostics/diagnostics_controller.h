#pragma once

// Makes a package for somebody who helps: collects it, shows what is in it, and saves it
// where the user wants. Main thread only; made with std::make_shared.

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "KolvaSettings/logic/diagnostics/bundle.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

class DiagnosticsController : public Observable,
                              public std::enable_shared_from_this<DiagnosticsController> {
 public:
  // Asks the running programs for what only they know. Without it there is no package.
  using Gather = std::function<Task<DiagnosticsInput>()>;
  explicit DiagnosticsController(Gather gather = {}) : gather_(std::move(gather)) {}

  enum class State { idle, collecting, ready, saved };

  // What listeners are told of.
  State state() const { return state_; }
  const DiagnosticsBundle& bundle() const { return bundle_; }  // of `ready`
  const std::string& savedPath() const { return savedPath_; }  // of `saved`
  const std::optional<LocalText>& failure() const { return failure_; }
  bool isSaving() const { return isSaving_; }

  bool isAvailable() const { return static_cast<bool>(gather_); }

  Task<void> prepare();
  void cancel();  // back to the beginning
  static std::string proposedName();
  Task<void> save(std::string path);

 private:
  void enter(State state);

  const Gather gather_;
  State state_ = State::idle;
  DiagnosticsBundle bundle_;
  std::string savedPath_;
  std::optional<LocalText> failure_;
  bool isSaving_ = false;
  std::stop_source run_;  // stopped when its results don't count any more
};

}  // namespace kolva::settings
