/*
 * Tests the self-test's own checks: the limits for a blank page, the message for a missing strings
 * folder, and the wait for a save. Coroutines are run to their end by resultOf(), which keeps the
 * event loop turning.
 */
#include "KolvaSettings/app/selftest/selftest.h"

#include <QtGui/QPainter>

#include "KolvaSettings/app/app_delegate.h"
#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"

namespace kolva::settings {
namespace {

template <typename T>
TaskValue<T> resultOf(const Task<T>& task) {
  EXPECT_TRUE(QTest::qWaitFor([&] { return task.finished(); }, 60000));
  return task.result();
}

// `colours` of which all but the background fill one pixel, and the last of them `more`.
QImage picture(int colours, int more = 0) {
  QImage image(100, 10, QImage::Format_RGB32);
  image.fill(Qt::white);
  // Blue stops at `colours` - 1, so further pixels add no colour. picture(8, 2) sets 9 pixels in 7
  // blues, with white 8 colours; 9 of 1000 is below 1%, while picture(8, 3) sets 10 and passes.
  for (int i = 1; i < colours + more; ++i) {
    image.setPixel(i % 100, i / 100, qRgb(0, 0, std::min(i, colours - 1)));
  }
  return image;
}

TEST(SelfTest, TellsABlankPage) {
  EXPECT_EQ(SelfTest::checkNotBlank({}), "no 8-bit pixel data");
  EXPECT_EQ(SelfTest::checkNotBlank(picture(7, 100)), "blank (7 colours)");
  EXPECT_EQ(SelfTest::checkNotBlank(picture(8, 2)),
            "blank (9 of 1000 pixels differ from the background)");
  EXPECT_EQ(SelfTest::checkNotBlank(picture(8, 3)), std::nullopt);
}

TEST(SelfTest, SaysWhatIsBroken) {
  theApplication();
  const auto result = resultOf(SelfTest::run({"--selftest", "--ui-dir", "/nowhere"}));
  EXPECT_EQ(result.failure, "no strings files in /nowhere");
  EXPECT_EQ(SelfTest::checkChannelWiring(), "the bundle's Info.plist has no KolvaControlChannel");
}

TEST(SelfTest, WaitsForTheLastEdit) {
  theApplication();
  AppDelegate delegate({"--fake-backend"});
  resultOf(delegate.context().parts().model->load());
  EXPECT_EQ(resultOf(SelfTest::checkQuit(&delegate)), std::nullopt);
  // The held backend does not finish the save, so the quit must be given up after the limit.
  delegate.context().fake()->hold();
  EXPECT_EQ(resultOf(SelfTest::checkQuit(&delegate, 0.5)),
            "the quit was never allowed after the save");
  delegate.context().fake()->release();
}

}  // namespace
}  // namespace kolva::settings
