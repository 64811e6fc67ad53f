/*
 * Keeps a text field and a candidate window in plain members, so that the adapter can work without
 * a system and its effects can be read afterwards. In the field, document, marked and caret change
 * together: inserting ends the mark, marking replaces the former mark, and both set the caret
 * anew.
 */
#include "KolvaIME/headless/doubles.h"

#include <algorithm>

#include "platform/encodings.h"
#include "platform/graphemes.h"

namespace kolva {

std::optional<std::u16string> FieldClient::text(TextRange range) {
  const auto n = static_cast<int64_t>(document.size());
  // Comparing the length with n - location avoids a sum that could overflow. With n = 6, location
  // 4 and length 3 fail, as 3 > 2; location 6 with length 0 gives an empty string, not none.
  if (range.location < 0 || range.length < 0 || range.location > n ||
      range.length > n - range.location) {
    return {};
  }
  // Half a character reads as U+FFFD, as it does from real clients.
  return platform::utf8_to_utf16(
      platform::utf16_to_utf8(std::u16string_view(document).substr(range.location, range.length)));
}

std::optional<Rect> FieldClient::lineRect(int64_t characterIndex) {
  return Rect{100.0 + 14.0 * static_cast<double>(characterIndex), 400, 1, 18};
}

std::optional<int64_t> FieldClient::documentLength() {
  return static_cast<int64_t>(document.size());
}

void FieldClient::insertText(const std::u16string& text, TextRange replacementRange) {
  // A replacement range inside the document wins over the mark, and the mark over the caret.
  // Inserting "xy" into "ab" at caret 1 gives "axyb" with the caret at 3.
  TextRange range = marked.value_or(TextRange{caret, 0});
  if (this->text(replacementRange)) range = replacementRange;
  document.replace(range.location, range.length, text);
  caret = range.location + static_cast<int64_t>(text.size());
  marked.reset();
}

void FieldClient::setMarkedText(const MarkedText& newText, TextRange) {
  if (!keepsMarked) return;
  const TextRange range = marked.value_or(TextRange{caret, 0});
  const auto length = static_cast<int64_t>(newText.text.size());
  document.replace(range.location, range.length, newText.text);
  marked = {range.location, length};
  // The cursor counts from the start of the marked text and is held within it, so the caret cannot
  // leave the mark.
  caret = range.location + std::clamp<int64_t>(newText.cursor, 0, length);
}

void FieldClient::clearMarkedText() {
  if (!marked) return;
  document.erase(marked->location, marked->length);
  caret = marked->location;
  marked.reset();
}

bool FieldClient::moveCaret(int64_t location) {
  if (marked || location < 0 || location > static_cast<int64_t>(document.size())) return false;
  caret = location;
  return true;
}

int RecordingWindow::displayedCandidateCount() const {
  if (!content) return 0;
  // With the panel open, only its first row counts, not the whole page.
  if (content->expanded && content->expanded->open) return content->expanded->row0Count;
  return static_cast<int>(content->page.items.size());
}

void RecordingWindow::setHandlers(const std::shared_ptr<const void>& newOwner,
                                  CandidateWindowHandlers newHandlers) {
  owner = newOwner;
  handlers = std::move(newHandlers);
}

void RecordingWindow::clearHandlers(const std::shared_ptr<const void>& oldOwner) {
  // Only the present owner can clear the handlers. A late call from a former owner must not take
  // away those of its successor.
  const auto current = owner.lock();
  if (current && current == oldOwner) handlers = {};
}

double FixedMeasurer::width(std::string_view text, const FontSpec& font) const {
  return font.size * static_cast<double>(platform::graphemes(text).size());
}

double FixedMeasurer::lineHeight(const FontSpec& font) const { return font.size; }

}  // namespace kolva
