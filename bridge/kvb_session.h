#pragma once

// One text field that the user types into. Made by KVBService. Main thread only.
//
// After the service has stopped, or its data folder has moved, every call answers
// KVBStatusInvalidSession, and the application asks for a new session.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "bridge/kvb_values.h"
#include "bridge/kvb_voice.h"

namespace kvb {

class Core;

class KVBSession : public std::enable_shared_from_this<KVBSession> {
 public:
  KVBSession(std::shared_ptr<Core> core, uint32_t sessionID);
  ~KVBSession();  // ends it
  KVBSession(const KVBSession&) = delete;
  KVBSession& operator=(const KVBSession&) = delete;

  uint32_t sessionID() const { return sessionID_; }
  bool isEnded() const;

  // Told, never inside another call, that background work changed the candidates:
  // `refreshCandidates` shows them.
  void setCandidatesDidChange(std::function<void()> callback);

  KVBKeyResult processKeyCode(uint32_t keyCode, uint32_t modifiers, bool isKeyUp,
                              bool candidateWindowVisible, uint32_t visibleCandidateCount,
                              bool wasComposing, const KVBCaretText& caretText = {},
                              bool expandedPanelSupported = false);
  // `revision` is the candidateRevision of the page that the user saw.
  KVBKeyResult selectCandidateAtIndex(int32_t index, uint64_t revision);
  KVBKeyResult selectGlobalCandidateAtIndex(int64_t index, uint64_t revision);
  KVBKeyResult expandedPanelAction(uint32_t action, bool candidateWindowVisible,
                                   uint32_t visibleCandidateCount, bool expandedPanelSupported);
  KVBKeyResult commitComposition();
  KVBKeyResult clearComposition();
  KVBKeyResult focusIn();
  KVBKeyResult focusOut();
  KVBKeyResult refreshCandidates();
  KVBKeyResult setChineseMode(bool on);

  KVBStatusResult status();
  KVBStatusResult toggleChinese();
  KVBStatusResult toggleFullShape();
  KVBStatusResult togglePunctuation();
  KVBStatusResult switchInputMode(int32_t mode);
  KVBStatusResult setPinyinStyle(int32_t style);
  KVBStatusResult setEnglishWords(bool on);
  KVBStatusResult syncCapsLock(bool on);

  bool setContext(std::u16string_view textBeforeCaret, bool textRead, bool newInputBox);
  bool setPrivateInput(bool on);
  bool setInputTargetApp(const std::string& app, const std::string& windowTitle);
  bool setPluginsAllowed(bool allowed);

  KVBVoiceStatus takeVoiceStatus();
  void cancelVoice();
  void setVoiceAnchor(double x, double y, double width, double height, int64_t clientWindowLevel);

  void end();

  void deliverCandidatesChanged();  // for KVBService
  const std::shared_ptr<Core>& coreForTesting() const { return core_; }

 private:
  template <typename Result, typename Call>
  Result calling(const char* name, Result failed, const Call& call);
  template <typename Call>
  KVBKeyResult keyResult(const Call& call);
  template <typename Call>
  KVBStatusResult statusResult(const Call& call);
  void attachExpandedPanel(KVBKeyResult* result);
  kolva::mac::VoiceHooks* voiceInput() const;

  const std::shared_ptr<Core> core_;
  const uint32_t sessionID_;
  bool ended_ = false;
  int32_t callDepth_ = 0;  // calls of this session in progress
  std::function<void()> candidatesDidChange_;
};

}  // namespace kvb
