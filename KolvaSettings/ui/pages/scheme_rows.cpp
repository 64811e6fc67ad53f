// Layouts for double pinyin and tables of shape codes: chosen, shown, brought in.

#include <QtWidgets/QBoxLayout>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/keyboard_picture.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

using Kind = SchemeController::Question::Kind;

// Its first line is the title.
std::string withTitle(std::string text) {
  const size_t end = text.find('\n');
  // Doubles the first line break unless an empty line already follows. "A\nB" becomes "A\n\nB",
  // while "A\n\nB" and a text of one line stay as they are.
  if (end != text.npos && text.compare(end, 2, "\n\n") != 0) text.insert(end, 1, '\n');
  return text;
}

// A message goes before a question: if both are set, the question is returned only once the
// message is gone. An empty result means there is nothing to ask. The button lambdas copy the
// controller handle, since they are pressed after this function has returned.
std::optional<Question> question(const PageParts& parts) {
  const auto& schemes = parts.schemes;
  const auto& text = parts.text;
  if (schemes->message()) {
    return Question{withTitle(text->tr(*schemes->message())),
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
  // Any kind other than exists ends up here and is put as a removal. A new kind needs its own
  // branch above, or its answer would go to answerRemove.
  return Question{shown,
                  {{text->tr("skin.delete"), [schemes] { schemes->answerRemove(true); }},
                   {cancel, [schemes] { schemes->answerRemove(false); }}}};
}

void addKeyboard(const PageParts& parts, Card& card) {
  const auto model = parts.model;
  auto* picture = new KeyboardPicture;
  Row& row = card.widget({}, {}, picture);
  // The cast is unchecked and relies on the row having a box layout. The stretch factors then give
  // the spare room to the item at index 1 and none to the one at index 0.
  auto* layout = static_cast<QBoxLayout*>(row.layout());
  layout->setStretch(0, 0);
  layout->setStretch(1, 1);
  row.anchor("shuangpin-keyboard")
      .shown([model] { return model->string("engine.input_style") == "shuangpin"; })
      .then([model, schemes = parts.schemes, text = parts.text, picture] {
        SchemeCatalog& catalog = schemes->catalog();
        // The same test as in shown(). With another input style no layout is looked up, and the
        // picture gets what the catalog already holds. showKeyboard() has to come before
        // keyboard() is read below, or the picture would lag behind the setting.
        if (model->string("engine.input_style") == "shuangpin") {
          catalog.showKeyboard(model->string(settingOf(SchemeKind::shuangpin)));
        }
        picture->show(catalog.keyboard(), text->tr("general.shuangpin_keyboard"),
                      text->tr("general.shuangpin_zero_key"));
      });
}

}  // namespace

// Adds the same rows for both kinds; the kind picks the setting, the texts and the anchors. Two
// things differ: aux rows depend on a switch and have a status line, and the shuangpin rows are
// followed by a keyboard.
void addSchemeRows(const PageParts& parts, Page& page, Card& card, SchemeKind kind) {
  const auto schemes = parts.schemes;
  const auto text = parts.text;
  const auto model = parts.model;
  const bool isAux = kind == SchemeKind::aux;
  // True at once for shuangpin. For aux it follows advanced.aux_code, and both the choice and the
  // file buttons use it, so they come and go together.
  const auto isShown = [model, isAux] { return !isAux || model->boolean("advanced.aux_code"); };
  const auto status = [schemes, model, text, isAux] {
    const auto line = isAux
                          ? schemes->catalog().auxStatus(model->string(settingOf(SchemeKind::aux)))
                          : std::nullopt;
    return line ? text->tr(*line) : std::string();
  };
  card.choice(
          parts.say(isAux ? "advanced.aux_code_scheme" : "general.shuangpin_scheme"),
          isAux ? Text(status) : Text(),
          [schemes, model, text, kind] {
            // The list is built anew on every call, with the current setting and the language
            // passed to the catalog. The value is what the binding stores; only the title is
            // translated.
            std::vector<Choice> choices;
            for (const SchemeChoice& choice : schemes->catalog().choices(
                     kind, model->string(settingOf(kind)), text->strings().isChinese())) {
              choices.push_back({choice.value, text->tr(choice.title)});
            }
            return choices;
          },
          model->choiceBinding(settingOf(kind)))
      .anchor(isAux ? "aux-scheme" : "shuangpin-scheme")
      .shown(isShown)
      .enabled([model, kind] { return model->isEnabled(settingOf(kind)); });

  // The page is captured by reference and must outlive the button. window() is asked at the press,
  // so the file dialog belongs to the window the page is in by then.
  const auto import = [schemes, text, &page] {
    askForFile(page.window(), text->tr("scheme.import"), "", "zip",
               [schemes](const std::string& path) { schemes->importPack(path); });
  };
  // Import needs the tool and an idle controller. Managing needs just the tool, so the sheet can
  // be opened while work is going on.
  addButtons(card, {{parts.say("scheme.import"),
                     import,
                     [schemes] { return schemes->hasTool() && !schemes->isWorking(); },
                     {}},
                    {parts.say("scheme.manage"),
                     [schemes, kind] { schemes->open(kind); },
                     [schemes] { return schemes->hasTool(); },
                     {}}})
      .anchor(isAux ? "aux-scheme-files" : "shuangpin-scheme-files")
      .shown(isShown);
  if (!isAux) addKeyboard(parts, card);
}

// Two askers share one question(), one over the page and one over the manager sheet. The sheet has
// to be made first, as it is what the second asker lies over.
void askAboutSchemes(const PageParts& parts, Page& page) {
  const auto schemes = parts.schemes;
  QWidget* manager = makeSchemeManager(parts, &page);
  // Over what the user looks at.
  const auto ask = [&](QWidget* over, bool isManager) {
    askWhile(over, *schemes, [parts, isManager] {
      // Lets exactly one asker speak. With the manager open, isManaging() is true: the page's
      // asker gets nothing and the manager's gets the question. With it closed it is the other way
      // round, so nothing is asked twice.
      return parts.schemes->isManaging() == isManager ? question(parts) : std::nullopt;
    });
  };
  ask(&page, false);
  ask(manager, true);
}

}  // namespace kolva::settings
