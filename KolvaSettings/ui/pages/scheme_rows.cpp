// Layouts for double pinyin and tables of shape codes: chosen, brought in, sent on, removed.

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

using Kind = SchemeController::Question::Kind;

std::optional<Question> question(const PageParts& parts) {
  const auto& schemes = parts.schemes;
  const auto& text = parts.text;
  if (schemes->message()) {
    return Question{text->tr(*schemes->message()),
                    {{text->tr("button.ok"), [schemes] { schemes->dismissMessage(); }}}};
  }
  if (!schemes->question()) return {};
  const std::string shown = text->tr(schemes->question()->text);
  const std::string cancel = text->tr("button.cancel");
  if (schemes->question()->kind == Kind::exists) {
    return Question{shown,
                    {{text->tr("skin.replace"), [schemes] { schemes->answerExists("--replace"); }},
                     {text->tr("skin.keep_both"), [schemes] { schemes->answerExists("--rename"); }},
                     {cancel, [schemes] { schemes->answerExists(""); }}}};
  }
  return Question{shown,
                  {{text->tr("skin.delete"), [schemes] { schemes->answerRemove(true); }},
                   {cancel, [schemes] { schemes->answerRemove(false); }}}};
}

}  // namespace

void addSchemeRows(const PageParts& parts, Page& page, Card& card, SchemeKind kind) {
  const auto schemes = parts.schemes;
  const auto text = parts.text;
  const auto model = parts.model;
  const bool isAux = kind == SchemeKind::aux;
  const auto isShown = [model, isAux] { return !isAux || model->boolean("advanced.aux_code"); };
  card.choice(
          parts.say(isAux ? "advanced.aux_code_scheme" : "general.shuangpin_scheme"), {},
          [schemes, text, kind] {
            std::vector<Choice> choices;
            for (const auto& choice : schemes->choices(kind)) {
              choices.push_back({choice.ref, text->tr(choice.title)});
            }
            return choices;
          },
          model->choiceBinding(settingOf(kind)))
      .anchor(isAux ? "aux-scheme" : "shuangpin-scheme")
      .shown(isShown)
      .enabled([model, kind] { return model->isEnabled(settingOf(kind)); });

  const auto can = [schemes, kind](bool SchemeEntry::*what) {
    return [schemes, kind, what] {
      const auto entry = schemes->chosen(kind);
      return schemes->isReady() && entry && (*entry).*what;
    };
  };
  const auto import = [schemes, text, &page] {
    askForFile(page.window(), text->tr("scheme.import"), "", "zip",
               [schemes](const std::string& path) { schemes->importPack(path); });
  };
  const auto save = [schemes, text, kind, &page] {
    askWhereToSave(
        page.window(),
        {text->tr("scheme.export"), "", "scheme.zip", "zip", text->tr("scheme.overwrite"),
         text->tr("skin.replace"), text->tr("button.cancel")},
        [schemes, kind](const std::string& path) { schemes->exportChosen(kind, path); });
  };
  addButtons(card,
             {{parts.say("skin.delete"),
               [schemes, kind] { schemes->askRemove(kind); },
               can(&SchemeEntry::canDelete),
               {}},
              {parts.say("scheme.export"), save, can(&SchemeEntry::canExport), {}},
              {parts.say("scheme.import"), import, [schemes] { return schemes->isReady(); }, {}}})
      .anchor(isAux ? "aux-scheme-files" : "shuangpin-scheme-files")
      .shown(isShown);
}

void askAboutSchemes(const PageParts& parts, Page& page) {
  askWhile(&page, *parts.schemes, [parts] { return question(parts); });
}

}  // namespace kolva::settings
