#pragma once

// Draws the whole window without a screen and says whether it is sound: every page in
// both languages, the window without an input method, the way to the input method, and
// the save before quitting. Touches neither the user's files nor an input method.
//
//   KolvaSettings --selftest [--png-dir FOLDER]
//
// Main thread only.

#include <QtCore/QRect>
#include <QtGui/QImage>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/task.h"

class QWidget;

namespace kolva::settings {

class AppDelegate;

namespace SelfTest {

// What is wrong; absent when nothing is.
using Failure = std::optional<std::string>;

// With a Qt application of its own. Prints one line, and returns the exit status.
int start(int argc, char** argv);

struct Result {
  Failure failure;
  std::string checked;  // what was looked at, for the user
};
Task<Result> run(std::vector<std::string> arguments);

// Where the window shows the selected page, in the coordinates of the pane.
struct DetailPane {
  QWidget* pane;
  QRect shown;
};
std::optional<DetailPane> detailPane(QWidget* root);

Failure checkNotBlank(const QImage& picture);

Failure checkChannelWiring();
// Gives up on a save after `limit` seconds.
Task<Failure> checkQuit(AppDelegate* delegate, double limit = 10);

}  // namespace SelfTest
}  // namespace kolva::settings
