#pragma once

#include <string>

namespace kolva {

// Makes the person's sessions offer Kolva in the list of input methods, and says on
// standard output what to do next. Answers the process's status.
int registerInputSource();

}  // namespace kolva
