#pragma once

// A question over the window. Escape is the last button, which changes nothing. Main
// thread only.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/observable.h"

class QMessageBox;
class QWidget;

namespace kolva::settings {

struct PromptButton {
  std::string title;
  std::function<void()> press;  // may be empty
};

// `text` may have a title and a message, with a blank line between them. The last button
// is the way out.
QMessageBox* ask(QWidget* over, const std::string& text, std::vector<PromptButton> buttons);

struct Question {
  std::string text;
  std::vector<PromptButton> buttons;
  // Nobody asked for it: what is being typed when it appears is no answer.
  bool comesByItself = false;
};

// For how long such a question hears no keys. Tests change it.
inline int typingMilliseconds = 500;

// Asks whatever `question` gives, for as long as it does; it is asked again whenever
// `object` changes. Only while `over` is shown, with which it ends.
void askWhile(QWidget* over, const Observable& object,
              std::function<std::optional<Question>()> question);

}  // namespace kolva::settings
