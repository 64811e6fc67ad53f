#pragma once

// Several lines of plain text, which people type through an input method.
//
// While a word is being composed nothing is reported and nothing replaced: Qt would tell
// of every step, and new contents would end the composition. Main thread only.

#include <QtWidgets/QPlainTextEdit>
#include <functional>
#include <string>

namespace kolva::settings {

class PlainTextBox : public QPlainTextEdit {
  Q_OBJECT

 public:
  explicit PlainTextBox(std::function<void(const std::string&)> changed, QWidget* parent = nullptr);

  // With every character as it was typed, also blanks that don't break.
  std::string content() const;
  // Leaves the caret where it is when there is nothing to change. Reports nothing.
  void setContent(const std::string& text);

 private:
  bool isComposing() const;
};

}  // namespace kolva::settings
