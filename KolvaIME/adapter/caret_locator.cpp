/*
 * Finds the caret on the screen by asking the client for line rectangles at text positions.
 * locate() tries the start of the marked text, then the cursor inside it, then the selection, and
 * the first rectangle found wins. Only the first of these also fills markedStart.
 */
#include "KolvaIME/adapter/caret_locator.h"

#include <algorithm>

#include "KolvaIME/window/placement.h"

namespace kolva::CaretLocator {
namespace {

constexpr int64_t lookBackInMarked = 8;
constexpr int64_t lookBackAtSelection = 4;

// An empty marked range counts as none, which sends locate() on to the selection.
bool isUsable(const std::optional<TextRange>& range) {
  return range && range->isReal() && range->length > 0;
}

std::optional<Rect> resolve(TextClient& client, int64_t index, int64_t lookBack) {
  return resolveCaretRect(index, lookBack, [&](int64_t i) { return client.lineRect(i); });
}

}  // namespace

Location locate(TextClient& client, std::optional<TextRange> markedRange, int64_t cursorInMarked) {
  if (isUsable(markedRange)) {
    if (const auto start = markedStartRect(client, markedRange)) return {start, start};
    const int64_t cursor = std::clamp<int64_t>(cursorInMarked, 0, markedRange->length);
    if (cursor > 0) {
      // The cursor caps the look back: cursor 3 passes 3, cursor 20 passes 8.
      if (const auto rect = resolve(client, cursor, std::min(cursor, lookBackInMarked))) {
        return {rect, {}};
      }
    }
  }
  return {rectAtSelection(client), {}};
}

std::optional<Rect> rect(TextClient& client, std::optional<TextRange> markedRange,
                         int64_t cursorInMarked) {
  return locate(client, markedRange, cursorInMarked).rect;
}

std::optional<Rect> markedStartRect(TextClient& client, std::optional<TextRange> markedRange) {
  return isUsable(markedRange) ? resolve(client, 0, 0) : std::nullopt;
}

std::optional<Rect> rectAtSelection(TextClient& client) {
  const int64_t location = client.selectedRange().location;
  if (location == notFound || location < 0) return {};
  return resolve(client, location, lookBackAtSelection);
}

}  // namespace kolva::CaretLocator
