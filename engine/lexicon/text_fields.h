#pragma once

// Lines and fields of the user's text files, and the numbers in them, which read
// and print alike in every locale.

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

// Takes the next line off `text`, without its LF and one CR before that.
std::string_view take_line(std::string_view* text);

// Split at every TAB, empty fields kept.
std::vector<std::string_view> split_tabs(std::string_view line);

// Appends the fields with TABs between them. Whole stores are written while
// commits wait, so no text is put together on the way.
void append_fields(std::string* out, std::initializer_list<std::string_view> fields);

std::string_view trim_line_end(std::string_view field);  // spaces, CRs and LFs

// These read the whole field, which may begin with blanks and a sign, or fail. A
// signed number out of range reads as the nearest possible one; the others fail.
bool parse_signed(std::string_view field, int64_t* value);
bool parse_unsigned(std::string_view field, uint64_t* value);
bool parse_real(std::string_view field, double* value);  // finite

std::string format_real(double value, int digits);  // behind the point

}  // namespace mivora
