// Models and translation, with an input method in memory and a program in the place of the
// model server.

#include "KolvaSettings/logic/learning/learning_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "KolvaSettings/logic/fakes/models_fixture.h"
#include "formats/glossary_writer.h"
#include "protocols/test_llama_server.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::Pair;

// Both controllers share model_ and packs_, so a feature switched through models_ can start a
// trial in learning_, and the tests read the outcome from the same settings.
class ModelsTest : public ModelsFixture {
 protected:
  ModelsTest() {
    // The tests write into these folders with std::ofstream, which creates files but not the
    // directories above them.
    std::filesystem::create_directories(folder_ / "glossary");
    std::filesystem::create_directories(folder_ / "translator/v1");
    std::filesystem::create_directories(folder_ / "X.app/Contents/Helpers");
    PackApplication application;
    application.translatorServer = program_.program();
    connect(application);
    learning_ = std::make_shared<LearningController>(model_, packs_, models_);
    // A separate step after make_shared, because shared_from_this can't be used while the
    // constructor is still running.
    learning_->connect();
  }
  // The body of a destructor runs before the members are destroyed, so a trial has ended while
  // program_ and the folder of the fixture still exist.
  ~ModelsTest() override { learning_->close(); }

  void load() {
    ModelsFixture::load();
    EXPECT_TRUE(run_until_finished(models_->refresh()));
  }
  // The file holds plain text, not an archive; what counts is the answer of the store in memory.
  // When the plugin is already there, the import leaves a question open, and the test has to
  // answer or cancel it.
  void importSmart() {
    std::ofstream(folder_ / "Smart.zip") << "a package";
    EXPECT_TRUE(run_until_finished(models_->importPlugin(folder_ / "Smart.zip")));
  }
  void choose(ModelRole role, const std::string& value) {
    models_->choose(role, value);
    settle();
  }
  // Waits for both controllers, since a change made through models_ may be followed by a trial in
  // learning_. A wait that runs out shows up as a failed expectation.
  void settle() {
    EXPECT_TRUE(
        run_main_queue_until([this] { return !models_->isBusy() && !learning_->isTesting(); }, 60));
  }

  const mivora::mt::TestLlamaServer program_;
  std::shared_ptr<LearningController> learning_;
};

TEST_F(ModelsTest, APluginServesOnceTheUserAgreed) {
  load();
  importSmart();
  ASSERT_EQ(models_->plugins().size(), 1U);
  backend_->pluginStore.refuses = true;
  choose(ModelRole::next, "smart");
  EXPECT_EQ(model_->string("plugins.next"), "");
  // A refusal by the user leaves the setting as it was, and isn't reported as a failure.
  EXPECT_FALSE(models_->failure());

  backend_->pluginStore.refuses = false;
  backend_->pluginStore.waits = 3;
  choose(ModelRole::next, "smart");
  EXPECT_EQ(model_->string("plugins.next"), "smart");
  EXPECT_TRUE(model_->boolean("plugins.enable"));

  // A second copy, and one that takes its place but isn't trusted.
  importSmart();
  ASSERT_TRUE(models_->question());
  models_->answer("keep_both");
  settle();
  EXPECT_EQ(models_->plugins().size(), 2U);
  importSmart();
  EXPECT_TRUE(run_until_finished(models_->cancelImport()));
  // After cancelling, the store must hold nothing back, or the abandoned package would stay
  // behind.
  EXPECT_TRUE(backend_->pluginStore.held.empty());
  importSmart();
  backend_->pluginStore.refuses = true;
  models_->answer("replace");
  settle();
  // The replaced plugin has lost its consent, so the task goes back to the empty value. It was the
  // only plugin with a task, so plugins go off as a whole too.
  EXPECT_EQ(model_->string("plugins.next"), "");
  EXPECT_FALSE(model_->boolean("plugins.enable"));

  // The id that the copy got from "keep_both". It serves no task, so one plugin is left once it is
  // removed.
  models_->select("smart-2");
  models_->askRemove();
  models_->answer("remove");
  settle();
  EXPECT_EQ(models_->plugins().size(), 1U);
}

