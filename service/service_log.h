#pragma once

// What the service does, for developers. What its user should know of goes to the
// problems log.

#include <string>

namespace kvb {

void log_info(const std::string& text);
void log_error(const std::string& text);
void log_error_code(const std::string& text, int64_t code);

}  // namespace kvb
