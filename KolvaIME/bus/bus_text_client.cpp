/*
 * Mirrors one text field, so that questions about it can be answered without asking the program.
 * Reports from the bus set text_ and selection_; edits go to output_ and are repeated on that copy
 * at once. The preedit is kept apart in marked_, and text() puts it in place of the selection.
 * insertText and setMarkedText do nothing until focusIn has been called.
 */
#include "KolvaIME/bus/bus_text_client.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/encodings.h"

namespace kolva {
namespace {

// UTF-16 units of the first `count` characters.
int64_t unitsOf(std::u16string_view text, unsigned count) {
  size_t at = 0;
  for (; count > 0 && at < text.size(); count--) {
    // A surrogate pair is one character of two units: two characters of "𠮷a" make 3 units. A count
    // past the end stops at the end.
    const bool pair = (text[at] & 0xFC00) == 0xD800 && at + 1 < text.size();
    at += pair ? 2 : 1;
  }
  return static_cast<int64_t>(at);
}

}  // namespace

int charactersOf(std::u16string_view text) {
  // Low surrogates are left out, so a pair counts once.
  return static_cast<int>(
      std::count_if(text.begin(), text.end(), [](char16_t c) { return (c & 0xFC00) != 0xDC00; }));
}

std::string busText(std::u16string_view text) {
  std::string bytes = platform::utf16_to_utf8(text);
  std::erase(bytes, '\0');
  return bytes;
}

void BusTextClient::focusIn(std::optional<std::string> program) {
  hasFocus_ = true;
  program_ = std::move(program);
}

void BusTextClient::focusOut() {
  preeditTaken();
  hasFocus_ = false;
}

void BusTextClient::focusOutWithLoss() {
  // Has to come before focusOut, which drops the preedit.
  if (marked_) loss_ = {marked_->text, text_, selection_};
  focusOut();
}

void BusTextClient::preeditTaken() {
  marked_.reset();
  markedRect_.reset();
}

// The caret runs ahead of the start of the marked text, on the same line. Elsewhere it is
// when the line was broken, or when the old place was that of a window that has moved since.
bool BusTextClient::isInMarkedText(const Rect& caret) const {
  if (!markedRect_) return false;
  constexpr double letterWidth = 24;  // of programs that don't tell the caret's height
  // With a caret 20 high and one letter marked, widest is 24: the caret may stand from 12 left of
  // the start to 48 right of it, and less than 10 above or below.
  const double widest = std::max(caret.height, letterWidth);
  const double ahead = caret.x - markedRect_->x;
  return std::abs(markedRect_->y - caret.y) < std::max(caret.height, 1.0) / 2 &&
         ahead > -widest / 2 && ahead < widest * static_cast<double>(longestMarked_ + 1);
}

void BusTextClient::setCaretRect(const Rect& rect) {
  // After a commit, markedRect_ may have been copied from the caret before it. The first report
  // that follows replaces it, however near it lies.
  const bool isNews = std::exchange(isCaretRectOld_, false);
  caretRect_ = rect;
  if (marked_ && (isNews || !isInMarkedText(rect))) markedRect_ = rect;
}

void BusTextClient::setSurroundingText(std::string_view text, unsigned caret, unsigned anchor) {
  text_ = platform::utf8_to_utf16(text);
  const int64_t a = unitsOf(text_, caret);
  const int64_t b = unitsOf(text_, anchor);
  selection_ = {std::min(a, b), std::abs(a - b)};
  if (!hasFocus_ || marked_) return;
  // The first report with focus and no preedit uses up the loss, whether it matches or not, so the
  // letters can't turn up in a later text.
  const std::optional<Loss> loss = std::exchange(loss_, {});
  if (loss && loss->text == text_ && loss->selection == selection_) {
    insertText(loss->letters, textRangeNotFound);
  }
}

void BusTextClient::forgetSurroundingText() {
  text_.clear();
  selection_ = {};
}

TextRange BusTextClient::selectedRange() {
  if (marked_) return {markedAt_ + marked_->cursor, 0};
  return selection_;
}

TextRange BusTextClient::markedRange() {
  if (!marked_) return {notFound, 0};
  return {markedAt_, static_cast<int64_t>(marked_->text.size())};
}

std::optional<std::u16string> BusTextClient::text(TextRange range) {
  if (!range.isReal() || range.length <= 0) {
    return range.length == 0 ? std::optional(std::u16string()) : std::nullopt;
  }
  std::u16string document = text_;
  int64_t start = range.location;
  if (marked_) {
    document.replace(selection_.location, selection_.length, marked_->text);
    // Callers count from markedAt_, while the preedit is spliced in at the latest selection. If a
    // late report moved the selection from 3 to 8, a range at 3 is read at 3 + 8 - 3 = 8.
    start += selection_.location - markedAt_;
  }
  const auto size = static_cast<int64_t>(document.size());
  if (start < 0 || start > size) return {};
  return document.substr(start, range.length);
}

std::optional<Rect> BusTextClient::lineRect(int64_t characterIndex) {
  return characterIndex == 0 && marked_ ? markedRect_ : caretRect_;
}

void BusTextClient::deleteRange(TextRange range) {
  const auto size = static_cast<int64_t>(text_.size());
  const int64_t start = std::clamp<int64_t>(range.location, 0, size);
  const int64_t end = std::clamp<int64_t>(range.location + range.length, start, size);
  if (start == end) return;
  const std::u16string_view view = text_;
  const int64_t caret = selection_.location;
  // For "𠮷（）" with the caret at unit 3, the range {2, 2} starts one character before it: offset
  // -1, count 2.
  const int offset = start <= caret ? -charactersOf(view.substr(start, caret - start))
                                    : charactersOf(view.substr(caret, start - caret));
  output_->deleteSurroundingText(offset, charactersOf(view.substr(start, end - start)));
  text_.erase(start, end - start);
  selection_ = {start, 0};
}

void BusTextClient::insertText(const std::u16string& text, TextRange replacementRange) {
  if (!hasFocus_) return;
  // The preedit goes first, then the replaced range, then the new text comes in at the selection
  // that deleteRange left.
  clearMarkedText();
  if (replacementRange.isReal()) deleteRange(replacementRange);
  const std::string bytes = busText(text);
  if (bytes.empty()) return;
  output_->commitText(bytes);
  text_.replace(selection_.location, selection_.length, text);
  selection_ = {selection_.location + static_cast<int64_t>(text.size()), 0};
  isCaretRectOld_ = true;
}

void BusTextClient::setMarkedText(const MarkedText& marked, TextRange) {
  if (!hasFocus_) return;
  if (marked.text.empty()) return clearMarkedText();
  if (!marked_) {
    // Set by the first marked text of a composition; later updates keep the place.
    markedAt_ = selection_.location;
    markedRect_ = caretRect_;
    longestMarked_ = 0;
  }
  longestMarked_ = std::max(longestMarked_, marked.text.size());
  marked_ = marked;
  output_->showPreedit(marked);
}

void BusTextClient::clearMarkedText() {
  if (!marked_) return;
  preeditTaken();
  if (hasFocus_) output_->hidePreedit();
}

}  // namespace kolva
