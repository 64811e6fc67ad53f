#pragma once

// Short English reports of what went wrong, for the person who looks after the
// program. Several processes share the file. Logging never fails towards its
// caller; any thread.

#include <string>

namespace mivora {

// `tag` is one lower-case word for the area, such as "config".
void log_problem(const char* tag, const std::string& text);
void log_problem_to(const std::wstring& folder, const char* tag, const std::string& text);

// For command-line tools, which report on the terminal. There is no way back.
void disable_problem_log();

// The system's text for an errno value, to end a report with.
std::string windows_error_text(unsigned long code);

}  // namespace mivora
