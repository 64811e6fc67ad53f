/*
 * Drives the controller as a page would: it presses buttons, answers questions, and reads the
 * rows, cards and notices that result. The files are real ones in a test folder, while downloads
 * come from a map of addresses to bytes. A test changes `release` first, which has no effect until
 * serve() puts it on the network or writePackage() writes it to a folder. Work goes on in worker
 * threads, so the main queue has to be run, mostly by settle(), before results can be compared.
 */
#include "KolvaSettings/logic/packs/pack_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/packs/test_network.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Ends with "/" because paths such as "glossary/zh-en.v2.gloss" are appended as they are.
const std::string source = "https://one.org/";

// The folder of the data; it moves when a test says so.
class TestLocator : public PhraseFolderLocator {
 public:
  explicit TestLocator(std::string folder) : folder(std::move(folder)) {}
  Task<Result<std::string, PhraseError>> dataFolder() override {
    // Moving wins over the folder, whatever that is set to.
    if (isMoving) return finished_task(Result<std::string, PhraseError>(PhraseError{true, {}}));
    // Read anew at each call, so a folder changed in the middle of a download is noticed by the
    // next question.
    return finished_task(Result<std::string, PhraseError>(folder));
  }
  std::string folder;
  bool isMoving = false;
};

class Packs : public testing::Test {
 protected:
  Packs() {
    // Has to exist before load(), which fails for a folder that isn't there.
    platform::create_directory(folder / "data");
    platform::create_directory(folder / "shipped");
    platform::write_file_atomically(folder / "shipped/zh-en.gloss",
                                    TestRelease::glossary("zh", "en", 1));
    PackApplication application;
    application.builtinGlossaries = folder / "shipped";
    // The trust holds the public key of release.signer, so that what the release signs is
    // accepted.
    packs = std::make_shared<PackController>(
        PackController::Parts{locator, application, "1.0.0", network,
                              PackTrust{release.signer.publicKey(), source, {}, {}, {}}});
    network->connect(packs->downloader());
    events = packs->events.subscribe([this](const PackEvent& event) {
      told.push_back((event.kind == PackEvent::Kind::installed ? "+" : "-") + event.subject.pair);
    });
    // Copies the shipped zh-en, so tests begin with version 1 of it installed and zh-ja absent.
    EXPECT_TRUE(run_until_finished(packs->load()));
  }
  // Ends the workers while the network, the locator and `told` still exist; members are destroyed
  // after this body.
  ~Packs() override { packs->close(); }

  void serve() {
    // Emptied first, so files that the release no longer has can't be fetched any more.
    network->files.clear();
    for (const auto& [path, bytes] : release.primary) network->files[source + path].bytes = bytes;
  }
  // Until nothing runs any more.
  void settle() {
    // isBusy() leaves out checks, so the activities of the translator and the rows are looked at
    // as well.
    ASSERT_TRUE(run_main_queue_until(
        [this] {
          const auto idle = [](const auto& item) { return item.activity.isIdle(); };
          return !packs->isBusy() && idle(packs->translator()) &&
                 std::all_of(packs->rows().begin(), packs->rows().end(), idle);
        },
        60));
  }
  void press(const PackSubject& subject) {
    packs->press(subject);
    settle();
  }
  static std::string key(const std::optional<LocalText>& text) {
    // "?" marks a text without a single key, such as a joined one, and "" no text at all.
    return text ? text->textKey().value_or("?") : "";
  }
  std::string noteOf(const std::string& pair) { return key(packs->row(pair)->note); }

  TestRelease release;
  platform::TestFolder folder;
  // Made from `folder`, which therefore has to be declared above.
  std::shared_ptr<TestLocator> locator = std::make_shared<TestLocator>(folder / "data");
  std::shared_ptr<TestNetwork> network = std::make_shared<TestNetwork>();
  std::shared_ptr<PackController> packs;
  Subscription events;
  std::vector<std::string> told;
};

const PackSubject zhEn = PackSubject::glossary("zh-en"), zhJa = PackSubject::glossary("zh-ja");

