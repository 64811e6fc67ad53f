/*
 * Forwards typed calls of an input adapter to the raw bridge session and turns what comes back
 * into application values. Enums and modifiers go over as plain numbers, and the answers return
 * through keyOutput or statusOutput, which also settle codes the application does not know. The
 * only state kept here is the candidate callback. The raw session gets a weak way back to this
 * object, so the object has to be owned by a shared_ptr for candidate news to arrive.
 */
#include "KolvaIME/engine/bridge_backed_session.h"

#include <algorithm>

#include "KolvaIME/engine/bridge_values.h"
#include "platform/encodings.h"

namespace kolva {

// Stores the callback here and gives the raw session only a forwarder. An empty callback also
// removes the forwarder, so the raw session then has nothing to call.
void BridgeBackedSession::setCandidatesDidChange(std::function<void()> callback) {
  candidatesDidChange_ = std::move(callback);
  if (!candidatesDidChange_) return raw_->setCandidatesDidChange({});
  // A strong capture would make a cycle, since this object owns raw_ and raw_ owns the forwarder.
  // Without a shared_ptr owner the weak pointer is empty and the forwarder does nothing.
  raw_->setCandidatesDidChange([weak = weak_from_this()] {
    const auto self = weak.lock();
    if (!self || !self->candidatesDidChange_) return;
    const auto current = self->candidatesDidChange_;  // it may replace itself
    current();
  });
}

// The namespace has to be written out in kolva::raw, because the member raw() hides the function
// that turns modifiers into a number.
KeyOutput BridgeBackedSession::processKey(const EngineKey& key) {
  return keyOutput(raw_->processKeyCode(key.virtualKey, kolva::raw(key.modifiers), key.isKeyUp,
                                        key.candidateWindowVisible, key.visibleCandidateCount,
                                        key.wasComposing, bridged(key.caret), key.expandSupported));
}

// The revision goes along with the index because an index means something only within one list of
// candidates. KeyOutput brings the number back as candidateRevision.
KeyOutput BridgeBackedSession::selectCandidate(int index, uint64_t revision) {
  return keyOutput(raw_->selectCandidateAtIndex(index, revision));
}

KeyOutput BridgeBackedSession::selectGlobalCandidate(int index, uint64_t revision) {
  return keyOutput(raw_->selectGlobalCandidateAtIndex(index, revision));
}

// A negative count goes over as 0: -1 becomes 0, while 6 stays 6.
KeyOutput BridgeBackedSession::expandedPanel(ExpandedPanelAction action,
                                             bool candidateWindowVisible, int visibleCandidateCount,
                                             bool expandSupported) {
  return keyOutput(raw_->expandedPanelAction(static_cast<uint32_t>(action), candidateWindowVisible,
                                             std::max(visibleCandidateCount, 0), expandSupported));
}

KeyOutput BridgeBackedSession::commitComposition() { return keyOutput(raw_->commitComposition()); }
KeyOutput BridgeBackedSession::clearComposition() { return keyOutput(raw_->clearComposition()); }
KeyOutput BridgeBackedSession::focusIn() { return keyOutput(raw_->focusIn()); }
KeyOutput BridgeBackedSession::focusOut() { return keyOutput(raw_->focusOut()); }
KeyOutput BridgeBackedSession::refreshCandidates() { return keyOutput(raw_->refreshCandidates()); }
KeyOutput BridgeBackedSession::setChineseMode(bool chinese) {
  return keyOutput(raw_->setChineseMode(chinese));
}

StatusOutput BridgeBackedSession::status() { return statusOutput(raw_->status()); }
StatusOutput BridgeBackedSession::toggleChinese() { return statusOutput(raw_->toggleChinese()); }
StatusOutput BridgeBackedSession::toggleFullShape() {
  return statusOutput(raw_->toggleFullShape());
}
StatusOutput BridgeBackedSession::togglePunctuation() {
  return statusOutput(raw_->togglePunctuation());
}
// The enum's own number is what the bridge receives, so renumbering InputMode would ask the engine
// for another mode. The same holds for PinyinStyle below.
StatusOutput BridgeBackedSession::switchInputMode(InputMode mode) {
  return statusOutput(raw_->switchInputMode(static_cast<int>(mode)));
}
StatusOutput BridgeBackedSession::setPinyinStyle(PinyinStyle style) {
  return statusOutput(raw_->setPinyinStyle(static_cast<int>(style)));
}
StatusOutput BridgeBackedSession::setEnglishWords(bool offered) {
  return statusOutput(raw_->setEnglishWords(offered));
}
StatusOutput BridgeBackedSession::syncCapsLock(bool on) {
  return statusOutput(raw_->syncCapsLock(on));
}

bool BridgeBackedSession::setContext(const std::u16string& text, bool textRead, bool newInputBox) {
  return raw_->setContext(text, textRead, newInputBox);
}
bool BridgeBackedSession::setInputTarget(const std::string& app, const std::string& windowTitle) {
  return raw_->setInputTargetApp(app, windowTitle);
}
bool BridgeBackedSession::setPrivateInput(bool isPrivate) {
  return raw_->setPrivateInput(isPrivate);
}
bool BridgeBackedSession::setPluginsAllowed(bool allowed) {
  return raw_->setPluginsAllowed(allowed);
}

// An unknown state becomes idle, but its text is still handed on.
VoiceStatus BridgeBackedSession::takeVoiceStatus() {
  const kvb::KVBVoiceStatus status = raw_->takeVoiceStatus();
  return {voiceState(status.state).value_or(VoiceState::idle),
          platform::utf8_to_utf16(status.text)};
}

void BridgeBackedSession::setVoiceAnchor(const Rect& r, int clientWindowLevel) {
  raw_->setVoiceAnchor(r.x, r.y, r.width, r.height, clientWindowLevel);
}

}  // namespace kolva
