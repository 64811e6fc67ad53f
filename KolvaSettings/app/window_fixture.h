#pragma once

// For tests of windows and pages.

#include <gtest/gtest.h>

#include <QtTest/QTest>
#include <QtWidgets/QApplication>

#include "KolvaSettings/app/app_context.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/event_loop.h"
#include "platform/test_folder.h"

namespace kolva::settings {

// One for all tests of the program.
inline QApplication& theApplication() {
  static int argc = 1;
  static char name[] = "test";
  static char* argv[] = {name, nullptr};
  static const platform::TestFolder home;
  qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("KOLVA_HOME", home.path().c_str());
  // Never deleted: Qt's own globals are gone by the time ours would be.
  static auto* const application = [] {
    auto* made = new QApplication(argc, argv);
    desktop::serveMainQueue();
    return made;
  }();
  return *application;
}

// The whole window without an input method. A page's rows are found by their anchors.
class WindowTest : public testing::Test {
 protected:
  WindowTest() {
    look::apply(application, false);
    window.show();
    context.open();
    EXPECT_TRUE(QTest::qWaitFor(
        [this] { return model().loadState() == ConfigModel::LoadState::ready; }, 30000));
    settle();
  }

  ConfigModel& model() { return *context.parts().model; }
  // Lets what was changed reach the widgets.
  void settle() { QTest::qWait(1); }
  template <typename Control>
  Control* control(const char* anchor) {
    auto* row = window.findChild<Row*>(anchor);
    return row ? qobject_cast<Control*>(row->control()) : nullptr;
  }
  // With KOLVA_PICTURES=folder: in both languages, light and dark.
  void picture(QWidget* widget, const char* name) {
    const QString pictures = qEnvironmentVariable("KOLVA_PICTURES");
    if (pictures.isEmpty()) return;
    Localizer& text = *context.parts().text;
    for (const char* language : {"zh-CN", "en-US"}) {
      text.update(language);
      for (const bool dark : {false, true}) {
        look::apply(application, dark);
        if (auto* page = qobject_cast<Page*>(widget)) page->refresh();
        QTest::qWait(20);
        widget->grab().save(
            QString("%1/%2-%3-%4.png").arg(pictures, name, language, dark ? "dark" : "light"));
      }
    }
    text.update("zh-CN");
    look::apply(application, false);
  }

  QApplication& application = theApplication();  // before any widget
  AppContext context{{"--fake-backend", "--ui-dir", KOLVA_TEXTS}};
  SettingsWindow window{context.parts()};
};

}  // namespace kolva::settings
