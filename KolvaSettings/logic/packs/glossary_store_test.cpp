/*
 * Runs the store on a real folder in which zh-en is shipped at version 2, and follows it through
 * seeding, removing, restoring and installing. The state file is compared as text, so its exact
 * form is checked too, and that members unknown to the store survive.
 */
#include "KolvaSettings/logic/packs/glossary_store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaSettings/logic/packs/test_release.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Glossaries : public testing::Test {
 protected:
  // The folder of the glossaries is made here, so that a test can put files there before the store
  // has prepared anything.
  Glossaries() {
    platform::create_directories(folder / "data/glossary");
    platform::create_directory(folder / "shipped");
    ship("zh", "en", 2);
  }

  void ship(const std::string& source, const std::string& target, uint32_t version) {
    write("shipped/" + source + "-" + target + ".gloss",
          TestRelease::glossary(source, target, version));
  }
  void write(const std::string& name, const std::string& bytes) {
    ASSERT_TRUE(platform::write_file_atomically(folder / name, bytes));
  }
  std::string state() {
    std::string text;
    platform::read_file(store.stateFile(), 1 << 20, &text);
    return text;
  }
  // Takes the value without a check, so it is only for seeding that succeeds.
  std::vector<std::string> seed() { return *store.seedBuiltins({}, {}); }

  platform::TestFolder folder;
  // Built from `folder`, which therefore has to be declared first.
  const GlossaryStore store{folder / "data", folder / "shipped"};
};

TEST_F(Glossaries, ShippedOnesComeByThemselvesAndStayAway) {
  EXPECT_THAT(seed(), ElementsAre("zh-en"));
  EXPECT_EQ(store.installed("zh", "en")->version, 2u);
  // Version 2 is already in place, so nothing is copied again.
  EXPECT_THAT(seed(), IsEmpty());

  write("data/glossary/state.json", "{\"other\":1}");
  write("data/glossary/zh-en.v3.gloss.download.part", "half");
  ASSERT_TRUE(store.remove("zh", "en"));
  EXPECT_EQ(state(), "{\"other\":1,\"removed\":[\"zh-en\"]}");
  EXPECT_FALSE(platform::file_exists(folder / "data/glossary/zh-en.v3.gloss.download.part"));
  EXPECT_THAT(seed(), IsEmpty());

  ASSERT_TRUE(store.restoreBuiltin("zh", "en", {}));
  EXPECT_TRUE(store.installed("zh", "en"));
  EXPECT_EQ(state(), "{\"other\":1,\"removed\":[]}");
}

TEST_F(Glossaries, OnlyOlderAndWrongOnesAreReplaced) {
  const struct {
    std::string there;
    bool isReplaced;
  } cases[] = {
      {TestRelease::glossary("zh", "en", 1), true},
      {TestRelease::glossary("zh", "en", 2), false},
      {TestRelease::glossary("zh", "ja", 9), true},
      {"damaged", true},
      // Of a later program.
      {TestRelease::glossary("zh", "en", 1).replace(8, 1, "\2"), false},
  };
  // Each case overwrites what the last one left. In the final one byte 8, the low byte of the
  // format number, becomes 2, and the file stays although its version 1 is older than the shipped
  // 2.
  for (const auto& test : cases) {
    write("data/glossary/zh-en.gloss", test.there);
    // Only one glossary is shipped, so the count is 0 or 1 and can be compared with the bool.
    EXPECT_EQ(seed().size(), test.isReplaced);
  }
  // A shipped file that was cut is no use.
  const std::string whole = TestRelease::glossary("zh", "en", 3);
  // One missing byte is enough for the file to count as not shipped.
  write("shipped/zh-en.gloss", whole.substr(0, whole.size() - 1));
  EXPECT_THAT(seed(), IsEmpty());
  EXPECT_EQ(store.restoreBuiltin("zh", "en", {}).error(), PackError::notFound());
}

TEST_F(Glossaries, NothingIsBroughtBackWhenNobodyKnowsWhatWasRemoved) {
  ship("zh", "ja", 2);
  write("data/glossary/zh-en.gloss", TestRelease::glossary("zh", "en", 1));
  // The first state has a string where the list should be, the second is one byte over the limit.
  for (const std::string& state :
       {std::string("{\"removed\":\"zh-en\"}"), std::string((1 << 20) + 1, ' ')}) {
    write("data/glossary/state.json", state);
    EXPECT_EQ(store.seedBuiltins({}, {}).error(), PackError::stateUnreadable(store.stateFile()));
    // zh-en was in place and went from 1 to 2 despite the error, while the missing zh-ja was not
    // brought in.
    EXPECT_EQ(store.installed("zh", "en")->version, 2u);
    EXPECT_FALSE(store.installed("zh", "ja"));
    // The mark can't be written, so the file has to stay.
    EXPECT_FALSE(store.remove("zh", "en"));
    EXPECT_TRUE(store.installed("zh", "en"));
  }
}

TEST_F(Glossaries, InstallsOnlyThePairThatWasAskedFor) {
  // The direction counts: en-zh is not zh-en.
  write("data/glossary/new", TestRelease::glossary("en", "zh", 3));
  EXPECT_EQ(store.install(folder / "data/glossary/new", "zh", "en").error(), PackError::invalid());
  EXPECT_FALSE(platform::file_exists(folder / "data/glossary/new"));
  write("data/glossary/new", TestRelease::glossary("zh", "en", 3));
  // No glossary is installed at this point, but the shipped one is still marked as removed. The
  // install that follows clears the mark.
  ASSERT_TRUE(store.remove("zh", "en"));
  ASSERT_TRUE(store.install(folder / "data/glossary/new", "zh", "en"));
  EXPECT_EQ(store.installed("zh", "en")->version, 3u);
  EXPECT_EQ(state(), "{\"removed\":[]}");
  // One that isn't shipped leaves no mark.
  ASSERT_TRUE(store.remove("zh", "ja"));
  EXPECT_EQ(state(), "{\"removed\":[]}");
  EXPECT_FALSE((GlossaryStore{folder / "nowhere", {}}).prepare());
}

}  // namespace
}  // namespace kolva::settings