TEST_F(Packs, OneButtonRestoresChecksAndUpdates) {
  EXPECT_THAT(packs->installedTargets("zh"), ElementsAre("en"));
  packs->askRemove(zhEn);
  ASSERT_TRUE(packs->question());
  packs->answer(true);
  settle();
  EXPECT_THAT(packs->installedTargets("zh"), IsEmpty());
  // The removal is remembered: loading again must not copy the shipped glossary back.
  EXPECT_TRUE(run_until_finished(packs->load()));
  EXPECT_THAT(packs->installedTargets("zh"), IsEmpty());
  press(zhEn);
  EXPECT_EQ(packs->row("zh-en")->installed->version, 1u);
  // The button brought version 1 back from the shipped folder, without any request.
  EXPECT_THAT(network->urls(), IsEmpty());

  release.addGlossaries({"zh-en", "zh-ja"}, 2);
  serve();
  // For an installed glossary the first press only checks, the second downloads version 2, and the
  // third finds nothing newer. zh-ja isn't installed, so one press below is enough for it.
  press(zhEn);
  EXPECT_EQ(noteOf("zh-en"), "learning.has_update");
  EXPECT_EQ(packs->row("zh-en")->button(), (PackButton{PackButton::Kind::update, "2"}));
  press(zhEn);
  EXPECT_EQ(packs->row("zh-en")->installed->version, 2u);
  press(zhEn);
  EXPECT_EQ(noteOf("zh-en"), "learning.latest");
  press(zhJa);
  EXPECT_EQ(packs->row("zh-ja")->installed->version, 2u);
  // One removal, then the restoring, the update and the new zh-ja. Checks tell listeners nothing.
  EXPECT_THAT(told, ElementsAre("-zh-en", "+zh-en", "+zh-en", "+zh-ja"));
}

TEST_F(Packs, AFileThatTheSourcesHaveReplacedIsFoundNextTime) {
  release.addGlossaries({"zh-en"}, 2);
  serve();
  press(zhEn);
  // The check has already found version 2, so the next press goes for a file that is gone.
  network->files.erase(source + "glossary/zh-en.v2.gloss");
  press(zhEn);
  EXPECT_EQ(noteOf("zh-en"), "learning.failed_network");
  release.addGlossaries({"zh-en"}, 3);
  serve();
  // After the failure a press has to check again and find version 3, instead of asking for version
  // 2 once more. The press after it downloads.
  press(zhEn);
  press(zhEn);
  EXPECT_EQ(packs->row("zh-en")->installed->version, 3u);
}

TEST_F(Packs, ModelsAreCheckedInstalledAndRefused) {
  const PackSubject translator = PackSubject::translator();
  // Nothing is served yet, so the check fails at the network.
  press(translator);
  EXPECT_EQ(key(packs->translator().note), "learning.failed_network");
  release.addTranslator(3, "weights", "unknown");
  serve();
  press(translator);
  EXPECT_EQ(key(packs->translator().note), "mac.packs.unsupported_model");
  release.addTranslator(3, "weights", "kolva-mt-1", "1.0.1");  // we are 1.0.0
  release.addGlossaries({"zh-ja"}, 2, "1.0.1");
  serve();
  press(translator);
  press(zhJa);
  EXPECT_EQ(key(packs->translator().note), "learning.translator_needs_app");
  // A glossary for a newer app is told as not found, unlike the translator, which names the need
  // for a newer app.
  EXPECT_EQ(noteOf("zh-ja"), "learning.not_found");
  release.addTranslator(3, "weights");
  serve();
  // With none installed, one press checks and installs. Once version 3 is there, version 4 takes a
  // press to find and another to install.
  press(translator);
  ASSERT_TRUE(packs->translator().installed);
  release.addTranslator(4, "better weights");
  serve();
  press(translator);
  EXPECT_EQ(packs->translator().button(), (PackButton{PackButton::Kind::update, "4"}));
  press(translator);
  EXPECT_EQ(packs->translator().installed->version, 4u);
}

TEST_F(Packs, NothingIsInstalledOnceTheDataMoves) {
  release.addGlossaries({"zh-ja"}, 2);
  serve();
  network->asked = [this](const PackRequest& request) {
    if (request.url.ends_with(".gloss")) {
      // Posted because the hook runs on a worker while the locator is used on the main thread. The
      // folder changes after the download began and before its file is installed.
      post_to_main([this] { locator->folder = folder / "elsewhere"; });
    }
  };
  // Exists, so that the refusal can't come from a missing folder.
  platform::create_directory(folder / "elsewhere");
  press(zhJa);
  EXPECT_EQ(noteOf("zh-ja"), "mac.packs.moving");
  // The file may end up neither in the old folder nor in the new one.
  for (const char* place : {"data", "elsewhere"}) {
    EXPECT_FALSE((GlossaryStore{folder / place, {}}).installed("zh", "ja"));
  }
  // Now the locator itself reports a move, so load() fails before it reads anything.
  locator->isMoving = true;
  EXPECT_TRUE(run_until_finished(packs->load()));
  EXPECT_FALSE(packs->ready());
  EXPECT_EQ(key(packs->problem()), "mac.packs.moving");
}

