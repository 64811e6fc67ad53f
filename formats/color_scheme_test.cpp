/*
 * Checks how complete_color_scheme() derives the missing colours from the given ones, and which
 * caret it picks on a dark background.
 */
#include "formats/color_scheme.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(ColorScheme, FillsWhatIsMissing) {
  SchemeColors scheme;
  scheme.back_color = 0xFFFFFF;
  complete_color_scheme(&scheme);
  // Equality takes in the top byte: the derived black carries 0xFF there, while the given white
  // stays 0xFFFFFF.
  const int black = static_cast<int>(0xFF000000);
  EXPECT_EQ(scheme, (SchemeColors{"", black, 0xFFFFFF, black, black, black, black, 0xFFFFFF, black,
                                  0xFFFFFF, 0x666666, static_cast<int>(0xFF666666), black, black}));
}

TEST(ColorScheme, TheCaretStandsOutOnADarkBackground) {
  SchemeColors scheme;
  scheme.back_color = 0x000000;
  scheme.hilited_text_color = 0xFFFFFF;
  scheme.hilited_candidate_back_color = 0x000000;
  complete_color_scheme(&scheme);
  EXPECT_EQ(scheme.preedit_cursor_color, 0x7A7A7A);
}

}  // namespace
}  // namespace mivora
