/*
 * Writes each message to the system's log and, if an environment variable is set, to standard
 * error, where alone the detail appears.
 */
#include "KolvaIME/app/log.h"

#include <syslog.h>

#include <cstdio>
#include <cstdlib>

#include "KolvaIME/app/product_identity.h"

namespace kolva {
namespace {

void write(int level, std::string_view message, std::string_view detail) {
  // Worked out once, at the first message; C++ makes this initialisation thread-safe.
  static const std::string name = [] {
    const auto& info = Bundle::main().info;
    const auto found = info.find("CFBundleIdentifier");
    return found == info.end() || found->second.empty() ? "kolva.ime" : found->second;
  }();
  // A string_view need not end in a null character, hence the explicit length. A detail is
  // replaced by a fixed marker.
  syslog(LOG_USER | level, "%s ime: %.*s%s", name.c_str(), static_cast<int>(message.size()),
         message.data(), detail.empty() ? "" : ": <private>");

  if (!std::getenv("KOLVA_LOG_STDERR")) return;
  // The line is put together first and written by one call, so that lines from several threads do
  // not mix.
  std::string line(message);
  if (!detail.empty()) line.append(": ").append(detail);
  line += '\n';
  std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace

void Log::info(LogMessage message, std::string_view detail) {
  write(LOG_INFO, message.text(), detail);
}

void Log::error(LogMessage message, std::string_view detail) {
  write(LOG_ERR, message.text(), detail);
}

void Log::geometry(std::string_view text) { write(LOG_DEBUG, text, {}); }

}  // namespace kolva
