/*
 * Places the candidate window and keeps it in step with the client by a repeating watch.
 * placeWindow() shows or moves the window and starts the watch. On each look, watchFired() asks
 * look() for a finding; it then follows the text, lets act() respond, or brings back a window that
 * was held back. Such a window is hidden while its composition goes on, and `returnLooksLeft_`
 * limits how long the watch waits for it. stopWatch() clears what the looks have remembered.
 */
#include <cmath>
#include <utility>

#include "KolvaIME/adapter/caret_locator.h"
#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

// With the watch over the client, and the next words that it may show.
void InputAdapter::closeWindow() {
  stopWatch();
  parts_.window->hide();
  isPredicting_ = false;
}

void InputAdapter::showWindow(const Rect& caretRect, TextClient& client) {
  // Kept for the times when a client gives no rectangle, here and for the voice anchor.
  lastCaretRect_ = caretRect;
  if (parts_.window->isVisible()) {
    parts_.window->move(caretRect);
  } else {
    parts_.window->show(caretRect, client.windowLevel());
  }
}

void InputAdapter::placeWindow(TextClient& client, int cursorInMarked,
                               std::optional<TextRange> markedRange) {
  // A range that the caller has already read is passed on, which spares the client a second
  // question.
  const auto [rect, markedStart] = CaretLocator::locate(
      client, markedRange ? *markedRange : client.markedRange(), cursorInMarked);
  const bool isVisible = parts_.window->isVisible();
  // It stands at the start of the marked text; the caret would pull it away.
  if (isVisible && !markedStart && followedRect_) return startWatch();

  // Without a rectangle a visible window stays where it is. A hidden one must still appear, so it
  // takes the last caret or an empty rectangle.
  if (rect) {
    showWindow(*rect, client);
  } else if (!isVisible) {
    parts_.window->show(lastCaretRect_.value_or(Rect()), client.windowLevel());
  }
  // Empty when the start of the marked text was not found, which leaves the next placement free to
  // move the window.
  followedRect_ = markedStart;
  startWatch();
}

// Shows the window again when a composition is on and nothing holds it back.
void InputAdapter::restoreWindow(TextClient* client) {
  // A window held back by the watch is left to the watch. The check of `lastMarked_` comes before
  // its use below.
  if (!client || !isComposing_ || isWindowHeldBack_ || parts_.window->isVisible() || !isActive() ||
      client->isSecureInputActive() || !lastMarked_) {
    return;
  }
  placeWindow(*client, lastMarked_->cursor);
}

void InputAdapter::followCaret(TextClient& client, std::optional<TextRange> markedRange) {
  if (!isComposing_) return;
  const auto rect = CaretLocator::markedStartRect(client, markedRange);
  if (!rect) return;
  // Smaller differences do not move the window. From x 100 to 100.3 it stands still; from 100 to
  // 100.5 it moves, as the limit itself is outside.
  constexpr double jitter = 0.5;
  const auto near = [](double a, double b) { return std::abs(a - b) < jitter; };
  const bool stands = followedRect_ && near(followedRect_->x, rect->x) &&
                      near(followedRect_->y, rect->y) && near(followedRect_->height, rect->height);
  followedRect_ = rect;
  if (stands) return;
  parts_.window->move(*rect);
  lastCaretRect_ = rect;
}

void InputAdapter::startWatch() {
  // Also done for a watch that already runs: a window placed anew must not be judged by an older
  // look, nor count as held back.
  lastFinding_.reset();
  returnLooksLeft_ = 0;
  if (!watch_) {
    watch_ = parts_.watchTimers(watchInterval, whileAlive(&InputAdapter::watchFired));
  }
}

void InputAdapter::stopWatch() {
  // The member is emptied first, so an action that still arrives returns at once in watchFired().
  if (watch_) std::exchange(watch_, {})->cancel();
  lastFinding_.reset();
  returnLooksLeft_ = 0;
  followedRect_.reset();
}

