/*
 * Puts a plugin question into a dialog and hands back one yes or no. ask builds the window; its
 * buttons, its finished signal, withdraw and a newer ask all lead to finish, which does nothing
 * unless answer_ is set. Only the allow button's connection passes true.
 */
#include "KolvaIME/menu/plugin_confirmation.h"

#include <QDialog>
#include <QHBoxLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>
#include <utility>

namespace kolva {
namespace {

constexpr int width = 520;
constexpr int height = 440;

// An empty state gives an empty text, which hides the label in ask. A state other than the two
// named reads as unreadable.
std::string signatureLine(const std::string& state, bool chinese) {
  if (state.empty()) return "";
  const char* whose = state == "apple" ? (chinese ? "系统自带的程序" : "part of the system")
                      : state == "unsigned" ? (chinese ? "未签名" : "not signed")
                                            : (chinese ? "无法读取" : "unreadable");
  return std::string(chinese ? "程序来源：" : "The program: ") + whose + "\n" +
         (chinese ? "这只说明被启动的这个程序文件，不包括它读取的脚本和数据。"
                  : "This covers only the program that is started, not the scripts or data it "
                    "reads.");
}

}  // namespace

PluginQuestionText pluginQuestionText(const kvb::KVBPluginQuestion& question) {
  return {question.title, question.message,
          signatureLine(question.signature_state, question.chinese),
          question.chinese ? "允许" : "Allow", question.chinese ? "不允许" : "Don't Allow"};
}

void PluginConfirmation::ask(const PluginQuestionText& text, std::function<void(bool)> answer) {
  // Refuses a question that is still open; replacing answer_ without this would leave its caller
  // with no answer.
  finish(false);
  answer_ = std::move(answer);
  auto* window = new QDialog(nullptr, Qt::Dialog | Qt::WindowTitleHint | Qt::WindowCloseButtonHint |
                                          Qt::WindowStaysOnTopHint);
  window_ = window;
  window->setWindowTitle(QString::fromStdString(text.title));
  window->resize(width, height);

  auto* title = new QLabel(QString::fromStdString(text.title), window);
  title->setTextFormat(Qt::PlainText);
  QFont heading = title->font();
  heading.setBold(true);
  title->setFont(heading);
  auto* message = new QPlainTextEdit(QString::fromStdString(text.message), window);
  message->setReadOnly(true);
  message->setAttribute(Qt::WA_InputMethodEnabled, false);
  message->setTabChangesFocus(true);
  auto* signature = new QLabel(QString::fromStdString(text.signature), window);
  signature->setTextFormat(Qt::PlainText);  // the texts come from a stranger's files
  signature->setWordWrap(true);
  signature->setVisible(!text.signature.empty());

  // Made before refuse: the test takes the dialog's first push button for this one.
  auto* allow = new QPushButton(QString::fromStdString(text.allow), window);
  auto* refuse = new QPushButton(QString::fromStdString(text.refuse), window);
  // Push buttons in a QDialog are auto-default, so Return would press allow whenever it had the
  // focus. Now Return goes to refuse.
  allow->setAutoDefault(false);
  refuse->setDefault(true);
  auto* buttons = new QHBoxLayout;
  buttons->addStretch();
  buttons->addWidget(allow);
  buttons->addWidget(refuse);
  auto* column = new QVBoxLayout(window);
  column->setContentsMargins(16, 16, 16, 16);
  column->setSpacing(12);
  column->addWidget(title);
  column->addWidget(message, 1);
  column->addWidget(signature);
  column->addLayout(buttons);

  QObject::connect(allow, &QPushButton::clicked, window, [this] { finish(true); });
  QObject::connect(refuse, &QPushButton::clicked, window, [this] { finish(false); });
  // Escape and closing the window arrive here. After a button click answer_ is already empty, and
  // the call has no effect.
  QObject::connect(window, &QDialog::finished, window, [this] { finish(false); });
  refuse->setFocus();
  window->open();
}

void PluginConfirmation::withdraw() { finish(false); }

void PluginConfirmation::finish(bool allowed) {
  if (!answer_) return;
  // Taken out first, so a signal sent while the window is hidden cannot answer again.
  const std::function<void(bool)> answer = std::exchange(answer_, nullptr);
  if (window_) {
    window_->hide();
    // finish may be running inside a signal of this window or its button, so it cannot be deleted
    // on the spot.
    window_->deleteLater();
    window_ = nullptr;
  }
  // Called last, with window_ and answer_ cleared, so the callback may ask a new question at once.
  answer(allowed);
}

}  // namespace kolva