TEST_F(ModelsTest, APackageThatIsTooLargeIsNotCopied) {
  load();
  std::ofstream(folder_ / "huge.zip") << "a package";
  // 2 GiB are 2,147,483,648 bytes, and the file is one byte longer. Without uintmax_t the shift
  // would overflow an int of 32 bits.
  std::filesystem::resize_file(folder_ / "huge.zip", (uintmax_t{2} << 30) + 1);  // takes no room
  EXPECT_TRUE(run_until_finished(models_->importPlugin(folder_ / "huge.zip")));
  EXPECT_TRUE(models_->failure());
  EXPECT_FALSE(std::filesystem::exists(folder_ / "plugins/.incoming/huge.zip"));
}

TEST_F(ModelsTest, DetailsBelongToThePluginThatIsSelected) {
  load();
  importSmart();
  // Held requests fix the order: the details are asked for, the selection moves, and only then
  // does the answer come. That late answer must not fill the details of the other row.
  backend_->holdRequests();
  models_->showDetails();
  models_->select(ModelsController::builtinRow);
  backend_->releaseRequests();
  settle();
  EXPECT_FALSE(models_->details());
  // The counterpart: with the selection left alone, the same call does bring details, so the empty
  // result above isn't just a call that never works.
  models_->select("smart");
  models_->showDetails();
  settle();
  EXPECT_TRUE(models_->details());
}

TEST_F(ModelsTest, ALostAnswerLeavesThePageUsable) {
  load();
  importSmart();
  // One error for one request, so the second attempt below gets a proper answer and must be
  // written.
  backend_->failNextRequests({SettingsError::serverUnavailable()});
  choose(ModelRole::rank, "smart");
  EXPECT_TRUE(models_->failure());
  models_->dismissFailure();
  choose(ModelRole::rank, "smart");
  EXPECT_EQ(model_->string("plugins.rank"), "smart");
}

TEST_F(ModelsTest, ThePreviewShowsWhatThePackSays) {
  using mivora::GlossPos;
  // Written before load(), so that the pack is there when the models are refreshed. It knows just
  // one of the three candidates.
  std::ofstream(folder_ / "glossary/zh-en.gloss", std::ios::binary) << mivora::glossary_pack(
      "zh", "en", 1,
      {{"时间", "shi:jian", {{GlossPos::noun, "time"}, {GlossPos::none, "moment"}}}});
  load();
  model_->set("learning.chinese_target", "en");
  EXPECT_EQ(learning_->preview().typed, "shijian");
  // The noun gets "n. " and the sense without a part of speech gets no prefix; " · " stands
  // between them. Candidates that the pack lacks keep their row, with an empty gloss.
  EXPECT_THAT(learning_->preview().rows,
              ElementsAre(Pair("时间", "n. time · moment"), Pair("事件", ""), Pair("实践", "")));
  EXPECT_TRUE(learning_->missingPacks().empty());
  model_->set("learning.english_target", "ja");
  // No pack from English to Japanese was written. The list names the target language, not the
  // pair.
  EXPECT_THAT(learning_->missingPacks(), ElementsAre("ja"));
}

TEST_F(ModelsTest, AModelThatTranslatesNothingIsSwitchedOff) {
  std::ofstream(folder_ / "translator/translator.json")
      << R"({"dir":"v1","model":"m.gguf","prompt":"kolva-mt-1","version":1})";
  std::ofstream(folder_ / "translator/v1/m.gguf") << "odd";
  load();
  EXPECT_TRUE(models_->setFeature(ModelFeature::translate, true));
  // The trial has begun by the time setFeature returns, before the main queue gets to run.
  EXPECT_TRUE(learning_->isTesting());
  settle();
  EXPECT_TRUE(learning_->failed());
  EXPECT_FALSE(model_->boolean("learning.translator"));

  // Opening the stream truncates the file, so "odd" is gone and the model is empty. With this one
  // the trial passes, which also has to clear the failure of the last.
  std::ofstream(folder_ / "translator/v1/m.gguf") << "";
  EXPECT_TRUE(models_->setFeature(ModelFeature::translate, true));
  settle();
  EXPECT_FALSE(learning_->failed());
  EXPECT_TRUE(model_->boolean("learning.translator"));
  EXPECT_EQ(model_->string("learning.translator_device"), "cpu");
}

}  // namespace
}  // namespace kolva::settings
