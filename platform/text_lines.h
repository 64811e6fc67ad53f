#pragma once

// The lines of text files.

#include <string_view>

namespace kolva::platform {

// Takes the next line, without its line feed, off the text. False at the end; a
// line feed at the end starts no further line.
inline bool next_line(std::string_view* text, std::string_view* line) {
  if (text->empty()) return false;
  const size_t length = text->find('\n');
  *line = text->substr(0, length);
  text->remove_prefix(length == std::string_view::npos ? text->size() : length + 1);
  return true;
}

// Nothing but spaces, tabs and line ends.
inline bool is_blank(std::string_view line) {
  return line.find_first_not_of(" \t\r\n") == std::string_view::npos;
}

}  // namespace kolva::platform
