/*
 * Turns a font name and size into a Qt font and measures text with it. Every measurement fetches
 * its font through candidateFont, which has makeFont build it on first use and hands out the kept
 * copy afterwards. Widths and depths come from the shaped text, line heights from the metrics of
 * the font alone.
 */
#include "KolvaIME/panel/candidate_fonts.h"

#include <QFontDatabase>
#include <QFontMetricsF>
#include <QStringList>
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "KolvaIME/panel/shaped_text.h"
#include "KolvaIME/window/font_names.h"

namespace kolva {
namespace {

// The families are read once, at the first call, so a font installed later is not found until the
// program starts again. Both sides are in lower case, so "noto sans" finds "Noto Sans".
bool isInstalled(const std::string& family) {
  static const std::set<QString> families = [] {
    std::set<QString> names;
    for (const QString& name : QFontDatabase::families()) names.insert(name.toLower());
    return names;
  }();
  return families.contains(QString::fromStdString(family).toLower());
}

QFont::Weight qtWeight(FontNameMapper::Weight weight) {
  switch (weight) {
    case FontNameMapper::Weight::light:
      return QFont::Light;
    case FontNameMapper::Weight::regular:
      return QFont::Normal;
    case FontNameMapper::Weight::semibold:
      return QFont::DemiBold;
    case FontNameMapper::Weight::bold:
      return QFont::Bold;
  }
  return QFont::Normal;
}

QFont makeFont(const FontSpec& spec) {
  const auto resolution = FontNameMapper::resolve(spec.name, isInstalled);
  QFont font = QFontDatabase::systemFont(QFontDatabase::GeneralFont);
  QStringList families{resolution.family.empty() ? font.family()
                                                 : QString::fromStdString(resolution.family)};
  // Han characters that the family lacks get their Chinese forms, not whichever
  // the system finds first.
  families << QStringLiteral("Noto Sans CJK SC");
  font.setFamilies(families);
  font.setWeight(qtWeight(resolution.weight));
  // Qt takes whole pixel sizes above zero: 14.5 becomes 15, and 0 becomes 1.
  font.setPixelSize(static_cast<int>(std::lround(std::max(spec.size, 1.0))));
  return font;
}

}  // namespace

const QFont& candidateFont(const FontSpec& spec) {
  // Nothing is erased and map entries do not move, so a returned reference stays valid. The key
  // holds the size before rounding: 14.2 and 14.4 are two entries with equal fonts.
  static std::map<std::pair<std::string, double>, QFont> fonts;
  const auto key = std::pair(spec.name, spec.size);
  auto found = fonts.find(key);
  if (found == fonts.end()) found = fonts.emplace(key, makeFont(spec)).first;
  return found->second;
}

double FontMeasurer::width(std::string_view text, const FontSpec& font) const {
  return text.empty() ? 0 : shapedText(text, candidateFont(font)).width();
}

double FontMeasurer::lineHeight(const FontSpec& font) const {
  const QFontMetricsF metrics(candidateFont(font));
  return metrics.ascent() + metrics.descent();
}

double FontMeasurer::drawnHeight(std::string_view text, const FontSpec& font) const {
  const double height = lineHeight(font);
  if (text.empty()) return height;
  const QFont& used = candidateFont(font);
  const std::optional<double> depth = shapedText(text, used).depth();
  // Deep glyphs can make a line taller, never lower. With a line height of 20 and an ascent of
  // 15.6, a depth of 7 gives 16 + 7 = 23, while a depth of 3 leaves 20.
  return depth ? std::max(height, std::round(QFontMetricsF(used).ascent()) + *depth) : height;
}

}  // namespace kolva