TEST_F(Packs, APressEndsADownload) {
  release.addGlossaries({"zh-ja"}, 2);
  serve();
  network->asked = [this](const PackRequest& request) {
    if (!request.url.ends_with(".gloss")) return;
    std::mutex mutex;
    std::condition_variable pressed;
    bool isPressed = false;
    // The locals are captured by reference, which works because the hook doesn't return until this
    // has run. Holding the download here makes sure that the second press arrives before the file
    // does.
    post_to_main([&] {
      packs->press(zhJa);
      const std::lock_guard lock(mutex);
      isPressed = true;
      // Notified under the lock: the waiting thread can't leave and destroy `pressed` before this
      // call is over.
      pressed.notify_one();
    });
    std::unique_lock lock(mutex);
    pressed.wait(lock, [&] { return isPressed; });
  };
  press(zhJa);
  EXPECT_EQ(noteOf("zh-ja"), "learning.cancelled");
  EXPECT_FALSE(packs->row("zh-ja")->installed);
  // Otherwise the next download would be cancelled by the same hook.
  network->asked = {};
  press(zhJa);
  EXPECT_TRUE(packs->row("zh-ja")->installed);
}

TEST_F(Packs, ImportsWhatBelongsThere) {
  const auto import = [this](PackImportPlace place) {
    std::filesystem::remove_all(folder / "stick");
    release.writePackage(folder / "stick");
    packs->importPackage(folder / "stick", place);
    // The import has to be registered before importPackage() returns, so that a second one can't
    // begin.
    EXPECT_FALSE(packs->canImport(place));
    settle();
    const std::string text =
        key(packs->notice() ? std::optional(packs->notice()->text) : std::nullopt);
    return text;
  };
  release.addGlossaries({"zh-en", "zh-ja", "xx-yy"}, 2);
  EXPECT_EQ(import(PackImportPlace::voice), "offline.wrong_kind");
  EXPECT_EQ(import(PackImportPlace::learning), "?");  // several lines
  EXPECT_THAT(packs->installedTargets("zh"), ElementsAre("en", "ja"));

  // Leaves the glossaries out of the next package, which is for the translator alone.
  release.package.clear();
  release.addTranslator(4, "weights");
  import(PackImportPlace::translator);
  EXPECT_EQ(packs->translator().installed->version, 4u);
  EXPECT_EQ(import(PackImportPlace::translator), "offline.same");

  // Version 3 is older than the installed 4, so the import waits for an answer: "no" keeps 4,
  // "yes" installs 3.
  release.addTranslator(3, "weights");
  import(PackImportPlace::translator);
  ASSERT_TRUE(packs->question());
  EXPECT_EQ(packs->question()->kind, PackQuestion::Kind::importOlder);
  packs->answer(false);
  settle();
  EXPECT_EQ(packs->translator().installed->version, 4u);
  import(PackImportPlace::translator);
  packs->answer(true);
  settle();
  EXPECT_EQ(packs->translator().installed->version, 3u);
  EXPECT_THAT(network->urls(), IsEmpty());
}

