// Downloads on their threads, and a user who changes their mind.

#include <gtest/gtest.h>

#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/packs/test_network.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// Runs twenty rounds that differ in when the second press comes, what it hits and whether the work
// may finish before `close`.
TEST(PacksThreads, StartStopAndEndAtAnyTime) {
  TestRelease release;
  release.addGlossaries({"zh-en", "zh-ja", "en-zh"}, 2);
  release.addTranslator(3, std::string(1'000'000, 'w'));
  const auto network = std::make_shared<TestNetwork>();
  for (const auto& [path, bytes] : release.primary) {
    // Both sources hold the same bytes, so either can answer for a path.
    network->files["https://one.org/" + path].bytes = bytes;
    network->files["https://two.org/" + path].bytes = bytes;
  }
  const PackTrust trust{release.signer.publicKey(), "https://one.org/", "https://two.org/", {}, {}};
  for (int round = 0; round < 20; ++round) {
    // Each round starts with a new folder. It is declared before `packs` and so is destroyed after
    // it.
    const platform::TestFolder folder;
    const auto packs = std::make_shared<PackController>(
        PackController::Parts{std::make_shared<FixedPhraseFolder>(folder / "data"),
                              PackApplication(), "1.0.0", network, trust});
    const auto loading = packs->load();
    const std::vector<PackSubject> subjects = {
        PackSubject::glossary("zh-en"), PackSubject::glossary("zh-ja"),
        PackSubject::glossary("en-zh"), PackSubject::translator()};
    for (const PackSubject& subject : subjects) packs->press(subject);
    int turns = 0;
    // The condition holds at its call number `round` + 1: at the first in round 0, at the
    // twentieth in round 19.
    run_main_queue_until([&] { return ++turns > round; }, 60);
    packs->press(subjects[static_cast<size_t>(round) % subjects.size()]);
    // Even rounds wait until all is quiet; odd ones go straight to `close`, with work possibly
    // still under way.
    if (round % 2 == 0) {
      ASSERT_TRUE(run_main_queue_until([&] { return loading.finished() && !packs->isBusy(); }, 60));
    }
    packs->close();
  }
}

}  // namespace
}  // namespace kolva::settings
