#pragma once

// The named colour schemes of the candidate window.

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/theme/color.h"

namespace kolva {

class JSONValue;

struct SchemeColors {
  std::string name;  // for display; the catalog knows a scheme by another name
  SchemeColor textColor = unsetColor;
  SchemeColor backColor = unsetColor;
  SchemeColor borderColor = unsetColor;
  SchemeColor candidateTextColor = unsetColor;
  SchemeColor labelTextColor = unsetColor;
  SchemeColor hilitedTextColor = unsetColor;
  SchemeColor hilitedBackColor = unsetColor;
  SchemeColor hilitedCandidateTextColor = unsetColor;
  SchemeColor hilitedCandidateBackColor = unsetColor;
  SchemeColor preeditCursorColor = unsetColor;
  SchemeColor commentTextColor = unsetColor;
  SchemeColor prevPageColor = unsetColor;
  SchemeColor nextPageColor = unsetColor;

  // None for what is no object.
  static std::optional<SchemeColors> read(const JSONValue& json);
  // Every unset colour but the back colour gets one that goes with the others.
  SchemeColors resolved() const;

  bool operator==(const SchemeColors&) const = default;
};

// A caret colour that stands out from the background and from highlighted text.
SchemeColor defaultPreeditCursor(const SchemeColors& scheme);

class ThemeCatalog {
 public:
  // From a document with the member "preset_color_schemes", or from the object of
  // schemes itself. One bad scheme spoils the whole catalog.
  static std::optional<ThemeCatalog> parse(std::string_view json);
  static std::optional<ThemeCatalog> readSchemes(const JSONValue& schemes);

  bool isEmpty() const { return schemes_.empty(); }
  const SchemeColors* scheme(const std::string& name) const;
  const std::vector<std::string>& order() const { return order_; }

  // The schemes of `top` replace those of the same name and follow the others.
  ThemeCatalog overlaid(const ThemeCatalog& top) const;
  // The name itself when the catalog knows it, else the first one there is.
  std::optional<std::string> resolvedName(const std::string& name) const;

  bool operator==(const ThemeCatalog&) const = default;

 private:
  void set(const std::string& name, const SchemeColors& resolved);

  std::map<std::string, SchemeColors> schemes_;  // resolved
  std::vector<std::string> order_;               // each name of `schemes_` once
};

}  // namespace kolva
