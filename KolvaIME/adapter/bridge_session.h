#pragma once

// One typing session of the engine, as the input adapter sees it. Main thread
// only, like everything in this folder.

#include <cstdint>
#include <functional>
#include <string>

#include "KolvaIME/values/engine_values.h"
#include "KolvaIME/values/geometry.h"

namespace kolva {

class BridgeSession {
 public:
  virtual ~BridgeSession() = default;

  virtual uint32_t sessionID() const = 0;

  // Called on the main thread when candidates change without a key (work in the
  // background, next words).
  virtual const std::function<void()>& candidatesDidChange() const = 0;
  virtual void setCandidatesDidChange(std::function<void()> callback) = 0;

  virtual KeyOutput processKey(const EngineKey& key) = 0;
  virtual KeyOutput selectCandidate(int index, uint64_t revision) = 0;  // index on the page
  virtual KeyOutput selectGlobalCandidate(int index, uint64_t revision) = 0;
  virtual KeyOutput expandedPanel(ExpandedPanelAction action, bool candidateWindowVisible,
                                  int visibleCandidateCount, bool expandSupported) = 0;
  virtual KeyOutput commitComposition() = 0;
  virtual KeyOutput clearComposition() = 0;
  virtual KeyOutput focusIn() = 0;
  virtual KeyOutput focusOut() = 0;
  virtual KeyOutput refreshCandidates() = 0;
  virtual KeyOutput setChineseMode(bool chinese) = 0;

  virtual StatusOutput status() = 0;
  virtual StatusOutput toggleChinese() = 0;
  virtual StatusOutput toggleFullShape() = 0;
  virtual StatusOutput togglePunctuation() = 0;
  virtual StatusOutput switchInputMode(InputMode mode) = 0;
  virtual StatusOutput setPinyinStyle(PinyinStyle style) = 0;
  virtual StatusOutput setEnglishWords(bool offered) = 0;
  virtual StatusOutput syncCapsLock(bool on) = 0;

  // These four answer whether the engine accepted.
  virtual bool setContext(const std::u16string& text, bool textRead, bool newInputBox) = 0;
  virtual bool setInputTarget(const std::string& app, const std::string& windowTitle) = 0;
  virtual bool setPrivateInput(bool isPrivate) = 0;
  virtual bool setPluginsAllowed(bool allowed) = 0;

  virtual VoiceStatus takeVoiceStatus() { return {}; }
  virtual void cancelVoice() = 0;
  virtual void setVoiceAnchor(const Rect& caretRect, int clientWindowLevel) = 0;

  virtual void end() = 0;
};

}  // namespace kolva
