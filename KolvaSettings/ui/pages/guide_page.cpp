/*
 * Builds the page that leads people through setting up the input method: its present state, the
 * steps to add and switch to it, the privacy choices and a closing row of buttons. The guide's
 * state reaches the page by repeated asking: on each visit, every two seconds while the page is
 * visited, and when the application becomes active again. The page also follows the settings
 * model, the texts and the guide, from which the rows' functions read their values anew.
 */
#include <QtCore/QTimer>
#include <QtGui/QGuiApplication>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/start_button.h"

namespace kolva::settings {
namespace {

constexpr int askAgain = 2000;  // milliseconds

bool isReady(const ConfigModel& model) {
  return model.loadState() == ConfigModel::LoadState::ready;
}

// A text that names the input method.
Text naming(const PageParts& parts, std::function<const char*()> key) {
  // The name and the key are both looked up when the returned function runs, so a new language or
  // guide state shows in the same row.
  return [text = parts.text, guide = parts.guide, key = std::move(key)] {
    const std::string name =
        guide->inputMethodName(text->strings().language(), text->tr("app.name"));
    return text->format(key(), {name});
  };
}

void addState(const PageParts& parts, Page& page) {
  const auto guide = parts.guide;
  Card& card = page.card();
  card.note(parts.say("mac.guide.intro"));
  card.button(naming(parts, [guide] { return messageKey(guide->state()); }), {},
              parts.say("mac.guide.check_again"), [guide] { guide->refresh(); });

  // The page owns the timer, which does not run until the visit handler below starts it.
  auto* timer = new QTimer(&page);
  timer->setInterval(askAgain);
  QObject::connect(timer, &QTimer::timeout, &page, [guide] { guide->refresh(); });
  // With the page as context object, Qt drops the connection when the page is destroyed, so the
  // captured reference cannot outlive it.
  QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, &page,
                   [guide, &page](Qt::ApplicationState state) {
                     if (state == Qt::ApplicationActive && page.isVisible()) guide->refresh();
                   });
  // The refresh comes first because the timer fires only after a full interval; without it the
  // state would be up to two seconds old.
  page.onVisit(
      [guide, timer] {
        guide->refresh();
        timer->start();
      },
      [timer] { timer->stop(); });
}

void addSteps(const PageParts& parts, Page& page) {
  const auto guide = parts.guide;
  Card& add = page.card(parts.say("mac.guide.card_add"));
  add.button(parts.say("mac.guide.add_open"), naming(parts, [] { return "mac.guide.add_plus"; }),
             parts.say("mac.guide.open_keyboard"), [guide] { guide->openKeyboardSettings(); });
  add.note(parts.say("mac.guide.open_failed"), NoteKind::warning).shown([guide] {
    return guide->paneFailed();
  });
  add.note(parts.say("mac.guide.add_missing"));
  add.note(parts.say("mac.guide.add_warning"));

  Card& change = page.card(parts.say("mac.guide.card_switch"));
  change.widget(parts.say("mac.guide.switch_menu"), {}, nullptr);
  change.widget(parts.say("mac.guide.switch_keys"), {}, nullptr);
}

void addPrivacy(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto text = parts.text;
  // The two conditions are exact opposites, so the waiting rows and the retry button go as soon as
  // the model is ready.
  const auto ready = [model] { return isReady(*model); };
  const auto waiting = [model] { return !isReady(*model); };
  Card& card = page.card(parts.say("privacy.card_program"));
  card.note(parts.say("mac.guide.privacy_intro"));
  addRecordSwitches(parts, page, card, ready);
  card.widget(parts.say("mac.guide.privacy_waiting"), {}, nullptr).shown(waiting);
  // There may be no starter, in which case the page has neither a start row nor anything to follow
  // for it.
  if (parts.guide->starter()) {
    addStartRow(card, parts.guide->starter(), text).shown(waiting);
    page.follow(*parts.guide->starter());
  }
  card.button({}, {}, parts.say("mac.retry"), [model] { model->load(); }).shown(waiting);
  card.note(parts.say("privacy.local"));
}

}  // namespace

Page* makeGuidePage(const PageParts& parts) {
  auto* page = new Page(parts.say("mac.guide.title"));
  addState(parts, *page);
  addSteps(parts, *page);
  addPrivacy(parts, *page);
  page->card().button({}, parts.say("mac.guide.later"), parts.say("mac.guide.finish"),
                      [guide = parts.guide, router = parts.router] {
                        guide->finish();
                        router->select(SettingsPage::general);
                      });
  page->follow(*parts.model);
  page->follow(*parts.text);
  page->follow(*parts.guide);
  return page;
}

}  // namespace kolva::settings
