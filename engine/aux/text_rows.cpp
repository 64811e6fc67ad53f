/*
 * Cuts a text into rows, and rows into fields, without copying: the reader moves a view forward
 * line by line, and callers split and trim what it returns.
 */
#include "engine/aux/text_rows.h"

#include <algorithm>

namespace mivora {

TextRows::TextRows(std::string_view text) : rest_(text) {
  if (rest_.starts_with("\xEF\xBB\xBF")) rest_.remove_prefix(3);
}

bool TextRows::next(TextRow* row) {
  while (!rest_.empty()) {
    const size_t end = rest_.find('\n');
    std::string_view line = rest_.substr(0, end);
    rest_.remove_prefix(end == rest_.npos ? rest_.size() : end + 1);
    ++number_;
    if (line.ends_with('\r')) line.remove_suffix(1);
    // The trimmed copy only decides whether to skip; the row keeps its outer tabs, so an empty
    // first field is not lost.
    const std::string_view content = trim_field(line);
    if (content.empty() || content.front() == '#') continue;
    *row = {line, number_};
    return true;
  }
  return false;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  // n separators make n + 1 pieces: "a,,b" gives "a", "" and "b".
  pieces.reserve(1 + static_cast<size_t>(std::count(text.begin(), text.end(), separator)));
  while (true) {
    const size_t end = text.find(separator);
    pieces.push_back(text.substr(0, end));
    if (end == text.npos) return pieces;
    text.remove_prefix(end + 1);
  }
}

std::string_view trim_field(std::string_view field) {
  const size_t start = field.find_first_not_of(" \t");
  if (start == field.npos) return {};
  field.remove_prefix(start);
  // For a field of line ends alone the search gives npos, and adding 1 wraps to 0, an empty
  // result.
  return field.substr(0, field.find_last_not_of(" \t\r\n") + 1);
}

}  // namespace mivora
