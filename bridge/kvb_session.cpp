#include "bridge/kvb_session.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "bridge/guarded.h"
#include "bridge/key_result_decoder.h"
#include "platform/encodings.h"
#include "platform/main_queue.h"
#include "service/core.h"

namespace kvb {

using mivora::ExpandedPanelAction;
using mivora::InputMode;
using mivora::PinyinStyle;
using mivora::ProcessKeyResult;
using mivora::ProcessResult;
using mivora::SessionManager;
using mivora::VoiceRequest;

namespace {

constexpr uint32_t kMaxVisibleCandidates = 10;
constexpr size_t kMaxContextUnits = 1024;

mivora::CaretText caret_text_from(const KVBCaretText& text) {
  const bool readable = text.flags & 1;
  const bool before_only = text.flags == 2;
  return {readable, readable || before_only ? text.before : 0, readable ? text.after : 0,
          before_only};
}

// Keys that changed a mode, whose release the client must not see either.
bool changes_mode(ProcessResult result) {
  return result >= ProcessResult::switch_input_mode && result <= ProcessResult::cycle_input_style;
}

void pass_voice_request(VoiceRequest request, uint32_t session, kolva::mac::VoiceHooks* voice) {
  switch (request) {
    case VoiceRequest::none:
      break;
    case VoiceRequest::toggle:
      return voice->toggle(session);
    case VoiceRequest::finish:
      return voice->finish(session);
    case VoiceRequest::cancel:
      return voice->cancel(session);
  }
}

std::u16string_view last_units(std::u16string_view text) {
  if (text.size() <= kMaxContextUnits) return text;
  text.remove_prefix(text.size() - kMaxContextUnits);
  const bool half_character = text[0] >= 0xDC00 && text[0] <= 0xDFFF;
  return text.substr(half_character ? 1 : 0);
}

}  // namespace

KVBSession::KVBSession(std::shared_ptr<Core> core, uint32_t sessionID)
    : core_(std::move(core)), sessionID_(sessionID) {}

KVBSession::~KVBSession() { end(); }

bool KVBSession::isEnded() const { return ended_ || !core_ || !core_->session_alive(sessionID_); }

void KVBSession::end() {
  if (std::exchange(ended_, true)) return;
  candidatesDidChange_ = nullptr;
  if (!core_) return;
  guarded("end session", false, [&] {
    core_->end_session(sessionID_);
    return true;
  });
}

void KVBSession::setCandidatesDidChange(std::function<void()> callback) {
  candidatesDidChange_ = std::move(callback);
  if (core_) core_->set_session_notifies(sessionID_, candidatesDidChange_ && !isEnded());
}

void KVBSession::deliverCandidatesChanged() {
  if (isEnded()) return;
  if (callDepth_ > 0) {
    kolva::platform::main_queue().post([session = weak_from_this()] {
      if (const auto self = session.lock()) self->deliverCandidatesChanged();
    });
    return;
  }
  // A copy: the callback may end this session or set another one.
  if (const auto callback = candidatesDidChange_) callback();
}

// Runs one call on the engine; `failed` is the answer when it throws.
template <typename Result, typename Call>
Result KVBSession::calling(const char* name, Result failed, const Call& call) {
  struct Depth {
    explicit Depth(int32_t& depth) : depth(depth) { ++depth; }
    ~Depth() { --depth; }
    int32_t& depth;
  } const depth(callDepth_);
  return guarded(name, std::move(failed), [&] { return call(core_->sessions()); });
}

template <typename Call>
KVBKeyResult KVBSession::keyResult(const Call& call) {
  if (isEnded()) return failed_key_result(KVBStatusInvalidSession);
  return calling("session call", failed_key_result(KVBStatusFailed), [&](SessionManager& sessions) {
    KVBKeyResult result = decode_process_key_result(call(sessions), false, false);
    attachExpandedPanel(&result);
    return result;
  });
}

template <typename Call>
KVBStatusResult KVBSession::statusResult(const Call& call) {
  if (isEnded()) return failed_status_result(KVBStatusInvalidSession);
  return calling("session call", failed_status_result(KVBStatusFailed),
                 [&](SessionManager& sessions) { return status_result_from(call(sessions)); });
}

void KVBSession::attachExpandedPanel(KVBKeyResult* result) {
  mivora::ExpandedCandidateView view;
  if (core_->sessions().expanded_candidate_view(sessionID_, &view)) {
    result->expandedPanel = decode_expanded_view(view);
  }
}

kolva::mac::VoiceHooks* KVBSession::voiceInput() const {
  return isEnded() ? nullptr : core_->voice();
}

// Keys and choices

KVBKeyResult KVBSession::processKeyCode(uint32_t keyCode, uint32_t modifiers, bool isKeyUp,
                                        bool candidateWindowVisible, uint32_t visibleCandidateCount,
                                        bool wasComposing, const KVBCaretText& caretText,
                                        bool expandedPanelSupported) {
  if (isEnded()) return failed_key_result(KVBStatusInvalidSession);
  const auto press = [&](SessionManager& sessions) {
    KVBKeyResult out;
    if (keyCode == mivora::kVkCapsLock && isKeyUp) {
      const KVBStatusResult status = status_result_from(sessions.get_ime_status(sessionID_));
      out.status = status.status;
      out.imeStatus = status.imeStatus;
      out.eaten = out.keyUpHandled = true;
      attachExpandedPanel(&out);
      return out;
    }
    const uint32_t visible =
        candidateWindowVisible ? std::clamp(visibleCandidateCount, 1u, kMaxVisibleCandidates) : 0;
    const ProcessKeyResult answer = sessions.process_key(
        sessionID_, {keyCode, modifiers & 0xF, isKeyUp}, visible, caret_text_from(caretText),
        expandedPanelSupported, candidateWindowVisible);
    out = decode_process_key_result(answer, changes_mode(answer.result) || answer.eaten,
                                    wasComposing);
    // Caps Lock changes a mode, whatever the composition makes of it.
    if (out.status == KVBStatusOK && answer.result == ProcessResult::rejected && out.composing &&
        keyCode != mivora::kVkCapsLock) {
      out.status = KVBStatusFailed;
      out.keyUpHandled = false;
    }
    if (kolva::mac::VoiceHooks* voice = voiceInput()) {
      pass_voice_request(answer.voice_request, sessionID_, voice);
      out.voiceState = voice->state(sessionID_);
    }
    if (keyCode == mivora::kVkCapsLock) out.eaten = true;
    attachExpandedPanel(&out);
    return out;
  };
  return calling("session call", failed_key_result(KVBStatusFailed), press);
}

KVBKeyResult KVBSession::selectCandidateAtIndex(int32_t index, uint64_t revision) {
  return keyResult([&](SessionManager& sessions) {
    return sessions.select_candidate(sessionID_, index, revision, false);
  });
}

KVBKeyResult KVBSession::selectGlobalCandidateAtIndex(int64_t index, uint64_t revision) {
  const auto clamped =
      static_cast<int32_t>(std::clamp<int64_t>(index, -1, std::numeric_limits<int32_t>::max()));
  return keyResult([&](SessionManager& sessions) {
    return sessions.select_candidate(sessionID_, clamped, revision, true);
  });
}

KVBKeyResult KVBSession::expandedPanelAction(uint32_t action, bool candidateWindowVisible,
                                             uint32_t visibleCandidateCount,
                                             bool expandedPanelSupported) {
  const uint32_t visible =
      candidateWindowVisible ? std::min(visibleCandidateCount, kMaxVisibleCandidates) : 0;
  return keyResult([&](SessionManager& sessions) {
    return sessions.expanded_panel_action(sessionID_, static_cast<ExpandedPanelAction>(action),
                                          visible, expandedPanelSupported);
  });
}

KVBKeyResult KVBSession::commitComposition() {
  return keyResult([&](SessionManager& s) { return s.commit_composition(sessionID_); });
}

KVBKeyResult KVBSession::clearComposition() {
  return keyResult([&](SessionManager& s) { return s.clear_composition(sessionID_); });
}

KVBKeyResult KVBSession::focusIn() {
  return keyResult([&](SessionManager& s) {
    if (kolva::mac::VoiceHooks* voice = voiceInput()) voice->focus_in(sessionID_);
    return s.focus_in(sessionID_);
  });
}

KVBKeyResult KVBSession::focusOut() {
  return keyResult([&](SessionManager& s) {
    if (kolva::mac::VoiceHooks* voice = voiceInput()) voice->focus_out(sessionID_);
    return s.focus_out(sessionID_);
  });
}

KVBKeyResult KVBSession::refreshCandidates() {
  return keyResult([&](SessionManager& s) { return s.refresh_candidates(sessionID_); });
}

// Modes

KVBKeyResult KVBSession::setChineseMode(bool on) {
  return keyResult([&](SessionManager& s) { return s.set_chinese_mode(sessionID_, on); });
}

KVBStatusResult KVBSession::status() {
  return statusResult([&](SessionManager& s) { return s.get_ime_status(sessionID_); });
}

KVBStatusResult KVBSession::toggleChinese() {
  return statusResult([&](SessionManager& s) { return s.toggle_chinese(sessionID_); });
}

KVBStatusResult KVBSession::toggleFullShape() {
  return statusResult([&](SessionManager& s) { return s.toggle_shape(sessionID_); });
}

KVBStatusResult KVBSession::togglePunctuation() {
  return statusResult([&](SessionManager& s) { return s.toggle_punct(sessionID_); });
}

KVBStatusResult KVBSession::switchInputMode(int32_t mode) {
  const auto known = mode == 1 ? InputMode::wubi : InputMode::pinyin;
  return statusResult([&](SessionManager& s) { return s.switch_input_mode(sessionID_, known); });
}

KVBStatusResult KVBSession::setPinyinStyle(int32_t style) {
  const auto known = style == 2 ? PinyinStyle::shuangpin : PinyinStyle::full;
  return statusResult([&](SessionManager& s) { return s.set_pinyin_style(sessionID_, known); });
}

KVBStatusResult KVBSession::setEnglishWords(bool on) {
  return statusResult([&](SessionManager& s) { return s.set_english_style(sessionID_, on); });
}

KVBStatusResult KVBSession::syncCapsLock(bool on) {
  return statusResult([&](SessionManager& s) { return s.sync_caps_lock(sessionID_, on); });
}

// The text field

bool KVBSession::setContext(std::u16string_view textBeforeCaret, bool textRead, bool newInputBox) {
  if (isEnded()) return false;
  if (!textRead && !newInputBox) return true;
  return calling("setContext", false, [&](SessionManager& sessions) {
    std::string text;
    if (textRead) text = kolva::platform::utf16_to_utf8(last_units(textBeforeCaret));
    const uint32_t flags = (textRead ? SessionManager::kTextRead : 0u) |
                           (newInputBox ? SessionManager::kNewInputBox : 0u);
    return sessions.set_context(sessionID_, text, flags);
  });
}

bool KVBSession::setPrivateInput(bool on) {
  if (isEnded()) return false;
  return calling("setPrivateInput", false, [&](SessionManager& sessions) {
    const uint32_t flags = on ? SessionManager::kPrivateField | SessionManager::kTextRead
                              : uint32_t{SessionManager::kNewInputBox};
    return sessions.set_context(sessionID_, "", flags);
  });
}

bool KVBSession::setInputTargetApp(const std::string& app, const std::string& windowTitle) {
  if (isEnded()) return false;
  return calling("setInputTarget", false, [&](SessionManager& sessions) {
    return sessions.set_input_target(sessionID_, app, windowTitle);
  });
}

bool KVBSession::setPluginsAllowed(bool allowed) {
  if (isEnded()) return false;
  return calling("setPluginsAllowed", false, [&](SessionManager& sessions) {
    return sessions.set_plugins_allowed(sessionID_, allowed);
  });
}

// Voice

KVBVoiceStatus KVBSession::takeVoiceStatus() {
  VoiceFeature* voice = isEnded() ? nullptr : core_->voice();
  if (!voice) return {};
  return calling("takeVoiceStatus", KVBVoiceStatus{}, [&](SessionManager&) {
    KVBVoiceStatus status;
    status.state = voice->take_status(sessionID_, &status.text);
    return status;
  });
}

void KVBSession::cancelVoice() {
  kolva::mac::VoiceHooks* voice = voiceInput();
  if (!voice) return;
  calling("cancelVoice", false, [&](SessionManager&) {
    voice->cancel(sessionID_);
    return true;
  });
}

void KVBSession::setVoiceAnchor(double x, double y, double width, double height,
                                int64_t clientWindowLevel) {
  VoiceFeature* voice = isEnded() ? nullptr : core_->voice();
  if (!voice) return;
  using Level = std::numeric_limits<int32_t>;
  const auto level =
      static_cast<int32_t>(std::clamp<int64_t>(clientWindowLevel, Level::min(), Level::max()));
  calling("setVoiceAnchor", false, [&](SessionManager&) {
    voice->set_anchor(x, y, width, height, level);
    return true;
  });
}

}  // namespace kvb
