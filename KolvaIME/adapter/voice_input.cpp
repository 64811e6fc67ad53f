/*
 * Carries voice input from the hot key to text in the client. VoiceKeys sends its codes back
 * through voiceSend(), and sendVoiceKey() hands them to the engine as keys. While the engine
 * works, a repeating poll asks the session for the result, which is inserted at once or shown as
 * marked text. Marked voice text is kept in `shownVoiceText_` until it is committed, dropped by
 * the client or thrown away. A second timer, the tick, runs only while VoiceKeys needs it.
 */
#include <utility>

#include "KolvaIME/adapter/caret_locator.h"
#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

// Keys: the hot keys decide, and send their codes to the engine as keys.

VoiceKeys::Send InputAdapter::voiceSend() {
  // Captures a bare `this`. VoiceKeys calls it only during the call that it is passed to, so it
  // must not be stored.
  return [this](uint32_t voiceKeyCode) { return sendVoiceKey(voiceKeyCode); };
}

// Answers idle whenever the code did not get through: no client, a secure field, an inactive
// adapter, no session or a failed answer. The local copy keeps the client alive even if `client_`
// changes during the calls below.
VoiceState InputAdapter::sendVoiceKey(uint32_t voiceKeyCode) {
  const auto client = client_;
  if (!client || client->isSecureInputActive() || !isActive()) return VoiceState::idle;
  const auto session = ensureSession(client.get());
  if (!session) return VoiceState::idle;

  if (voiceKeyCode == VoiceKeyCode::press) {
    if (!isComposing_ && !voicePoll_) reportBoxForVoice(*client);
    // The anchor is the cursor inside the composition if there is one, else the selection. If the
    // client gives no rectangle, the last known caret serves, and then an empty one.
    auto anchor = isComposing_ && lastMarked_
                      ? CaretLocator::rect(*client, client->markedRange(), lastMarked_->cursor)
                      : CaretLocator::rectAtSelection(*client);
    if (!anchor) anchor = lastCaretRect_;
    session->setVoiceAnchor(anchor.value_or(Rect()), client->windowLevel());
  }

  const auto modifiers = capsLockOn_ ? EngineModifiers::capsLock : EngineModifiers::none;
  const auto output = send(engineKey(voiceKeyCode, modifiers, false), *client);
  if (!output || output->status != EngineStatus::ok) return VoiceState::idle;
  apply(*output, *client, false, true);
  // Done after apply(), so that it closes next words in the state which the answer has left.
  if (output->voiceState != VoiceState::idle) closeNextWords(true);
  return output->voiceState;
}

void InputAdapter::reportBoxForVoice(TextClient& client) {
  reportOpenBox();
  const AdapterSettings settings = parts_.settings();
  // The context is read only when the settings allow it and a voice plugin is there to use it.
  if (settings.voicePluginChosen && settings.readsContext && session_) {
    sendContext(client, *session_);
  }
}

void InputAdapter::voiceOtherKey() {
  if (!parts_.voiceKeys) return;
  parts_.voiceKeys->otherKey(parts_.clock(), voiceSend());
  // The other key may have changed what VoiceKeys waits for, so the timer is started or stopped to
  // match.
  updateVoiceTick();
}

void InputAdapter::updateVoiceTick() {
  if (!parts_.voiceKeys || !parts_.voiceKeys->needsTicks()) return stopVoiceTick();
  // A running timer is kept. Starting it anew at every key would put its next tick off again and
  // again.
  if (!voiceTick_) {
    voiceTick_ = parts_.voiceTimers(voiceTickInterval, whileAlive(&InputAdapter::voiceTickFired));
  }
}

void InputAdapter::stopVoiceTick() {
  // The member is emptied before cancel() runs. Letting go of the pointer alone would leave the
  // timer repeating.
  if (voiceTick_) std::exchange(voiceTick_, {})->cancel();
}

void InputAdapter::voiceTickFired() {
  // An action that comes after the timer was stopped finds the member empty and does nothing.
  if (!voiceTick_ || !parts_.voiceKeys) return;
  const auto client = client_;
  if (!isActive() || !client) {
    parts_.voiceKeys->focusLost();
    return stopVoiceTick();
  }
  if (client->isSecureInputActive()) {
    dropVoice(*client);
    return reportPrivateBox();
  }
  // The present state of the modifiers is asked for where a source is given. Otherwise the flags
  // last seen in events must do.
  const ModifierFlags flags = parts_.modifierState ? parts_.modifierState() : tracker_.flags;
  const auto held = [=](uint32_t virtualKey) { return KeyMap::isModifierDown(virtualKey, flags); };
  parts_.voiceKeys->tick(parts_.clock(), held, voiceSend());
  updateVoiceTick();
}

// Recognition: polled until its text has come.

void InputAdapter::startVoicePoll() {
  // Remembered so that the poll can tell when another client has taken over; the text must not
  // land there.
  voiceClient_ = client_;
  voicePoll_ = parts_.voiceTimers(voicePollInterval, whileAlive(&InputAdapter::voicePollFired));
}

