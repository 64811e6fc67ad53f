/*
 * Picks the run mode and two optional values out of the arguments, and passes over any that it
 * does not know.
 */
#include "KolvaIME/app/command_line.h"

#include <algorithm>
#include <utility>

namespace kolva {

CommandLine CommandLine::parse(const std::vector<std::string>& arguments) {
  // The order decides when several switches are given: the first entry found among the arguments
  // wins. Names are compared whole, so "--selftest-window" does not match "--selftest".
  static constexpr std::pair<const char*, RunMode> switches[] = {
      {"--register", RunMode::registerInputSource},
      {"--selftest", RunMode::selfTest},
      {"--selftest-window", RunMode::selfTestWindow},
      {"--selftest-lifecycle", RunMode::selfTestLifecycle},
      {"--lifecycle-child", RunMode::lifecycleChild},
      {"--headless-typing", RunMode::headlessTyping},
  };
  const auto find = [&](const char* name) {
    return std::find(arguments.begin(), arguments.end(), name);
  };
  const auto valueAfter = [&](const char* name) -> std::optional<std::string> {
    const auto option = find(name);
    // An option that stands last has no value. Otherwise the next argument is taken, even if it is
    // a switch.
    if (option == arguments.end() || option + 1 == arguments.end()) return {};
    return *(option + 1);
  };

  CommandLine line;
  for (auto [name, mode] : switches) {
    if (find(name) == arguments.end()) continue;
    line.mode = mode;
    break;
  }
  line.dataDirectory = valueAfter("--data-dir");
  line.casesFile = valueAfter("--cases");
  return line;
}

}  // namespace kolva
