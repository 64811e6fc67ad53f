#pragma once

// Where on the screen the candidate window belongs: at the start of the marked
// text, else at the caret.

#include <optional>

#include "KolvaIME/adapter/text_client.h"
#include "KolvaIME/values/geometry.h"

namespace kolva::CaretLocator {

struct Location {
  std::optional<Rect> rect;
  std::optional<Rect> markedStart;  // set when `rect` is the start of the marked text
};

Location locate(TextClient& client, std::optional<TextRange> markedRange, int64_t cursorInMarked);
std::optional<Rect> rect(TextClient& client, std::optional<TextRange> markedRange,
                         int64_t cursorInMarked);
std::optional<Rect> markedStartRect(TextClient& client, std::optional<TextRange> markedRange);
std::optional<Rect> rectAtSelection(TextClient& client);

}  // namespace kolva::CaretLocator
