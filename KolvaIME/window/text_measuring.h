#pragma once

// How the layouts of the candidate window measure text.

#include <string>
#include <string_view>

namespace kolva {

struct FontSpec {
  std::string name;
  double size = 0;  // points of the screen

  // From a size in typographic points, at 96 dots an inch.
  static FontSpec typographic(std::string name, int points);

  bool operator==(const FontSpec&) const = default;
};

// Sizes of label and comment against the candidate's.
struct TypeScale {
  double label = 1;
  double comment = 1;

  static const TypeScale builtIn;
  static FontSpec font(const std::string& name, int points, double scale);

  bool operator==(const TypeScale&) const = default;
};
inline constexpr TypeScale TypeScale::builtIn{0.8, 0.74};

class TextMeasuring {
 public:
  virtual ~TextMeasuring() = default;
  virtual double width(std::string_view text, const FontSpec& font) const = 0;
  virtual double lineHeight(const FontSpec& font) const = 0;
};

class TextExtentMeasuring : public TextMeasuring {
 public:
  // Tall glyphs may need more than the line height.
  virtual double drawnHeight(std::string_view text, const FontSpec& font) const = 0;
};

// Rounds up to whole points, so that every layout computes with whole numbers.
class RoundedMeasurer {
 public:
  explicit RoundedMeasurer(const TextMeasuring& base) : base_(base) {}

  double width(std::string_view text, const FontSpec& font) const;
  double lineHeight(const FontSpec& font) const;

 private:
  const TextMeasuring& base_;
};

}  // namespace kolva
