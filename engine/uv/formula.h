#pragma once

// A calculator for one line: + - * / ^ ! %, brackets, pi, e, and functions with
// angles in degrees. No spaces, no implied products. Any thread.

#include <string>
#include <string_view>

namespace mivora {

// False when the text is no formula or has no finite value.
bool evaluate_formula(std::string_view text, double* value);

// At most ten significant digits; whole numbers below 10^15 in full.
std::string format_number(double value);

}  // namespace mivora
