#pragma once

// The command-line tools of the input method, which manage schemes and skins.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/task.h"

namespace kolva::settings {

struct HelperOutput {
  int32_t status = 0;
  std::string output;   // bytes
  std::string message;  // what it wrote to standard error, as valid text
  bool operator==(const HelperOutput&) const = default;
};

class HelperTool {
 public:
  virtual ~HelperTool() = default;
  // Absent when the tool didn't run to a proper end.
  virtual Task<std::optional<HelperOutput>> run(std::vector<std::string> arguments) = 0;
};

class ProcessHelperTool : public HelperTool {
 public:
  static constexpr size_t mostBytes = 8u << 20;

  explicit ProcessHelperTool(std::string program, std::vector<std::string> extraArguments = {},
                             double timeout = 120)
      : program_(std::move(program)),
        extraArguments_(std::move(extraArguments)),
        timeout_(timeout) {}

  // In the application folder of the input method; null when the tool isn't there.
  static std::shared_ptr<ProcessHelperTool> skin(const std::string& inputMethod);
  static std::shared_ptr<ProcessHelperTool> scheme(const std::string& inputMethod);

  Task<std::optional<HelperOutput>> run(std::vector<std::string> arguments) override;

 private:
  const std::string program_;
  const std::vector<std::string> extraArguments_;
  const double timeout_;
};

}  // namespace kolva::settings
