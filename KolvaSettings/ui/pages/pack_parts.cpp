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
    const bool imports = packs->question()->kind == PackQuestion::Kind::importOlder;
    return Question{text->tr(packs->question()->text),
                    {{text->tr(imports ? "offline.import_older" : "learning.remove"),
                      [packs] { packs->answer(true); }},
                     {text->tr("button.cancel"), [packs] { packs->answer(false); }}}};
  }
  return {};
}

std::optional<Question> modelsQuestion(const PageParts& parts) {
  const auto& models = parts.models;
  const auto& text = parts.text;
  const auto button = [&](const char* title, const char* choice) {
    return PromptButton{text->tr(std::string_view(title)),
                        [models, choice] { models->answer(choice); }};
  };
  if (models->failure()) {
    return Question{text->tr(*models->failure()),
                    {{text->tr("button.ok"), [models] { models->dismissFailure(); }}}};
  }
  if (!models->question()) return {};
  const std::string asked = text->tr(models->question()->text);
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
  addButtons(card, {{parts.say("mac.retry"), [packs] { packs->load(); }}}).shown([packs] {
    return !packs->ready();
  });
}

Row& addModelRow(const PageParts& parts, Card& card, const PackSubject& subject,
                 std::vector<RowButton> more) {
  const auto packs = parts.packs;
  const auto learning = parts.learning;
  const auto text = parts.text;
  const bool translates = subject == PackSubject::translator();
  const auto model = [packs, subject] { return packs->card(subject); };
  const char* title = translates                              ? "models.row_translator"
                      : subject.model == VoiceModelKind::qwen ? "models.row_qwen"
                                                              : "models.row_sensevoice";
  std::vector<RowButton> buttons = std::move(more);
  buttons.push_back({[model, text] { return model() ? text->tr(model()->button().title()) : ""; },
                     [packs, subject] { packs->press(subject); },
                     [model, learning, translates] {
                       return model() &&
                              (translates ? learning->canPressTranslator()
                                          : model()->button().kind != PackButton::Kind::checking);
                     }});
  buttons.push_back(
      {parts.say("learning.remove"), [packs, subject] { packs->askRemove(subject); },
       [learning, translates] { return !translates || learning->canRemoveTranslator(); },
       [model] { return model() && model()->canRemove(); }});
  return addButtons(
             card, parts.say(title),
             [model, learning, text, translates] {
               if (translates && learning->isTesting()) {
                 return text->tr("learning.translator_testing");
               }
               return model() ? text->tr(model()->status()) : std::string();
             },
             std::move(buttons))
      .shown([packs, model] { return packs->ready() && model(); });
}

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
  const auto choose = [packs, text, place, &page] {
    askForFile(page.window(), text->tr("offline.pick_title"), {}, "zip",
               [packs, place](const std::string& path) { packs->importPackage(path, place); });
  };
  const auto open = [address = packs->trust().offlinePackagesPage()] {
    desktop::openWithDesktop(address);
  };
  return addButtons(card, parts.say("offline.link"), parts.say("offline.import_auto"),
                    {{parts.say("offline.open_page"), open},
                     {parts.say("offline.import"), choose, std::move(enabled)}});
}

void askAboutModels(const PageParts& parts, Page& page) {
  askWhile(&page, *parts.packs, [parts] { return packQuestion(parts); });
  askWhile(&page, *parts.models, [parts] { return modelsQuestion(parts); });
}

void showModels(const PageParts& parts, Page& page) {
  askAboutModels(parts, page);
  page.onVisit([parts] {
    parts.packs->load();
    parts.models->refresh();
  });
  page.follow(*parts.model);
  page.follow(*parts.packs);
  page.follow(*parts.models);
}

}  // namespace kolva::settings
