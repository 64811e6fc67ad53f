/*
 * Runs a command-line tool of the input method on a worker and hands back its status, output and
 * error text. The factories look the tool up in the input method's folder, so a missing tool shows
 * as null before run() is called.
 */
#include "KolvaSettings/logic/channel/helper_tool.h"

#include <unistd.h>

#include "platform/child_process.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

// A tool counts only if it is a regular file that this user may execute.
std::shared_ptr<ProcessHelperTool> toolIn(const std::string& inputMethod, const char* name) {
  const std::string path = platform::with_slash(inputMethod) + "Contents/Helpers/" + name;
  platform::FileInfo info;
  if (!platform::get_file_info(path, &info) || !info.is_regular_file ||
      ::access(path.c_str(), X_OK) != 0) {
    return nullptr;
  }
  return std::make_shared<ProcessHelperTool>(path);
}

}  // namespace

std::shared_ptr<ProcessHelperTool> ProcessHelperTool::skin(const std::string& inputMethod) {
  return toolIn(inputMethod, "kolva-skin");
}

std::shared_ptr<ProcessHelperTool> ProcessHelperTool::scheme(const std::string& inputMethod) {
  return toolIn(inputMethod, "kolva-scheme");
}

Task<std::optional<HelperOutput>> ProcessHelperTool::run(std::vector<std::string> arguments) {
  // The fixed arguments go first: extra {"-v"} and {"list"} give "-v list".
  arguments.insert(arguments.begin(), extraArguments_.begin(), extraArguments_.end());
  platform::ChildOptions options{program_, std::move(arguments)};
  options.inherit_environment = true;
  // Captures copies only, so the work doesn't depend on this object's life.
  return on_worker([options = std::move(options), timeout = timeout_] {
    std::optional<HelperOutput> result;
    platform::ProgramOutput said;
    if (platform::run_program(options, timeout, mostBytes, &said)) {
      result = HelperOutput{said.status, std::move(said.output),
                            platform::utf16_to_utf8(platform::utf8_to_utf16(said.errors))};
    }
    return result;
  });
}

}  // namespace kolva::settings
