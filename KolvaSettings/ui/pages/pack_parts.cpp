/*
 * Turns the state of the pack and models controllers into rows on a card and prompts over a page.
 * The rows keep no state of their own: texts, visibility and enabling are functions that ask a
 * controller again, and most buttons call a controller or the router. showModels ties a page to
 * this by handing both question functions to askWhile, reloading on visits and following the
 * config model and the two controllers. The functions stored in rows copy shared pointers, so they
 * don't need the PageParts reference after the call that made them.
 */
#include "KolvaSettings/ui/pages/pack_parts.h"

#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

std::optional<Question> packQuestion(const PageParts& parts) {
  const auto& packs = parts.packs;
  const auto& text = parts.text;
  if (packs->question()) {
    // Only importOlder has its own title for the yes button; every other kind is labelled as a
    // removal.
    const bool imports = packs->question()->kind == PackQuestion::Kind::importOlder;
    return Question{text->tr(packs->question()->text),
                    {{text->tr(imports ? "offline.import_older" : "learning.remove"),
                      [packs] { packs->answer(true); }},
                     {text->tr("button.cancel"), [packs] { packs->answer(false); }}}};
  }
  // A notice gets its turn only when no question waits, since the branch above returns first.
  if (!packs->notice()) return {};
  return Question{text->tr(packs->notice()->text),
                  {{text->tr("button.ok"), [packs] { packs->dismissNotice(); }}},
                  /*comesByItself=*/true};
}

std::optional<Question> modelsQuestion(const PageParts& parts) {
  const auto& models = parts.models;
  const auto& text = parts.text;
  // This lambda may capture by reference because it is called only before the function returns.
  // The inner one outlives it, so it copies the models pointer and the choice. The choice is a
  // bare pointer and must be a string literal.
  const auto button = [&](const char* title, const char* choice) {
    return PromptButton{text->tr(std::string_view(title)),
                        [models, choice] { models->answer(choice); }};
  };
  // A failure goes before a question: with both set, the question is returned only once failure()
  // is empty.
  if (models->failure()) {
    return Question{text->tr(*models->failure()),
                    {{text->tr("button.ok"), [models] { models->dismissFailure(); }}}};
  }
  if (!models->question()) return {};
  const std::string asked = text->tr(models->question()->text);
  // The answers are words here, not a bool as for packs, because the last case has three outcomes.
  // Cancel answers with an empty string.
  if (models->question()->kind == ModelsQuestion::Kind::remove) {
    return Question{asked, {button("models.delete", "remove"), button("button.cancel", "")}};
  }
  return Question{asked,
                  {button("models.exists_replace", "replace"),
                   button("models.exists_both", "keep_both"), button("button.cancel", "")}};
}

}  // namespace

void addPackProblem(const PageParts& parts, Card& card) {
  const auto packs = parts.packs;
  card.note([parts, packs] { return packs->problem() ? parts.text->tr(*packs->problem()) : ""; },
            NoteKind::error)
      .shown([packs] { return packs->problem().has_value(); });
  // This depends on ready(), not on problem(), so the button can also stand without a note while
  // the packs aren't ready.
  addButtons(card, {{parts.say("mac.retry"), [packs] { packs->load(); }}}).shown([packs] {
    return !packs->ready();
  });
}

void addModelInUse(const PageParts& parts, Card& card, ModelRole role) {
  const auto models = parts.models;
  card.button([models, text = parts.text, role] { return text->tr(models->usingText(role)); }, {},
              parts.say("models.change_model"),
              [router = parts.router, role] {
                router->show(SettingsPage::models, "model-" + std::string(roleName(role)));
              });
  addRoleNotes(parts, card, role, [models, role] { return models->usingHints(role); });
}

// All rows are made once, and each looks up the note at its own index whenever it is asked. With
// two notes, rows 0 and 1 show and row 2 stays hidden; a fourth note would have no row.
void addRoleNotes(const PageParts& parts, Card& card, ModelRole role,
                  std::function<std::vector<RoleNote>()> notes) {
  constexpr size_t kMost = 3;
  const auto models = parts.models;
  const auto text = parts.text;
  for (size_t i = 0; i < kMost; ++i) {
    const auto note = [notes, i]() -> std::optional<RoleNote> {
      const std::vector<RoleNote> all = notes();
      return i < all.size() ? std::optional(all[i]) : std::nullopt;
    };
    const auto go = [note, router = parts.router] {
      // Read again at the click, as the list may have become shorter or the note may have lost its
      // place since the row was drawn.
      const auto now = note();
      if (now && now->place) router->show(now->place->page, now->place->anchor);
    };
    addButtons(
        card, {},
        [note, text] {
          const auto now = note();
          return now ? text->tr(now->text) : std::string();
        },
        {{parts.say("models.go"), go, {}, [note] { return note() && note()->place; }},
         {parts.say("models.fix_choice"), [models, role] { models->fix(role); },
          [models] { return !models->isBusy(); }, [note] { return note() && note()->canFix; }}})
        .kind(NoteKind::warning)
        .shown([note] { return note().has_value(); });
  }
}

Row& addOfflineRow(const PageParts& parts, Page& page, Card& card, PackImportPlace place,
                   std::function<bool()> enabled) {
  const auto packs = parts.packs;
  const auto text = parts.text;
  // The page is held by reference, so the row must not outlive it. The file dialog's callback
  // needs only the controller and the place, which it copies.
  const auto choose = [packs, text, place, &page] {
    askForFile(page.window(), text->tr("offline.pick_title"), {}, "zip json",
               [packs, place](const std::string& path) { packs->importPackage(path, place); });
  };
  // The address is read once, when the row is built, and not at each click.
  const auto open = [address = packs->trust().offlinePackagesPage()] {
    desktop::openWithDesktop(address);
  };
  return addButtons(card, parts.say("offline.link"), parts.say("offline.import_auto"),
                    {{parts.say("offline.open_page"), open},
                     {parts.say("offline.import"), choose, std::move(enabled)}});
}

void showModels(const PageParts& parts, Page& page) {
  askWhile(&page, *parts.packs, [parts] { return packQuestion(parts); });
  askWhile(&page, *parts.models, [parts] { return modelsQuestion(parts); });
  page.onVisitOrReturn([parts] {
    parts.packs->load();
    parts.models->refresh();
  });
  page.follow(*parts.model);
  page.follow(*parts.packs);
  page.follow(*parts.models);
}

}  // namespace kolva::settings
