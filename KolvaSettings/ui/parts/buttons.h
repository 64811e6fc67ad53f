#pragma once

#include <functional>
#include <vector>

#include "KolvaSettings/ui/parts/rows.h"

namespace kolva::settings {

struct RowButton {
  Text label;
  std::function<void()> press;
  std::function<bool()> enabled;  // empty: always
  std::function<bool()> shown;    // empty: always
};

// Several buttons side by side, in a row of their own.
Row& addButtons(Card& card, std::vector<RowButton> buttons);
// The same behind a title and a hint.
Row& addButtons(Card& card, Text title, Text hint, std::vector<RowButton> buttons);

}  // namespace kolva::settings
