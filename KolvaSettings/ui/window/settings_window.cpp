/*
 * Shows beside the sidebar a page, the failure pane or a progress bar, chosen from the model's
 * load state and the router's selection. Changes in the model, the router or the texts are
 * gathered by refreshSoon() into one refresh(), which brings the sidebar, the banner and the pane
 * up to date. A page is made when it is first needed and then stays in the stack. Closing ends the
 * edit that has the focus before `closing_` is asked, so that the answer can take the edit into
 * account.
 */
#include "KolvaSettings/ui/window/settings_window.h"

#include <QtCore/QTimer>
#include <QtGui/QCloseEvent>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QStackedWidget>

#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/sidebar.h"
#include "KolvaSettings/ui/window/status_panes.h"

namespace kolva::settings {
namespace {

constexpr QSize leastSize(720, 480);
constexpr QSize firstSize(860, 600);

QWidget* makeLoadingPane() {
  auto* pane = new QWidget;
  auto* across = new QHBoxLayout(pane);
  auto* bar = new QProgressBar(pane);
  // An empty range turns the bar into a busy indicator without a percentage.
  bar->setRange(0, 0);
  bar->setTextVisible(false);
  bar->setFixedWidth(160);
  across->addWidget(bar, 0, Qt::AlignCenter);
  return pane;
}

// These work without the settings.
bool needsNoSettings(SettingsPage page) {
  return page == SettingsPage::update || page == SettingsPage::guide || page == SettingsPage::about;
}

}  // namespace

SettingsWindow::SettingsWindow(PageParts parts, std::function<bool()> closing)
    : parts_(std::move(parts)),
      closing_(std::move(closing)),
      sidebar_(new Sidebar(parts_, this)),
      banner_(new FailureBanner(parts_, this)),
      stack_(new QStackedWidget(this)),
      loading_(makeLoadingPane()),
      failure_(new FailurePane(parts_)) {
  for (QWidget* part : {static_cast<QWidget*>(sidebar_), static_cast<QWidget*>(banner_), loading_,
                        static_cast<QWidget*>(failure_)}) {
    look::dress(part);
  }
  setMinimumSize(leastSize);
  resize(firstSize);
  auto* across = new QHBoxLayout(this);
  across->setContentsMargins(0, 0, 0, 0);
  across->setSpacing(0);
  across->addWidget(sidebar_);
  auto* down = new QVBoxLayout;
  down->setSpacing(0);
  down->addWidget(banner_);
  down->addWidget(stack_, 1);
  across->addLayout(down, 1);
  stack_->setObjectName("detail");
  // Both panes were made without a parent; the stack takes ownership here.
  stack_->addWidget(loading_);
  stack_->addWidget(failure_);

  const auto follow = [this](const Observable& object) {
    // The subscription is kept in a member, and the change only schedules a refresh.
    following_.push_back(object.subscribe([this] { refreshSoon(); }));
  };
  follow(*parts_.model);
  follow(*parts_.router);
  follow(*parts_.text);
  // Runs at once rather than soon, so the window has its title and the right pane before it is
  // first shown.
  refresh();
  askAboutUpdates(parts_, this);
}

SettingsWindow::~SettingsWindow() = default;

QWidget* SettingsWindow::detailPane() const { return stack_->currentWidget(); }

void SettingsWindow::refreshSoon() {
  // Three changes before the event loop runs again give one refresh. The flag falls before
  // refresh() starts, so a change announced during it schedules another.
  if (std::exchange(isScheduled_, true)) return;
  QTimer::singleShot(0, this, [this] {
    isScheduled_ = false;
    refresh();
  });
}

Page* SettingsWindow::selectedPage() {
  const SettingsPage selection = parts_.router->selection();
  // A reference into the map, so the page made below is remembered. If makePage() gives none, the
  // entry stays null and the next refresh tries again.
  Page*& page = pages_[selection];
  if (!page) {
    page = makePage(selection, parts_);
    if (!page) return nullptr;
    page->setObjectName(PageRegistry::info(selection).id);
    stack_->addWidget(page);
  }
  return page;
}

void SettingsWindow::refresh() {
  look::writeIn(parts_.text->strings().language());
  setWindowTitle(QString::fromStdString(parts_.text->tr(std::string_view("window.title"))));
  sidebar_->refresh();
  banner_->refresh();

  using enum ConfigModel::LoadState;
  const ConfigModel::LoadState state = parts_.model->loadState();
  // After a failed load, the about page is still shown while the keys page gives way to the
  // failure pane.
  const bool isReady =
      state == ready || (state == failed && needsNoSettings(parts_.router->selection()));
  Page* page = isReady ? selectedPage() : nullptr;
  if (page) {
    stack_->setCurrentWidget(page);
    const auto& target = parts_.router->target();
    page->showTarget(target ? target->anchor : "", target ? target->serial : 0);
    page->refreshSoon();
  } else if (state == failed) {
    failure_->refresh();
    stack_->setCurrentWidget(failure_);
  } else {
    // Reached while loading, and also when the settings are ready but the selection has no page.
    stack_->setCurrentWidget(loading_);
  }
}

void SettingsWindow::closeEvent(QCloseEvent* event) {
  // An edit that nobody ended yet counts.
  if (QWidget* focus = focusWidget()) focus->clearFocus();
  if (closing_()) {
    event->accept();
  } else {
    event->ignore();
  }
}

}  // namespace kolva::settings
