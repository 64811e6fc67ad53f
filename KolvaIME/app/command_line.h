#pragma once

#include <optional>
#include <string>
#include <vector>

namespace kolva {

enum class RunMode {
  registerInputSource,  // --register
  selfTest,             // --selftest
  selfTestWindow,       // --selftest-window
  selfTestLifecycle,    // --selftest-lifecycle
  lifecycleChild,       // --lifecycle-child
  headlessTyping,       // --headless-typing
  application,
};

struct CommandLine {
  RunMode mode = RunMode::application;            // by the order above, wherever the switches stand
  std::optional<std::string> dataDirectory = {};  // for the diagnostic modes
  std::optional<std::string> casesFile = {};      // none: standard input

  // Without the program's own name.
  static CommandLine parse(const std::vector<std::string>& arguments);
};

}  // namespace kolva
