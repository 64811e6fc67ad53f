#include "service/service_log.h"

#include "platform/debug_log.h"

namespace kvb {

void log_info(const std::string& text) {
  kolva::platform::debug_log(L"[KolvaIME] %S\n", text.c_str());
}

void log_error(const std::string& text) { log_info("error: " + text); }

void log_error_code(const std::string& text, int64_t code) {
  log_error(text + " (" + std::to_string(code) + ")");
}

}  // namespace kvb
