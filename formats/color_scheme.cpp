/*
 * Fills the gaps in a color scheme and supplies two built-in schemes to start from.
 * complete_color_scheme derives each missing color from ones already settled, and for the cursor
 * it calls default_preedit_cursor_color, which searches the scheme for a color that is readable on
 * the background. Colors are ints with red in the lowest byte, then green and blue, so the
 * calculations work channel by channel through the shifts in kChannels.
 */
#include "formats/color_scheme.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace mivora {
namespace {

constexpr int kOpaqueBlack = static_cast<int>(0xFF000000);
constexpr int kChannels[] = {0, 8, 16};  // the shift of red, green and blue

// The mask drops the bits above the channel, and with them the sign of an opaque color, which is
// negative as an int.
int channel(int color, int shift) { return color >> shift & 0xFF; }

// Relative luminance of sRGB, 0 for black and 1 for white.
double luminance(int color) {
  const auto linear = [&](int shift) {
    const double value = channel(color, shift) / 255.0;
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
  };
  return 0.2126 * linear(0) + 0.7152 * linear(8) + 0.0722 * linear(16);
}

// Takes luminances, not colors, in either order. The result runs from 1 for equal ones to 1.05 /
// 0.05 = 21 for black and white.
double contrast(double a, double b) { return (std::max(a, b) + 0.05) / (std::min(a, b) + 0.05); }

// Sum over the three channels, from 0 to 765; the top byte does not count.
int distance(int a, int b) {
  int sum = 0;
  for (const int shift : kChannels) sum += std::abs(channel(a, shift) - channel(b, shift));
  return sum;
}

// Weight 0 gives the color itself and weight 1 the target, in both cases without the top byte.
int mix(int color, int target, double weight) {
  int mixed = 0;
  for (const int shift : kChannels) {
    const double value = weight * channel(target, shift) + (1 - weight) * channel(color, shift);
    mixed |= static_cast<int>(std::lround(value)) << shift;
  }
  return mixed;
}

// Three parts text and two parts background.
int comment_color(int text, int back) {
  // The top byte comes from the text alone. Opaque black text on white gives (3 * 0 + 2 * 255) / 5
  // = 102 per channel, which is 0xFF666666.
  int blend = text & kOpaqueBlack;
  for (const int shift : kChannels) {
    blend |= (3 * channel(text, shift) + 2 * channel(back, shift)) / 5 << shift;
  }
  return blend;
}

}  // namespace

int default_preedit_cursor_color(const SchemeColors& scheme) {
  constexpr double kReadableContrast = 4.5;
  constexpr int kTooSimilar = 95;
  const double back = luminance(scheme.back_color);
  // Colors are pushed toward black or white, whichever contrasts more with the background.
  const int target = contrast(back, 0) > contrast(back, 1) ? 0x000000 : 0xFFFFFF;
  const auto stands_out = [&](int color) {
    // A difference of 32 in each channel adds up to 96 and passes; 31 in each gives 93 and does
    // not.
    return distance(color, scheme.hilited_text_color) > kTooSimilar;
  };

  for (const int color :
       {scheme.hilited_candidate_back_color, scheme.hilited_back_color, scheme.border_color,
        scheme.label_text_color, scheme.candidate_text_color, scheme.comment_text_color,
        scheme.text_color, scheme.hilited_candidate_text_color}) {
    // Weight 0 comes first, so a scheme color that already fits is used unchanged. All steps of
    // one color are tried before the next, which makes the order of the list a ranking.
    for (const double weight : {0.0, 0.12, 0.24, 0.36, 0.48, 0.6, 0.72, 0.84}) {
      const int mixed = mix(color, target, weight);
      if (contrast(luminance(mixed), back) >= kReadableContrast && stands_out(mixed)) return mixed;
    }
  }
  // Nothing fitted, so a fixed color for a light or dark background is used, or its substitute
  // when it is too close to the highlighted text. Contrast is not checked again.
  if (back >= 0.5) return stands_out(0xC06700) ? 0xC06700 : 0x2C26A4;
  return stands_out(0x3FD2FF) ? 0x3FD2FF : 0xFFC24C;
}

// The order matters, because a fallback must be filled before it is read: the text color first,
// the candidate text before the comment, and the cursor after the colors it searches. back_color
// is read but not filled, so the caller has to set it.
void complete_color_scheme(SchemeColors* scheme) {
  const auto fill = [](int& color, int fallback) {
    if (color == SchemeColors::kMissing) color = fallback;
  };
  fill(scheme->text_color, kOpaqueBlack);
  fill(scheme->candidate_text_color, scheme->text_color);
  fill(scheme->border_color, scheme->text_color);
  fill(scheme->hilited_text_color, scheme->text_color);
  fill(scheme->hilited_back_color, scheme->back_color);
  fill(scheme->hilited_candidate_text_color, scheme->hilited_text_color);
  fill(scheme->hilited_candidate_back_color, scheme->hilited_back_color);
  fill(scheme->label_text_color, scheme->text_color);
  fill(scheme->comment_text_color, comment_color(scheme->candidate_text_color, scheme->back_color));
  fill(scheme->preedit_cursor_color, default_preedit_cursor_color(*scheme));
  fill(scheme->prevpage_color, scheme->text_color);
  fill(scheme->nextpage_color, scheme->text_color);
}

// The pointers lead to function statics that live as long as the program, so the caller must not
// free them. Any other name gives nullptr.
const SchemeColors* skin_base_scheme(const std::string& name) {
  static const SchemeColors light{
      .name = "浅色",
      .text_color = 0x271811,
      .back_color = 0xFFFFFF,
      .border_color = 0xCCC1B9,
      .candidate_text_color = 0x271811,
      .label_text_color = 0x271811,
      .hilited_text_color = 0x37291F,
      .hilited_back_color = 0xFFFFFF,
      .hilited_candidate_text_color = 0xFFFFFF,
      .hilited_candidate_back_color = 0x271811,
      .preedit_cursor_color = 0x0B0705,
      .comment_text_color = 0x73655B,
      .prevpage_color = 0x271811,
      .nextpage_color = 0x271811,
  };
  static const SchemeColors dark{
      .name = "深色",
      .text_color = 0xF6F4F3,
      .back_color = 0x1F1A17,
      .border_color = 0x5D5046,
      .candidate_text_color = 0xF6F4F3,
      .label_text_color = 0xD7D0CB,
      .hilited_text_color = 0xEBE7E5,
      .hilited_back_color = 0x1F1A17,
      .hilited_candidate_text_color = 0xFFFFFF,
      .hilited_candidate_back_color = 0x8B7464,
      .preedit_cursor_color = 0x998577,
      .comment_text_color = 0xC1B7B0,
      .prevpage_color = 0xD7D0CB,
      .nextpage_color = 0xD7D0CB,
  };
  if (name == "moon_light") return &light;
  return name == "moon_dark" ? &dark : nullptr;
}

}  // namespace mivora
