/*
 * Tests the rules for switch keys on the default document, the editor on a model with a fake
 * backend, and the shortcut advice on a table of cases. The helpers combo() and tap() build the
 * choices that are asked for and expected. Most rule tests change one entry of the defaults and
 * look at the choice or refusal that follows.
 */
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/keys/switch_key_text.h"

namespace kolva::settings {
namespace {

using Refusal = SwitchKeys::Refusal;
using enum SwitchSlot;
using enum Refusal::Case;

const KeyChoice kNone = NoKey();

// Text that doesn't parse fails the test and is printed, so a typing error in a case isn't
// mistaken for a broken rule.
KeyChoice combo(const char* text) {
  mivora::KeyboardShortcut shortcut;
  EXPECT_TRUE(mivora::parse_keyboard_shortcut(text, &shortcut)) << text;
  return shortcut;
}

KeyChoice tap(ModifierFamily family, TapSide side = TapSide::either) {
  return KeyTap{family, side};
}

SwitchKeys defaults() { return SwitchKeys(ConfigSchema::defaultDocument()); }

TEST(SwitchKeys, HaveAShortcutOrTaps) {
  // In the order of allSwitchSlots. The first slot has an empty shortcut, so its Shift taps show;
  // the voice slot has neither.
  EXPECT_EQ(defaults().choices(),
            (std::vector<KeyChoice>{tap(ModifierFamily::shift), combo("Ctrl+;"), combo("Ctrl+."),
                                    combo("Shift+Space"), kNone}));
  SwitchKeys keys = defaults();
  // Text that doesn't parse is kept and shown, but can't be chosen anew.
  keys.shortcuts[width] = "Hyper+K";
  EXPECT_EQ(keys.choice(width), KeyChoice(UnknownKey{"Hyper+K"}));
  EXPECT_EQ(keys.refusal(width, UnknownKey{"Hyper+K"}), Refusal{notASwitchKey});
}

TEST(SwitchKeys, AreRefusedWhenSomebodyHasThem) {
  const SwitchKeys keys = defaults();
  const auto left = tap(ModifierFamily::option, TapSide::left);
  EXPECT_EQ(keys.refusal(inputStyle, combo("Ctrl+.")), (Refusal{takenBy, punctuation}));
  // A slot isn't compared with itself, so asking for its own shortcut is fine.
  EXPECT_EQ(keys.refusal(punctuation, combo("Ctrl+.")), std::nullopt);
  // The first slot has both Shift keys, and one of them is enough to clash.
  EXPECT_EQ(keys.refusal(inputStyle, tap(ModifierFamily::shift, TapSide::right)),
            (Refusal{takenBy, chineseEnglish}));
  EXPECT_EQ(keys.refusal(inputStyle, combo("Ctrl+C")), Refusal{notASwitchKey});
  EXPECT_EQ(keys.refusal(inputStyle, left), std::nullopt);

  // Taps that a shortcut hides give way, but not the voice key's.
  SwitchKeys hidden = keys;
  // Punctuation still has Ctrl+. as its shortcut, which hides this tap from choice().
  hidden.tapActions["Alt_R"] = "toggle_punct";
  EXPECT_EQ(hidden.refusal(width, left), std::nullopt);
  // The wanted key is left Alt and the hidden one right Alt: for the voice key the whole family
  // must be free.
  EXPECT_EQ(hidden.refusal(voice, left), (Refusal{takenBy, punctuation}));

  SwitchKeys activating = keys;
  // Shift and the space key. Width has Shift+Space by default, yet is refused it, because the
  // activation shortcut is compared before a slot's own choice would matter.
  activating.activateIME = {1, 0x20};
  EXPECT_EQ(activating.refusal(width, combo("Shift+Space")), Refusal{activateShortcut});
}

TEST(SwitchKeys, MoveTheirActionAlong) {
  SwitchKeys keys = defaults();
  // No slot has this action as its own, so both keys belong to chineseEnglish, and they agree on
  // what moves.
  keys.tapActions["Shift_L"] = keys.tapActions["Shift_R"] = "commit_code";
  const SwitchKeys moved =
      keys.setting(chineseEnglish, tap(ModifierFamily::control, TapSide::left));
  EXPECT_EQ(moved.tapActions.at("Control_L"), "commit_code");
  // The old key is silenced; otherwise both families would switch.
  EXPECT_EQ(moved.tapActions.at("Shift_L"), "noop");
  EXPECT_EQ(moved.choice(chineseEnglish), tap(ModifierFamily::control, TapSide::left));
}

TEST(SwitchKeys, TakeTheirDefaultsBackFromTheOtherPage) {
  // The order matters: the shortcut first frees both Shift keys, and only then does voice take the
  // right one.
  const SwitchKeys keys = defaults()
                              .setting(chineseEnglish, combo("Ctrl+Alt+Q"))
                              .setting(voice, tap(ModifierFamily::shift, TapSide::right));
  const auto restored = keys.restoringDefaults(slotsOn(SettingsPage::keys));
  // The default of chineseEnglish is either Shift key, which clashes with the right one that voice
  // holds.
  EXPECT_EQ(restored.cleared, std::vector{voice});
  EXPECT_EQ(restored.keys.choices(), defaults().choices());
}

TEST(SwitchKeysEditor, SendsAllKeysAndTellsWhenTheyAreNotKept) {
  JSONValue document = ConfigSchema::defaultDocument();
  // Stores a text for each slot, since completing() copies only values that are present. The patch
  // can then hold all five.
  for (const SwitchSlot slot : allSwitchSlots) {
    const std::vector<std::string> path = {"shortcuts", std::string(shortcutName(slot))};
    document = document.setting(path, defaultShortcut(slot));
  }
  const auto backend = std::make_shared<FakeBackend>(document);
  const auto model = std::make_shared<ConfigModel>(backend);
  run_until_finished(model->load());
  const auto editor = std::make_shared<SwitchKeysEditor>(model);

  // The refused choice sends nothing, which is why only one patch is counted below.
  EXPECT_FALSE(editor->choose(inputStyle, combo("Ctrl+.")));
  EXPECT_EQ(editor->refused(), (SwitchKeysEditor::Refused{inputStyle, {takenBy, punctuation}}));
  EXPECT_TRUE(editor->choose(punctuation, combo("Ctrl+Alt+K")));
  EXPECT_EQ(editor->refused(), std::nullopt);
  run_until_finished(model->flush());
  ASSERT_EQ(backend->receivedPatches.size(), 1u);
  // One shortcut was changed, but the other four travel with it.
  EXPECT_EQ(backend->receivedPatches[0].member("shortcuts")->objectValue()->size(), 5u);
  EXPECT_FALSE(editor->notKept());

  const std::vector<std::string> path = {"shortcuts", "punct_toggle"};
  // From here on the backend puts Ctrl+. back, so the keys after saving differ from the ones
  // chosen.
  backend->normalizer = [path](const JSONValue& document) {
    return document.setting(path, "Ctrl+.");
  };
  EXPECT_TRUE(editor->choose(punctuation, combo("Ctrl+Alt+L")));
  // choose() returns before the save is done; the check reports later, on the main queue.
  EXPECT_TRUE(run_main_queue_until([&] { return editor->notKept(); }, 60));
}

TEST(SwitchKeyText, WarnsOfShortcutsThatOthersWant) {
  // The second value is the end of the advice key, null for no advice. Several cases sit at a
  // limit: Ctrl+F9 is just past F8, Ctrl+0 is outside 1 to 9, and A isn't among the editing
  // letters.
  const std::pair<const char*, const char*> cases[] = {{"Ctrl+Space", "input_source"},
                                                       {"Alt+Space", "option"},
                                                       {"F5", "function_key"},
                                                       {"Ctrl+F5", "keyboard_focus"},
                                                       {"Ctrl+1", "desktops"},
                                                       {"Ctrl+E", "editing"},
                                                       {"Alt+Shift+A", "option"},
                                                       {"Ctrl+Shift+Space", nullptr},
                                                       {"Ctrl+F9", nullptr},
                                                       {"Ctrl+0", nullptr},
                                                       {"Ctrl+A", nullptr},
                                                       {"Ctrl+Alt+A", nullptr}};
  for (const auto& [keys, advice] : cases) {
    const auto shortcut = std::get<mivora::KeyboardShortcut>(combo(keys));
    EXPECT_EQ(systemShortcutAdvice(shortcut),
              advice ? std::optional("mac.keys.advice_" + std::string(advice)) : std::nullopt)
        << keys;
  }
}

}  // namespace
}  // namespace kolva::settings
