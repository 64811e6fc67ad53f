#pragma once

// Stands between one text field and one engine session: keys go to the session,
// its answers go into the field, the candidate window and the mode indicator.
//
// Main thread only. Every call comes from the input controller, the menu, the
// candidate window or a timer of the adapter's own; none may run an event loop
// inside. The definitions are spread over the files of this folder:
//
//   key_road.cpp          a key, from the guards to the engine and back
//   apply_output.cpp      an engine result, into field, window and indicator
//   caret_text.cpp        what the engine learns of the text around the caret
//   modifier_changes.cpp  Shift and its like, alone or with others
//   composition.cpp       ending a composition, and noticing that it is stale
//   window_upkeep.cpp     the window's place, and the watch over the client
//   focus.cpp             clients, sessions, the focus, and the end
//   window_events.cpp     clicks, pages, later results
//   menu_commands.cpp
//   voice_input.cpp
//   next_words.cpp

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "KolvaIME/adapter/active_adapter_registry.h"
#include "KolvaIME/adapter/adapter_settings.h"
#include "KolvaIME/adapter/bridge_session.h"
#include "KolvaIME/adapter/candidate_window.h"
#include "KolvaIME/adapter/context_reader.h"
#include "KolvaIME/adapter/key_map.h"
#include "KolvaIME/adapter/marked_text.h"
#include "KolvaIME/adapter/modifier_tracker.h"
#include "KolvaIME/adapter/system_change.h"
#include "KolvaIME/adapter/text_client.h"
#include "KolvaIME/adapter/voice_keys.h"

namespace kolva {

// What an adapter works with. Window, indicator and registry outlive it.
struct InputAdapterParts {
  // None while the engine gives no session.
  std::function<std::shared_ptr<BridgeSession>()> sessionFactory;
  // It runs, though it may give no session just now. Default: it does not.
  std::function<bool()> engineRuns = {};
  CandidateWindow* window = nullptr;
  StatusIndicator* indicator = nullptr;
  ActiveAdapterRegistry* registry = nullptr;
  std::function<AdapterSettings()> settings;
  std::function<double()> clock;                      // seconds that never go back
  std::shared_ptr<VoiceKeys> voiceKeys = {};          // none: no voice hot keys
  VoiceTimerFactory voiceTimers = {};                 // default: timers of the main queue
  std::function<ModifierFlags()> modifierState = {};  // live; default: the last event's
  VoiceTimerFactory watchTimers = {};                 // default: as `voiceTimers`
};

class InputAdapter : public std::enable_shared_from_this<InputAdapter> {
 public:
  static constexpr double tapTimeLimit = 0.5;
  static constexpr double watchInterval = 0.1;
  static constexpr int watchReturnLooks = 50;
  static constexpr double voicePollInterval = 0.1;
  static constexpr double voiceTickInterval = 0.03;

  static std::shared_ptr<InputAdapter> create(InputAdapterParts parts);
  ~InputAdapter();

  // True when the key is eaten and the application must not see it.
  bool handleKeyDown(const KeyInput& key, const std::shared_ptr<TextClient>& client);
  // Always false: the application sees every modifier change.
  bool handleFlagsChanged(const ModifierEvent& event, const std::shared_ptr<TextClient>& client);

  void activate(const std::shared_ptr<TextClient>& client);
  bool isInPasswordField() const { return client_ && client_->isSecureInputActive(); }
  void deactivate(const std::shared_ptr<TextClient>& client);
  void commitComposition(const std::shared_ptr<TextClient>& client);
  void cancelComposition(const std::shared_ptr<TextClient>& client);
  // Ends the adapter's work. Whoever drops an adapter calls this first.
  void close();
  void yieldFocus();  // for the registry

  // `client` may be none.
  void performMenuCommand(MenuCommand command, const std::shared_ptr<TextClient>& client);
  void performMenuBarCommand(MenuCommand command);
  void toggleChineseFromMenuBar();
  std::optional<ImeStatus> menuStatus();

  void systemDidChange(const SystemChange& change);
  void settingsDidChange();

  void candidateClicked(int index);
  void globalCandidateClicked(int index);
  void pageRequested(CandidatePageDirection direction);
  void expandedPanelAction(ExpandedPanelAction action);
  void candidatesDidChange();

