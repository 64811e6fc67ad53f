#pragma once

// The common ground of the text files with shape codes: a row a line, fields
// between tabs, "#" before a remark. Views point into the text.

#include <cstddef>
#include <string_view>
#include <vector>

namespace mivora {

struct TextRow {
  std::string_view line;  // without its line end
  size_t number = 0;      // counted from 1, with the lines that are no rows
};

class TextRows {
 public:
  explicit TextRows(std::string_view text);  // a byte order mark is passed over

  // False at the end. Blank lines and remarks are left out.
  bool next(TextRow* row);

 private:
  std::string_view rest_;
  size_t number_ = 0;
};

// All pieces between separators, empty ones included; one for an empty text.
std::vector<std::string_view> split(std::string_view text, char separator);

// Without the blanks and line ends around it.
std::string_view trim_field(std::string_view field);

}  // namespace mivora
