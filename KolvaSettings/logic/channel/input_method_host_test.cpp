/*
 * Checks the search for the surrounding input method, the test for a usable model, and the states
 * of the starter. Each test works on a bundle built in a temporary folder, and the starter gets
 * functions of the test in place of real opening and waiting, so nothing is launched.
 */
#include "KolvaSettings/logic/channel/input_method_host.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

struct InputMethodHostTest : testing::Test {
  const platform::TestFolder folder;
  // Initialised from folder, and settings from this, so the three must stay in this order.
  const std::string bundle = folder / "Ime.app";
  const std::string settings = bundle + "/Contents/Helpers/Settings.app";

  void write(const std::string& path, const std::string& text = "") const {
    std::filesystem::create_directories(std::filesystem::path(bundle + path).parent_path());
    ASSERT_TRUE(platform::write_file_atomically(bundle + path, text));
  }
  void SetUp() override {
    // The folder has to exist, since locate() resolves it with canonical().
    std::filesystem::create_directories(settings);
    writePlist("<key>KolvaControlChannel</key><string>ime</string>");
  }
  // Replaces the whole file, so a key left out of `more` is gone afterwards.
  void writePlist(const std::string& more) const {
    write("/Contents/Info.plist",
          "<plist><dict><key>CFBundlePackageType</key><string>APPL</string>"
          "<key>CFBundleIdentifier</key><string>a.b</string>"
          "<key>InputMethodConnectionName</key><string>c</string>" +
              more + "</dict></plist>");
  }
};

TEST_F(InputMethodHostTest, IsTheOneAroundTheSettings) {
  const auto host = InputMethodHost::locate(settings, "a.b.settings");
  ASSERT_TRUE(host);
  EXPECT_EQ(*host, (InputMethodHost{bundle, "a.b", "ime"}));
  EXPECT_FALSE(InputMethodHost::locate(settings, "a.b.other"));
  EXPECT_FALSE(InputMethodHost::locate(settings, std::nullopt));
  // The outer bundle doesn't lie in a Helpers folder, so it can't pass for the settings
  // application.
  EXPECT_FALSE(InputMethodHost::locate(bundle, "a.b.settings"));

  const auto startable = [&](std::vector<std::string> arguments, const char* channel) {
    return InputMethodStarter::hostFor(arguments, settings, "a.b.settings", channel).has_value();
  };
  EXPECT_TRUE(startable({"settings"}, "ime"));
  EXPECT_FALSE(startable({"settings"}, "dev"));
  EXPECT_FALSE(startable({"settings", "--channel", "ime"}, "ime"));
  // Without the key the host's channel is empty, and an equal empty channel still must not count
  // as a match.
  writePlist("");
  EXPECT_FALSE(startable({"settings"}, ""));
}

TEST_F(InputMethodHostTest, KnowsWhetherAModelCanRun) {
  const InputMethodHost host = {bundle, "a.b", "ime"};
  write("/Contents/Resources/vexa/tokenizer.json");
  write("/Contents/Resources/vexa/vexa.one.w4.onnx");
  write("/Contents/Frameworks/libonnxruntime.so");
  // The empty graph name falls back to the default, which isn't there. The one-graph model is, but
  // its vocabulary is still missing.
  EXPECT_FALSE(host.hasContextModel({}, ""));
  write("/Contents/Resources/vexa/unified_vocab.json");
  EXPECT_TRUE(host.hasContextModel({}, {}));
  EXPECT_TRUE(host.hasContextModel(bundle + "/Contents/Resources/vexa", {}));
  // A relative name is looked up under Resources, where there is no "models" folder.
  EXPECT_FALSE(host.hasContextModel("models", {}));
}

TEST_F(InputMethodHostTest, StartsItOnceAndSaysHowItWent) {
  bool running = false;
  std::vector<Completion<std::optional<std::string>>> opened;
  const auto starter = std::make_shared<InputMethodStarter>(
      InputMethodHost{bundle, "a.b", "ime"}, [&] { return running; },
      [&](const std::string&) {
        opened.emplace_back();
        return opened.back().task();
      },
      [] { return finished_task(true); });
  EXPECT_FALSE(starter->message());
  starter->start();
  // Has no effect, as the first start still waits for its opening to finish.
  starter->start();
  ASSERT_EQ(opened.size(), 1u);
  EXPECT_FALSE(starter->canStart());
  opened[0].finish("broken");
  EXPECT_EQ(starter->message(), (ErrorMessage{"mac.not_running.start_failed", {"broken"}}));
  starter->start();
  // No error, and the answer time is already over, so the state goes straight on to noAnswer.
  opened[1].finish({});
  EXPECT_EQ(starter->state(), InputMethodStarter::State::noAnswer);
  running = true;
  starter->start();
  EXPECT_EQ(starter->state(), InputMethodStarter::State::alreadyRunning);
}

}  // namespace
}  // namespace kolva::settings
