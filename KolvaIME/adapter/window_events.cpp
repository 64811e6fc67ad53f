/*
 * Handles what reaches the adapter without a key: clicks and paging in the candidate window,
 * candidates found in the background and changed settings. The window's events first get their
 * client from clientForWindowEvent(), where null means stop. The session's answer then goes to
 * apply() if it is usable, and a click or panel action renews a session that has become invalid.
 * The two background handlers make their own checks and ask for the candidates again.
 */
#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {
namespace {

// An answer about a stale candidate is applied like a good one, so the window takes on what the
// session reports instead of keeping the old list.
bool isCurrent(const KeyOutput& output) {
  return output.status == EngineStatus::ok || output.status == EngineStatus::staleCandidate;
}

}  // namespace

// None where the event must not reach the engine.
std::shared_ptr<TextClient> InputAdapter::clientForWindowEvent() {
  // Reset for any window event, even one that is then refused.
  autoPair_.reset();
  const auto client = client_;
  // endIfStale() comes last because it can end the composition. Callers must therefore read
  // `isComposing_` after this method, not before.
  if (!client || client->isSecureInputActive() || endIfStale(*client)) return nullptr;
  return client;
}

void InputAdapter::candidateClicked(int index) {
  const auto client = clientForWindowEvent();
  if (!client || !session_ || closeNextWordsIfSelectionMoved(*client)) return;
  // Read before the session and apply() are called, so that it tells of the list that was clicked.
  const bool isNextWord = isPredicting_;
  // The revision tells the session which list the index belongs to, as it may have newer
  // candidates by now.
  const KeyOutput output = session_->selectCandidate(index, shownRevision_);
  if (isCurrent(output)) {
    apply(output, *client, false, isNextWord);
  } else if (output.status == EngineStatus::invalidSession) {
    renewSession(*client);
  }
}

void InputAdapter::globalCandidateClicked(int index) {
  const auto client = clientForWindowEvent();
  // Works on a composition only; next words are chosen through candidateClicked().
  if (!client || !session_ || !isComposing_ || isPredicting_) return;
  const KeyOutput output = session_->selectGlobalCandidate(index, shownRevision_);
  if (isCurrent(output)) {
    apply(output, *client, false, false);
  } else if (output.status == EngineStatus::invalidSession) {
    renewSession(*client);
  }
}

void InputAdapter::expandedPanelAction(ExpandedPanelAction action) {
  const auto client = clientForWindowEvent();
  if (!client || !session_ || !isComposing_) return;
  const CandidateWindow& window = *parts_.window;
  const KeyOutput output = session_->expandedPanel(
      action, window.isVisible(), window.displayedCandidateCount(), window.supportsExpandedPanel());
  // Only ok is applied here. A stale candidate means nothing for a panel action.
  if (output.status == EngineStatus::ok) {
    apply(output, *client, false, true);
  } else if (output.status == EngineStatus::invalidSession) {
    renewSession(*client);
  }
}

void InputAdapter::pageRequested(CandidatePageDirection direction) {
  const auto client = clientForWindowEvent();
  if (!client) return;
  // Paging travels as an ordinary key through send(), which is why no session is checked here. An
  // empty result leaves the window as it is.
  EngineKey key = engineKey(direction == CandidatePageDirection::next ? VK::next : VK::prior,
                            EngineModifiers::none, false);
  key.expandSupported = parts_.window->supportsExpandedPanel();
  const auto output = send(key, *client);
  if (output && isCurrent(*output)) apply(*output, *client, false, true);
}

// Work in the background has brought other candidates.
void InputAdapter::candidatesDidChange() {
  const auto client = client_;
  if (!isActive() || !client || client->isSecureInputActive() || !session_) return;
  // With nothing shown and nothing awaited, a late result has no place to go.
  if (!isComposing_ && !isPredicting_ && !isAwaitingNextWords_) return;
  if (endIfStale(*client) || closeNextWordsIfSelectionMoved(*client)) return;

  const KeyOutput output = session_->refreshCandidates();
  if (output.status == EngineStatus::ok) {
    // A failed refresh gives up a composition, but leaves next words alone.
    apply(output, *client, false, true);
  } else if (output.status == EngineStatus::processFailed && isComposing_) {
    abandonComposition(*client, true);
  }
}

void InputAdapter::settingsDidChange() {
  const auto client = client_;
  if (!isPredicting_ || isComposing_ || !isActive() || !client || client->isSecureInputActive() ||
      !session_ || closeNextWordsIfSelectionMoved(*client)) {
    return;
  }
  const KeyOutput output = session_->refreshCandidates();
  // The next words stay only if the session still predicts and the new settings still show them.
  // Every other answer, failures included, closes them.
  if (output.status == EngineStatus::ok && output.predicting && parts_.settings().showsNextWords) {
    apply(output, *client, false, true);
  } else {
    closeNextWords(true);
  }
}

}  // namespace kolva
