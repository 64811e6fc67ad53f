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
      option->second = (*arguments)[++i];
    } else {
      *missing = argument;
      return false;
    }
  }
  *arguments = std::move(others);
  return true;
}

}  // namespace mivora
