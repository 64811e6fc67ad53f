/*
 * Builds the privacy page: two switches for what is recorded, and a card to open or delete the
 * records. The switches are bound to settings in the shared config model, and addRecordSwitches
 * can put them on other pages too. Deleting goes from the button through a confirmation to a
 * coroutine, which waits for the model and then sets a shared flag. A note on the card shows that
 * flag, so the page has to be refreshed after each change to it.
 */
#include <QtCore/QPointer>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

// The page may be gone by the time the records are.
Task<void> deleteRecords(std::shared_ptr<ConfigModel> model, std::shared_ptr<bool> isDeleted,
                         QPointer<Page> page) {
  // The parameters are taken by value, so the coroutine keeps the model and the flag alive while
  // it waits. References could dangle by then.
  auto deleting = model->perform(SettingsAction::deleteExperienceRecords);
  const bool deleted = co_await deleting;
  *isDeleted = deleted;
  // The QPointer becomes null when the page is destroyed, so the refresh is skipped then; the flag
  // can still be written, as it is shared.
  if (page) page->refreshSoon();
}

void addRecords(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto text = parts.text;
  // Shared by the note, the button and the coroutine, which may finish after the page is gone. It
  // starts as false and isn't stored, so a new page begins without the note.
  const auto isDeleted = std::make_shared<bool>(false);
  Card& card = page.card(parts.say("privacy.card_records"));

  auto* buttons = new QWidget;
  auto* open = new QPushButton(buttons);
  auto* remove = new QPushButton(buttons);
  auto* line = new QHBoxLayout(buttons);
  line->setContentsMargins(0, 0, 0, 0);
  line->setSpacing(8);
  line->addWidget(open);
  line->addWidget(remove);
  // The titles are set in the update step and not once, so they follow a change of language.
  card.widget({}, {}, buttons).anchor("records").then([text, open, remove] {
    setButtonText(open, QString::fromStdString(text->tr("privacy.open_logs")));
    setButtonText(remove, QString::fromStdString(text->tr("privacy.delete_logs")));
  });
  card.note(parts.say("privacy.deleted")).anchor("records-deleted").shown([isDeleted] {
    return *isDeleted;
  });
  card.note(parts.say("mac.diag.privacy_note"));

  QObject::connect(open, &QPushButton::clicked, &page,
                   [model] { model->openLogFolder(desktop::openWithDesktop); });
  QObject::connect(remove, &QPushButton::clicked, &page, [model, text, isDeleted, &page] {
    *isDeleted = false;
    // Takes away the note of an earlier deletion before asking again. After Cancel it stays
    // hidden.
    page.refreshSoon();
    ask(page.window(), text->tr("privacy.delete_confirm"),
        {{text->tr("privacy.delete_logs"),
          [model, isDeleted, here = QPointer<Page>(&page)] {
            deleteRecords(model, isDeleted, here);
          }},
         {text->tr("button.cancel"), {}}});
  });
}

}  // namespace

void addRecordSwitches(const PageParts& parts, Page& page, Card& card,
                       const std::function<bool()>& shown) {
  const auto model = parts.model;
  const auto text = parts.text;
  // The setting is turned on here only by the OK button; Cancel has no action and leaves it as it
  // was. The page is held by reference and must outlive the switch.
  const auto confirm = [model, text, &page] {
    ask(page.window(), text->tr("privacy.input_confirm"),
        {{text->tr("button.ok"), [model] { model->set("privacy.collect_input", true); }},
         {text->tr("button.cancel"), {}}});
  };
  card.toggle(parts.say("privacy.experience"), parts.say("privacy.what"),
              model->boolBinding("privacy.experience_program"))
      .anchor("experience")
      .shown(shown);
  // Unlike the switch above, this binding is given the confirm function, so recording input is
  // asked about first.
  card.toggle(parts.say("privacy.collect_input"), parts.say("privacy.input_what"),
              model->boolBinding("privacy.collect_input", confirm))
      .anchor("collect-input")
      .shown(shown);
}

Page* makePrivacyPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.privacy"));
  Card& program = page->card(parts.say("privacy.card_program"));
  addRecordSwitches(parts, *page, program, {});
  program.note(parts.say("privacy.local"));
  addRecords(parts, *page);
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
