/*
 * Takes marked text out of a client, by a commit from the engine, by dropping it, or, once the
 * client no longer holds it as it was set, by the road for stale text. isCompositionStale()
 * chooses between the roads by comparing the client's ranges and text with markedLength_,
 * selectionAtStart_ and lastMarked_. forgetMarkedText() wipes these together, so whatever an
 * ending still needs must be copied out before that call.
 */
#include <utility>

#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

void InputAdapter::forgetMarkedText() {
  isComposing_ = false;
  isWindowHeldBack_ = false;
  markedLength_ = 0;
  lastMarked_.reset();
  selectionAtStart_.reset();
  reportsMarkedRange_ = true;
  textFollowsMarked_ = false;
  followedRect_.reset();
}

void InputAdapter::endCompositionWithCommit(TextClient& client, bool hideWindow, bool checkStale) {
  if (!isComposing_) return;
  if (checkStale && isCompositionStale(client)) {
    return endStaleComposition(client, hideWindow, false);
  }
  // Stays false without a session or with any status but ok; only then may the seen letters be
  // inserted below.
  bool answered = false;
  if (session_) {
    const KeyOutput output = session_->commitComposition();
    answered = output.status == EngineStatus::ok;
    if (answered) apply(output, client, false, false);
  }
  // Looked at again because applying the engine's output may have ended the composition already.
  if (isComposing_) {
    const auto last = std::exchange(lastMarked_, {});
    forgetMarkedText();
    // Nobody knows any more what the letters were to become: they stay as they are seen.
    if (!answered && last && !last->text.empty() && last->text != MarkedText::placeholder &&
        !client.isSecureInputActive()) {
      client.insertText(last->text, textRangeNotFound);
    } else {
      client.clearMarkedText();
    }
  }
  if (hideWindow) closeWindow();
}

void InputAdapter::abandonComposition(TextClient& client, bool hideWindow) {
  if (isComposing_) {
    if (session_) session_->clearComposition();
    client.clearMarkedText();
    forgetMarkedText();
  }
  if (hideWindow) closeWindow();
}

// Whether the client still holds the marked text as it was set. A client that does
// not tell is trusted.
bool InputAdapter::isCompositionStale(TextClient& client, std::optional<TextRange> markedRange,
                                      bool readingText) {
  if (!isComposing_) return false;
  const TextRange marked = markedRange ? *markedRange : client.markedRange();
  if (marked.length == notFound) return false;
  // A range without a location counts as a lost composition only while reportsMarkedRange_ holds.
  if (marked.location == notFound) return reportsMarkedRange_;
  if (marked.length != markedLength_) return true;

  const TextRange selection = client.selectedRange();
  if (selection.location != notFound && selection != selectionAtStart_) {
    // With marked text at 2 and a length of 6, end is 8: a caret at 8 still belongs to it, one at
    // 1 or 9 does not. A selection from 6 with a length of 3 reaches past the end, as 3 > 8 - 6.
    const int64_t end = marked.location + markedLength_;
    if (selection.location < marked.location || selection.location > end) return true;
    if (selection.length != notFound && selection.length > end - selection.location) return true;
  }

  if (!readingText || !textFollowsMarked_ || client.isSecureInputActive() ||
      ContextReader::isTerminal(client) || !lastMarked_) {
    return false;
  }
  // Finds a change that kept the length. No answer from the client is no proof, so it counts as
  // not stale.
  const auto text = client.text(marked);
  return text && text != lastMarked_->text;
}

bool InputAdapter::markedTextIsReadBack(const std::u16string& text, TextClient& client) {
  if (client.isSecureInputActive() || ContextReader::isTerminal(client)) return false;
  const TextRange marked = client.markedRange();
  return marked.isReal() && marked.length == static_cast<int64_t>(text.size()) &&
         client.text(marked) == text;
}

// The text that the user sees stays as plain text, unless the composition is being
// cancelled or the field is a password's.
void InputAdapter::endStaleComposition(TextClient& client, bool hideWindow, bool cancelling) {
  if (session_) session_->clearComposition();
  const TextRange marked = client.markedRange();
  // Text, length and read-back flag are taken now, since forgetMarkedText() resets all three.
  const auto last = std::exchange(lastMarked_, {});
  const int length = markedLength_;
  const bool isSecure = client.isSecureInputActive();
  const bool readBack = textFollowsMarked_ && !isSecure && !ContextReader::isTerminal(client);
  forgetMarkedText();
  if (hideWindow) closeWindow();
  if (!marked.isReal() || marked.length <= 0) return;

  if (readBack) {
    const auto text = client.text(marked);
    if (text && !text->empty() && (!last || *text != last->text)) {
      return client.insertText(*text, textRangeNotFound);  // as the client changed it
    }
  }
  // Another length means that lastMarked_ no longer describes what stands there, so the client's
  // text is left alone.
  if (marked.length != length || !last) return;
  if (cancelling || isSecure || last->text == MarkedText::placeholder) {
    client.clearMarkedText();
  } else {
    client.insertText(last->text, textRangeNotFound);
  }
}

bool InputAdapter::endIfStale(TextClient& client) {
  if (!isCompositionStale(client)) return false;
  endStaleComposition(client, true, false);
  return true;
}

}  // namespace kolva
