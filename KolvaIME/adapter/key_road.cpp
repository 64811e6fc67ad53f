#include <utility>

#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {
namespace {

using enum ModifierFlags;

bool isDigit(uint32_t virtualKey) { return virtualKey >= '0' && virtualKey <= '9'; }

// Keys that act on next words while these are shown.
bool choosesNextWord(uint32_t virtualKey) {
  return isDigit(virtualKey) || virtualKey == VK::left || virtualKey == VK::up ||
         virtualKey == VK::right || virtualKey == VK::down || virtualKey == VK::space;
}

}  // namespace

bool InputAdapter::handleKeyDown(const KeyInput& key, const std::shared_ptr<TextClient>& client) {
  const auto pair = std::exchange(autoPair_, {});
  isWindowHeldBack_ = false;
  bind(client);
  capsLockOn_ = contains(key.flags, capsLock);

  const auto virtualKey = KeyMap::virtualKey(key.keyCode);
  bool eaten = false;
  if (const auto answer = guards(key, virtualKey, pair, *client)) {
    cancelPendingTap(key.flags);
    eaten = *answer;
  } else {
    pendingTap_.reset();
    eaten = passToEngine(key, *virtualKey, *client);
  }
  restoreWindow(client.get());
  return eaten;
}

std::optional<bool> InputAdapter::guards(const KeyInput& key, std::optional<uint32_t> virtualKey,
                                         const std::optional<AutoPairMark>& pair,
                                         TextClient& client) {
  if (client.isSecureInputActive()) {
    voiceUndoKey_.reset();
    withdrawFromSecureField(client);
    return false;
  }
  reportOpenBox();
  if (endIfStale(client)) cancelPendingTap(key.flags);
  closeNextWordsIfSelectionMoved(client);

  if (voiceUndoKey_ && key.isRepeat && virtualKey == voiceUndoKey_) return true;
  voiceUndoKey_.reset();
  settleVoiceText(client);
  if (const auto answer = settleShownVoiceText(key, virtualKey, client)) return answer;

  const bool withShortcutKey = intersects(key.flags, control | option | command);
  if (pair && virtualKey == VK::back && !withShortcutKey && deletePair(*pair, client)) return true;

  if (contains(key.flags, command) || !virtualKey) {
    voiceOtherKey();
    closeNextWords(true);
    endCompositionWithCommit(client, true, false);
    keyPassedEngine_ = true;
    return false;
  }

  if (parts_.voiceKeys) {
    const bool taken = parts_.voiceKeys->keyDown(*virtualKey, KeyMap::engineModifiers(key.flags),
                                                 key.isRepeat, parts_.clock(), voiceSend());
    updateVoiceTick();
    if (taken) return true;
  }
  return {};
}

// Escape and Back take recognised text back; every other key leaves it in the
// field, and Return does nothing else.
std::optional<bool> InputAdapter::settleShownVoiceText(const KeyInput& key,
                                                       std::optional<uint32_t> virtualKey,
                                                       TextClient& client) {
  if (!shownVoiceText_) return {};
  const bool plain = !intersects(key.flags, shift | control | option | command);
  if (plain && (virtualKey == VK::back || virtualKey == VK::escape)) {
    shownVoiceText_.reset();
    client.clearMarkedText();
    voiceUndoKey_ = virtualKey;
    return true;
  }
  commitVoiceText(client);
  if (plain && virtualKey == VK::returnKey) return true;
  return {};
}

bool InputAdapter::deletePair(const AutoPairMark& pair, TextClient& client) {
  if (isComposing_ || voicePoll_ || ContextReader::isTerminal(client)) return false;
  if (pair.client != ContextReader::identity(client)) return false;
  const TextRange caret = client.selectedRange();
  if (caret.location == notFound || caret.location < 1 || caret.length != 0) return false;
  const TextRange around{caret.location - 1, 2};
  if (client.text(around) != std::u16string{pair.open, pair.close}) return false;
  client.insertText({}, around);
  return true;
}

