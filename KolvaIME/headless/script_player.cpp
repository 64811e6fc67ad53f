/*
 * Plays parsed script steps against one input adapter. play visits them in order, and each
 * overload turns its step into adapter calls, with down_ holding the modifier flags that events
 * carry and that the adapter can ask for. Keys the adapter declines are collected in passed. A
 * failed voice step or wait sets error, and the steps after it still run. Waiting steps run the
 * main queue until their condition holds or a limit passes.
 */
#include "KolvaIME/headless/script_player.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <chrono>

#include "platform/characters.h"
#include "platform/main_queue.h"
#include "platform/system_facts.h"

namespace kolva {
namespace {

using std::chrono::milliseconds;

constexpr uint16_t capsLockKey = 57;
constexpr double menuWait = 0.15;
constexpr milliseconds glossLimit{60000};
constexpr milliseconds voiceLimit{20000};

ModifierFlags without(ModifierFlags flags, ModifierFlags removed) {
  return ModifierFlags{raw(flags) & ~raw(removed)};
}

// Digits, punctuation and symbols need no translation.
bool hasLetter(const std::string& text) {
  // No increment here: the decoder gets the address of `at` and has to move it past the code point
  // it read.
  for (size_t at = 0; at < text.size();) {
    if (u_isalpha(static_cast<UChar32>(mivora::utf8_code_point_at(text, &at)))) return true;
  }
  return false;
}

// An empty page is refused first, because all_of is true of no items and the wait would end before
// any candidate is there.
bool hasEveryGloss(const RecordingWindow& window) {
  if (!window.visible || !window.content || window.content->page.items.empty()) return false;
  const auto& items = window.content->page.items;
  return std::all_of(items.begin(), items.end(), [](const CandidateItem& item) {
    return !item.gloss.empty() || !hasLetter(item.text);
  });
}

}  // namespace

int settingsApplied = 0;

// `before` has to be read ahead of the action that changes the settings; news that comes before
// this wait starts then still counts. A limit of 0.15 seconds becomes 150 ms.
void waitForSettings(int before, double seconds) {
  platform::MainQueue& queue = platform::main_queue();
  const milliseconds limit(static_cast<int>(seconds * 1000));
  if (queue.run_until([=] { return settingsApplied != before; }, limit)) {
    queue.run_for(milliseconds(20));
  }
}

ScriptPlayer::ScriptPlayer(InputAdapterParts parts, HeadlessVoice* voice) : voice_(voice) {
  // The adapter gets pointers to this player's own members and a callback that reads down_, so it
  // must not be used after the player is gone. The destructor closes it while those members are
  // still alive.
  parts.window = &window;
  parts.indicator = &indicator;
  parts.registry = &registry_;
  parts.modifierState = [this] { return down_; };
  adapter_ = InputAdapter::create(std::move(parts));
  adapter_->activate(field);
}

ScriptPlayer::~ScriptPlayer() { adapter_->close(); }

void ScriptPlayer::play(const std::vector<ScriptStep>& steps) {
  for (const ScriptStep& step : steps) {
    std::visit([this](const auto& s) { (*this)(s); }, step);
  }
}

void ScriptPlayer::tellFlags(uint16_t keyCode) {
  adapter_->handleFlagsChanged({keyCode, down_}, field);
}

// down_ changes before the adapter is told, so the event carries the flags as they are after the
// press or release.
void ScriptPlayer::setModifier(uint16_t keyCode, bool down) {
  const ModifierFlags flags = heldFlags(keyCode);
  down_ = down ? down_ | flags : without(down_, flags);
  tellFlags(keyCode);
}

void ScriptPlayer::press(uint16_t keyCode, bool isRepeat, const std::string& label) {
  ModifierFlags flags = down_;
  if (isKeypadKey(keyCode)) flags |= ModifierFlags::numericPad;
  if (!adapter_->handleKeyDown({keyCode, flags, isRepeat}, field)) passed.push_back(label);
}

// {ctrl+shift+a*2} sets 59, then 56, presses key 0, repeats it once, and releases 56 before 59.
// Repeats come while the modifiers are still held.
void ScriptPlayer::operator()(const Step::Key& key) {
  for (uint16_t modifier : key.modifiers) setModifier(modifier, true);
  press(key.keyCode, false, key.label);
  for (int i = 0; i < key.repeats; i++) press(key.keyCode, true, key.label + "(rep)");
  for (auto modifier = key.modifiers.rbegin(); modifier != key.modifiers.rend(); ++modifier) {
    setModifier(*modifier, false);
  }
}

void ScriptPlayer::operator()(const Step::ModifierTap& tap) {
  setModifier(tap.keyCode, true);
  setModifier(tap.keyCode, false);
}

void ScriptPlayer::operator()(const Step::Modifier& modifier) {
  setModifier(modifier.keyCode, modifier.down);
}

void ScriptPlayer::operator()(const Step::LoseModifier& modifier) {
  // Without tellFlags no event goes out; the adapter can notice through modifierState or the flags
  // of a later event.
  down_ = without(down_, heldFlags(modifier.keyCode));
}

void ScriptPlayer::operator()(const Step::Click& click) {
  const auto handler = window.handlers.onCandidateSelected;  // the click may replace it
  if (handler) handler(click.index);
}

void ScriptPlayer::operator()(const Step::Menu& menu) {
  // Read before the command runs, since the news may already arrive during the call.
  const int before = settingsApplied;
  adapter_->performMenuCommand(menu.command, field);
  waitForSettings(before, menuWait);
}

void ScriptPlayer::operator()(const Step::Idle& idle) {
  platform::main_queue().run_for(milliseconds(idle.milliseconds));
}

void ScriptPlayer::operator()(const Step::Secure& secure) {
  field->secure = secure.on;
  if (voice_) voice_->perform(secure.on ? "secure:on" : "secure:off");
}

void ScriptPlayer::operator()(const Step::Voice& voice) {
  if (!voice_ || !voice_->perform(voice.text)) error = "voice step failed: " + voice.text;
}

void ScriptPlayer::operator()(Step::Simple step) {
  switch (step) {
    case Step::Simple::capsLock:
      // One step is one press of the key: it flips the lock, which then stays in the flags of
      // later keys until the next such step.
      down_ = contains(down_, ModifierFlags::capsLock) ? without(down_, ModifierFlags::capsLock)
                                                       : down_ | ModifierFlags::capsLock;
      return tellFlags(capsLockKey);
    case Step::Simple::blur:
      return adapter_->deactivate(field);
    case Step::Simple::focus:
      return adapter_->activate(field);
    case Step::Simple::commit:
      return adapter_->commitComposition(field);
    case Step::Simple::noMarked:
      field->keepsMarked = false;
      return;
    case Step::Simple::waitForGlosses:
      return waitForGlosses();
    case Step::Simple::waitForVoice:
      return waitForVoice();
  }
}

void ScriptPlayer::waitForGlosses() {
  // Each wait starts a new record. `before` stays empty if the window was hidden.
  glossWait = GlossWait{};
  if (window.visible) glossWait->before = window.content;
  const uint64_t start = platform::monotonic_ms();
  const bool complete =
      platform::main_queue().run_until([this] { return hasEveryGloss(window); }, glossLimit);
  glossWait->milliseconds = static_cast<int>(platform::monotonic_ms() - start);
  if (!complete) error = "not every row of the window got a translation";
}

void ScriptPlayer::waitForVoice() {
  const bool ended =
      platform::main_queue().run_until([this] { return !adapter_->isVoiceActive(); }, voiceLimit);
  // Without a voice object this is an error even when the adapter is idle at once.
  if (!voice_ || !ended) error = "voice input did not end";
}

}  // namespace kolva
