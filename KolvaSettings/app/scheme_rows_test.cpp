#include <fstream>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_scheme_tool.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

TEST_F(WindowTest, AnImportedSchemeIsTypedWithUntilItIsRemoved) {
  const auto& schemes = context.parts().schemes;
  const auto finished = [](const Task<void>& task) {
    return QTest::qWaitFor([&] { return task.finished(); }, 30000);
  };
  const platform::TestFolder folder;
  const std::string file = folder / "my-pack.zip";
  std::ofstream(file) << "PK";
  ASSERT_TRUE(finished(schemes->importPack(file)));
  EXPECT_EQ(model().string("engine.shuangpin_scheme"), "custom:my-pack");
  schemes->dismissMessage();
  settle();
  EXPECT_EQ(control<ChoiceBox>("shuangpin-scheme")->currentText(), "my-pack");

  ASSERT_TRUE(finished(schemes->importPack(file)));
  ASSERT_TRUE(schemes->question());
  ASSERT_TRUE(finished(schemes->answerExists("--rename")));
  EXPECT_EQ(model().string("engine.shuangpin_scheme"), "custom:my-pack-2");
  schemes->dismissMessage();

  schemes->askRemove(SchemeKind::shuangpin);
  ASSERT_TRUE(schemes->question());
  ASSERT_TRUE(finished(schemes->answerRemove(true)));
  EXPECT_EQ(model().string("engine.shuangpin_scheme"), "xiaohe_shuangpin");
  EXPECT_EQ(dynamic_cast<FakeSchemeTool&>(*context.parts().schemeTool).packs.size(), 1U);
}

}  // namespace
}  // namespace kolva::settings