  bool isComposing() const { return isComposing_; }
  bool isPredicting() const { return isPredicting_; }
  bool isAwaitingNextWords() const { return isAwaitingNextWords_; }
  const std::optional<std::u16string>& shownVoiceText() const { return shownVoiceText_; }
  const std::optional<ImeStatus>& lastImeStatus() const { return lastImeStatus_; }
  const std::shared_ptr<BridgeSession>& session() const { return session_; }
  bool isVoiceActive() const { return voicePoll_ != nullptr; }

  // Called whenever a new status differs from the last.
  std::function<void()> imeStatusDidChange;

  static bool startsTextInput(uint32_t virtualKey, EngineModifiers modifiers);
  static bool typesSymbol(uint32_t virtualKey, EngineModifiers modifiers);

 private:
  // A pair that was committed with the caret put between its halves. Lives until
  // the next key, click or change of focus.
  struct AutoPairMark {
    std::optional<std::string> client;
    char16_t open = 0;
    char16_t close = 0;
  };
  // A press of Shift, Control or Option that began alone.
  struct PendingTap {
    uint32_t virtualKey = 0;
    double startedAt = 0;
    TextRange selection;
  };
  enum class WatchFinding {
    compositionGone,  // the client shows no marked text any more
    caretLeft,        // the caret or the marked text is somewhere else
    clientSilent,     // the client does not tell
    secureInput,
    nextWordsMoved,  // the selection left the place where next words were offered
  };

  explicit InputAdapter(InputAdapterParts parts);

  // key_road.cpp
  // The answer for a key that goes no further.
  std::optional<bool> guards(const KeyInput& key, std::optional<uint32_t> virtualKey,
                             const std::optional<AutoPairMark>& pair, TextClient& client);
  std::optional<bool> settleShownVoiceText(const KeyInput& key, std::optional<uint32_t> virtualKey,
                                           TextClient& client);
  bool deletePair(const AutoPairMark& pair, TextClient& client);
  bool passToEngine(const KeyInput& key, uint32_t virtualKey, TextClient& client);
  void passNeutralKey(uint32_t virtualKey, EngineModifiers modifiers);
  EngineKey engineKey(uint32_t virtualKey, EngineModifiers modifiers, bool isKeyUp) const;
  std::optional<KeyOutput> send(const EngineKey& key, TextClient& client);

  // apply_output.cpp. `lenient`: an output that neither commits nor composes
  // changes nothing but the status.
  void apply(const KeyOutput& output, TextClient& client, bool lenient,
             bool commitMayBringNextWords);
  void shiftCaret(const KeyOutput& output, TextClient& client);
  void showMarkedText(const MarkedText& marked, TextClient& client);
  void noteStatus(const ImeStatus& status, TextClient& client);
  void setLastImeStatus(const ImeStatus& status);

  // caret_text.cpp
  CaretText caretText(uint32_t virtualKey, EngineModifiers modifiers,
                      const std::optional<ContextReader::Result>& context, TextClient& client);
  bool mayReadCaret(TextClient& client);
  CaretText readAroundCaret(TextClient& client);
  ContextReader::Result sendContext(TextClient& client, BridgeSession& session);

  // modifier_changes.cpp
  void modifierChanged(const ModifierKeyChange& change, const ModifierEvent& event,
                       bool capsChanged, TextClient& client);
  void tapKeyChanged(const ModifierKeyChange& change, const ModifierEvent& event,
                     TextClient& client);
  void sendModifierKey(uint32_t virtualKey, ModifierFlags flags, bool isDown, TextClient& client);
  bool releaseIsSpoiled(uint32_t virtualKey, TextClient& client);
  void cancelPendingTap(ModifierFlags settledTo);

  // composition.cpp
  void forgetMarkedText();
  void endCompositionWithCommit(TextClient& client, bool hideWindow, bool checkStale);
  void abandonComposition(TextClient& client, bool hideWindow);
  bool isCompositionStale(TextClient& client, std::optional<TextRange> markedRange = {},
                          bool readingText = true);
  bool markedTextIsReadBack(const std::u16string& text, TextClient& client);
  void endStaleComposition(TextClient& client, bool hideWindow, bool cancelling);
  bool endIfStale(TextClient& client);  // true when it was

