#include <utility>

#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {
namespace {

using enum ModifierFlags;
using Kind = ModifierKeyChange::Kind;

}  // namespace

bool InputAdapter::handleFlagsChanged(const ModifierEvent& event,
                                      const std::shared_ptr<TextClient>& client) {
  bind(client);
  capsLockOn_ = contains(event.flags, capsLock);
  const auto change = KeyMap::modifierKeyChange(event.keyCode, event.flags, tracker_.flags);
  const bool isRelease = change && !change->isDown && change->kind != Kind::capsLock;
  if (!isRelease) autoPair_.reset();

  const bool capsChanged = tracker_.capsLockChanged(event.flags);
  if (change) {
    if (!isRelease) isWindowHeldBack_ = false;
    modifierChanged(*change, event, capsChanged, *client);
    restoreWindow(client.get());
  }
  tracker_.record(event.flags);
  return false;
}

void InputAdapter::modifierChanged(const ModifierKeyChange& change, const ModifierEvent& event,
                                   bool capsChanged, TextClient& client) {
  if (client.isSecureInputActive()) {
    dropVoice(client);
    reportPrivateBox();
    return;
  }
  if (endIfStale(client)) cancelPendingTap(event.flags);
  settleVoiceText(client);
  if (change.isDown || change.kind == Kind::capsLock) commitVoiceText(client);
  closeNextWordsIfSelectionMoved(client);

  // Shortcuts of the application: the engine sees neither Command nor what is
  // pressed with it.
  const bool isCapsLock = change.kind == Kind::capsLock;
  if (change.kind == Kind::command || (contains(event.flags, command) && !isCapsLock)) {
    if (change.kind == Kind::command) {
      if (change.isDown) keyPassedEngine_ = true;
    } else if (change.isDown) {
      tracker_.withheldDowns.insert(change.virtualKey);
    } else {
      tracker_.withheldDowns.erase(change.virtualKey);
    }
    voiceOtherKey();
    cancelPendingTap(event.flags);
    return;
  }

  if (!isCapsLock) return tapKeyChanged(change, event, client);
  if (!capsChanged) return;
  voiceOtherKey();
  sendModifierKey(VK::capital, event.flags, true, client);
}

void InputAdapter::tapKeyChanged(const ModifierKeyChange& change, const ModifierEvent& event,
                                 TextClient& client) {
  bool spoiled = false;
  if (change.isDown) {
    pendingTap_.reset();
    if (!intersects(tracker_.flags, shift | control | option)) {
      pendingTap_ = PendingTap{change.virtualKey, parts_.clock(), client.selectedRange()};
    }
  } else {
    if (tracker_.withheldDowns.erase(change.virtualKey) > 0) return;
    spoiled = releaseIsSpoiled(change.virtualKey, client);
  }

  if (parts_.voiceKeys) {
    parts_.voiceKeys->modifierKey(change.virtualKey, change.isDown,
                                  KeyMap::engineModifiers(event.flags), spoiled, parts_.clock(),
                                  voiceSend());
    updateVoiceTick();
  }
  sendModifierKey(change.virtualKey, event.flags, change.isDown, client);
}

void InputAdapter::sendModifierKey(uint32_t virtualKey, ModifierFlags flags, bool isDown,
                                   TextClient& client) {
  EngineKey key = engineKey(virtualKey, KeyMap::engineModifiers(flags), !isDown);
  key.expandSupported = isDown && parts_.window->supportsExpandedPanel();
  const auto output = send(key, client);
  if (output &&
      (output->status == EngineStatus::ok || output->status == EngineStatus::staleCandidate)) {
    apply(*output, client, false, true);
  }
}

// A modifier that was held for long, or with which the mouse selected text, was
// not tapped.
bool InputAdapter::releaseIsSpoiled(uint32_t virtualKey, TextClient& client) {
  if (!pendingTap_ || pendingTap_->virtualKey != virtualKey) return false;
  const PendingTap tap = *std::exchange(pendingTap_, {});
  bool spoiled = parts_.clock() - tap.startedAt > tapTimeLimit;
  if (!spoiled) {
    const TextRange selection = client.selectedRange();
    const bool known = tap.selection.location != notFound && selection.location != notFound;
    spoiled = known && selection != tap.selection;
  }
  if (spoiled) cancelPendingTap(tracker_.flags);
  return spoiled;
}

void InputAdapter::cancelPendingTap(ModifierFlags settledTo) {
  pendingTap_.reset();
  if (tracker_.hasModifierDown() && session_) {
    session_->processKey({.virtualKey = VK::noKey, .isKeyUp = true});
  }
  tracker_.settle(settledTo);
}

}  // namespace kolva
