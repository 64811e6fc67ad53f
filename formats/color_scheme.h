#pragma once

// The colours of the candidate window. `themes.json` names the schemes; the
// engine completes them and the window draws them.

#include <cstdint>
#include <string>

namespace mivora {

// A colour is 0xBBGGRR in the low 24 bits. Its top byte travels along and means
// nothing.
struct SchemeColors {
  static constexpr int kMissing = -1;

  std::string name;  // for display
  int text_color = kMissing;
  int back_color = kMissing;
  int border_color = kMissing;
  int candidate_text_color = kMissing;
  int label_text_color = kMissing;
  int hilited_text_color = kMissing;
  int hilited_back_color = kMissing;
  int hilited_candidate_text_color = kMissing;
  int hilited_candidate_back_color = kMissing;
  int preedit_cursor_color = kMissing;
  int comment_text_color = kMissing;
  int prevpage_color = kMissing;
  int nextpage_color = kMissing;

  bool operator==(const SchemeColors&) const = default;
};

struct SchemeColorKey {
  const char* name;  // in themes.json and in the runtime settings
  int SchemeColors::*member;
};

inline constexpr SchemeColorKey kSchemeColorKeys[] = {
    {"text_color", &SchemeColors::text_color},
    {"back_color", &SchemeColors::back_color},
    {"border_color", &SchemeColors::border_color},
    {"candidate_text_color", &SchemeColors::candidate_text_color},
    {"label_text_color", &SchemeColors::label_text_color},
    {"hilited_text_color", &SchemeColors::hilited_text_color},
    {"hilited_back_color", &SchemeColors::hilited_back_color},
    {"hilited_candidate_text_color", &SchemeColors::hilited_candidate_text_color},
    {"hilited_candidate_back_color", &SchemeColors::hilited_candidate_back_color},
    {"preedit_cursor_color", &SchemeColors::preedit_cursor_color},
    {"comment_text_color", &SchemeColors::comment_text_color},
    {"prevpage_color", &SchemeColors::prevpage_color},
    {"nextpage_color", &SchemeColors::nextpage_color},
};

// Fills what a scheme leaves out from what it gives. A missing background stays
// missing.
void complete_color_scheme(SchemeColors* scheme);

// A caret that stands out from the background and from the highlighted text.
int default_preedit_cursor_color(const SchemeColors& scheme);

// "moon_light" and "moon_dark", on which skins build; null for other names.
const SchemeColors* skin_base_scheme(const std::string& name);

}  // namespace mivora
