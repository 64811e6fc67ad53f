#pragma once

// The application's log: short lower-case English messages for developers, in the
// system's log. Any thread.

#include <string>
#include <string_view>

namespace kolva {

// A message that is known when the program is built, so that nothing of the user
// can slip into it.
class LogMessage {
 public:
  consteval LogMessage(const char* text) : text_(text) {}
  const char* text() const { return text_; }

 private:
  const char* text_;
};

namespace Log {

// A detail may tell of the user's files or text: it is written only where a
// developer asked for the log on standard error.
void info(LogMessage message, std::string_view detail = {});
void error(LogMessage message, std::string_view detail = {});

// Carets and windows, to find out why a window stands where it does.
void geometry(std::string_view text);

}  // namespace Log

}  // namespace kolva
