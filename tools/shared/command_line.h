#pragma once

// What the command lines of both tools share.

#include <cstdio>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace mivora {

// Takes the options named in `options`, which may stand anywhere, out of the arguments and
// fills in their values; the last of several counts. False when one has no value; its name
// is in `missing` then.
bool take_options(std::vector<std::string>* arguments, std::map<std::string, std::string>* options,
                  std::string* missing);

// Writes each text whole and at once.
std::function<void(const std::string&)> print_to(std::FILE* stream);

}  // namespace mivora
