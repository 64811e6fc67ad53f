/*
 * Splits a command line into options with values and the rest, and makes the functions through
 * which the tools print.
 */
#include "tools/shared/command_line.h"

#include <utility>

namespace mivora {

bool take_options(std::vector<std::string>* arguments, std::map<std::string, std::string>* options,
                  std::string* missing) {
  std::vector<std::string> others;
  for (size_t i = 0; i < arguments->size(); ++i) {
    std::string& argument = (*arguments)[i];
    const auto option = options->find(argument);
    if (option == options->end()) {
      others.push_back(std::move(argument));
    } else if (i + 1 < arguments->size() && !(*arguments)[i + 1].empty()) {
      // Takes the next argument whatever it looks like: "--order --x" makes "--x" the value.
      option->second = (*arguments)[++i];
    } else {
      *missing = argument;
      // Some arguments have been moved out by now, so the caller must not use the list after a
      // failure.
      return false;
    }
  }
  *arguments = std::move(others);
  return true;
}

std::function<void(const std::string&)> print_to(std::FILE* stream) {
  return [stream](const std::string& text) {
    std::fwrite(text.data(), 1, text.size(), stream);
    std::fflush(stream);
  };
}

}  // namespace mivora