TEST_F(Packs, AStickPulledOutCostsOnlyWhatWasNotCopied) {
  const PackSubject voice = PackSubject::voice(VoiceModelKind::senseVoice);
  release.addVoice(VoiceModelKind::senseVoice, 1);
  const std::string stick = folder / "stick";
  int copies = 0;
  std::function<void()> beforeThirdCopy;
  packs->downloader().freeBytes = [&](const std::string& place) {
    // The third request for free space stands for the third copy. The hook must be set before the
    // first import, since calling an empty std::function throws.
    if (++copies == 3) beforeThirdCopy();
    return PackFiles::freeBytes(place);
  };
  const auto import = [&] {
    release.writePackage(stick);
    copies = 0;
    packs->importPackage(stick, PackImportPlace::voice);
    settle();
    return key(packs->card(voice)->note);
  };
  // The whole folder is gone, or its files can't be read any more, as this one never can.
  beforeThirdCopy = [&] { std::filesystem::remove_all(stick); };
  EXPECT_EQ(import(), "offline.unreadable");
  EXPECT_FALSE(packs->card(voice)->installed);
  EXPECT_TRUE(packs->card(voice)->hasLeftovers);
  EXPECT_EQ(import(), "");
  // Two files were kept from the failed import, so just the third is copied now, and the hook for
  // the third copy isn't reached.
  EXPECT_EQ(copies, 1);
  EXPECT_TRUE(packs->card(voice)->installed);

  release.addVoice(VoiceModelKind::senseVoice, 2);
  beforeThirdCopy = [&] {
    const std::string last = stick + "/" + requiredFiles(VoiceModelKind::senseVoice).back();
    std::filesystem::remove(last);
    // Opening this file works but reading from its start fails, unlike a file that is missing.
    std::filesystem::create_symlink("/proc/self/mem", last);
  };
  EXPECT_EQ(import(), "offline.unreadable");
  // A failed update leaves the installed version in place.
  EXPECT_EQ(packs->card(voice)->installed->version, 1u);
}

TEST_F(Packs, TheWindowChecksOnceWhenItOpens) {
  release.addGlossaries({"zh-en"}, 2);
  serve();
  const auto model = std::make_shared<ConfigModel>(std::make_shared<FakeBackend>());
  // With "--guide" neither loading the settings nor loading the packs may lead to a request.
  packs->opened({"--guide"});
  packs->checkWhenOpened(model);
  EXPECT_TRUE(run_until_finished(model->load()));
  EXPECT_TRUE(run_until_finished(packs->load()));
  EXPECT_THAT(network->urls(), IsEmpty());
  packs->opened({});
  packs->checkWhenOpened(model);
  // Waits for the note itself, because settle() could return before the check has begun.
  ASSERT_TRUE(run_main_queue_until([&] { return noteOf("zh-en") == "learning.has_update"; }, 60));
  EXPECT_EQ(network->urls().size(), 2u);  // the list and its signature
  EXPECT_TRUE(run_until_finished(model->reload()));
  EXPECT_TRUE(run_until_finished(packs->load()));
  settle();
  // Loading settings and packs again must not repeat the check, so the count stays at 2.
  EXPECT_EQ(network->urls().size(), 2u);
}

TEST_F(Packs, WithoutASourceNobodyIsAskedAndShippedOnesWork) {
  // Shares the data folder with the fixture's controller but has the default trust, which names no
  // source.
  auto lonely = std::make_shared<PackController>(
      PackController::Parts{locator, packs->application(), "1.0.0", network, PackTrust()});
  EXPECT_TRUE(run_until_finished(lonely->load()));
  EXPECT_TRUE(lonely->row("zh-en")->installed);
  lonely->press(zhEn);
  lonely->press(PackSubject::translator());
  ASSERT_TRUE(run_main_queue_until([&] { return lonely->translator().activity.isIdle(); }, 60));
  EXPECT_EQ(key(lonely->translator().note), "mac.packs.no_source");
  lonely->importPackage(folder / "shipped", PackImportPlace::learning);
  ASSERT_TRUE(run_main_queue_until([&] { return !lonely->isBusy(); }, 60));
  EXPECT_EQ(key(lonely->notice()->text), "mac.packs.no_source");
  EXPECT_THAT(network->urls(), IsEmpty());
  // The fixture closes just its own controller.
  lonely->close();
}

TEST(PackValues, AmountsAreThoseThatPeopleRead) {
  PackRow row;
  // 1572864 bytes are 1.5 times 1048576 and 3145728 are 3 times that. The row shows one decimal,
  // "1.5" and "3.0"; the card shows whole numbers cut off, not rounded, so 1.5 becomes "1".
  row.activity = {PackActivity::Kind::downloading, 1572864, 3145728};
  EXPECT_EQ(row.detail(), LocalText::key("learning.downloading", {"1.5", "3.0"}));
  ModelCard card;
  card.activity = row.activity;
  EXPECT_EQ(card.status(), LocalText::key("learning.downloading", {"1", "3"}));
  card.activity = {};
  card.hasLeftovers = true;
  EXPECT_EQ(card.status(), LocalText::joined({LocalText::key("learning.translator_missing"),
                                              LocalText::key("mac.packs.partial")},
                                             " · "));
}

}  // namespace
}  // namespace kolva::settings
