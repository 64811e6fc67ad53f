#include "service/experience_log.h"

#include "service/test_service.h"

namespace kvb {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class ExperienceLogTest : public ServiceTest {
 protected:
  // Everything that a run with these settings has written.
  std::string run(const std::string& privacy, const std::function<void(uint32_t session)>& use) {
    kolva::platform::write_file_atomically(user_ / "default.json", "{\"privacy\":" + privacy + "}");
    start();
    const uint32_t session = core_->create_session(mivora::kClientCapabilityMask);
    use(session);
    core_->stop();
    std::string all;
    for (const auto& file : std::filesystem::recursive_directory_iterator(user_.path())) {
      std::string text;
      if (file.path().extension() == ".jsonl") {
        kolva::platform::read_file(file.path(), 1 << 20, &text);
      }
      all += text;
    }
    return all;
  }
};

TEST_F(ExperienceLogTest, TellsOnlyWhatTheUserHasSwitchedOn) {
  const auto greet = [this](uint32_t session) { type(session, "nihao "); };
  EXPECT_THAT(run("{}", greet), IsEmpty());
  EXPECT_THAT(run(R"({"experience_program":true})", greet),
              AllOf(HasSubstr("\"event\":\"start\""), HasSubstr("\"event\":\"config\""),
                    HasSubstr("\"event\":\"health\""), Not(HasSubstr("你好"))));
  const std::string all = R"({"experience_program":true,"collect_input":true})";
  const auto enter_password = [&](uint32_t session) {
    core_->sessions().set_context(session, "", mivora::SessionManager::kPrivateField);
    greet(session);
  };
  EXPECT_THAT(run(all, enter_password), Not(HasSubstr("\"event\":\"input\"")));
  EXPECT_THAT(run(all, greet), AllOf(HasSubstr(R"("committed":"你好")"),
                                     HasSubstr(R"("keys":["n","i","h","a","o","SPACE"])"),
                                     HasSubstr("\"event\":\"stats\""), HasSubstr(R"("picked":0)")));
}

}  // namespace
}  // namespace kvb
