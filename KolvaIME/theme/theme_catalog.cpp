/*
 * Reads colour schemes from JSON, fills the gaps in them and keeps them by name.
 * ThemeCatalog::parse finds the section and hands it to readSchemes, which reads each scheme,
 * resolves it and stores the result, so lookups need no further defaults. Names are also kept in
 * the order they were added, because the first one serves when a requested name is unknown.
 */
#include "KolvaIME/theme/theme_catalog.h"

#include "KolvaIME/values/json_value.h"

namespace kolva {
namespace {

using ColorMath::contrastRatio;
using ColorMath::distance;

constexpr SchemeColor black = 0;
constexpr SchemeColor white = 0xFFFFFF;

struct ColorKey {
  const char* key;
  SchemeColor SchemeColors::*color;
};
constexpr ColorKey colorKeys[] = {
    {"text_color", &SchemeColors::textColor},
    {"back_color", &SchemeColors::backColor},
    {"border_color", &SchemeColors::borderColor},
    {"candidate_text_color", &SchemeColors::candidateTextColor},
    {"label_text_color", &SchemeColors::labelTextColor},
    {"hilited_text_color", &SchemeColors::hilitedTextColor},
    {"hilited_back_color", &SchemeColors::hilitedBackColor},
    {"hilited_candidate_text_color", &SchemeColors::hilitedCandidateTextColor},
    {"hilited_candidate_back_color", &SchemeColors::hilitedCandidateBackColor},
    {"preedit_cursor_color", &SchemeColors::preeditCursorColor},
    {"comment_text_color", &SchemeColors::commentTextColor},
    {"prevpage_color", &SchemeColors::prevPageColor},
    {"nextpage_color", &SchemeColors::nextPageColor},
};

}  // namespace

// Looks for a cursor colour that is readable on the background and clearly different from the
// highlighted text beside it. It prefers the scheme's own colours, then shades of them.
SchemeColor defaultPreeditCursor(const SchemeColors& scheme) {
  constexpr double readableContrast = 4.5;
  constexpr int closeDistance = 95;

  const SchemeColor back = scheme.backColor;
  const auto standsOut = [&](SchemeColor c) {
    return distance(c, scheme.hilitedTextColor) > closeDistance;
  };
  // Black or white, whichever contrasts more with the background; shades move towards it.
  const SchemeColor extreme =
      contrastRatio(back, black) > contrastRatio(back, white) ? black : white;

  for (SchemeColor base :
       {scheme.hilitedCandidateBackColor, scheme.hilitedBackColor, scheme.borderColor,
        scheme.labelTextColor, scheme.candidateTextColor, scheme.commentTextColor, scheme.textColor,
        scheme.hilitedCandidateTextColor}) {
    // Tries the colour itself first, then moves in steps, so the least changed shade wins. White
    // on a white background with black highlighted text fails up to 0.48 and passes at 0.60, as
    // grey 102.
    for (double amount : {0.0, 0.12, 0.24, 0.36, 0.48, 0.60, 0.72, 0.84}) {
      const SchemeColor mixed = ColorMath::blend(base, extreme, amount);
      if (contrastRatio(mixed, back) >= readableContrast && standsOut(mixed)) return mixed;
    }
  }

  const bool lightBack = ColorMath::relativeLuminance(back) >= 0.5;
  const SchemeColor preferred = (lightBack ? RGBColor{0, 103, 192} : RGBColor{255, 210, 63}).bgr();
  const SchemeColor other = (lightBack ? RGBColor{164, 38, 44} : RGBColor{76, 194, 255}).bgr();
  // The two colours of a pair are at least 377 apart, so a text within 95 of the preferred one is
  // at least 282 from the other, which needs no test.
  return standsOut(preferred) ? preferred : other;
}

std::optional<SchemeColors> SchemeColors::read(const JSONValue& json) {
  if (!json.entries()) return {};
  SchemeColors scheme;
  if (const JSONValue* name = json["name"]) scheme.name = name->stringValue().value_or("");
  for (auto [key, color] : colorKeys) {
    // A key with an unreadable value becomes unset, and resolved() later fills it like a missing
    // colour.
    if (const JSONValue* value = json[key])
      scheme.*color = value->int32Value().value_or(unsetColor);
  }
  return scheme;
}

SchemeColors SchemeColors::resolved() const {
  // The order matters, as later defaults read colours settled earlier. With text and background
  // alone given, the highlighted candidate's text gets its colour from hilitedTextColor, which
  // took it from textColor just before.
  SchemeColors s = *this;
  const auto setDefault = [](SchemeColor& color, SchemeColor value) {
    if (color == unsetColor) color = value;
  };
  setDefault(s.textColor, static_cast<SchemeColor>(0xFF000000));
  setDefault(s.candidateTextColor, s.textColor);
  setDefault(s.commentTextColor, ColorMath::muted(s.candidateTextColor, s.backColor));
  setDefault(s.borderColor, s.textColor);
  setDefault(s.labelTextColor, s.textColor);
  setDefault(s.hilitedTextColor, s.textColor);
  setDefault(s.hilitedBackColor, s.backColor);
  setDefault(s.hilitedCandidateTextColor, s.hilitedTextColor);
  setDefault(s.hilitedCandidateBackColor, s.hilitedBackColor);
  // Comes after the eight colours that the search tries. Written out because setDefault would run
  // the search even when the colour is given.
  if (s.preeditCursorColor == unsetColor) s.preeditCursorColor = defaultPreeditCursor(s);
  setDefault(s.prevPageColor, s.textColor);
  setDefault(s.nextPageColor, s.textColor);
  return s;
}

std::optional<ThemeCatalog> ThemeCatalog::parse(std::string_view json) {
  const auto root = JSONValue::parse(json);
  const JSONValue* schemes = root ? (*root)["preset_color_schemes"] : nullptr;
  return schemes ? readSchemes(*schemes) : std::nullopt;
}

std::optional<ThemeCatalog> ThemeCatalog::readSchemes(const JSONValue& schemes) {
  const JSONValue::Object* members = schemes.entries();
  if (!members || members->empty()) return {};
  ThemeCatalog catalog;
  for (const auto& [name, value] : *members) {
    const auto scheme = SchemeColors::read(value);
    // One entry that is not an object rejects the whole catalog, not just itself.
    if (!scheme) return {};
    catalog.set(name, scheme->resolved());
  }
  return catalog;
}

// The pointer leads into this catalog and must not outlive it.
const SchemeColors* ThemeCatalog::scheme(const std::string& name) const {
  const auto found = schemes_.find(name);
  return found == schemes_.end() ? nullptr : &found->second;
}

ThemeCatalog ThemeCatalog::overlaid(const ThemeCatalog& top) const {
  ThemeCatalog result = *this;
  // A scheme of the same name is replaced but keeps its place, and new ones go to the end. The
  // fallback name thus stays the same unless this catalog was empty.
  for (const std::string& name : top.order_) result.set(name, top.schemes_.at(name));
  return result;
}

std::optional<std::string> ThemeCatalog::resolvedName(const std::string& name) const {
  if (scheme(name)) return name;
  return order_.empty() ? std::nullopt : std::optional(order_.front());
}

void ThemeCatalog::set(const std::string& name, const SchemeColors& resolved) {
  // `second` is true for a new name alone, so replacing a scheme does not list its name twice and
  // order_ matches schemes_.
  if (schemes_.insert_or_assign(name, resolved).second) order_.push_back(name);
}

}  // namespace kolva
