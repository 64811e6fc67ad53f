/*
 * Computes a line of arithmetic by recursive descent, with no tree in between: a level of
 * precedence is a method that reads its operands from the level below and writes the result
 * through `value`. Control runs from evaluate_formula through expression, term, unary and postfix
 * to primary, which goes back to expression for a bracket or an argument. The levels share one
 * position in the text, and a formula counts only when that position has reached the end.
 * format_number stands apart and turns a value into text.
 */
#include "engine/uv/formula.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <iterator>
#include <numbers>
#include <numeric>
#include <vector>

namespace mivora {
namespace {

constexpr size_t kLongestFormula = 1000;  // bytes; bounds the recursion
constexpr double kDegree = std::numbers::pi / 180;
constexpr double kNothing = 1e-12;

// What rounding leaves where the exact value is 0.
double cleaned(double value) { return std::abs(value) < kNothing ? 0 : value; }

// std::sin gives about 1.2e-16 for 180 degrees. Cleaning makes that exactly 0, so cot(180) divides
// by 0 and is refused as infinite instead of giving a huge number.
double sine(double degrees) { return cleaned(std::sin(degrees * kDegree)); }
double cosine(double degrees) { return cleaned(std::cos(degrees * kDegree)); }
// Sample variance, divided by one less than the count, so it needs two values or more; `call`
// sends a single one to kFunctions, which has no var. For 1,2,3,4 the mean is 2.5, the squares sum
// to 5, and 5 / 3 is 1.666666667.
double variance(const std::vector<double>& values) {
  const double mean = std::accumulate(values.begin(), values.end(), 0.0) / values.size();
  double sum = 0;
  for (const double value : values) sum += (value - mean) * (value - mean);
  return sum / (values.size() - 1);
}

struct Function {
  std::string_view name;
  double (*compute)(double);
};

constexpr Function kFunctions[] = {
    {"sqrt", [](double x) { return std::sqrt(x); }},
    {"cbrt", [](double x) { return std::cbrt(x); }},
    {"abs", [](double x) { return std::abs(x); }},
    {"sin", sine},
    {"cos", cosine},
    {"tan", [](double x) { return sine(x) / cosine(x); }},
    {"cot", [](double x) { return cosine(x) / sine(x); }},
    {"asin", [](double x) { return std::asin(x) / kDegree; }},
    {"arcsin", [](double x) { return std::asin(x) / kDegree; }},
    {"acos", [](double x) { return std::acos(x) / kDegree; }},
    {"arccos", [](double x) { return std::acos(x) / kDegree; }},
    {"atan", [](double x) { return std::atan(x) / kDegree; }},
    {"arctan", [](double x) { return std::atan(x) / kDegree; }},
    {"ln", [](double x) { return std::log(x); }},
    {"log", [](double x) { return std::log10(x); }},
    {"lg", [](double x) { return std::log10(x); }},
    {"exp", [](double x) { return std::exp(x); }},
    {"floor", [](double x) { return std::floor(x); }},
    {"ceil", [](double x) { return std::ceil(x); }},
    {"round", [](double x) { return std::round(x); }},
    {"sum", [](double x) { return x; }},
    {"avg", [](double x) { return x; }},
    {"max", [](double x) { return x; }},
    {"min", [](double x) { return x; }},
};

// Reads the text from left to right. Every reader answers false on a fault.
class FormulaParser {
 public:
  explicit FormulaParser(std::string_view text) : text_(text) {}

  bool formula(double* value) { return expression(value) && pos_ == text_.size(); }

 private:
  char next() const { return pos_ < text_.size() ? text_[pos_] : '\0'; }
  bool take(char c) {
    if (next() != c) return false;
    ++pos_;
    return true;
  }
  template <typename Accept>
  std::string_view take_while(Accept accept) {
    const size_t start = pos_;
    while (pos_ < text_.size() && accept(text_[pos_])) ++pos_;
    return text_.substr(start, pos_ - start);
  }

  bool expression(double* value);
  bool term(double* value);
  bool unary(double* value);
  bool postfix(double* value);
  bool primary(double* value);
  bool named(std::string_view name, double* value);
  bool number(double* value);
  static bool call(std::string_view name, const std::vector<double>& values, double* value);

