/*
 * Runs ConfigModel against a fake backend and a clock that is moved by hand, so that waits,
 * refusals and overlapping saves come in a fixed order and take no real time. A test loads the
 * model, edits it, moves the clock or flushes, and then compares the document with the patches
 * that the backend received. Where a save must stay under way, the backend holds its answer until
 * the test releases it. The later tests turn to the controls' bindings and to edits that change
 * several settings.
 */
#include "KolvaSettings/logic/settings/config_model.h"

#include <gmock/gmock.h>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/fakes/manual_scheduler.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using EditResult = ConfigModel::EditResult;

JSONValue json(std::string_view text) { return JSONValue::parsed(text).value(); }

// `model` is built from the two members above it, and members are initialised in the order of
// their declaration, so it has to stay below them.
struct ConfigModelTest : testing::Test {
  std::shared_ptr<FakeBackend> backend = std::make_shared<FakeBackend>();
  std::shared_ptr<ManualScheduler> clock = std::make_shared<ManualScheduler>();
  std::shared_ptr<ConfigModel> model = std::make_shared<ConfigModel>(backend, clock);

  // The task is dropped because the fake answers before `load` returns: tests read the new state
  // on the very next line.
  void load() {
    model->load();
    model->observeBackend();
  }
  // Compared as text, so an expected string must match in the order of its keys too.
  std::vector<std::string> patches() const {
    std::vector<std::string> texts;
    for (const JSONValue& patch : backend->receivedPatches) texts.push_back(patch.serialized());
    return texts;
  }
};

TEST_F(ConfigModelTest, LoadsAndTriesAgain) {
  // Before a load edits are refused, while reads already give the defaults, such as 7 for the page
  // size.
  EXPECT_FALSE(model->set("theme", "moon_dark"));
  EXPECT_EQ(model->integer("engine.page_size"), 7);
  EXPECT_EQ(model->request("privacy.collect_input", true), EditResult::refused);

  backend->loadFailure = SettingsError::serverUnavailable();
  model->load();
  EXPECT_EQ(model->loadState(), ConfigModel::LoadState::failed);
  EXPECT_EQ(model->loadError(), SettingsError::serverUnavailable());
  backend->loadFailure.reset();
  backend->config = json(R"({"engine":{"page_size":5},"theme":null})");
  load();
  EXPECT_EQ(model->loadState(), ConfigModel::LoadState::ready);
  EXPECT_EQ(model->integer("engine.page_size"), 5);
  // A null in the loaded document reads like a missing setting and gives the default.
  EXPECT_EQ(model->string("theme"), "moon_light");
  EXPECT_EQ(model->info().build, "fake");
}

// An edit every 0.1 s keeps restarting the wait of 0.25 s, so the longest wait of 1 s decides.
// Edits 1 to 10 fall at 0 to 0.9 s and leave at 1.0; edit 11, at 1.0 s, starts the next second.
TEST_F(ConfigModelTest, SendsEditsTogetherAtLatestAfterASecond) {
  load();
  std::vector<double> sent;
  size_t known = 0;
  for (int i = 1; i <= 30; ++i) {
    EXPECT_TRUE(model->set("style.font_point", 20 + i));
    clock->advance(0.1);
    // Tenths have no exact binary form, so the time is rounded before it is compared.
    if (backend->receivedPatches.size() > known) sent.push_back(std::round(clock->now() * 10) / 10);
    known = backend->receivedPatches.size();
  }
  clock->advance(10);
  EXPECT_THAT(sent, ElementsAre(1.0, 2.0, 3.0));
  EXPECT_EQ(backend->receivedPatches.size(), 3u);
  EXPECT_EQ(model->document(), backend->config);
}

TEST_F(ConfigModelTest, SendsNothingForAnEditTakenBack) {
  load();
  model->set("theme", "moon_dark");
  // Still inside the wait of 0.25 s, so the first edit hasn't been sent when it is undone.
  clock->advance(0.2);
  model->set("theme", "moon_light");
  // Nothing differs from the confirmed settings any more, so the timer must be gone too, not just
  // find nothing to send.
  EXPECT_TRUE(clock->idle());
  EXPECT_FALSE(model->hasUnsavedChanges());
  EXPECT_TRUE(backend->receivedPatches.empty());
}

