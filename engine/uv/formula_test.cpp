/*
 * Runs formulas through evaluate_formula and format_number together and compares the text, so the
 * expected values carry the rounding to ten digits as well. A refused formula becomes an empty
 * text, which no number is written as.
 */
#include "engine/uv/formula.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

std::string result(std::string_view formula) {
  double value = 0;
  return evaluate_formula(formula, &value) ? format_number(value) : "";
}

TEST(FormulaTest, Calculates) {
  const struct {
    const char* formula;
    const char* value;
  } cases[] = {
      {"1+2*3", "7"},
      {"(1+2)*3", "9"},
      {"10-4-3", "3"},
      {"2^10", "1024"},
      {"2^3^2", "512"},
      {"2^3!", "64"},
      {"-2^2", "-4"},
      {"(-2)^2", "4"},
      {"-3!", "-6"},
      {"10/4", "2.5"},
      {"1/3", "0.3333333333"},
      {"200*5%", "10"},
      {"0!", "1"},
      {"5!", "120"},
      {"+-+5", "-5"},
      {".5+5.", "5.5"},
      {"10^15", "1e+15"},
      {"0*-5", "0"},
      {"pi", "3.141592654"},
      {"sin(30)", "0.5"},
      {"sin(180)", "0"},
      {"cos(90)", "0"},
      {"tan(45)", "1"},
      {"cot(90)", "0"},
      {"asin(1)", "90"},
      {"log(100)", "2"},
      {"log(2,8)", "3"},
      {"pow(2,5)", "32"},
      {"avg(1,2,3,4)", "2.5"},
      {"max(3,8,1)", "8"},
      {"min(3,8,1)", "1"},
      {"sum(1,2)", "3"},
      {"var(1,2,3,4)", "1.666666667"},
      {"max(7)", "7"},
      {"std(2,4)", "1.414213562"},
  };
  for (const auto& c : cases) EXPECT_EQ(result(c.formula), c.value) << c.formula;
}

// tan(90) and cot(180) are refused because the cleaned divisor is exactly 0, var(1) because one
// value has no sample variance, and 2^5000 because it overflows to infinity.
TEST(FormulaTest, RefusesWhatHasNoValue) {
  for (const char* formula :
       {"",           "2+",      "1..2",  ".",        "1/0",     "0/0",      "171!",   "3.5!",
        "2pi",        "1 + 2",   "(1",    "1)",       "sin()",   "sin30",    "foo(1)", "var(1)",
        "pow(1,2,3)", "lg(1,2)", "ln(0)", "sqrt(-1)", "tan(90)", "cot(180)", "PI",     "2^5000"}) {
    EXPECT_EQ(result(formula), "") << formula;
  }
  // A million brackets would nest as many calls; the limit on length refuses them before the first
  // is read.
  EXPECT_EQ(result(std::string(1'000'000, '(')), "");
}

}  // namespace
}  // namespace mivora
