#pragma once

// The developers' log: the system log at debug level, and standard error when
// KOLVA_LOG_STDERR is set. Formats are wide, and "%s" takes a wide string.

#include <cstdarg>
#include <string>

namespace kolva::platform {

std::string format_log_message(const wchar_t* format, std::va_list args);
std::string format_log(const wchar_t* format, ...);
void debug_log(const wchar_t* format, ...);

}  // namespace kolva::platform