TEST_F(ConfigModelTest, KeepsEditsOnTopOfChangesFromElsewhere) {
  load();
  model->set("engine.page_size", 5);
  // Built from the backend's own settings, which don't have the new page size yet: the report must
  // not undo the edit.
  JSONValue elsewhere = backend->config.setting(ConfigKey("theme").path, "moon_dark");
  backend->pushExternalChange(elsewhere);
  EXPECT_EQ(model->string("theme"), "moon_dark");
  EXPECT_EQ(model->integer("engine.page_size"), 5);
  // Somebody made the same edit.
  backend->pushExternalChange(elsewhere.setting(ConfigKey("engine.page_size").path, 5));
  // The report now contains the edit, so nothing is left to send and the timer is dropped.
  EXPECT_TRUE(clock->idle());
}

TEST_F(ConfigModelTest, TakesBackARefusedSaveAndKeepsLaterEdits) {
  load();
  backend->hold();
  backend->failNextPatches({SettingsError::rejected()});
  model->set("theme", "moon_dark");
  // Exactly the wait for further edits: the save starts here, and its answer is held.
  clock->advance(0.25);
  EXPECT_TRUE(model->isSaving());
  model->set("engine.page_size", 5);
  backend->pushExternalChange(
      backend->config.setting(ConfigKey("style.layout").path, "horizontal"));
  clock->advance(1);  // its own save waits for the first
  EXPECT_EQ(backend->receivedPatches.size(), 1u);

  backend->releaseHeld();
  // Three sources are told apart: the refused theme goes back, the page size edited after sending
  // stays, and so does the layout reported during the save.
  EXPECT_EQ(model->string("theme"), "moon_light");
  EXPECT_EQ(model->integer("engine.page_size"), 5);
  EXPECT_EQ(model->string("style.layout"), "horizontal");
  ASSERT_TRUE(model->failure());
  EXPECT_THAT(model->failure()->keys, ElementsAre("theme"));
  EXPECT_EQ(model->failedSaves(), 1);
  backend->release();
  EXPECT_THAT(patches(), ElementsAre(R"({"theme":"moon_dark"})", R"({"engine":{"page_size":5}})"));
  EXPECT_FALSE(model->isSaving());
  EXPECT_EQ(backend->config, model->document());
}

// The answer to a save replaces what was sent. The edit says 10 and the backend makes it 9; 9 is
// then shown and must not count as a new edit to send.
TEST_F(ConfigModelTest, ShowsWhatTheInputMethodMadeOfAPatch) {
  load();
  backend->normalizer = [](const JSONValue& document) {
    return document.setting(ConfigKey("engine.page_size").path, 9);
  };
  model->set("engine.page_size", 10);
  model->flush();
  EXPECT_EQ(model->integer("engine.page_size"), 9);
  EXPECT_FALSE(model->hasUnsavedChanges());
}

TEST_F(ConfigModelTest, SendsSettingsThatBelongTogether) {
  // Values set beforehand and never edited below. They still appear in the patch, because the
  // switch keys are sent as a group; likewise the edit of `context.rank` brings along the other
  // three numbers of `context`.
  backend->config = backend->config.setting(ConfigKey("shortcuts.ascii_toggle").path, "disabled")
                        .setting(ConfigKey("ascii_composer.switch_key.Shift_L").path, "code");
  load();
  model->set("context.rank", 64);
  SwitchKeys keys(model->document());
  keys.shortcuts[SwitchSlot::punctuation] = "Ctrl+,";
  model->setSwitchKeys(keys);
  model->flush();
  EXPECT_THAT(patches(), ElementsAre(R"({"ascii_composer":{"switch_key":{"Shift_L":"code"}},)"
                                     R"("context":{"compose":128,"next":256,"rank":64,)"
                                     R"("translate":32},"shortcuts":{"ascii_toggle":"disabled",)"
                                     R"("punct_toggle":"Ctrl+,"}})"));
}

