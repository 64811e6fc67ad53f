/*
 * Answers for the engine out of a few public fields that a test can read and set. A key is
 * recorded in `keys` first, then takes a queued answer or goes through press(), which edits
 * `typed`. state() builds an answer from `typed` and `ime`, and commit() empties `typed` and adds
 * the text to be inserted. The calls that go through note() leave a line in `calls`, which count()
 * looks up by exact text.
 */
#pragma once

// For tests: an engine that knows one word, nihao, and does with keys what the
// real one does. It writes down what it is told, and a test may put its own answer
// in place of the next one.

#include <algorithm>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "KolvaIME/adapter/bridge_session.h"
#include "KolvaIME/adapter/key_map.h"

namespace kolva {

class ToySession : public BridgeSession {
 public:
  std::vector<std::string> calls;        // all but keys
  std::vector<EngineKey> keys;           // as they came, releases included
  // Taken from the front, one for each press that gets as far as the queue.
  std::deque<KeyOutput> nextKeyOutputs;  // for key presses, before the toy's own
  std::optional<KeyOutput> refreshed;    // what `refreshCandidates` brings
  VoiceStatus voice;
  ImeStatus ime;
  std::string typed;
  // Set by end(). It changes the answers of processKey() and commitComposition() only.
  bool ended = false;

  static KeyOutput ok() {
    KeyOutput output;
    output.status = EngineStatus::ok;
    return output;
  }

  uint32_t sessionID() const override { return 1; }
  const std::function<void()>& candidatesDidChange() const override { return callback_; }
  void setCandidatesDidChange(std::function<void()> callback) override {
    callback_ = std::move(callback);
  }

  KeyOutput processKey(const EngineKey& key) override {
    keys.push_back(key);
    // The key is recorded before this check, so a test can see keys that came after end(). They
    // get a default KeyOutput and change nothing.
    if (ended) return {};
    // The neutral key forgets a held Shift, so a Shift release that follows it toggles nothing.
    if (key.virtualKey == VK::noKey) {
      shiftIsDown_ = false;
      return state();
    }
    // Shift switches the mode on its release, and only if no other key was pressed meanwhile.
    // Shift down, A down, Shift up leaves the mode alone, because the press of A clears
    // `shiftIsDown_`; releases of other keys do not clear it.
    if (key.virtualKey == VK::leftShift) {
      if (key.isKeyUp && shiftIsDown_) ime.chineseMode = !ime.chineseMode;
      shiftIsDown_ = !key.isKeyUp;
      return state();
    }
    if (key.isKeyUp) return state();
    shiftIsDown_ = false;
    // Shift, the neutral key and releases have returned by now, so they never use up a queued
    // answer. A queued answer goes out as it is, and `typed` stays as it was.
    if (!nextKeyOutputs.empty()) {
      KeyOutput output = std::move(nextKeyOutputs.front());
      nextKeyOutputs.pop_front();
      return output;
    }
    return press(key);
  }

  KeyOutput selectCandidate(int index, uint64_t revision) override {
    // The revision is written down, not checked, so a test can see which list the caller meant.
    // Any index but 0 brings the second word.
    note("select " + std::to_string(index) + " of " + std::to_string(revision));
    return commit(index == 0 ? u"你好" : u"拟好");
  }
  KeyOutput selectGlobalCandidate(int index, uint64_t) override {
    note("select global " + std::to_string(index));
    return commit(u"你好");
  }
  KeyOutput expandedPanel(ExpandedPanelAction, bool, int, bool) override { return state(); }
  KeyOutput commitComposition() override {
    // Noted even after end(), where the letters stay in `typed`.
    note("commit");
    if (ended) return {};
    // press() adds ASCII letters only, so each char widens to one UTF-16 unit. With nothing typed,
    // the answer still says committed, with an empty text.
    return commit(std::u16string(typed.begin(), typed.end()));
  }
  KeyOutput clearComposition() override {
    note("clear");
    typed.clear();
    return state();
  }
  KeyOutput focusIn() override { return state(); }
  KeyOutput focusOut() override { return state(); }
  // `refreshed` is copied and stays set, so each refresh brings it again until the test resets it.
  KeyOutput refreshCandidates() override { return refreshed.value_or(state()); }
  KeyOutput setChineseMode(bool chinese) override {
    ime.chineseMode = chinese;
    return state();
  }

