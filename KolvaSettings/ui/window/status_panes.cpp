/*
 * Shows the errors that the model holds: a pane for settings that did not load, and a banner for a
 * later failure. The constructors build the widgets and connect the buttons; refresh() fills in
 * texts, symbols and visibility from the model each time. The buttons do not change the widgets
 * themselves but call the model or the starter, and what comes of it appears with the next
 * refresh().
 */
#include "KolvaSettings/ui/window/status_panes.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/look.h"

namespace kolva::settings {
namespace {

// Used as the exact width of the labels, so the pane keeps its shape whatever the length of the
// text.
constexpr int widestText = 420;

QLabel* centredLabel(QVBoxLayout* layout, QWidget* parent) {
  QLabel* label = plainLabel(parent);
  label->setAlignment(Qt::AlignCenter);
  label->setFixedWidth(widestText);
  layout->addWidget(label, 0, Qt::AlignHCenter);
  return label;
}

// An empty text hides the label, so that the layout leaves no gap for it. Callers pass "" to drop
// a line.
void setText(QLabel* label, const std::string& text) {
  label->setText(QString::fromStdString(text));
  label->setVisible(!text.empty());
}

}  // namespace

FailurePane::FailurePane(const PageParts& parts, QWidget* parent) : QWidget(parent), parts_(parts) {
  auto* down = new QVBoxLayout(this);
  down->setSpacing(12);
  // This stretch and the one at the end share the spare height, which keeps the content in the
  // middle.
  down->addStretch();
  symbol_ = new QLabel(this);
  down->addWidget(symbol_, 0, Qt::AlignHCenter);
  title_ = centredLabel(down, this);
  title_->setFont(look::titleFont());
  detail_ = centredLabel(down, this);
  start_ = new QPushButton(this);
  down->addWidget(start_, 0, Qt::AlignHCenter);
  startMessage_ = centredLabel(down, this);
  retry_ = new QPushButton(this);
  down->addWidget(retry_, 0, Qt::AlignHCenter);
  down->addStretch();
  connect(retry_, &QPushButton::clicked, this, [model = parts_.model] { model->load(); });
  // There may be no starter. The button then stays unconnected, and refresh() hides it.
  if (const auto starter = parts_.guide->starter()) {
    connect(start_, &QPushButton::clicked, this, [starter] { starter->start(); });
    following_ = starter->subscribe([this] { refresh(); });
  }
}

void FailurePane::refresh() {
  const auto& error = parts_.model->loadError();
  // Without an error the old content stays as it was; whether the pane is shown is not decided
  // here.
  if (!error) return;
  const UIStrings& strings = parts_.text->strings();
  const bool isNotRunning = error->kind == SettingsError::Kind::serverUnavailable;
  // Starting helps only when the server is unavailable. For other errors a null starter hides the
  // button and clears the message below it.
  const auto starter = isNotRunning ? parts_.guide->starter() : nullptr;
  setObjectName(isNotRunning ? "notRunning" : "loadFailed");
  symbol_->setPixmap(look::symbol(isNotRunning ? "keyboard" : "triangle-alert",
                                  look::colors().second, 40, devicePixelRatioF()));
  setText(title_, isNotRunning ? strings("mac.not_running.title") : "");
  // The title is empty for a failed load, so this line must name the problem itself: a general
  // opening, then the text for the error.
  setText(detail_, isNotRunning ? strings("mac.not_running.detail")
                                : strings("error.load") + ErrorMessages::text(*error, strings));
  setButtonText(start_, QString::fromStdString(strings("mac.not_running.start")));
  start_->setVisible(starter != nullptr);
  start_->setEnabled(starter && starter->canStart());
  const auto message = starter ? starter->message() : std::nullopt;
  setText(startMessage_, message ? strings.format(message->key, message->args) : "");
  setButtonText(retry_, QString::fromStdString(strings("mac.retry")));
}

FailureBanner::FailureBanner(const PageParts& parts, QWidget* parent)
    : QFrame(parent),
      parts_(parts),
      symbol_(new QLabel(this)),
      message_(plainLabel(this)),
      close_(new QPushButton(this)) {
  setObjectName("banner");
  auto* across = new QHBoxLayout(this);
  across->setContentsMargins(10, 10, 10, 10);
  across->addWidget(symbol_, 0, Qt::AlignTop);
  across->addWidget(message_, 1);
  across->addWidget(close_, 0, Qt::AlignTop);
  // The click does not hide the banner; that happens when refresh() finds no failure in the model.
  connect(close_, &QPushButton::clicked, this, [model = parts_.model] { model->dismissFailure(); });
}

void FailureBanner::refresh() {
  const auto& failure = parts_.model->failure();
  if (failure) {
    const UIStrings& strings = parts_.text->strings();
    symbol_->setPixmap(
        look::symbol("triangle-alert", look::colors().warning, 20, devicePixelRatioF()));
    setText(message_, ErrorMessages::text(failure->error, strings));
    setButtonText(close_, QString::fromStdString(strings("button.ok")));
  }
  // Comes last, so that the banner appears with its new text. When there is no failure, the old
  // text stays in the hidden label.
  setVisible(failure.has_value());
}

}  // namespace kolva::settings
