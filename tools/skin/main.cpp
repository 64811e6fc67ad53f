// Makes, checks, installs and chooses skins of the candidate window.

#include <cstdio>

#include "platform/problem_log.h"
#include "protocols/control_socket.h"
#include "tools/shared/application.h"
#include "tools/shared/command_line.h"
#include "tools/skin/commands.h"

int main(int argc, char** argv) {
  using namespace mivora;
  disable_problem_log();
  std::vector<std::string> arguments(argv + 1, argv + argc);
  std::map<std::string, std::string> options = {
      {"--data-dir", ""}, {"--user-data", ""}, {"--socket", ""}, {"--channel", ""}};
  std::string missing;
  // There is no Output yet, so the message goes straight to stderr, with the same exit status as
  // other errors.
  if (!take_options(&arguments, &options, &missing)) {
    std::fprintf(stderr, "错误 / error: %s needs a value\n", missing.c_str());
    return skin_tool::kError;
  }
  const mac_helper::Application application = mac_helper::read_application();
  // Has to come before run(), since the commands look up their data and settings through these
  // folders.
  mac_helper::set_directories(application, options["--data-dir"], options["--user-data"]);

  skin_tool::Environment environment{print_to(stdout), print_to(stderr), options["--socket"]};
  // --socket wins over --channel, and --channel over the channel the application names. With both
  // given, --channel has no effect.
  if (environment.socket.empty()) {
    const std::string& channel = options["--channel"];
    environment.socket =
        control_socket_path(channel.empty() ? application.control_channel : channel);
  }
  return skin_tool::run(arguments, environment);
}
