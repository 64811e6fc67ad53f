/*
 * Builds the advanced page from rows bound to keys of the config model, so a control reads and
 * writes its setting through a binding and the page keeps no copy of it. The rows for the user's
 * own tables work differently: a controller made here is shared by their callbacks and loaded when
 * the user visits the page or returns to it. The page follows the model, the texts and that
 * controller.
 */
#include "KolvaSettings/logic/schemes/aux_user_tables.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

struct Option {
  const char* value;
  const char* title;
};

// The value of an option is what the binding deals in, and its title is a text key. The titles are
// looked up inside the callback, so "/" stays "/" while its title comes in the language of the
// moment.
Row& addChoice(const PageParts& parts, Card& card, const char* key, std::vector<Option> options) {
  return card.choice(
      parts.say(key), {},
      [text = parts.text, options = std::move(options)] {
        std::vector<Choice> choices;
        for (const Option& one : options) {
          choices.push_back({one.value, text->tr(std::string_view(one.title))});
        }
        return choices;
      },
      parts.model->choiceBinding(key));
}

void addUserTable(const PageParts& parts, Page& page, Card& card) {
  const auto text = parts.text;
  // The callbacks below share ownership, which keeps the controller alive after this function
  // returns.
  const auto tables =
      std::make_shared<AuxUserTablesController>(parts.folder, desktop::openWithDesktop);
  const auto shown = [text](const std::optional<LocalText>& line) {
    return line ? text->tr(*line) : std::string();
  };
  card.button(
          parts.say("advanced.aux_code_user"), [tables, shown] { return shown(tables->status()); },
          parts.say("advanced.aux_code_user_open"), [tables] { tables->openFolder(); })
      .anchor("aux-user");
  card.note([tables, shown] { return shown(tables->failure()); }, NoteKind::error).shown([tables] {
    return tables->failure().has_value();
  });
  // Opening the folder takes the user to another program, so the tables are loaded again when they
  // come back.
  page.onVisitOrReturn([tables] { tables->load(); });
  page.follow(*tables);
}

}  // namespace

Page* makeAdvancedPage(const PageParts& parts) {
  const auto model = parts.model;
  // This captures parts by reference and is fit for use during this call alone; callbacks that are
  // kept capture their own pointers.
  const auto say = [&](const char* key) { return parts.say(key); };
  auto* page = new Page(say("nav.advanced"));

  Card& modes = page->card(say("advanced.card"));
  modes
      .toggle(say("advanced.u_mode"), say("advanced.u_mode_hint"),
              model->boolBinding("advanced.u_mode"))
      .anchor("u-mode");
  modes
      .toggle(say("advanced.v_mode"), say("advanced.v_mode_hint"),
              model->boolBinding("advanced.v_mode"))
      .anchor("v-mode");

  Card& codes = page->card(say("advanced.aux_code_card"));
  codes.button(say("advanced.aux_code_moved"), say("advanced.aux_code_hint"), say("nav.general"),
               [router = parts.router] { router->select(SettingsPage::general); });
  addChoice(parts, codes, "advanced.aux_code_key",
            {{"`", "advanced.aux_code_key_backtick"}, {"/", "advanced.aux_code_key_slash"}})
      .anchor("aux-key");
  addChoice(parts, codes, "advanced.aux_code_match",
            {{"last", "advanced.aux_code_match_last"}, {"any", "advanced.aux_code_match_any"}})
      .anchor("aux-match");
  codes.toggle(say("advanced.aux_code_show"), {}, model->boolBinding("advanced.aux_code_show"))
      .anchor("aux-show")
      .enabled([model] { return model->isEnabled("advanced.aux_code_show"); });

  addUserTable(parts, *page, codes);

  addPunctuationCard(parts, *page);
  page->follow(*model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
