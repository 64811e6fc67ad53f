/*
 * Drives LlamaServer against a real child process, a test program told through `behave` how to act
 * at the next start. The tests check translations and error texts, and read the recorded requests
 * to see which path `translate` took. `take_requests` empties the record, so each count covers
 * only what came since the last call.
 */
#include "protocols/llama_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "protocols/test_llama_server.h"

namespace mivora::mt {
namespace {

using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

constexpr int kLong = 60'000;
// More than one item, so that the page can go as one request.
const std::vector<Item> kThree = {
    {"en", "你好", "zh"}, {"en", "时间", "zh"}, {"zh", "light", "en"}};

class LlamaServerTest : public testing::Test {
 protected:
  bool start(const std::string& how = "", const std::string& device = "cpu") {
    program_.behave(how);
    InstalledModel model;
    model.model = program_.model();
    model.server = program_.program();
    model.prompt = prompt_;
    const bool started = server_.start(model, device, &error_);
    // Drops the health checks and the warm-up, so that tests count only their own requests.
    program_.take_requests();
    return started;
  }

  std::vector<std::string> texts(const std::vector<Item>& items, const std::string& context) {
    std::vector<std::string> texts;
    for (const Translation& translation : server_.translate(items, context, kLong)) {
      EXPECT_FALSE(translation.failed);
      texts.push_back(translation.text);
    }
    return texts;
  }

  TestLlamaServer program_;
  std::string prompt_ = "kolva-mt-1";
  std::string error_;
  // Declared last and so destroyed first: the child is stopped while `program_` still exists.
  LlamaServer server_;
};

// A new context costs one request, the same page again three, and the next new context one. An
// empty page sends nothing, and a single item goes alone even under a new context.
TEST_F(LlamaServerTest, AsksForTheFirstPageOfAContextAtOnce) {
  ASSERT_TRUE(start()) << error_;
  const std::vector<std::string> expected = {"<你好>", "<时间>", "<light>"};
  EXPECT_EQ(texts(kThree, "我在"), expected);
  const std::vector<std::string> one = program_.take_requests();
  ASSERT_THAT(one, SizeIs(1));
  EXPECT_THAT(one[0], HasSubstr(R"("shared_prefix":true)"));
  EXPECT_EQ(texts(kThree, "我在"), expected);
  const std::vector<std::string> three = program_.take_requests();
  ASSERT_THAT(three, SizeIs(3));
  // Here "prompt" is a string, not the array of a joint request.
  EXPECT_THAT(three,
              Each(HasSubstr(R"(/completion {"n_predict":48,"pos":true,"prompt":"<|im_start|>)")));
  EXPECT_EQ(texts(kThree, "他"), expected);
  EXPECT_THAT(program_.take_requests(), SizeIs(1));
  EXPECT_THAT(server_.translate({}, "他", kLong), IsEmpty());
  EXPECT_EQ(server_.translate({kThree[0]}, "", kLong)[0].pos_top,
            (std::vector<std::pair<std::string, float>>{{"NOUN", 1.F}}));
}

TEST_F(LlamaServerTest, ChatsWithOtherModelsAndTakesOldDeviceNames) {
  prompt_ = "";
  ASSERT_TRUE(start("", "metal")) << error_;
  EXPECT_EQ(server_.device(), "metal");
  EXPECT_EQ(texts(kThree, "")[1], "<时间>");
  EXPECT_THAT(program_.take_requests(), Each(HasSubstr("/v1/chat/completions {")));
  // The refused name also ends the server that was running on "metal".
  EXPECT_FALSE(start("", "gpu"));
  EXPECT_EQ(error_, "unknown translation device: gpu");
  EXPECT_FALSE(server_.running());
  EXPECT_EQ(server_.device(), "");
}

TEST_F(LlamaServerTest, TellsNoAnswerFromNoTranslation) {
  // In both cases an answer arrives but holds no usable text: `texts` checks that `failed` is
  // false while each text is empty. A dying server gives no answer, which sets `failed`.
  for (const char* how : {"short", "odd"}) {
    ASSERT_TRUE(start(how)) << error_;
    EXPECT_THAT(texts(kThree, ""), Each(IsEmpty())) << how;
  }
  ASSERT_TRUE(start("dies")) << error_;
  for (const Translation& translation : server_.translate(kThree, "", kLong)) {
    EXPECT_TRUE(translation.failed);
  }
  // Its connections close a moment before it is gone.
  while (server_.running()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

TEST_F(LlamaServerTest, SaysWhyItDoesNotStart) {
  EXPECT_FALSE(start("exits"));
  EXPECT_EQ(error_, "llama-server exited");
  EXPECT_FALSE(start("elsewhere"));
  EXPECT_EQ(error_, "another process answers on the port");
  EXPECT_EQ(::access(program_.log().c_str(), F_OK),
            -1);  // which hears nothing, least of all the key
  // The missing program shows up when the child is started, before any health check, and the text
  // after the colon comes from `strerror`.
  InstalledModel none;
  none.server = "/nonexistent/llama-server";
  EXPECT_FALSE(server_.start(none, "cpu", &error_));
  EXPECT_EQ(error_, "cannot start llama-server: No such file or directory");

  Runtime hasty;
  // The timeouts are fixed when a server is made, so this case needs its own. The program keeps
  // running but never reports health, so only the 300 ms deadline ends the wait.
  hasty.start_timeout_ms = hasty.warmup_timeout_ms = 300;
  LlamaServer impatient(hasty);
  program_.behave("sick");
  InstalledModel model;
  model.model = program_.model();
  model.server = program_.program();
  EXPECT_FALSE(impatient.start(model, "cpu", &error_));
  EXPECT_EQ(error_, "llama-server did not get ready");
}

TEST_F(LlamaServerTest, EndsAtOnceWhenCancelled) {
  // `start` blocks, so the cancel must come from another thread. Waiting for a first request makes
  // sure that the child is up and `start` is under way.
  std::thread canceller([this] {
    while (program_.take_requests().empty()) ::usleep(1000);
    server_.cancel();
  });
  program_.behave("deaf");
  InstalledModel model;
  model.model = program_.model();
  model.server = program_.program();
  EXPECT_FALSE(server_.start(model, "cpu", &error_));
  canceller.join();
  EXPECT_EQ(error_, "cancelled");
  // The program would behave normally now, but a cancelled server stays cancelled.
  EXPECT_FALSE(start());
  EXPECT_EQ(error_, "cancelled");
}

}  // namespace
}  // namespace mivora::mt
