// Checks, compiles and manages scheme packs: shuangpin layouts and tables of shape codes.

#include "platform/problem_log.h"
#include "tools/scheme/commands.h"
#include "tools/shared/application.h"
#include "tools/shared/command_line.h"

int main(int argc, char** argv) {
  using namespace mivora;
  disable_problem_log();
  const scheme_tool::Environment environment{print_to(stdout), print_to(stderr)};
  // Skips argv[0], so the first word is the command unless folder options come before it.
  std::vector<std::string> arguments(argv + 1, argv + argc);
  std::map<std::string, std::string> folders = {{"--data-dir", ""}, {"--user-data", ""}};
  std::string missing;
  if (!take_options(&arguments, &folders, &missing)) {
    scheme_tool::print_usage(environment);
    return scheme_tool::kWrongUsage;
  }
  // Has to come before run: the commands build their paths with data_path and user_data_path. A
  // folder that was not given is passed as an empty string.
  mac_helper::set_directories(mac_helper::read_application(), folders["--data-dir"],
                              folders["--user-data"]);
  return scheme_tool::run(arguments, environment);
}
