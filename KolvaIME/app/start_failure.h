#pragma once

// Why the engine did not start, in the user's words.

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace kolva {

enum class StartStep {
  other = 0,
  defaultConfig = 1,  // the settings that come with the program
  userConfig = 2,
  themes = 3,
  config = 4,  // the settings as a whole
  engine = 5,  // the dictionaries among it
  configWriter = 6,
};

std::optional<StartStep> startStep(int rawValue);

struct StartFailure {
  StartStep step = StartStep::other;
  int errorCode = 0;                    // of the system
  std::vector<std::string> paths = {};  // the files concerned, in the order of the step
  std::string reason = {};
  std::string chineseReason = {};

  static std::string chinese(const std::string& reason);
  std::string message(bool chinese) const;

  bool operator==(const StartFailure&) const = default;
};

// Presents a failure once, however often the start is tried again.
class StartFailureReporter {
 public:
  explicit StartFailureReporter(std::function<void(const StartFailure&)> present)
      : present_(std::move(present)) {}

  void failed(const StartFailure& failure);
  void started() { said_.reset(); }

 private:
  std::optional<StartFailure> said_;
  std::function<void(const StartFailure&)> present_;
};

}  // namespace kolva
