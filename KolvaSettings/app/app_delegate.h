#pragma once

// Ends the program without losing an edit. Main thread only.

#include <functional>
#include <string>
#include <vector>

#include "KolvaSettings/app/app_context.h"

namespace kolva::settings {

class AppDelegate {
 public:
  enum class Termination { now, later };

  explicit AppDelegate(const std::vector<std::string>& arguments) : context_(arguments) {}

  AppContext& context() { return context_; }

  // Told when a termination that had to wait for the last edit may go on, and whether
  // that edit could not be saved.
  std::function<void(bool saveFailed)> replyToTerminate;

  Termination shouldTerminate();
  // The user wants the window back: nobody is told.
  void cancelTermination() { ++questions_; }

 private:
  AppContext context_;
  int questions_ = 0;
};

}  // namespace kolva::settings