TEST_F(ConfigModelTest, FlushWaitsForEditsMadeMeanwhile) {
  load();
  backend->hold();
  model->set("theme", "moon_dark");
  std::optional<bool> quit;
  EXPECT_TRUE(model->finishBeforeQuit([&](bool failed) { quit = failed; }));
  model->set("engine.page_size", 5);
  // Answers the first save but leaves the backend holding, so the second patch is received and not
  // yet answered. That is why `quit` is still empty.
  backend->releaseHeld();
  EXPECT_EQ(backend->receivedPatches.size(), 2u);
  EXPECT_EQ(quit, std::nullopt);
  // Set after the second patch has arrived: the fake settles the result when it answers.
  backend->failNextPatches({SettingsError::timedOut()});
  backend->release();
  EXPECT_EQ(quit, true);
  // The refused edit was taken back, so nothing is left to save and the callback must not run.
  EXPECT_FALSE(model->finishBeforeQuit([](bool) { FAIL(); }));
}

// Neither a waiting save nor a waiting flush may own the model; a strong reference kept in either
// would fail the check of `weak`. The patch already handed over still takes effect in the backend.
TEST_F(ConfigModelTest, GoesAwayWithASaveUnderWay) {
  load();
  backend->hold();
  model->set("theme", "moon_dark");
  model->flush();
  const std::weak_ptr<ConfigModel> weak = model;
  // Clears the shared pointer; this isn't ConfigModel::reset, which takes a key.
  model.reset();
  EXPECT_TRUE(weak.expired());
  backend->release();
  EXPECT_EQ(backend->config.text("theme"), "moon_dark");
}

TEST_F(ConfigModelTest, AsksBeforeItCollectsInput) {
  load();
  int asked = 0;
  const Binding<bool> collect = model->boolBinding("privacy.collect_input", [&] { ++asked; });
  // Through the control the value isn't written, only `confirm` is called. The direct `set` below
  // stands for the user's consent and asks nothing.
  collect.set(true);
  EXPECT_EQ(asked, 1);
  EXPECT_FALSE(collect.get());
  EXPECT_TRUE(model->set("privacy.collect_input", true));
  EXPECT_TRUE(model->boolean("privacy.experience_program"));
  // The two settings are tied in both directions: collecting switched the program on, and leaving
  // the program ends the collecting.
  EXPECT_TRUE(model->set("privacy.experience_program", false));
  EXPECT_FALSE(collect.get());
}

TEST_F(ConfigModelTest, ChangesListsByTheirMembers) {
  load();
  std::vector<std::string> heard;
  const auto tick = [&](const char* group, bool on) {
    model->memberBinding("engine.fuzzy_groups", group, [&](const auto& all) { heard = all; })
        .set(on);
  };
  tick("n_l", true);
  tick("z_zh", true);
  // The list has a fixed order, whichever member was ticked first.
  EXPECT_THAT(heard, ElementsAre("z_zh", "n_l"));
  tick("unknown", true);
  tick("z_zh", false);
  tick("n_l", false);  // the last one stays
  EXPECT_THAT(heard, ElementsAre("n_l"));

  const auto selection = std::make_shared<FuzzySelection>();
  const auto region = model->fuzzyRegionBinding("engine.fuzzy_groups", selection);
  region.set(FuzzyChoice::ofRegion(1));
  EXPECT_THAT(model->stringList("engine.fuzzy_groups"),
              ElementsAre("n_l", "en_eng", "in_ing", "f_h"));
  // Going back to the custom choice restores the list ticked by hand before the region replaced
  // it.
  region.set(FuzzyChoice::custom());
  EXPECT_THAT(model->stringList("engine.fuzzy_groups"), ElementsAre("n_l"));
}

TEST_F(ConfigModelTest, ChoosesASkinWholeOrNotAtAll) {
  load();
  // The skin alone would do, but the bad theme refuses both; the check of unsaved changes below
  // shows that no half was written.
  EXPECT_FALSE(model->chooseSkin(json(R"({"skin":"ocean","theme":"nope"})")));
  EXPECT_FALSE(model->chooseSkin(json(R"({"skin":"../x"})")));
  EXPECT_FALSE(model->hasUnsavedChanges());
  EXPECT_TRUE(model->chooseSkin(json(R"({"skin":"ocean","skin_dark":"","theme":"moon_dark",)"
                                     R"("theme_follow_system":false})")));
  // Four settings were given, but the patch names just the two whose values changed.
  EXPECT_EQ(model->pendingPatch(), json(R"({"skin":"ocean","theme":"moon_dark"})"));
  EXPECT_TRUE(model->reset("theme"));
  EXPECT_EQ(model->string("theme"), "moon_light");
}

}  // namespace
}  // namespace kolva::settings
