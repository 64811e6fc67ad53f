#pragma once

// Numbers in Chinese writing, in everyday numerals (一千二百) or in the capitals
// of cheques and invoices (壹仟贰佰). Numbers are strings of decimal digits of any
// length. Any thread.

#include <string>
#include <string_view>
#include <vector>

#include "engine/uv/uv_candidate.h"

namespace mivora {

// The reading of a number; empty when it has more than 16 digits.
std::string chinese_number(std::string_view digits, bool capitals);
std::string chinese_number(int value, bool capitals);

// The digits one by one, as in a year: 二〇二四. Empty when there is another byte.
std::string chinese_digits(std::string_view digits, bool capitals);

// A minute or second behind an hour: 零五, 三十.
std::string chinese_clock_part(int value);

// Empty outside 1 to 3999.
std::string roman_number(int value);

// Appends a candidate unless its text is empty or already in the list.
void add_uv_candidate(std::vector<UvCandidate>* list, std::string text, std::string comment = {});

// Every writing of a number: readings, spelled digits, an amount of money, a
// Roman numeral. `fraction` holds the digits behind the point, or nothing.
void add_number_candidates(std::vector<UvCandidate>* list, std::string_view integer,
                           std::string_view fraction);

}  // namespace mivora
