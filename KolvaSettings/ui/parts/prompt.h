#pragma once

// A question over the window. Escape is the last button, which changes nothing. Main
// thread only.

#include <functional>
#include <string>
#include <vector>

class QWidget;

namespace kolva::settings {

struct PromptButton {
  std::string title;
  std::function<void()> press;  // may be empty
};

// `text` may have a title and a message, with a blank line between them. The last button
// is the way out.
void ask(QWidget* over, const std::string& text, std::vector<PromptButton> buttons);

}  // namespace kolva::settings