bool InputAdapter::passToEngine(const KeyInput& key, uint32_t virtualKey, TextClient& client) {
  const EngineModifiers modifiers = KeyMap::engineModifiers(key.flags);

  // A digit that is typed before the next words have come must not choose one.
  if (isAwaitingNextWords_ && !isPredicting_ && !isComposing_ && session_ &&
      (isDigit(virtualKey) || virtualKey == VK::escape)) {
    if (key.isRepeat) {
      session_->commitComposition();
    } else {
      session_->clearComposition();
    }
  }

  std::optional<ContextReader::Result> context;
  const ImeStatus status = lastImeStatus_.value_or(ImeStatus());
  if (!isComposing_ && !voicePoll_ && parts_.settings().readsContext &&
      startsTextInput(virtualKey, modifiers) && (status.chineseMode || status.englishWords)) {
    if (const auto session = ensureSession(&client)) context = sendContext(client, *session);
    if (parts_.settings().contextReadUnits <= 0) context.reset();
  }
  const CaretText caret = caretText(virtualKey, modifiers, context, client);
  isAwaitingNextWords_ = false;
  passNeutralKey(virtualKey, modifiers);

  // The system tells of no releases, and the engine counts on them: each fresh
  // press is preceded by one.
  if (!key.isRepeat) {
    const auto released = send(engineKey(virtualKey, modifiers, true), client);
    if (!released) return false;
    if (released->status == EngineStatus::ok) apply(*released, client, true, true);
  }

  EngineKey pressed = engineKey(virtualKey, modifiers, false);
  pressed.caret = caret;
  pressed.expandSupported = parts_.window->supportsExpandedPanel();
  const auto output = send(pressed, client);
  if (!output) return false;
  if (!output->eaten && choosesNextWord(virtualKey)) keyPassedEngine_ = false;

  if (output->status == EngineStatus::ok || output->status == EngineStatus::staleCandidate) {
    apply(*output, client, false, true);
    return output->eaten || output->result == EngineResult::toggleShape ||
           output->result == EngineResult::togglePunct;
  }
  if (output->eaten) return true;
  if (!isComposing_) return false;
  if (virtualKey == VK::escape) abandonComposition(client, true);
  return true;
}

// After keys that the engine did not see, it must not take the next one for the
// continuation of the last.
void InputAdapter::passNeutralKey(uint32_t virtualKey, EngineModifiers modifiers) {
  if (!keyPassedEngine_) return;
  if (isPredicting_ && (choosesNextWord(virtualKey) || virtualKey == VK::escape)) return;
  keyPassedEngine_ = false;
  if (isComposing_ || !session_) return;
  session_->processKey({VK::noKey, modifiers & EngineModifiers::capsLock});
}

EngineKey InputAdapter::engineKey(uint32_t virtualKey, EngineModifiers modifiers,
                                  bool isKeyUp) const {
  return {.virtualKey = virtualKey,
          .modifiers = modifiers,
          .isKeyUp = isKeyUp,
          .candidateWindowVisible = parts_.window->isVisible(),
          .visibleCandidateCount = parts_.window->displayedCandidateCount(),
          .wasComposing = isComposing_};
}

std::optional<KeyOutput> InputAdapter::send(const EngineKey& key, TextClient& client) {
  auto session = ensureSession(&client);
  if (!session) return {};
  KeyOutput output = session->processKey(key);
  if (output.status == EngineStatus::invalidSession) {
    session = renewSession(client);
    if (!session) return {};
    EngineKey fresh = key;
    fresh.candidateWindowVisible = false;
    fresh.visibleCandidateCount = 0;
    fresh.wasComposing = false;
    output = session->processKey(fresh);
  }
  if (output.voiceState != VoiceState::idle && !voicePoll_) startVoicePoll();
  return output;
}

}  // namespace kolva
