#include "service/glosses.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "formats/glossary_writer.h"
#include "platform/files.h"
#include "service/test_service.h"
#include "service/translation/glossary_store.h"

namespace kvb {
namespace {

using mivora::GlossPos;

class GlossesTest : public ServiceTest {
 protected:
  void install_pack(const std::string& name, const std::string& pack) {
    std::filesystem::create_directories(user_ / "glossary");
    ASSERT_TRUE(kolva::platform::write_file_atomically(user_ / ("glossary/" + name), pack));
  }
};

TEST_F(GlossesTest, ComeFromPacksAtOnceAndFromNewOnesSoon) {
  std::ofstream(user_ / "default.json") << R"({"learning":{"chinese_target":"en"}})";
  const auto pack = [](const char* meaning) {
    return mivora::glossary_pack("zh", "en", 1, {{"你好", "ni:hao", {{GlossPos::noun, meaning}}}});
  };
  install_pack("zh-en.gloss", pack("hello"));
  auto& sessions = start();
  const uint32_t session = core_->create_session(0);
  EXPECT_EQ(type(session, "nihao").page.items[0].gloss, "n.\x1Fhello");
  install_pack("zh-en.gloss", pack("hi"));
  const auto now = [&] { return sessions.refresh_candidates(session).page.items[0].gloss; };
  for (int i = 0; i < 6000 && now() != "n.\x1Fhi"; ++i) ::usleep(10'000);
  EXPECT_EQ(now(), "n.\x1Fhi");
  // Control and a digit type what it means.
  EXPECT_EQ(press(sessions, session, '1', mivora::kControlModifier).commit_text, "hi ");
}

TEST_F(GlossesTest, GoByTheLanguageOfTheText) {
  start();
  install_pack("en-zh.gloss", mivora::glossary_pack("en", "zh", 1, {{"light", "", {{{}, "光"}}}}));
  install_pack("zh-ja.gloss", mivora::glossary_pack("zh", "en", 1, {{"光", "guang", {{{}, "x"}}}}));
  EXPECT_EQ(mivora::candidate_gloss("ja", "zh", "Light", "li", false), "\x1F光");
  EXPECT_EQ(mivora::candidate_gloss("ja", "", "light", "", true), "");
  EXPECT_EQ(mivora::candidate_gloss("ja", "zh", "光", "guang", false),
            "");  // a pack of another pair
}

}  // namespace
}  // namespace kvb
