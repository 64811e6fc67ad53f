/*
 * Ties an adapter to a client, an engine session and the shared window, and unties them again.
 * bind() settles the old client, claims the registry and registers the window's handlers;
 * activate() builds on it and then tells the session about the field. The ways out settle voice
 * and composition first, while client and session are still there, and give up the focus
 * afterwards. Because several adapters share one window, ownsWindow() decides in most of them
 * whether it may be hidden.
 */
#include <utility>

#include "KolvaIME/adapter/caret_locator.h"
#include "KolvaIME/adapter/input_adapter.h"
#include "KolvaIME/adapter/run_loop_timer.h"

namespace kolva {

InputAdapter::InputAdapter(InputAdapterParts parts) : parts_(std::move(parts)) {
  if (!parts_.voiceTimers) parts_.voiceTimers = RunLoopVoiceTimer::start;
  if (!parts_.watchTimers) parts_.watchTimers = RunLoopVoiceTimer::start;
}

InputAdapter::~InputAdapter() {
  for (const auto& timer : {voicePoll_, voiceTick_, watch_}) {
    if (timer) timer->cancel();
  }
}

std::shared_ptr<InputAdapter> InputAdapter::create(InputAdapterParts parts) {
  // The constructor is private, so std::make_shared cannot reach it. The adapter must live in a
  // shared_ptr, since shared_from_this() and weak_from_this() depend on it.
  return std::shared_ptr<InputAdapter>(new InputAdapter(std::move(parts)));
}

std::function<void()> InputAdapter::whileAlive(void (InputAdapter::*method)()) {
  // The session keeps this callback and the adapter keeps the session, so a strong pointer here
  // would hold both alive for ever. lock() keeps the adapter alive while the method runs.
  return [weak = weak_from_this(), method] {
    if (const auto self = weak.lock()) (self.get()->*method)();
  };
}

bool InputAdapter::isSameClient(const TextClient& a, const TextClient& b) {
  if (&a == &b) return true;
  const auto first = a.clientIdentifier();
  const auto second = b.clientIdentifier();
  return !first || !second || first == second;  // who cannot be told apart is the same
}

bool InputAdapter::isActive() const { return parts_.registry->active().get() == this; }

bool InputAdapter::ownsWindow() const { return isActive() || !parts_.registry->active(); }

void InputAdapter::bind(const std::shared_ptr<TextClient>& client) {
  const auto old = client_;
  const bool changed = old && !isSameClient(*old, *client);
  if (changed) {
    // The old client gets its text before client_ is replaced. Without an earlier client, or with
    // the same one, nothing is ended here.
    endCompositionWithCommit(*old, true, true);
    endVoice(old.get());
    voiceUndoKey_.reset();
    closeNextWords(true);
  }
  client_ = client;

  // Must be asked before claim(), which makes this adapter the active one.
  const bool wasActive = isActive();
  parts_.registry->claim(shared_from_this());
  if (!wasActive) {
    lastCaretRect_.reset();
    parts_.window->resetPlacement();
  }
  if (!wasActive || !handlersRegistered_) registerWindowHandlers();
  if (changed) reportInputTarget(*client);
}

void InputAdapter::reportInputTarget(const TextClient& client) {
  const auto application = client.bundleIdentifier();
  if (session_ && application && parts_.settings().reportsInputTarget) {
    session_->setInputTarget(*application, "");
  }
}

void InputAdapter::registerWindowHandlers() {
  // Generic on both levels, since the four methods take different argument types.
  const auto handler = [this](auto method) {
    return [weak = weak_from_this(), method](auto argument) {
      if (const auto self = weak.lock()) (self.get()->*method)(argument);
    };
  };
  parts_.window->setHandlers(shared_from_this(), {handler(&InputAdapter::candidateClicked),
                                                  handler(&InputAdapter::pageRequested),
                                                  handler(&InputAdapter::globalCandidateClicked),
                                                  handler(&InputAdapter::expandedPanelAction)});
  handlersRegistered_ = true;
}

std::shared_ptr<BridgeSession> InputAdapter::ensureSession(TextClient* client) {
  if (session_) return session_;
  session_ = parts_.sessionFactory();
  if (session_) {
    session_->setCandidatesDidChange(whileAlive(&InputAdapter::candidatesDidChange));
    // The plugin permission is set as soon as a session exists, from the given client or else from
    // the bound one.
    if (const TextClient* known = client ? client : client_.get()) allowPlugins(*known);
    return session_;
  }

  // While the engine moves its data it gives no session, and has not failed.
  const bool engineRuns = parts_.engineRuns && parts_.engineRuns();
  // The flag lives in the registry, so adapters that share it report the failure once between
  // them. While the engine runs, the exchange is not reached and the report stays available for a
  // real failure.
  if (!engineRuns && !std::exchange(parts_.registry->startFailureReported, true) && client) {
    parts_.indicator->show(
        parts_.settings().uiLanguageIsChinese ? "柯瓦未能启动" : "Kolva failed to start",
        CaretLocator::rectAtSelection(*client).value_or(Rect()), client->windowLevel());
  }
  return nullptr;
}

// Plugins never see what is typed into a terminal.
void InputAdapter::allowPlugins(const TextClient& client) {
  session_->setPluginsAllowed(client.bundleIdentifier() && !ContextReader::isTerminal(client));
}

// The engine does not know the session any more.
std::shared_ptr<BridgeSession> InputAdapter::renewSession(TextClient& client) {
  // Runs while the old session is still in place. If that session does not answer, the letters
  // last shown are inserted as plain text. Staleness is not checked here.
  endCompositionWithCommit(client, false, false);
  // Needed even after the call above, which returns at once when nothing was being composed.
  forgetMarkedText();
  closeWindow();
  commitVoiceText(client);
  dropVoicePoll();
  dropSession();
  contextClientIdentifier_.reset();
  return ensureSession(&client);
}

void InputAdapter::dropSession() {
  // session_ is emptied first and the callback removed before end(), so a late change of
  // candidates cannot reach the adapter through a session it has given up.
  if (const auto session = std::exchange(session_, {})) {
    session->setCandidatesDidChange({});
    session->end();
  }
  reportedPrivateBox_ = false;
}

void InputAdapter::reportPrivateBox() {
  if (reportedPrivateBox_ || !session_) return;
  // Keeps the engine's answer, so a report that was not accepted is tried again at the next call,
  // while an accepted one is not repeated.
  reportedPrivateBox_ = session_->setPrivateInput(true);
  contextClientIdentifier_.reset();
}

void InputAdapter::reportOpenBox() {
  // The mark stays when the engine does not accept the change, so the next open field reports
  // again.
  if (reportedPrivateBox_ && session_ && session_->setPrivateInput(false)) {
    reportedPrivateBox_ = false;
  }
}

void InputAdapter::activate(const std::shared_ptr<TextClient>& client) {
  isWindowHeldBack_ = false;
  bind(client);
  // bind() ends a composition only when the client changed; this catches one that went stale in
  // the same client.
  endIfStale(*client);
  settleVoiceText(*client);
  closeNextWords(true);
  cancelPendingTap(ModifierFlags::none);
  tracker_.reset();
  lastImeStatus_.reset();  // the first status of a field shows no indicator
  lastCaretRect_.reset();
  parts_.window->resetPlacement();

  if (const auto session = ensureSession(client.get())) {
    // Plugin permission and the private state reach the session before focusIn(), so the engine
    // knows the kind of field when the focus arrives.
    allowPlugins(*client);
    if (client->isSecureInputActive()) {
      reportPrivateBox();
    } else {
      reportOpenBox();
    }
    const KeyOutput output = session->focusIn();
    if (output.status == EngineStatus::ok) setLastImeStatus(output.imeStatus);
    reportInputTarget(*client);
  }
  restoreWindow(client.get());
}

void InputAdapter::deactivate(const std::shared_ptr<TextClient>& client) {
  const bool owner = ownsWindow();  // else another adapter uses the window already
  client_ = client;
  autoPair_.reset();
  voiceUndoKey_.reset();
  endVoice(client.get());
  // Before focusOut(), because the commit still goes through the session.
  endCompositionWithCommit(*client, owner, true);
  closeNextWords(owner);
  cancelPendingTap(ModifierFlags::none);
  tracker_.reset();
  if (session_) session_->focusOut();
  if (owner) {
    parts_.indicator->hide();
    parts_.window->hide();
  }
  releaseFocus();
}

void InputAdapter::releaseFocus() {
  stopWatch();
  // The call names this adapter, so one that leaves late does not take away the handlers of its
  // successor.
  parts_.window->clearHandlers(shared_from_this());
  handlersRegistered_ = false;
  parts_.registry->release(this);
}

void InputAdapter::yieldFocus() {
  // The copy keeps the client alive through the whole handover. Unlike deactivate(), this can run
  // without any client.
  const auto client = client_;
  autoPair_.reset();
  voiceUndoKey_.reset();
  endVoice(client.get());
  if (client) endCompositionWithCommit(*client, true, true);
  closeNextWords(true);
  cancelPendingTap(ModifierFlags::none);
  tracker_.reset();
  if (session_) session_->focusOut();
  parts_.indicator->hide();
  closeWindow();
  releaseFocus();
  lastCaretRect_.reset();
}

void InputAdapter::commitComposition(const std::shared_ptr<TextClient>& client) {
  // Asked first, as in the other ways out: if another adapter is active, its window must stay.
  // Focus and session are kept here.
  const bool owner = ownsWindow();
  client_ = client;
  endVoice(client.get());
  endCompositionWithCommit(*client, owner, true);
  closeNextWords(owner);
  if (owner) closeWindow();
}

void InputAdapter::cancelComposition(const std::shared_ptr<TextClient>& client) {
  const bool owner = ownsWindow();
  client_ = client;
  dropVoice(*client);
  // The engine may hold next words or other state though nothing is marked, so it is cleared here.
  // isCompositionStale() is then false, and abandonComposition() below has only the window left to
  // close.
  if (!isComposing_) {
    if (session_) session_->clearComposition();
    isPredicting_ = false;
    isAwaitingNextWords_ = false;
    nextWordsSelection_.reset();
  }
  if (isCompositionStale(*client)) {
    endStaleComposition(*client, owner, true);
  } else {
    abandonComposition(*client, owner);
  }
}

void InputAdapter::close() {
  const auto client = client_;
  const bool owner = ownsWindow();
  autoPair_.reset();
  voiceUndoKey_.reset();
  endVoice(client.get());
  if (client) endCompositionWithCommit(*client, owner, true);
  closeNextWords(owner);
  // Resets the marks also when there was no client or no composition to end.
  forgetMarkedText();
  // Only after the commit above, which needs the session.
  dropSession();
  parts_.indicator->hide();
  if (owner) closeWindow();
  releaseFocus();
  tracker_.reset();
  client_.reset();
}

void InputAdapter::systemDidChange(const SystemChange& change) {
  using Kind = SystemChange::Kind;
  if (!isActive()) return;
  const auto application = client_ ? client_->bundleIdentifier() : std::nullopt;
  // A client that names no application is never ours: any activation then hides the window, while
  // the end of an application is ignored.
  const bool isOurs = application && application == change.bundleIdentifier;
  if (change.kind == Kind::applicationActivated && isOurs) return;
  if (change.kind == Kind::applicationGone && !isOurs) return;

  if (parts_.voiceKeys) parts_.voiceKeys->focusLost();
  stopVoiceTick();
  stopVoicePoll();
  closeNextWords(true);
  parts_.indicator->hide();
  stopWatch();
  // The composition itself is kept, in the client and in the engine; only the window goes.
  if (isComposing_) {  // the next key brings the window back
    isWindowHeldBack_ = true;
    parts_.window->hide();
  }
}

}  // namespace kolva
