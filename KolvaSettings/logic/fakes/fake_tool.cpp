/*
 * Logs each command line, then replies with the next scripted result or, when the script is empty,
 * with what the derived fake answers.
 */
#include "KolvaSettings/logic/fakes/fake_tool.h"

#include <algorithm>
#include <filesystem>

#include "platform/ascii.h"

namespace kolva::settings {

Task<std::optional<HelperOutput>> FakeTool::run(std::vector<std::string> arguments) {
  commands.push_back(arguments);
  if (!scripted_.empty()) {
    const auto result = scripted_.front();
    scripted_.pop_front();
    co_return result;
  }
  // Only this copy loses its options; commands keeps them, so hasOption works while answer runs.
  std::erase_if(arguments, [](const std::string& word) { return word.starts_with("--"); });
  co_return answer(arguments);
}

bool FakeTool::hasOption(const char* option) const {
  const auto& arguments = commands.back();
  return std::find(arguments.begin(), arguments.end(), option) != arguments.end();
}

std::string FakeTool::packageID(const std::string& path) {
  return platform::ascii_lower(std::filesystem::path(path).stem().string());
}

}  // namespace kolva::settings
