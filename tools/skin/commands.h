#pragma once

// The command line of kolva-skin. Each command returns its exit status.

#include <string>
#include <vector>

#include "tools/skin/output.h"

namespace mivora::skin_tool {

struct Arguments {
  std::string command;
  std::vector<std::string> positionals;
  std::string out_folder;
  std::string dpi;
  std::string template_name = "basic";
  std::string id;
  bool json = false;
  bool strict = false;
  bool replace = false;
  bool rename = false;
  bool reset = false;
  bool light = false;
  bool dark = false;
};

// Without the program's name and the options that every command takes.
int run(const std::vector<std::string>& arguments, const Environment& environment);

int run_new(const Arguments& arguments, const Output& output);
int run_validate(const Arguments& arguments, const Output& output);
int run_import(const Arguments& arguments, const Output& output);
int run_remove(const Arguments& arguments, const Environment& environment, const Output& output);
int run_rename(const Arguments& arguments, const Output& output);
int run_list(const Arguments& arguments, const Output& output);
int run_apply(const Arguments& arguments, const Environment& environment, const Output& output);
int run_reset(const Arguments& arguments, const Environment& environment, const Output& output);

}  // namespace mivora::skin_tool