// Clients do not say when the user clicks elsewhere or an application drops the
// marked text. A finding counts when two looks in a row agree.
void InputAdapter::watchFired() {
  if (!watch_) return;
  const auto client = client_;
  const bool isVisible = parts_.window->isVisible();
  // Held back means hidden with looks left. A hidden window without any is simply closed, and the
  // watch ends.
  const bool heldBack = returnLooksLeft_ >= 1 && !isVisible;
  if (!isActive() || !client || !(isComposing_ || isPredicting_) ||
      !(isVisible || (heldBack && isComposing_))) {
    return stopWatch();
  }

  std::optional<TextRange> marked;
  const auto finding = look(*client, &marked);
  // The new finding replaces the old one before the two are compared. Two looks with caretLeft
  // lead to act(), while caretLeft followed by clientSilent does not.
  const auto previous = std::exchange(lastFinding_, finding);
  if (finding) {
    if (finding == previous) {
      act(*finding, heldBack, *client);
    } else if (heldBack) {
      countDownReturnLooks();
    }
  } else if (!heldBack) {
    followCaret(*client, marked);
  } else if (!previous) {
    // The second look in a row without a finding. One alone only uses up a look, so the window
    // does not flicker back while the caret is passing through.
    isWindowHeldBack_ = false;
    placeWindow(*client, lastMarked_ ? lastMarked_->cursor : 0, marked);
  } else {
    countDownReturnLooks();
  }
}

std::optional<InputAdapter::WatchFinding> InputAdapter::look(
    TextClient& client, std::optional<TextRange>* markedRange) {
  if (client.isSecureInputActive()) return WatchFinding::secureInput;
  if (isComposing_) {
    const TextRange marked = client.markedRange();
    *markedRange = marked;
    // Some clients never report a marked range, so an empty one counts against the composition
    // only where `reportsMarkedRange_` is set.
    if (!reportsMarkedRange_ || (marked.location != notFound && marked.length != 0)) {
      if (isCompositionStale(client, marked, false)) return WatchFinding::caretLeft;
      return {};
    }
    // An unknown length means that the client gave no answer; any other empty range means that the
    // text is gone.
    return marked.length == notFound ? WatchFinding::clientSilent : WatchFinding::compositionGone;
  }
  // Without a selection to compare with, nothing can be said of the next words.
  if (!nextWordsSelection_ || nextWordsSelection_->location == notFound) return {};
  const TextRange selection = client.selectedRange();
  if (selection.location == notFound) return WatchFinding::clientSilent;
  if (selection == nextWordsSelection_) return {};
  return WatchFinding::nextWordsMoved;
}

void InputAdapter::act(WatchFinding finding, bool heldBack, TextClient& client) {
  switch (finding) {
    case WatchFinding::compositionGone:
      // The text is gone from the client, so the composition ends too, and there is no window to
      // wait for.
      endStaleComposition(client, true, false);
      return cancelPendingTap(tracker_.flags);
    case WatchFinding::nextWordsMoved:
      return closeNextWords(true);
    case WatchFinding::secureInput:
      reportPrivateBox();
      break;
    case WatchFinding::caretLeft:
    case WatchFinding::clientSilent:
      break;
  }
  // The window is already hidden, so the same finding again only shortens the wait.
  if (heldBack) return countDownReturnLooks();
  // look() reports caretLeft during a composition only, so no next words need closing then.
  if (finding != WatchFinding::caretLeft) closeNextWords(true);
  if (!isComposing_) return stopWatch();
  // The composition stays; the watch waits for the caret to come back.
  isWindowHeldBack_ = true;
  parts_.window->hide();
  // This is what makes the next look treat the window as held back. At zero the watch would stop
  // instead.
  returnLooksLeft_ = watchReturnLooks;
}

void InputAdapter::countDownReturnLooks() {
  // With 2 looks left, the second one in vain stops the watch. `isWindowHeldBack_` stays set, so
  // restoreWindow() does not bring the window back either.
  if (--returnLooksLeft_ == 0) stopWatch();
}

}  // namespace kolva