void InputAdapter::voicePollFired() {
  if (!voicePoll_) return;
  const auto client = client_;
  if (!isActive() || !client || !voiceClient_ || !isSameClient(*voiceClient_, *client) ||
      !session_) {
    return stopVoicePoll();
  }
  const bool isSecure = client->isSecureInputActive();
  // Taken even when the field is secure, and then dropped unread, so that the recognised text is
  // not shown in such a field.
  const VoiceStatus status = session_->takeVoiceStatus();
  if (isSecure) {
    stopVoicePoll();
    return reportPrivateBox();
  }
  switch (status.state) {
    case VoiceState::listening:
    case VoiceState::recognizing:
      return;
    case VoiceState::idle:
      return dropVoicePoll();
    case VoiceState::done:
    case VoiceState::doneCommit:
      // The engine has finished by itself, so the poll is dropped without cancelVoice(). An empty
      // text changes nothing in the client.
      dropVoicePoll();
      if (!status.text.empty()) {
        showVoiceText(status.text, status.state == VoiceState::doneCommit, *client);
      }
  }
}

// Ends the polling only. stopVoicePoll() also tells the session to cancel, and does so only if a
// poll was running.
void InputAdapter::dropVoicePoll() {
  if (voicePoll_) std::exchange(voicePoll_, {})->cancel();
  voiceClient_.reset();
}

void InputAdapter::stopVoicePoll() {
  if (!voicePoll_) return;
  dropVoicePoll();
  if (session_) session_->cancelVoice();
}

// The recognised text: marked in the field until a key settles what becomes of it.

void InputAdapter::showVoiceText(const std::u16string& text, bool commit, TextClient& client) {
  // Next words, the composition and earlier voice text are settled first, because new marked text
  // would take their place in the field.
  closeNextWords(true);
  endCompositionWithCommit(client, true, true);
  commitVoiceText(client);
  closeWindow();
  if (!commit) {
    const auto length = static_cast<int>(text.size());
    // One plain segment over the whole text, with the cursor at its end: for 5 UTF-16 units, the
    // range 0 to 5 and cursor 5.
    client.setMarkedText({text, {{{0, length}, MarkedText::Style::plain}}, length},
                         textRangeNotFound);
    const TextRange marked = client.markedRange();
    // Read back because a client may take marked text without showing it. Then the text is
    // inserted outright below.
    if (marked.isReal() && marked.length > 0) {
      shownVoiceText_ = text;
      voiceTextSelection_ = client.selectedRange();
      return;
    }
    client.clearMarkedText();  // this client shows none
  }
  client.insertText(text, textRangeNotFound);
}

void InputAdapter::settleVoiceText(TextClient& client) {
  if (!shownVoiceText_) return;
  const TextRange marked = client.markedRange();
  // No answer from the client proves nothing, so the text is kept for a later call.
  if (marked.length == notFound) return;
  if (marked.location == notFound || marked.length == 0) {
    shownVoiceText_.reset();  // the client dropped it
    return;
  }
  const TextRange selection = client.selectedRange();
  if (selection.location == notFound || selection == voiceTextSelection_) return;
  // Both ends count as inside. For marked text at 10 with length 4, a caret from 10 to 14 leaves
  // it marked, and one at 15 commits it.
  const bool caretStayed = selection.location >= marked.location &&
                           selection.location <= marked.location + marked.length;
  if (!caretStayed) commitVoiceText(client);
}

void InputAdapter::commitVoiceText(TextClient& client) {
  // Taken out of the member before the client is called, so the same text cannot be inserted
  // twice.
  const auto text = std::exchange(shownVoiceText_, {});
  if (!text) return;
  if (client.isSecureInputActive()) {
    client.clearMarkedText();
  } else {
    client.insertText(*text, textRangeNotFound);
  }
}

void InputAdapter::dropVoice(TextClient& client) {
  if (parts_.voiceKeys) parts_.voiceKeys->focusLost();
  stopVoiceTick();
  // Must come before stopVoicePoll(), which empties `voicePoll_`. In a secure field the pending
  // result is taken and thrown away.
  if (voicePoll_ && session_ && client.isSecureInputActive()) session_->takeVoiceStatus();
  stopVoicePoll();
  if (std::exchange(shownVoiceText_, {})) client.clearMarkedText();
}

// Unlike dropVoice(), this keeps the shown text by committing it to the given client. With null
// the text is only forgotten, and no client is called.
void InputAdapter::endVoice(TextClient* keepingTextIn) {
  if (parts_.voiceKeys) parts_.voiceKeys->focusLost();
  stopVoiceTick();
  stopVoicePoll();
  if (keepingTextIn) {
    // Settling first notices text that the client has dropped. Without it, commitVoiceText() would
    // insert that text again.
    settleVoiceText(*keepingTextIn);
    commitVoiceText(*keepingTextIn);
  }
  shownVoiceText_.reset();
}

}  // namespace kolva
