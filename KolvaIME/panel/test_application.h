#pragma once

// Tests of windows draw without a display.

#include <QApplication>

namespace kolva {

inline QApplication& testApplication() {
  static int argc = 1;
  static char name[] = "test";
  static char* argv[] = {name, nullptr};
  qputenv("QT_QPA_PLATFORM", "offscreen");
  // Never deleted: Qt's own globals are gone by the time ours would be.
  static auto* const application = new QApplication(argc, argv);
  return *application;
}

}  // namespace kolva
