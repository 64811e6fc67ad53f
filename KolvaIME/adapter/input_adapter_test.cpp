/*
 * Drives the adapter through typed scripts and checks what reaches the field, the window, the toy
 * engine and the application. The fixture hands out parts whose lambdas read its members at each
 * call, so a test can change settings, clock or engine midway. Timers fire only through fire() or
 * look(), which makes the number of looks exact. Some tests put outputs into the engine beforehand
 * to reach answers that it would not give by itself.
 */
#include "KolvaIME/adapter/input_adapter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaIME/adapter/toy_session.h"
#include "KolvaIME/headless/script_player.h"

namespace kolva {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Cancelling only sets a mark; the timer stays in the fixture's list and fire() passes over it.
struct ManualTimer : VoiceTimer {
  double interval;
  std::function<void()> action;
  bool cancelled = false;

  void cancel() override { cancelled = true; }
};

// Types scripts with a toy engine; time passes only when a test says so.
class InputAdapterTest : public testing::Test {
 protected:
  InputAdapterTest() { restart(); }

  void restart() {
    // The old player goes first, so its adapter is gone before a new one is built from fresh
    // parts.
    player_.reset();
    player_ = std::make_unique<ScriptPlayer>(parts());
  }

  // Window, indicator and registry are left null here; a test that creates adapters directly must
  // set them itself.
  InputAdapterParts parts() {
    const auto timers = [this](double interval, std::function<void()> action) {
      auto timer = std::make_shared<ManualTimer>();
      timer->interval = interval;
      timer->action = std::move(action);
      timers_.push_back(timer);
      return timer;
    };
    return {.sessionFactory = [this]() -> std::shared_ptr<BridgeSession> {
              if (!engineStarts_) return nullptr;
              // Also remembered in session_, so engine() is the session made last, whichever
              // adapter asked for it.
              return session_ = std::make_shared<ToySession>();
            },
            .settings = [this] { return settings_; },
            .clock = [this] { return now_; },
            .voiceTimers = timers,
            .watchTimers = timers};
  }

  void type(std::string_view script) { player_->play(parseScript(script).value()); }
  void pass(double seconds) { now_ += seconds; }

  // Every running timer of that interval fires that often.
  void fire(double interval, int times = 1) {
    for (int i = 0; i < times; i++) {
      // Runs over a copy, since an action may start a timer and so grow timers_. A timer started
      // this way waits for the next round, and one cancelled by an earlier action in the same
      // round does not fire.
      for (const auto& timer : std::vector(timers_)) {
        // Exact comparison works because both sides come from the same constants. watchInterval
        // and voicePollInterval are both 0.1, so firing one also fires running timers of the
        // other.
        if (!timer->cancelled && timer->interval == interval) timer->action();
      }
    }
  }
  void look(int times = 1) { fire(InputAdapter::watchInterval, times); }

  ToySession& engine() { return *session_; }
  FieldClient& field() { return *player_->field; }
  RecordingWindow& window() { return player_->window; }
  InputAdapter& adapter() { return player_->adapter(); }
  const std::vector<std::string>& passed() const { return player_->passed; }
  const std::vector<std::string>& shown() const { return player_->indicator.shown; }

