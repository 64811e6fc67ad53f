/*
 * Cuts text into lines and TAB-separated fields and turns fields into numbers and back. The
 * cutting functions return views into the caller's text, which must outlive them. The number
 * readers copy the field first, because the C functions need a terminating zero, and accept it
 * only if the conversion stopped at its very end.
 */
#include "engine/lexicon/text_fields.h"

#include <locale.h>
#include <stdlib.h>

#include <cerrno>
#include <charconv>
#include <cmath>

namespace mivora {
namespace {

locale_t c_locale() {
  static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
  return locale;
}

}  // namespace

std::string_view take_line(std::string_view* text) {
  const size_t end = text->find('\n');
  std::string_view line = text->substr(0, end);
  text->remove_prefix(end == std::string_view::npos ? text->size() : end + 1);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

std::vector<std::string_view> split_tabs(std::string_view line) {
  std::vector<std::string_view> fields;
  for (size_t tab; (tab = line.find('\t')) != std::string_view::npos;) {
    fields.push_back(line.substr(0, tab));
    line.remove_prefix(tab + 1);
  }
  fields.push_back(line);
  return fields;
}

void append_fields(std::string* out, std::initializer_list<std::string_view> fields) {
  bool first = true;
  for (const std::string_view field : fields) {
    if (!first) *out += '\t';
    *out += field;
    first = false;
  }
}

std::string_view trim_line_end(std::string_view field) {
  // For a field of nothing but blanks the search gives npos, and adding 1 wraps to 0, which leaves
  // an empty view.
  return field.substr(0, field.find_last_not_of(" \r\n") + 1);
}

bool parse_signed(std::string_view field, int64_t* value) {
  const std::string copy(field);
  char* end = nullptr;
  *value = std::strtoll(copy.c_str(), &end, 10);
  return !copy.empty() && end == copy.c_str() + copy.size();
}

bool parse_unsigned(std::string_view field, uint64_t* value) {
  const std::string copy(field);
  char* end = nullptr;
  // strtoull sets errno on overflow but never clears it, so an older error would fail a good
  // number.
  errno = 0;
  *value = std::strtoull(copy.c_str(), &end, 10);
  // The C library takes a negative number and wraps it around.
  return !copy.empty() && end == copy.c_str() + copy.size() && errno == 0 &&
         copy.find('-') == std::string::npos;
}

bool parse_real(std::string_view field, double* value) {
  const std::string copy(field);
  char* end = nullptr;
  *value = strtod_l(copy.c_str(), &end, c_locale());
  return !copy.empty() && end == copy.c_str() + copy.size() && std::isfinite(*value);
}

std::string format_real(double value, int digits) {
  char buffer[400];  // the largest double has 309 digits before its point
  // Sign, point and 309 digits leave 89 bytes for decimals, so `digits` must not exceed 89 if
  // every value is to fit.
  const auto result =
      std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed, digits);
  return std::string(buffer, result.ptr);
}

}  // namespace mivora
