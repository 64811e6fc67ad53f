/*
 * Ties a multi-line text field to one callback: each edit is read back as UTF-8 and passed on, and
 * new contents are written only when they differ, with signals blocked so that the write isn't
 * reported as an edit.
 */
#include "KolvaSettings/ui/parts/plain_text_box.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QTextBlock>
#include <QtGui/QTextLayout>
#include <utility>

namespace kolva::settings {

PlainTextBox::PlainTextBox(std::function<void(const std::string&)> changed, QWidget* parent)
    : QPlainTextEdit(parent) {
  setTabChangesFocus(true);
  connect(this, &QPlainTextEdit::textChanged, this, [this, changed = std::move(changed)] {
    if (!isComposing()) changed(content());
  });
}

bool PlainTextBox::isComposing() const {
  const QTextLayout* layout = textCursor().block().layout();
  return layout && !layout->preeditAreaText().isEmpty();
}

std::string PlainTextBox::content() const {
  QString text = document()->toRawText();
  // The raw text keeps no-break spaces, which toPlainText would turn into plain blanks, but also
  // Qt's own marks for line ends.
  text.replace(QChar::ParagraphSeparator, '\n').replace(QChar::LineSeparator, '\n');
  return text.toStdString();
}

void PlainTextBox::setContent(const std::string& text) {
  if (isComposing() || content() == text) return;
  const QSignalBlocker silent(this);
  setPlainText(QString::fromStdString(text));
}

}  // namespace kolva::settings
