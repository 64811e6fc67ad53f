/*
 * Builds the page for the shortcut keys: one card for switching, filled by a shared part, and one
 * with a choice each for paging up and down. The choices are bound to the settings model, and the
 * page follows the model and the texts.
 */
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/switch_keys_card.h"

namespace kolva::settings {
namespace {

Row& addPageKey(const PageParts& parts, Card& card, const char* title, const char* key,
                const std::vector<std::string>& keys) {
  // The choices are listed later through the reference to keys, so the caller must pass a list
  // that outlives the card.
  return card.choice(
      parts.say(title), {},
      [text = parts.text, &keys] {
        std::vector<Choice> choices;
        for (const std::string& one : keys) {
          choices.push_back({one, text->tr(PageKeyChoice::titleKey(one))});
        }
        return choices;
      },
      parts.model->choiceBinding(key));
}

}  // namespace

Page* makeKeysPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.keys"));
  addSwitchKeys({parts.model, parts.text, parts.router}, *page, page->card(parts.say("keys.card")),
                SettingsPage::keys);
  Card& turning = page->card(parts.say("keys.page_card"));
  addPageKey(parts, turning, "keys.page_up", "shortcuts.page_up", ConfigSchema::pageUpKeys())
      .anchor("page-up");
  addPageKey(parts, turning, "keys.page_down", "shortcuts.page_down", ConfigSchema::pageDownKeys())
      .anchor("page-down");
  turning.note(parts.say("keys.page_hint"));
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
