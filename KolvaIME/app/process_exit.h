#pragma once

// The end of the process: models that still load get a few seconds to finish.

namespace kolva::ProcessExit {

inline constexpr double modelLoadLimit = 8;  // seconds

// Returns when nothing loads any more; else ends the process at once.
void prepare(int status);
[[noreturn]] void end(int status);

}  // namespace kolva::ProcessExit