  double now_ = 100;
  bool engineStarts_ = true;
  AdapterSettings settings_;
  std::vector<std::shared_ptr<ManualTimer>> timers_;
  std::shared_ptr<ToySession> session_;
  // Declared last and so destroyed first, while the members that its parts refer to still exist.
  std::unique_ptr<ScriptPlayer> player_;
};

KeyOutput commits(std::u16string text, int caretShift = 0) {
  KeyOutput output = ToySession::ok();
  output.eaten = true;
  output.commitText = std::move(text);
  output.caretShift = caretShift;
  return output;
}

// Carries no text to commit, only two candidates and the predicting mark.
KeyOutput nextWords() {
  KeyOutput output = ToySession::ok();
  output.predicting = true;
  output.page.input.items = {{"吗"}, {"啊"}};
  output.candidateRevision = 9;
  return output;
}

TEST_F(InputAdapterTest, TypesAWord) {
  type("nihao");
  EXPECT_EQ(field().document, u"ni'hao");
  EXPECT_TRUE(window().visible);
  EXPECT_EQ(window().displayedCandidateCount(), 2);
  type("{space}");
  EXPECT_EQ(field().document, u"你好");
  EXPECT_EQ(field().caret, 2);
  EXPECT_FALSE(adapter().isComposing());
  EXPECT_FALSE(window().visible);
  EXPECT_THAT(passed(), IsEmpty());
}

// One press and two repeats become four engine keys: a release, then three presses. The repeats
// get no release of their own, and all three reach the application.
TEST_F(InputAdapterTest, TellsTheEngineOfAReleaseBeforeEachFreshPress) {
  type("{bs*3}");
  std::vector<std::pair<uint32_t, bool>> keys;
  for (const EngineKey& key : engine().keys) keys.emplace_back(key.virtualKey, key.isKeyUp);
  EXPECT_THAT(keys, ElementsAre(std::pair(VK::back, true), std::pair(VK::back, false),
                                std::pair(VK::back, false), std::pair(VK::back, false)));
  EXPECT_THAT(passed(), ElementsAre("bs", "bs(rep)", "bs(rep)"));
}

TEST_F(InputAdapterTest, ATapOfShiftSwitchesTheLanguage) {
  type("{shift}{shift}");
  EXPECT_THAT(shown(), ElementsAre("英", "中"));

  type("{hold:shift}");
  // Longer than tapTimeLimit, which is 0.5.
  pass(0.6);
  type("{release:shift}");
  EXPECT_EQ(shown().size(), 2u) << "held too long";

  // No time passes in this round, so only the moved caret can spoil the tap.
  type("{hold:shift}");
  field().document = u"ab";
  field().caret = 1;
  type("{release:shift}");
  EXPECT_EQ(shown().size(), 2u) << "the mouse moved the caret meanwhile";
}

// The two letters marked before the field became secure vanish instead of being committed, and the
// next five go straight to the application. Five keys still make one private report, as
// reportedPrivateBox_ remembers it.
TEST_F(InputAdapterTest, StaysOutOfPasswords) {
  type("ni{secure:on}nihao");
  EXPECT_EQ(field().document, u"");
  EXPECT_THAT(passed(), ElementsAre("n", "i", "h", "a", "o"));
  EXPECT_EQ(engine().count("private"), 1);
  type("{secure:off}n");
  EXPECT_EQ(engine().count("open"), 1);
  EXPECT_EQ(field().document, u"n");
}

TEST_F(InputAdapterTest, ShortcutsCommitFirstAndReachTheApplication) {
  type("nihao{cmd+a}");
  // The engine's commit gives the plain letters, without the apostrophe seen while composing.
  EXPECT_EQ(field().document, u"nihao");
  EXPECT_THAT(passed(), ElementsAre("cmd+a"));
  type("n");
  EXPECT_THAT(engine().pressed(), ElementsAre('N', 'I', 'H', 'A', 'O', VK::noKey, 'N'))
      << "no Command, and a neutral key after what the engine missed";
}

TEST_F(InputAdapterTest, PutsTheCaretInsideAPair) {
  // The pair is two units long, so a shift of -1 from its end puts the caret at 1, between the
  // halves.
  engine().nextKeyOutputs = {commits(u"（）", -1)};
  type("(");
  EXPECT_EQ(field().document, u"（）");
  EXPECT_EQ(field().caret, 1);
  // One Backspace takes both halves and is eaten, so the application does not delete once more.
  type("{bs}");
  EXPECT_EQ(field().document, u"");
  EXPECT_THAT(passed(), IsEmpty());

  engine().nextKeyOutputs = {commits(u"（）", -1)};
  // The Left key ends the mark of the pair, so Backspace no longer removes both halves.
  type("({left}{bs}");
  EXPECT_EQ(field().document, u"（）") << "another key came between";
}

TEST_F(InputAdapterTest, ReadsTheTextAroundTheCaretForSymbols) {
  settings_.autoPairWanted = true;
  type("[");
  EXPECT_EQ(engine().keys.back().caret, (CaretText{.readable = true})) << "an empty field";

  // Only the letter before the caret is expected; the object placeholder after it is not reported
  // as a character.
  field().document = u"a\uFFFC";
  field().caret = 1;
  type("[");
  EXPECT_EQ(engine().keys.back().caret, (CaretText{.readable = true, .before = 'a'}));
  type("9");
  EXPECT_EQ(engine().keys.back().caret, CaretText()) << "a digit is no symbol";

  settings_.caretBeforeWanted = true;
  field().document = u"\U0001F600";
  // The emoji takes two UTF-16 units, so 2 is the place right after it, and the engine must get
  // one whole code point.
  field().caret = 2;
  type("n");
  EXPECT_EQ(engine().keys.back().caret, (CaretText{.beforeOnly = true, .before = 0x1F600}));
}

TEST_F(InputAdapterTest, SendsTheTextBeforeTheCaretAsContext) {
  settings_.readsContext = true;
  field().document = u"hello";
  field().caret = 4;
  type("n");
  // The caret at 4 leaves out the last letter of the word.
  EXPECT_THAT(engine().calls, ElementsAre("context hell read"));
  type("i");
  EXPECT_EQ(engine().calls.size(), 1u) << "once for a composition";
}

TEST_F(InputAdapterTest, AClickElsewhereLeavesTheTextBehind) {
  field().document = u"ab";
  field().caret = 2;
  type("nihao");
  // The marked text covers 2 to 8, so a caret at 0 lies outside it.
  field().caret = 0;
  look();
  EXPECT_TRUE(window().visible) << "one look proves nothing";
  look();
  EXPECT_FALSE(window().visible);
  EXPECT_TRUE(adapter().isComposing());

  // The key finds the old composition stale: its six units stay as plain text after the first two,
  // and the new letter is marked from 8 on.
  type("n");
  EXPECT_EQ(field().document, u"abni'haon");
  EXPECT_EQ(field().marked, (TextRange{8, 1}));
}

TEST_F(InputAdapterTest, TheWindowComesBackWithTheCaret) {
  type("nihao");
  field().document += u" more";
  // The marked text ends at 6. A caret at 10 is outside, while one at 6 still counts as inside, so
  // the window may return.
  field().caret = 10;
  look(2);
  EXPECT_FALSE(window().visible);
  field().caret = 6;
  // Coming back takes two looks that agree, just as leaving does.
  look();
  EXPECT_FALSE(window().visible);
  look();
  EXPECT_TRUE(window().visible);

  field().caret = 10;
  // Two looks hide the window and the other fifty use up watchReturnLooks. After that the caret's
  // return goes unseen until a key is typed.
  look(2 + InputAdapter::watchReturnLooks);
  field().caret = 6;
  look(5);
  EXPECT_FALSE(window().visible) << "nobody looks any more";
  type("{bs}");
  EXPECT_TRUE(window().visible);
}

TEST_F(InputAdapterTest, NoticesThatTheApplicationDroppedTheComposition) {
  type("nihao");
  field().document.clear();
  // The client now shows no marked range, so the adapter clears the engine and puts no letters
  // back into the field.
  field().marked.reset();
  field().caret = 0;
  look(2);
  EXPECT_FALSE(adapter().isComposing());
  EXPECT_EQ(engine().typed, "");
  EXPECT_EQ(field().document, u"");
}

TEST_F(InputAdapterTest, KeepsTheTextThatTheApplicationMadeOfIt) {
  type("nihao");
  // Same length and same caret, so only reading the text back can show the change. Space then
  // finds no composition and goes to the application instead of choosing a candidate.
  field().document = u"NI'HAO";
  type("{space}");
  EXPECT_EQ(field().document, u"NI'HAO");
  EXPECT_THAT(passed(), ElementsAre("space"));
}

TEST_F(InputAdapterTest, ChoosesClickedCandidates) {
  // Scripts count candidates from 1 and the engine from 0, so 2 becomes index 1. The 7 is the
  // revision of the candidates that were shown.
  type("nihao{select:2}");
  EXPECT_EQ(field().document, u"拟好");
  EXPECT_THAT(engine().calls, ElementsAre("select 1 of 7"));
  EXPECT_FALSE(adapter().isAwaitingNextWords()) << "only keys ask for next words";
}

TEST_F(InputAdapterTest, ShowsNextWordsWhenTheyCome) {
  settings_.showsNextWords = true;
  type("nihao{space}");
  EXPECT_TRUE(adapter().isAwaitingNextWords());
  engine().refreshed = nextWords();
  // The first call fetches the callback that the adapter left with the session, the second runs
  // it.
  engine().candidatesDidChange()();
  EXPECT_TRUE(adapter().isPredicting());
  EXPECT_TRUE(window().visible);
  EXPECT_EQ(field().document, u"你好") << "nothing is marked";

  field().caret = 0;
  look(2);
  EXPECT_FALSE(window().visible) << "they were meant for another place";
  // Closing the offer must also tell the engine, or it would go on predicting.
  EXPECT_EQ(engine().count("clear"), 1);
}

TEST_F(InputAdapterTest, ADigitBeforeTheNextWordsIsADigit) {
  settings_.showsNextWords = true;
  // The offer has not arrived yet, so the digit cannot choose from it: waiting ends, the engine is
  // cleared, and the key passes.
  type("nihao{space}1");
  EXPECT_EQ(engine().count("clear"), 1);
  EXPECT_THAT(passed(), ElementsAre("1"));
}

TEST_F(InputAdapterTest, MakesANewSessionWhenTheEngineForgotIt) {
  type("ni");
  const auto old = session_;
  engine().ended = true;
  type("h");
  EXPECT_NE(session_, old);
  // The ended session cannot commit, so the first two letters stay as last shown; the third is
  // already marked by the new session.
  EXPECT_EQ(field().document, u"nih");  // what was being composed stays
  // dropSession() removed the callback, so the old session can no longer call the adapter.
  EXPECT_FALSE(old->candidatesDidChange());
}

TEST_F(InputAdapterTest, LettersStayWhenTheEngineIsGone) {
  type("ni");
  engine().ended = true;
  engineStarts_ = false;
  // There is no engine to ask and none to replace it, so the marked letters must become plain text
  // from lastMarked_ alone.
  adapter().deactivate(player_->field);
  EXPECT_EQ(field().document, u"ni");
  EXPECT_EQ(field().markedRange().length, 0);
}

TEST_F(InputAdapterTest, SaysOnceThatTheEngineDidNotStart) {
  engineStarts_ = false;
  // Gives an adapter that never had a session. Two keys then fail to get one, yet a single message
  // is shown.
  restart();
  type("ab");
  EXPECT_THAT(passed(), ElementsAre("a", "b"));
  EXPECT_THAT(shown(), ElementsAre("柯瓦未能启动"));
}

TEST_F(InputAdapterTest, SaysNothingWhileTheEngineMovesItsData) {
  engineStarts_ = false;
  InputAdapterParts moving = parts();
  // Must be set before the player takes the parts, hence a player of its own here.
  moving.engineRuns = [] { return true; };
  ScriptPlayer player(std::move(moving));
  player.play(*parseScript("a"));
  EXPECT_THAT(player.indicator.shown, IsEmpty());
}

TEST_F(InputAdapterTest, MenuCommandsEndTheComposition) {
  type("nihao");
  adapter().performMenuCommand(MenuCommand::shuangpin, player_->field);
  EXPECT_EQ(field().document, u"nihao");
  EXPECT_EQ(engine().ime.pinyinStyle, PinyinStyle::shuangpin);
  // The same command twice must reach the engine twice, even though the style no longer changes.
  adapter().performMenuCommand(MenuCommand::shuangpin, player_->field);
  EXPECT_EQ(engine().count("style"), 2) << "also when it is set already";
  EXPECT_EQ(engine().count("mode"), 0);

  adapter().toggleChineseFromMenuBar();
  EXPECT_THAT(shown(), ElementsAre("英"));
}

TEST_F(InputAdapterTest, AnotherAdapterTakesTheFocus) {
  type("nihao");
  ActiveAdapterRegistry registry;
  RecordingWindow window;
  RecordingIndicator indicator;
  // Both adapters share one window, indicator and registry, which is what makes them compete for
  // the focus.
  const auto make = [&] {
    InputAdapterParts p = parts();
    p.window = &window;
    p.indicator = &indicator;
    p.registry = &registry;
    return InputAdapter::create(std::move(p));
  };
  const auto first = make();
  const auto second = make();
  const auto one = std::make_shared<FieldClient>();
  const auto two = std::make_shared<FieldClient>();
  first->handleKeyDown({45}, one);
  second->handleKeyDown({45}, two);
  EXPECT_EQ(one->document, u"n");
  // The second adapter's key took the focus, and the first committed its letter while yielding:
  // the text stays but is no longer marked.
  EXPECT_EQ(one->marked, std::nullopt);
  EXPECT_EQ(window.owner.lock(), second);

  // By now the second adapter owns the window, so this must neither hide it nor remove its
  // handlers.
  first->deactivate(one);  // the news comes late
  EXPECT_TRUE(window.visible);
  EXPECT_TRUE(window.handlers.onCandidateSelected);
  second->close();
  EXPECT_FALSE(window.visible);
  EXPECT_FALSE(window.handlers.onCandidateSelected);
  EXPECT_EQ(registry.active(), nullptr);
}

TEST_F(InputAdapterTest, LeavesTheFieldWithTheTextInIt) {
  type("nihao{blur}");
  EXPECT_EQ(field().document, u"nihao");
  EXPECT_FALSE(window().visible);
  // After the return a new composition starts behind the old text, and the commit request turns it
  // into plain text too.
  type("{focus}n{commit}");
  EXPECT_EQ(field().document, u"nihaon");
}

TEST_F(InputAdapterTest, RecognisedTextWaitsForAKey) {
  const auto recognise = [this](VoiceState state) {
    KeyOutput output = ToySession::ok();
    output.eaten = true;
    output.voiceState = VoiceState::listening;
    // The listening answer to the key starts the poll; a single firing then sees the final state
    // and ends it.
    engine().nextKeyOutputs = {output};
    type("{f5}");
    EXPECT_TRUE(adapter().isVoiceActive());
    engine().voice = {state, u"你好"};
    fire(InputAdapter::voicePollInterval);
    EXPECT_FALSE(adapter().isVoiceActive());
  };

  recognise(VoiceState::done);
  EXPECT_EQ(adapter().shownVoiceText(), u"你好");
  // The first Escape takes the recognised text back. The two repeats find nothing left to undo but
  // are eaten as well, through voiceUndoKey_.
  type("{esc*3}");
  EXPECT_EQ(field().document, u"");
  EXPECT_THAT(passed(), IsEmpty()) << "its repeats neither";

  recognise(VoiceState::done);
  type("{enter}");
  EXPECT_EQ(field().document, u"你好");
  EXPECT_THAT(passed(), IsEmpty());

  // This state commits by itself, so a second copy stands in the field without any key.
  recognise(VoiceState::doneCommit);
  EXPECT_EQ(field().document, u"你好你好");
  EXPECT_EQ(adapter().shownVoiceText(), std::nullopt);
}

TEST_F(InputAdapterTest, OtherApplicationsInFrontHideTheWindow) {
  type("nihao");
  // Coming to the front of the field's own application changes nothing, nor does the end of a
  // different one. Only a different application in front hides the window, and the next key shows
  // it again.
  adapter().systemDidChange({SystemChange::Kind::applicationActivated, "headless.field"});
  EXPECT_TRUE(window().visible);
  adapter().systemDidChange({SystemChange::Kind::applicationGone, "another"});
  EXPECT_TRUE(window().visible);
  adapter().systemDidChange({SystemChange::Kind::applicationActivated, "another"});
  EXPECT_FALSE(window().visible);
  type("{bs}");
  EXPECT_TRUE(window().visible);
}

TEST(ModifierTracker, KnowsCapsLockOnlyFromEvents) {
  ModifierTracker tracker;
  // Before any event the state is unknown, so even "off" counts as a change.
  EXPECT_TRUE(tracker.capsLockChanged(ModifierFlags::none));
  tracker.record(ModifierFlags::numericPad | ModifierFlags::command);
  // The numeric pad flag is dropped when flags are recorded.
  EXPECT_EQ(tracker.flags, ModifierFlags::command);
  EXPECT_FALSE(tracker.capsLockChanged(ModifierFlags::none));
  EXPECT_TRUE(tracker.capsLockChanged(ModifierFlags::capsLock));
  EXPECT_FALSE(tracker.hasModifierDown());
  tracker.reset();
  // Settling sets the flags without making Caps Lock known, unlike record().
  tracker.settle(ModifierFlags::shift);
  EXPECT_FALSE(tracker.capsLockKnown);
  EXPECT_TRUE(tracker.hasModifierDown());
}

}  // namespace
}  // namespace kolva
