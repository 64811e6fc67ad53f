/*
 * Stands between code that knows only BridgeSession and one raw session of the engine. Calls go
 * down through raw_, and news about candidates comes up through the stored callback. ServiceHost
 * creates these objects with make_shared, which the weak link for that callback relies on.
 */
#pragma once

// The engine session behind an input adapter: passes each call through the bridge
// and copies the answer into plain values.

#include <memory>

#include "KolvaIME/adapter/bridge_session.h"
#include "bridge/kvb_session.h"

namespace kolva {

class BridgeBackedSession : public BridgeSession,
                            public std::enable_shared_from_this<BridgeBackedSession> {
 public:
  // The pointer must not be null, as the methods dereference it without a check. ServiceHost tests
  // it before it builds the wrapper.
  explicit BridgeBackedSession(std::shared_ptr<kvb::KVBSession> raw) : raw_(std::move(raw)) {}

  // For callers that need the bridge's own types. The reference does not keep the session alive,
  // so it must not outlast its owners.
  kvb::KVBSession& raw() const { return *raw_; }

  uint32_t sessionID() const override { return raw_->sessionID(); }
  const std::function<void()>& candidatesDidChange() const override { return candidatesDidChange_; }
  void setCandidatesDidChange(std::function<void()> callback) override;

  KeyOutput processKey(const EngineKey& key) override;
  KeyOutput selectCandidate(int index, uint64_t revision) override;
  KeyOutput selectGlobalCandidate(int index, uint64_t revision) override;
  KeyOutput expandedPanel(ExpandedPanelAction action, bool candidateWindowVisible,
                          int visibleCandidateCount, bool expandSupported) override;
  KeyOutput commitComposition() override;
  KeyOutput clearComposition() override;
  KeyOutput focusIn() override;
  KeyOutput focusOut() override;
  KeyOutput refreshCandidates() override;
  KeyOutput setChineseMode(bool chinese) override;

  StatusOutput status() override;
  StatusOutput toggleChinese() override;
  StatusOutput toggleFullShape() override;
  StatusOutput togglePunctuation() override;
  StatusOutput switchInputMode(InputMode mode) override;
  StatusOutput setPinyinStyle(PinyinStyle style) override;
  StatusOutput setEnglishWords(bool offered) override;
  StatusOutput syncCapsLock(bool on) override;

  bool setContext(const std::u16string& text, bool textRead, bool newInputBox) override;
  bool setInputTarget(const std::string& app, const std::string& windowTitle) override;
  bool setPrivateInput(bool isPrivate) override;
  bool setPluginsAllowed(bool allowed) override;

  VoiceStatus takeVoiceStatus() override;
  void cancelVoice() override { raw_->cancelVoice(); }
  void setVoiceAnchor(const Rect& caretRect, int clientWindowLevel) override;
  // Only passes the end on. raw_ stays set, so raw() still refers to an object afterwards.
  void end() override { raw_->end(); }

 private:
  // Fixed for life: another raw session needs another wrapper.
  const std::shared_ptr<kvb::KVBSession> raw_;
  // Empty when nobody listens. The forwarder looks here at the time of each call, so a replacement
  // takes effect without stale copies.
  std::function<void()> candidatesDidChange_;
};

}  // namespace kolva
