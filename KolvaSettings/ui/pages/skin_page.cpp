// What the candidate window looks like.

#include <QtGui/QGuiApplication>
#include <QtWidgets/QBoxLayout>

#include "KolvaSettings/logic/skins/skin_controller.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "KolvaSettings/ui/parts/sheet.h"
#include "KolvaSettings/ui/parts/skin_list.h"

namespace kolva::settings {
namespace {

// A failure goes before a question, and an empty result means there is nothing to ask. The lambdas
// capture the controller handle by value, because the references here end with the call.
std::optional<Question> question(const PageParts& parts) {
  const auto& skins = parts.skins;
  const auto& text = parts.text;
  if (skins->failure()) {
    return Question{text->tr(*skins->failure()),
                    {{text->tr("button.ok"), [skins] { skins->dismissFailure(); }}}};
  }
  if (!skins->question()) return {};
  const std::string shown = text->tr(skins->question()->text);
  const std::string cancel = text->tr("button.cancel");
  if (skins->question()->kind == SkinController::Question::Kind::exists) {
    return Question{shown,
                    {{text->tr("skin.replace"), [skins] { skins->answerExists("--replace"); }},
                     {text->tr("skin.keep_both"), [skins] { skins->answerExists("--rename"); }},
                     {cancel, [skins] { skins->answerExists(""); }}}};
  }
  // Reached for every kind but exists, so a further kind would be treated as a removal until it
  // has a branch of its own.
  return Question{shown,
                  {{text->tr("skin.delete"), [skins] { skins->answerRemove(true); }},
                   {cancel, [skins] { skins->answerRemove(false); }}}};
}

// The new name is kept as a draft outside the controller until OK is pressed. An empty draft
// stands for "nothing typed", and the field then shows the name the skin has now.
void addRenameSheet(const PageParts& parts, Page& page) {
  const auto skins = parts.skins;
  // Shared, because the sheet's test, the field and the OK button all use the same draft after
  // this function has returned.
  const auto name = std::make_shared<std::string>();
  auto* sheet = new Sheet(
      &page, *skins, parts.say("skin.rename_title"),
      [skins, name] {
        // The test also resets the draft whenever no renaming is under way. Without this, a name
        // typed and then cancelled would show up in the field for the next skin.
        if (!skins->renaming()) name->clear();
        return skins->renaming().has_value();
      },
      [skins] { skins->cancelRename(); });
  sheet->card().text(parts.say("skin.name"), {},
                     {[skins, name] {
                        // An emptied field cannot be told from an untouched one, so deleting all
                        // the text brings back the current name.
                        return name->empty() && skins->renaming() ? skins->renaming()->name : *name;
                      },
                      [name](const std::string& value) { *name = value; }});
  sheet->button(parts.say("button.cancel"), [skins] { skins->cancelRename(); });
  sheet->button(parts.say("button.ok"), [skins, name, sheet] {
    // Has to come before the draft is read below, or the last edit would be missed. focusWidget()
    // is null when nothing in the sheet has had the focus.
    if (QWidget* field = sheet->focusWidget()) field->clearFocus();  // takes what was typed
    // The same fallback as in the field: for a skin called "Old", OK without typing passes "Old"
    // to rename().
    const std::string wanted = name->empty() && skins->renaming() ? skins->renaming()->name : *name;
    skins->rename(wanted);
  });
}

void addListCard(const PageParts& parts, Page& page) {
  const auto skins = parts.skins;
  const auto text = parts.text;
  Card& card = page.card(parts.say("skin.card"));
  card.note(parts.say("skin.card_hint")).anchor("skin-list");
  // The text callback checks for a problem itself and does not lean on shown(), so it can be
  // called while the note is hidden.
  card.note([skins, text] { return skins->problem() ? text->tr(*skins->problem()) : ""; },
            NoteKind::error)
      .shown([skins] { return skins->problem().has_value(); });
  card.toggle(parts.say("skin.follow"), parts.say("skin.follow_hint"),
              {[skins] { return skins->isFollowing(); },
               [skins](bool isOn) { skins->setFollowing(isOn); }})
      .anchor("skin-follow")
      .enabled([skins] { return skins->hasTool() && !skins->isWorking(); });

  // Given to the list as its second callback. While following is on it does nothing, because a
  // skin is then picked for light or dark with the separate buttons below.
  const auto use = [skins](const std::string& id) {
    if (!skins->isFollowing()) skins->use(id);
  };
  auto* list = new SkinListView([skins](const std::string& id) { skins->select(id); }, use);
  Row& row = card.widget({}, {}, list);
  // An unchecked cast, as the row must have a box layout. The stretch gives the spare width to the
  // item at index 1.
  auto* layout = static_cast<QBoxLayout*>(row.layout());
  layout->setStretch(0, 0);
  layout->setStretch(1, 1);
  row.anchor("skins").then(
      [skins, text, list] { list->show(skins->rows(text->strings()), skins->chosen()); });

  // Makes an enabled test from pointers to the flags of a row: "what" must be true and "isDone",
  // if given, must be false. With canUse and inUse, a usable skin that is already in use gives
  // false; one not in use gives true when the controller is idle.
  const auto can = [skins, text](bool SkinRow::*what, bool SkinRow::*isDone = nullptr) {
    return [skins, text, what, isDone] {
      const std::string chosen = skins->chosen();
      // The rows are fetched on every call, so the answer follows the current state. The first row
      // with the chosen id decides; if no row has it, as with an empty list, the result is false.
      for (const SkinRow& one : skins->rows(text->strings())) {
        if (one.id != chosen) continue;
        return one.*what && !(isDone && one.*isDone) && !skins->isWorking();
      }
      return false;
    };
  };
  // This and isAlone are exact opposites, so at any moment either the plain use button or the
  // light and dark pair meets its condition, never both.
  const auto follows = [skins] { return skins->isFollowing(); };
  const auto isAlone = [skins] { return !skins->isFollowing(); };
  // The second argument of use() is false for the light skin and true for the dark one. The chosen
  // id is read at the press, not when the buttons are made. Renaming and deleting only start here:
  // the sheet and the prompt finish them.
  addButtons(card, {{parts.say("skin.use"), [skins] { skins->use(skins->chosen()); },
                     can(&SkinRow::canUse, &SkinRow::inUse), isAlone},
                    {parts.say("skin.use_light"), [skins] { skins->use(skins->chosen(), false); },
                     can(&SkinRow::canLight, &SkinRow::forLight), follows},
                    {parts.say("skin.use_dark"), [skins] { skins->use(skins->chosen(), true); },
                     can(&SkinRow::canDark, &SkinRow::forDark), follows},
                    {parts.say("skin.rename"),
                     [skins, text] { skins->startRename(skins->chosen(), text->strings()); },
                     can(&SkinRow::canRename),
                     {}},
                    {parts.say("skin.delete"),
                     [skins, text] { skins->askRemove(skins->chosen(), text->strings()); },
                     can(&SkinRow::canDelete),
                     {}}})
      .anchor("skin-use");
  card.note([skins, text] { return text->tr(skins->statusLine()); }).anchor("skin-status");

  // Shared by the three buttons below, so none of them can be pressed without the tool or while
  // other work runs.
  const auto isReady = [skins] { return skins->hasTool() && !skins->isWorking(); };
  const auto import = [skins, text, &page] {
    askForFile(page.window(), text->tr("skin.import"), "", "zip",
               [skins](const std::string& path) { skins->importSkin(path); });
  };
  addButtons(card,
             {{parts.say("skin.import"), import, isReady, {}},
              {parts.say("skin.refresh"), [skins] { skins->load(); }, isReady, {}},
              {parts.say("skin.open_folder"), [skins] { skins->openSkinsFolder(); }, isReady, {}}})
      .anchor("skin-files");
}

void addBoxCard(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto text = parts.text;
  Card& card = page.card(parts.say("skin.card_box"));

  // The model deals in FontSizeChoice but the choice row in strings. The title key serves as the
  // string for a size, and the two lambdas below translate in either direction.
  const Binding<FontSizeChoice> size = model->fontSizeBinding("style.font_point");
  card.choice(parts.say("general.font_size"), {},
              [text] {
                std::vector<Choice> choices;
                for (const FontSizeChoice one : allFontSizes) {
                  choices.push_back({titleKey(one), text->tr(titleKey(one))});
                }
                return choices;
              },
              {[size] { return titleKey(size.get()); },
               [size](const std::string& key) {
                 // Finds the size whose key was picked. A key that matches none changes nothing.
                 // The title keys must differ from each other, or more than one size would be set
                 // and the last would win.
                 for (const FontSizeChoice one : allFontSizes) {
                   if (titleKey(one) == key) size.set(one);
                 }
               }})
      .anchor("font-size");
  card.choice(
          parts.say("general.layout"), parts.say("general.layout_hint"),
          [text] {
            // The first string is the value that goes into style.layout and must not be
            // translated; the second is what the user reads.
            return std::vector<Choice>{{"vertical", text->tr("general.vertical")},
                                       {"horizontal", text->tr("general.horizontal")}};
          },
          model->choiceBinding("style.layout"))
      .anchor("layout");
  card.toggle(parts.say("skin.pinyin_in_box"), parts.say("skin.pinyin_in_box_hint"),
              model->boolBinding("style.pinyin_in_candidates"))
      .anchor("pinyin-in-box");
  card.toggle(parts.say("skin.expand_on_down"), parts.say("skin.expand_on_down_hint"),
              model->boolBinding("style.expand_on_down"))
      .anchor("expand-on-down")
      .enabled([model] { return model->isEnabled("style.expand_on_down"); });
  // The limits come from the schema, so the control's range moves along when they are changed
  // there.
  card.number(parts.say("mac.general.page_size"), {}, ConfigSchema::minPageSize,
              ConfigSchema::maxPageSize, model->intBinding("engine.page_size"))
      .anchor("page-size");
  card.note(parts.say("skin.box_hint"));
}

}  // namespace

// The order of the calls is the order of the cards. The rename sheet and the prompt lie over the
// page and appear when the controller has something to rename or ask.
Page* makeSkinPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.skin"));
  const auto skins = parts.skins;
  addListCard(parts, *page);
  addBoxCard(parts, *page);
  addRenameSheet(parts, *page);
  askWhile(page, *skins, [parts] { return question(parts); });
  // Reads the skins at each visit, which also covers changes made while the page was hidden.
  page->onVisit([skins] { skins->load(); });
  // Skins may have come or gone while another window was in front.
  QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, page,
                   [page, skins](Qt::ApplicationState state) {
                     // A hidden page is skipped, as the next visit loads anyway. The page is also
                     // the connection's context object, so Qt drops the connection when the page
                     // is destroyed and the captured pointer is not used after that.
                     if (state == Qt::ApplicationActive && page->isVisible()) skins->load();
                   });
  // The callbacks of the two cards read from all three: the skins, the settings and the texts.
  page->follow(*skins);
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
