#pragma once

#include <string>

namespace kolva::platform {

// From now on a crash of this program leaves a report in "Library/Logs/DiagnosticReports"
// below the home folder: which signal, the stack, and the libraries. The program ends by
// its signal all the same. Signals that somebody handles already, such as a sanitizer,
// stay theirs. Main thread, once, at the start.
void write_crash_reports(const std::string& identifier, const std::string& version);

}  // namespace kolva::platform