  // window_upkeep.cpp
  void closeWindow();
  void placeWindow(TextClient& client, int cursorInMarked,
                   std::optional<TextRange> markedRange = {});
  void showWindow(const Rect& caretRect, TextClient& client);
  void restoreWindow(TextClient* client);
  void followCaret(TextClient& client, std::optional<TextRange> markedRange);
  void startWatch();
  void stopWatch();
  void watchFired();
  std::optional<WatchFinding> look(TextClient& client, std::optional<TextRange>* markedRange);
  void act(WatchFinding finding, bool heldBack, TextClient& client);
  void countDownReturnLooks();

  // focus.cpp
  void bind(const std::shared_ptr<TextClient>& client);
  static bool isSameClient(const TextClient& a, const TextClient& b);
  bool isActive() const;
  bool ownsWindow() const;  // active, or nobody is
  std::shared_ptr<BridgeSession> ensureSession(TextClient* client);
  std::shared_ptr<BridgeSession> renewSession(TextClient& client);
  void dropSession();
  void allowPlugins(const TextClient& client);
  void reportPrivateBox();
  void reportOpenBox();
  void reportInputTarget(const TextClient& client);
  void registerWindowHandlers();
  void releaseFocus();

  // window_events.cpp. The client when an event may reach the engine, else none.
  std::shared_ptr<TextClient> clientForWindowEvent();

  // menu_commands.cpp
  void carryOut(MenuCommand command, const ImeStatus& status, TextClient* client);
  bool take(const StatusOutput& output, TextClient* client);
  void withdrawFromSecureField(TextClient& client);

  // voice_input.cpp
  VoiceState sendVoiceKey(uint32_t voiceKeyCode);
  VoiceKeys::Send voiceSend();
  void voiceOtherKey();
  void updateVoiceTick();
  void stopVoiceTick();
  void voiceTickFired();
  void startVoicePoll();
  void voicePollFired();
  void dropVoicePoll();
  void stopVoicePoll();  // and cancels the voice input
  void settleVoiceText(TextClient& client);
  void commitVoiceText(TextClient& client);
  void showVoiceText(const std::u16string& text, bool commit, TextClient& client);
  void dropVoice(TextClient& client);
  void endVoice(TextClient* keepingTextIn);
  void reportBoxForVoice(TextClient& client);

  // next_words.cpp
  void showNextWords(const KeyOutput& output, TextClient& client);
  void closeNextWords(bool hideWindow);
  bool closeNextWordsIfSelectionMoved(TextClient& client);

  // Calls the method as long as the adapter lives.
  std::function<void()> whileAlive(void (InputAdapter::*method)());

  InputAdapterParts parts_;

  bool isComposing_ = false;                      // marked text of ours stands in the client
  bool isPredicting_ = false;                     // next words are shown
  bool isAwaitingNextWords_ = false;              // a commit may still bring them
  std::optional<std::u16string> shownVoiceText_;  // marked in the client, not committed
  std::optional<ImeStatus> lastImeStatus_;
  std::shared_ptr<BridgeSession> session_;  // made when first needed
  std::shared_ptr<TextClient> client_;

  std::shared_ptr<VoiceTimer> voicePoll_;
  std::shared_ptr<VoiceTimer> voiceTick_;
  std::shared_ptr<TextClient> voiceClient_;  // the one that a running voice input is for
  std::optional<TextRange> voiceTextSelection_;
  std::optional<uint32_t> voiceUndoKey_;  // took voice text back; its repeats are eaten

  bool capsLockOn_ = false;
  ModifierTracker tracker_;
  bool keyPassedEngine_ = false;  // a key went past the engine to the application
  std::optional<PendingTap> pendingTap_;

  std::optional<TextRange> selectionAtStart_;  // right after the marked text was set
  bool reportsMarkedRange_ = true;
  int markedLength_ = 0;
  std::optional<MarkedText> lastMarked_;
  bool textFollowsMarked_ = false;  // the client gives the marked text back as it was set
  uint64_t shownRevision_ = 0;      // of the candidates in the window
  std::optional<AutoPairMark> autoPair_;

  bool handlersRegistered_ = false;
  std::optional<Rect> lastCaretRect_;
  std::optional<std::string> contextClientIdentifier_;
  bool reportedPrivateBox_ = false;
  std::optional<TextRange> nextWordsSelection_;

  std::shared_ptr<VoiceTimer> watch_;
  std::optional<WatchFinding> lastFinding_;
  std::optional<Rect> followedRect_;
  bool isWindowHeldBack_ = false;  // hidden during a composition, until the next key
  int returnLooksLeft_ = 0;
};

}  // namespace kolva