  std::string_view text_;
  size_t pos_ = 0;
};

bool FormulaParser::expression(double* value) {
  if (!term(value)) return false;
  while (next() == '+' || next() == '-') {
    const bool minus = text_[pos_++] == '-';
    double other = 0;
    if (!term(&other)) return false;
    *value += minus ? -other : other;
  }
  return true;
}

bool FormulaParser::term(double* value) {
  if (!unary(value)) return false;
  while (next() == '*' || next() == '/') {
    const bool divide = text_[pos_++] == '/';
    double other = 0;
    // A zero divisor ends the reading even deep inside a formula, where an infinite quotient could
    // later turn into an ordinary number, as in 1/(1/0).
    if (!unary(&other) || (divide && other == 0)) return false;
    *value = divide ? *value / other : *value * other;
  }
  return true;
}

bool FormulaParser::unary(double* value) {
  while (take('+')) {
  }
  if (!take('-')) return primary(value) && postfix(value);
  // Postfix signs bind closer than the minus: for -2^2 this inner call reads 2^2, and only then is
  // the 4 negated.
  if (!unary(value)) return false;
  *value = -*value;
  return true;
}

bool FormulaParser::postfix(double* value) {
  while (true) {
    if (take('!')) {
      // 170! is the largest factorial a double can hold. The comparison with floor also refuses a
      // NaN left by a power such as (-8)^.5.
      if (*value < 0 || *value > 170 || *value != std::floor(*value)) return false;
      double product = 1;
      for (double factor = 2; factor <= *value; ++factor) product *= factor;
      *value = product;
    } else if (take('%')) {
      *value /= 100;
    } else if (take('^')) {
      // The exponent takes what follows it, so powers group from the right.
      double exponent = 0;
      // unary reads the exponent together with its own postfix signs, so 2^3! is 2^6 and 2^3^2 is
      // 2^9. Nothing is left for this loop, hence the return.
      if (!unary(&exponent)) return false;
      *value = std::pow(*value, exponent);
      return true;
    } else {
      return true;
    }
  }
}

bool FormulaParser::primary(double* value) {
  if (take('(')) return expression(value) && take(')');
  const auto name = take_while([](char c) { return c >= 'a' && c <= 'z'; });
  return name.empty() ? number(value) : named(name, value);
}

bool FormulaParser::named(std::string_view name, double* value) {
  if (name == "pi" || name == "e") {
    *value = name == "e" ? std::numbers::e : std::numbers::pi;
    return true;
  }
  if (!take('(')) return false;
  std::vector<double> values;
  do {
    // The slot stays valid while it is filled, since a nested function collects its arguments in a
    // vector of its own. At least one value is read, so `call` never gets an empty list.
    if (!expression(&values.emplace_back())) return false;
  } while (take(','));
  return take(')') && call(name, values, value);
}

bool FormulaParser::number(double* value) {
  // An e is left unread, so 1e5 is refused rather than taken as a power of ten. A lone point fails
  // in from_chars.
  const auto digits = take_while([](char c) { return (c >= '0' && c <= '9') || c == '.'; });
  if (std::count(digits.begin(), digits.end(), '.') > 1) return false;
  return std::from_chars(digits.data(), digits.data() + digits.size(), *value).ec == std::errc();
}

// The number of values decides first: log(100) is the common logarithm from the table, while
// log(2,8) takes 2 as the base and gives 3.
bool FormulaParser::call(std::string_view name, const std::vector<double>& values, double* value) {
  if (values.size() == 1) {
    const auto* found = std::find_if(std::begin(kFunctions), std::end(kFunctions),
                                     [name](const Function& f) { return f.name == name; });
    if (found == std::end(kFunctions)) return false;
    *value = cleaned(found->compute(values[0]));
  } else if (name == "log" && values.size() == 2) {
    *value = std::log(values[1]) / std::log(values[0]);
  } else if (name == "pow" && values.size() == 2) {
    *value = std::pow(values[0], values[1]);
  } else if (name == "sum" || name == "avg") {
    *value = std::accumulate(values.begin(), values.end(), 0.0);
    if (name == "avg") *value /= values.size();
  } else if (name == "max") {
    *value = *std::max_element(values.begin(), values.end());
  } else if (name == "min") {
    *value = *std::min_element(values.begin(), values.end());
  } else if (name == "var") {
    *value = variance(values);
  } else if (name == "stdev" || name == "std") {
    *value = std::sqrt(variance(values));
  } else {
    return false;
  }
  // Checked here as well as at the end: otherwise 1/tan(90) would be 1 divided by infinity, a
  // finite 0.
  return std::isfinite(*value);
}

}  // namespace

// Tests the length before anything is read, since each open bracket adds a round of nested calls.
// When the answer is false, `value` may already hold part of a result.
bool evaluate_formula(std::string_view text, double* value) {
  return text.size() <= kLongestFormula && FormulaParser(text).formula(value) &&
         std::isfinite(*value);
}

std::string format_number(double value) {
  if (value == 0) return "0";  // and never "-0"
  const bool whole = value == std::floor(value) && std::abs(value) < 1e15;
  std::array<char, 64> text;
  const auto end =
      whole ? std::to_chars(text.begin(), text.end(), value, std::chars_format::fixed, 0)
            : std::to_chars(text.begin(), text.end(), value, std::chars_format::general, 10);
  return std::string(text.begin(), end.ptr);
}

}  // namespace mivora