  StatusOutput status() override { return {EngineStatus::ok, ime}; }
  StatusOutput toggleChinese() override { return toggle(&ime.chineseMode); }
  StatusOutput toggleFullShape() override { return toggle(&ime.fullShape); }
  StatusOutput togglePunctuation() override { return toggle(&ime.chinesePunct); }
  StatusOutput switchInputMode(InputMode mode) override {
    note("mode");
    ime.inputMode = mode;
    return status();
  }
  StatusOutput setPinyinStyle(PinyinStyle style) override {
    note("style");
    ime.pinyinStyle = style;
    return status();
  }
  StatusOutput setEnglishWords(bool offered) override {
    ime.englishWords = offered;
    return status();
  }
  StatusOutput syncCapsLock(bool) override { return status(); }

  bool setContext(const std::u16string& text, bool textRead, bool newInputBox) override {
    // Each UTF-16 unit is narrowed to a char, so the note is readable for ASCII text only. The
    // text "ab", read from a new box, gives "context ab read new".
    note("context " + std::string(text.begin(), text.end()) + (textRead ? " read" : "") +
         (newInputBox ? " new" : ""));
    return true;
  }
  bool setInputTarget(const std::string& app, const std::string&) override {
    note("target " + app);
    return true;
  }
  bool setPrivateInput(bool isPrivate) override {
    note(isPrivate ? "private" : "open");
    return true;
  }
  bool setPluginsAllowed(bool allowed) override {
    pluginsAllowed = allowed;
    return true;
  }
  // `voice` stays in place, so each poll gets the same state until the test changes it.
  VoiceStatus takeVoiceStatus() override { return voice; }
  void cancelVoice() override { note("cancel voice"); }
  void setVoiceAnchor(const Rect&, int) override {}
  void end() override { ended = true; }

  // The presses among `keys`, neutral keys included.
  std::vector<uint32_t> pressed() const {
    std::vector<uint32_t> result;
    for (const EngineKey& key : keys) {
      if (!key.isKeyUp) result.push_back(key.virtualKey);
    }
    return result;
  }
  int count(const std::string& call) const {
    return static_cast<int>(std::count(calls.begin(), calls.end(), call));
  }

  bool pluginsAllowed = false;

 private:
  // Focus changes, refreshes, the toggles and setChineseMode() do not come here, so `calls` does
  // not show them.
  void note(std::string call) { calls.push_back(std::move(call)); }

  StatusOutput toggle(bool* flag) {
    *flag = !*flag;
    return status();
  }

  KeyOutput state() const {
    KeyOutput output = ok();
    output.imeStatus = ime;
    output.composing = !typed.empty();
    // With nothing typed the answer carries no preedit, candidates or revision, only the status
    // and the modes.
    if (typed.empty()) return output;
    std::u16string preedit(typed.begin(), typed.end());
    // The apostrophe makes 6 units out of 5 letters. The cursor counts units of the preedit, so it
    // stands at 6, not at 5.
    if (typed == "nihao") preedit = u"ni'hao";
    output.displayPreedit = {.text = preedit, .cursor = static_cast<int>(preedit.size())};
    output.logicalPreedit = output.displayPreedit;
    output.page.input.items = {{"你好"}, {"拟好"}};
    output.page.input.highlighted = 0;
    // The same for every composition, so a test can expect "select 0 of 7".
    output.candidateRevision = 7;
    return output;
  }

  KeyOutput commit(std::u16string text) {
    // Emptied before state() is asked, so that the answer which brings the text also says that no
    // composition is left.
    typed.clear();
    KeyOutput output = state();
    output.commitText = std::move(text);
    output.eaten = true;
    output.result = EngineResult::committed;
    return output;
  }

  KeyOutput press(const EngineKey& key) {
    const bool isLetter = key.virtualKey >= 'A' && key.virtualKey <= 'Z';
    // These keys are not marked as eaten: all of them in English mode, and whatever is not a
    // letter while nothing is typed. Once something is typed, each key is eaten, even one that
    // changes nothing.
    if (!ime.chineseMode || (typed.empty() && !isLetter)) return state();
    if (key.virtualKey == VK::space) return commit(u"你好");
    // Virtual keys of letters are upper-case ASCII: N is 78, and 78 + 32 is 110, the code of n.
    if (isLetter) typed += static_cast<char>(key.virtualKey + 32);
    // pop_back() needs a letter to remove. The check above has already returned for a key that is
    // no letter while `typed` is empty.
    if (key.virtualKey == VK::back) typed.pop_back();
    if (key.virtualKey == VK::escape) typed.clear();
    KeyOutput output = state();
    output.eaten = true;
    return output;
  }

  std::function<void()> callback_;
  bool shiftIsDown_ = false;
};

}  // namespace kolva
