// The translator with a program in the place of the real model server.

#include "service/translation/machine_translator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "protocols/test_llama_server.h"
#include "service/translation/installed_translator.h"

namespace mivora {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class MachineTranslatorTest : public testing::Test {
 protected:
  static mt::Runtime runtime(const mt::TestLlamaServer& program) {
    mt::Runtime runtime;
    runtime.server_program = program.program();
    runtime.translator_dir = program.folder();
    runtime.request_timeout_ms = 60'000;
    return runtime;
  }

  // The model lies in the folder of its version.
  void install(const char* version = "v1") {
    std::filesystem::create_directories(program_.folder() + version);
    std::filesystem::create_symlink(program_.model(), program_.folder() + version + "/model.gguf");
    // Writing the record anew is what switches to another version; the folder of the old one
    // stays.
    std::ofstream(program_.folder() + "translator.json")
        << R"({"dir":")" << version << R"(","model":"model.gguf","prompt":"kolva-mt-1"})";
  }

  void ask(const std::string& text, int32_t idle_seconds = 60) {
    translator_->request({{"en", text, "zh"}}, "", {"cpu", idle_seconds, ""}, {});
  }

  std::string gloss(const std::string& text) {
    // Stays when `cached` is false, which tells a missing answer from an empty gloss.
    std::string found = "unknown";
    translator_->cached("en", "", text, {}, "", &found);
    return found;
  }

  // Asks again and again, as a person does who goes on typing.
  void wait_for_gloss(const std::string& text, int32_t idle_seconds = 60) {
    // At most 6000 rounds of 10 ms, about a minute. Asking once would not do, since a page is
    // dropped when no model can be loaded or a newer page replaces it.
    for (int i = 0; i < 6000 && gloss(text) == "unknown"; ++i) {
      ask(text, idle_seconds);
      ::usleep(10'000);
    }
    EXPECT_EQ(gloss(text), "n.\x1F<" + text + ">");
  }

  // What the stand-in was asked; it keeps its notes beside the model.
  size_t asked(const char* version = "v1") const {
    // Without a log no line is read and the count is 0.
    std::ifstream log(program_.folder() + version + "/model.gguf.log");
    size_t lines = 0;
    for (std::string line; std::getline(log, line);) ++lines;
    return lines;
  }

  // Before `translator_`, so that it is there first and is destroyed last.
  mt::TestLlamaServer program_;
  std::unique_ptr<MachineTranslator> translator_ =
      std::make_unique<MachineTranslator>(runtime(program_));
};

TEST_F(MachineTranslatorTest, TranslatesOnceForGood) {
  install();
  wait_for_gloss("你好");
  const size_t before = asked();
  ask("你好");
  wait_for_gloss("时间");
  // The repeated text is in the cache and adds no line; the one new line is for 时间.
  EXPECT_EQ(asked(), before + 1);
  translator_->unload();
  EXPECT_EQ(gloss("你好"), "unknown");
  wait_for_gloss("你好");
  translator_->stop();
  ask("你好");
  EXPECT_EQ(gloss("你好"), "unknown");
}

TEST_F(MachineTranslatorTest, UsesAModelAsSoonAsItIsInstalled) {
  // Finding no model is not noted as a failure, so the model can be used as soon as it is there.
  ask("你好");
  install();
  wait_for_gloss("你好");
  install("v2");
  wait_for_gloss("时间");
  EXPECT_EQ(gloss("你好"), "unknown");  // another model would say something else
  EXPECT_GT(asked("v2"), 0U);
}

TEST_F(MachineTranslatorTest, GivesUpOnAModelThatFails) {
  program_.behave("exits");
  install();
  const std::string good = program_.folder() + "good";
  std::filesystem::rename(program_.program(), good);
  // A program that counts how often it was tried.
  std::ofstream(program_.program()) << "#!/bin/sh\necho >>" << program_.folder() << "tries; exit 1";
  std::filesystem::permissions(program_.program(), std::filesystem::perms::owner_all);
  const auto tries = [this] {
    std::error_code none;
    const auto size = std::filesystem::file_size(program_.folder() + "tries", none);
    // `echo` appends one newline, so the size in bytes is the number of tries.
    return none ? 0 : size;
  };
  while (tries() == 0) {
    ask("你好");
    ::usleep(1000);
  }
  for (int i = 0; i < 300; ++i) {
    ask("你好");
    ::usleep(1000);
  }
  // Hundreds of pages came after the first try, but a device that failed is put off and not
  // started for each of them.
  EXPECT_LE(tries(), 2U);

  // That says nothing about the next one.
  program_.behave("");
  // Another path is another model to `load_model`, which then forgets the devices it gave up.
  install("v2");
  std::filesystem::rename(good, program_.program());
  wait_for_gloss("你好");
}

TEST_F(MachineTranslatorTest, EndsAtOnceInTheMiddleOfATranslation) {
  program_.behave("deaf");
  install();
  ask("你好");
  while (asked() == 0) ::usleep(1000);
  // The server has the request and will not answer, so this returns through `cancel`. The
  // translator must still work afterwards.
  translator_->unload();
  program_.behave("");
  wait_for_gloss("你好");
}

TEST_F(MachineTranslatorTest, KeepsTheModelLoadedOnlyWhileItIsUsed) {
  install();
  // A server of its own writes down its number.
  wait_for_gloss("你好", 1);
  const auto servers = [this] {
    size_t count = 0;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
      std::ifstream file(entry.path() / "cmdline");
      std::string line;
      std::getline(file, line);
      count += line.find(program_.program()) != std::string::npos;
    }
    return count;
  };
  for (int i = 0; i < 6000 && servers() > 0; ++i) ::usleep(10'000);
  EXPECT_EQ(servers(), 0U);
  // Stopping an idle server leaves the cache as it is.
  EXPECT_EQ(gloss("你好"), "n.\x1F<你好>");
}

TEST(InstalledTranslator, LiesBesideOurPrograms) {
  using mt::bundled_server_program;
  const std::string server = "/x/K.app/Contents/Helpers/llama-server";
  EXPECT_EQ(bundled_server_program("/x/K.app/Contents/MacOS/KolvaIME"), server);
  EXPECT_EQ(bundled_server_program("/x/K.app/Contents/Helpers/S.app/Contents/MacOS/S"), server);
  // No folder, the wrong folder, a bundle that is nothing but ".app", and a folder without that
  // ending.
  for (const char* other :
       {"", "KolvaIME", "/usr/bin/KolvaIME", ".app/Contents/MacOS/K", "/x/K/Contents/MacOS/K"}) {
    EXPECT_EQ(bundled_server_program(other), "") << other;
  }
}

}  // namespace
}  // namespace mivora
