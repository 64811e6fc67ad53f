#pragma once

// The fonts of the candidate window, and text measured with them. Main thread only.

#include <QFont>
#include <string>
#include <string_view>

#include "KolvaIME/window/text_measuring.h"

namespace kolva {

// Made once for each name and size, and kept.
const QFont& candidateFont(const FontSpec& spec);

// The program's texts may hold anything; invalid bytes become U+FFFD.
inline QString displayText(std::string_view text) {
  return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

class FontMeasurer : public TextExtentMeasuring {
 public:
  double width(std::string_view text, const FontSpec& font) const override;
  double lineHeight(const FontSpec& font) const override;
  double drawnHeight(std::string_view text, const FontSpec& font) const override;
};

}  // namespace kolva
