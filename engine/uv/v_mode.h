#pragma once

// The v mode: after "v" a person types a number, an amount, a date, a time, a
// formula or a character code and picks the writing. Texts are given without
// that first "v". Any thread.

#include <string>
#include <string_view>
#include <vector>

#include "engine/uv/uv_candidate.h"

namespace mivora {

std::vector<UvCandidate> v_mode_candidates(std::string_view text);

// A character that is typed into the text, beside digits and letters.
bool is_v_mode_symbol(char c);

// Whether letter keys choose candidates instead of being typed.
bool v_mode_letters_choose(std::string_view text);

// "农历二〇二四年正月初一"; empty when the calendar has no answer.
std::string lunar_date(int year, int month, int day);

}  // namespace mivora
