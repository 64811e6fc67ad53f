/*
 * Carries an answer of the engine into the client's text and onto the screen. apply() inserts
 * committed text first, then shifts the caret, then shows or clears the marked text and the
 * candidates. The status comes last, because the language change is found by comparing with the
 * one noted before. What is remembered about the marked text lets a lenient call skip work that
 * would change nothing.
 */
#include "KolvaIME/adapter/caret_locator.h"
#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

void InputAdapter::apply(const KeyOutput& output, TextClient& client, bool lenient,
                         bool commitMayBringNextWords) {
  const bool commits = !output.commitText.empty();
  const bool isFinal = !output.composing && !output.predicting;

  if (commits) {
    commitVoiceText(client);
    client.insertText(output.commitText, textRangeNotFound);
    forgetMarkedText();
    keyPassedEngine_ = false;
    if (isFinal && commitMayBringNextWords) isAwaitingNextWords_ = true;
  } else if (output.composing) {
    commitVoiceText(client);
  } else if (lenient) {
    // A lenient output that neither commits nor composes leaves the marked text and the window
    // alone.
    return noteStatus(output.imeStatus, client);
  }
  if (!output.composing && output.caretShift != 0) shiftCaret(output, client);

  const bool languageChanged =
      lastImeStatus_ && lastImeStatus_->chineseMode != output.imeStatus.chineseMode;
  if (languageChanged && !commits && isFinal && isAwaitingNextWords_) closeNextWords(true);

  if (output.composing) {
    const AdapterSettings settings = parts_.settings();
    const Presentation shown =
        MarkedTextBuilder::present(output, settings.preeditType, settings.pinyinInCandidates);
    const bool isUnchanged = isComposing_ && shown.marked == lastMarked_;
    if (lenient && isUnchanged && !commits) return noteStatus(output.imeStatus, client);
    if (!isUnchanged) showMarkedText(shown.marked, client);

    if (shown.window) {
      isPredicting_ = false;
      shownRevision_ = output.candidateRevision;
      parts_.window->update(*shown.window);
      // A window held back still gets its new content; only the placing is left out.
      if (!isWindowHeldBack_) placeWindow(client, shown.marked.cursor);
    } else {
      closeWindow();
    }
  } else {
    if (isComposing_) {
      client.clearMarkedText();
      forgetMarkedText();
    }
    if (output.predicting) {
      showNextWords(output, client);
    } else {
      closeWindow();
    }
  }
  noteStatus(output.imeStatus, client);
}

// The engine puts the caret between the halves of a pair, or steps over a half
// that stands there already.
void InputAdapter::shiftCaret(const KeyOutput& output, TextClient& client) {
  const int shift = output.caretShift;
  const auto committed = static_cast<int>(output.commitText.size());
  // Allowed are one step forward, or back by no more than was just committed: after two units, -2
  // to 1.
  if (shift != 1 && (shift > 0 || -shift > committed)) return;

  const auto application = client.bundleIdentifier();
  auto& caretMoves = parts_.registry->caretMoves;
  const TextRange caret = client.selectedRange();
  if (caret.location == notFound || caret.length != 0 || caret.location < committed ||
      caret.location + shift < 0) {
    // The caret is not where the insertion should have left it. An answer already stored for the
    // application stays.
    if (application) caretMoves.try_emplace(*application, false);
    return;
  }
  const bool moved = client.moveCaret(caret.location + shift);
  if (application) {
    bool& works = caretMoves.try_emplace(*application, true).first->second;
    // One failed move makes this false, and later successes do not bring it back.
    works = works && moved;
  }
  if (moved && shift == -1 && committed >= 2) {
    // For "（）" with a shift of -1 the halves are the last two units committed.
    autoPair_ = AutoPairMark{ContextReader::identity(client), output.commitText[committed - 2],
                             output.commitText[committed - 1]};
  }
}

void InputAdapter::showMarkedText(const MarkedText& marked, TextClient& client) {
  client.setMarkedText(marked, textRangeNotFound);
  selectionAtStart_ = client.selectedRange();
  // Asked once, when a composition begins.
  if (!isComposing_) {
    reportsMarkedRange_ = client.markedRange().location != notFound;
    textFollowsMarked_ = true;
  }
  // Once the text is not read back, it is not tried again until the next composition.
  if (textFollowsMarked_) textFollowsMarked_ = markedTextIsReadBack(marked.text, client);
  isComposing_ = true;
  markedLength_ = static_cast<int>(marked.text.size());
  lastMarked_ = marked;
}

void InputAdapter::noteStatus(const ImeStatus& status, TextClient& client) {
  const auto previous = lastImeStatus_;
  setLastImeStatus(status);
  // The first status has nothing to be compared with and shows no indicator.
  if (!previous ||
      (previous->chineseMode == status.chineseMode && previous->capsLock == status.capsLock)) {
    return;
  }
  const char* text = status.chineseMode ? "中" : "英";
  // Caps lock outranks the language mode.
  if (status.capsLock) text = parts_.settings().uiLanguageIsChinese ? "大写" : "Caps";
  auto rect = CaretLocator::rectAtSelection(client);
  if (!rect) rect = lastCaretRect_;
  if (rect) parts_.indicator->show(text, *rect, client.windowLevel());
}

void InputAdapter::setLastImeStatus(const ImeStatus& status) {
  // Compared before the store, and the callback runs after it, so it finds the new status in
  // place.
  const bool isNews = lastImeStatus_ != status;
  lastImeStatus_ = status;
  if (isNews && imeStatusDidChange) imeStatusDidChange();
}

}  // namespace kolva
