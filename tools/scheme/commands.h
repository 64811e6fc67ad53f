#pragma once

// The commands of kolva-scheme. `validate` and `compile` are for people who write packs and
// answer in lines; the others manage the user's packs and answer with one line of JSON,
// which the settings window reads.

#include <functional>
#include <string>
#include <vector>

namespace mivora::scheme_tool {

struct Environment {
  std::function<void(const std::string&)> out;
  std::function<void(const std::string&)> err;
};

inline constexpr int kFailed = 1;
inline constexpr int kWrongUsage = 2;

// Without the program's name and the options for folders. Returns the exit status.
int run(const std::vector<std::string>& arguments, const Environment& environment);

bool is_management_command(const std::string& word);
int manage(const std::vector<std::string>& arguments, const Environment& environment);

// Says to a person what a finding means, behind what programs read.
void explain(const std::string& code, const std::vector<std::string>& args,
             const Environment& environment);

void print_usage(const Environment& environment);  // of all commands
extern const char* const kManagementUsage;

}  // namespace mivora::scheme_tool
