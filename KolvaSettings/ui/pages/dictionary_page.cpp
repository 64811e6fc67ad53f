/*
 * Builds the dictionary page: the learning toggle, a button that clears what was learned, and the
 * backup card. Clearing starts after a confirmation and runs as a coroutine that can outlast the
 * page. Its outcome therefore goes into a flag shared with the note, and the page is reached
 * through a QPointer. A new visit resets the flag, so an old success message does not return.
 */
#include <QtCore/QPointer>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

// The page may be gone by the time it is done.
Task<void> clearLearning(std::shared_ptr<ConfigModel> model, std::shared_ptr<bool> isCleared,
                         QPointer<Page> page) {
  auto clearing = model->perform(SettingsAction::clearLearningData);
  // The parameters are taken by value, so the model and the flag stay alive while the coroutine is
  // suspended here.
  const bool cleared = co_await clearing;
  *isCleared = cleared;
  if (page) page->refreshSoon();
}

}  // namespace

Page* makeDictionaryPage(const PageParts& parts) {
  const auto model = parts.model;
  const auto text = parts.text;
  const auto isCleared = std::make_shared<bool>(false);
  auto* page = new Page(parts.say("nav.dictionary"));
  Card& card = page->card(parts.say("dictionary.card"));
  card.toggle(parts.say("dictionary.learning"), parts.say("dictionary.learning_hint"),
              model->boolBinding("engine.candidate_learning"))
      .anchor("learning");
  const auto clear = [model, text, isCleared, page] {
    ask(page->window(), text->tr("dictionary.clear_confirm"),
        {{text->tr("dictionary.clear"),
          [model, isCleared, here = QPointer<Page>(page)] {
            *isCleared = false;
            // The flag was lowered just before, so a failed run cannot leave the message of an
            // earlier success.
            clearLearning(model, isCleared, here);
          }},
         {text->tr("button.cancel"), {}}});
  };
  addButtons(card, {{parts.say("dictionary.clear"), clear, {}, {}}}).anchor("clear-learning");
  card.note(parts.say("dictionary.clear_done")).shown([isCleared] { return *isCleared; });
  addBackupCard(parts, *page);
  page->onVisit([isCleared] { *isCleared = false; });
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
