/*
 * Builds the page of the user's phrases: switches for the built-in ones, then the own list with
 * its commands, editor and prompts. One PhrasesController, made for the page, holds the phrases,
 * the draft being edited and the waiting prompt. Widgets send what the user does to it, and the
 * functions they were given read its state back. Edits therefore go from field to draft to
 * saveEditor, while the fields are filled from the draft only when the editor opens. The page
 * loads the controller on each visit or return.
 */
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/logic/phrases/phrases_controller.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/plain_text_box.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "KolvaSettings/ui/parts/sheet.h"

namespace kolva::settings {
namespace {

constexpr int listHeight = 300;
constexpr int textHeight = 110;
constexpr int fieldWidth = 300;

using Controller = std::shared_ptr<PhrasesController>;

QString asQString(const std::string& text) { return QString::fromStdString(text); }

// Small letters, which need no input method.
class CodeField : public QLineEdit {
 public:
  explicit CodeField(const Controller& controller) {
    setFixedWidth(fieldWidth);
    // textEdited comes only from the user's typing and not from setText, so the correction below
    // doesn't run this again.
    connect(this, &QLineEdit::textEdited, this, [this, controller](const QString& typed) {
      controller->edit([&](PhraseDraft& draft) {
        // The draft decides what is kept: edited() gets the old code and the whole new text of the
        // field, not just the typed character.
        draft.code = PhraseDraft::edited(draft.code, typed.toStdString());
      });
      if (!controller->editor()) return;
      const QString kept = asQString(controller->editor()->code);
      // When the draft took the text as typed, the field is left alone, because setText would
      // clear the undo history and move the caret to the end.
      if (kept == text()) return;
      // The caret is read before setText moves it. If the kept text has become shorter than this
      // position, the caret ends up at the end.
      const int caret = cursorPosition();
      setText(kept);
      setCursorPosition(caret);
    });
  }

  // QLineEdit says yes whatever its attributes are.
  QVariant inputMethodQuery(Qt::InputMethodQuery what) const override {
    // Answering false for ImEnabled tells Qt that no input method is wanted here; all other
    // queries keep the usual answer.
    return what == Qt::ImEnabled ? QVariant(false) : QLineEdit::inputMethodQuery(what);
  }
};

// The sheet has no draft of its own. It counts as open while the controller has an editor, and
// closing it cancels that editor, so beginAdd and beginEdit need not know about the sheet.
void addEditor(const PageParts& parts, Page& page, const Controller& controller) {
  const auto text = parts.text;
  const auto isNew = [controller] {
    // A draft without an original is a new phrase. No editor at all also counts as new, so the
    // titles have an answer while the sheet is closed.
    return !controller->editor() || !controller->editor()->original;
  };
  auto* sheet = new Sheet(
      &page, *controller,
      [text, isNew] {
        return text->tr(std::string_view(isNew() ? "phrases.dialog_add" : "phrases.dialog_edit"));
      },
      [controller] { return controller->editor().has_value(); },
      [controller] { controller->cancelEditor(); });
  sheet->setObjectName("phrase-editor");

  Card& card = sheet->card();
  auto* code = new CodeField(controller);
  card.widget(parts.say("phrases.code_label"), {}, code).anchor("phrase-code");
  card.choice(parts.say("phrases.position_label"), {},
              [] {
                std::vector<Choice> places;
                // Gives nine choices, '1' to '9', each a string of one digit that serves as both
                // value and title.
                for (char place = '1'; place <= '9'; ++place) places.push_back({{place}, {place}});
                return places;
              },
              {[controller] {
                 // Falls back to 1 while no editor is open, so the menu has a valid choice even
                 // then.
                 return std::to_string(controller->editor() ? controller->editor()->position : 1);
               },
               [controller](const std::string& place) {
                 // stoi throws on text that isn't a number; the values offered above are all
                 // single digits, so a new choice must be numeric too.
                 controller->edit([&](PhraseDraft& draft) { draft.position = std::stoi(place); });
               }});
  auto* field = new PlainTextBox([controller](const std::string& typed) {
    controller->edit([&](PhraseDraft& draft) { draft.text = typed; });
  });
  field->setFixedSize(fieldWidth, textHeight);
  card.widget(parts.say("phrases.text_label"), parts.say("phrases.text_hint"), field)
      .anchor("phrase-text");
  // One function serves both the text and the visibility of the note, so an empty string means
  // there is nothing to show.
  const Text failure = [controller, text]() -> std::string {
    const auto& draft = controller->editor();
    return draft && draft->failure ? text->tr(*draft->failure) : "";
  };
  card.note(failure, NoteKind::error).shown([failure] { return !failure().empty(); });

  // Not an auto-default button, so that Return is left to the save button, which is the default
  // one.
  sheet
      ->button(
          parts.say("phrases.cancel"), [controller] { controller->cancelEditor(); },
          [controller] { return !controller->isBusy(); })
      ->setAutoDefault(false);
  sheet
      ->button(
          [text, isNew] {
            return text->tr(std::string_view(isNew() ? "phrases.add_now" : "phrases.save"));
          },
          [controller] { controller->saveEditor(); },
          [controller] {
            // The editor is checked before canSave() is called through it, because the button is
            // also asked while none is open.
            return !controller->isBusy() && controller->editor() && controller->editor()->canSave();
          })
      ->setDefault(true);
  // The fields are filled when the editor opens; afterwards they belong to the user.
  sheet->then([controller, sheet, code, field] {
    // Fills only while the editor exists and the sheet isn't visible yet, so this must run before
    // the sheet is shown. Filling later would write over what the user is typing and move the
    // caret.
    if (sheet->isVisible() || !controller->editor()) return;
    // A copy, so that what is written to the second field doesn't depend on anything that setting
    // the first one does to the editor.
    const PhraseDraft draft = *controller->editor();
    code->setText(asQString(draft.code));
    field->setContent(draft.text);
    code->setFocus();
  });
}

// The list, with the buttons for the phrase that is selected in it.
void addList(const PageParts& parts, Card& card, const Controller& controller) {
  const auto text = parts.text;
  auto* list = new QListWidget;
  list->setFixedHeight(listHeight);
  list->setUniformItemSizes(true);
  list->setTextElideMode(Qt::ElideRight);
  list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  const auto hasPhrases = [controller] { return controller->rows() > 0; };
  card.widget({}, {}, list).anchor("phrases-rows").shown(hasPhrases).then([controller, list, text] {
    list->setAccessibleName(asQString(text->tr(std::string_view("phrases.list_label"))));
    // rows() and not phrases().size() sets the length of the list. Surplus items go from the end,
    // and they are deleted here because takeItem hands over their ownership.
    const int count = static_cast<int>(controller->rows());
    while (list->count() > count) delete list->takeItem(list->count() - 1);
    // Items are reused in place instead of clearing the list, which would lose the selection and
    // the scroll position. With 3 items and 5 phrases, rows 0 to 2 are compared and rows 3 and 4
    // are added.
    for (int i = 0; i < count; ++i) {
      const QString row = asQString(text->tr(PhraseMessages::row(controller->phrases()[i])));
      if (i == list->count()) list->addItem(row);
      // Only a row whose text differs is written; one that was just added matches already.
      if (list->item(i)->text() != row) list->item(i)->setText(row);
    }
    // currentRow() is -1 when nothing is selected, for instance after the first filling. Choosing
    // row 0 gives the buttons a phrase to act on; in an empty list it changes nothing.
    if (list->currentRow() < 0) list->setCurrentRow(0);
  });
  const auto edit = [controller, list] { controller->beginEdit(list->currentRow()); };
  // Activating an item, such as by a double click, takes the same way as the edit button.
  QObject::connect(list, &QListWidget::itemActivated, list, edit);
  const auto canChange = [controller] { return controller->canChange(); };
  addButtons(card, {{parts.say("phrases.edit"), edit, canChange, {}},
                    {parts.say("phrases.remove"),
                     [controller, list] { controller->askRemove(list->currentRow()); },
                     canChange,
                     {}}})
      .shown(hasPhrases);
  // Appears when there are more phrases than rowLimit, and gives the number of all phrases, not of
  // those left out.
  card.note([controller, text] {
        return text->format("phrases.more", {},
                            {{"count", std::to_string(controller->phrases().size())}});
      })
      .shown([controller] { return controller->phrases().size() > PhrasesController::rowLimit; });
}

void addCommands(const PageParts& parts, Page& page, Card& card, const Controller& controller) {
  const auto text = parts.text;
  const auto tr = [text](std::string_view key) { return text->tr(key); };
  const auto canChange = [controller] { return controller->canChange(); };
  // Called only while this function runs, so it may capture by reference. The functions it puts
  // into the button are kept longer and copy what they need, except the page, which must outlive
  // its buttons.
  const auto exporting = [&](PhraseExportFormat format) -> RowButton {
    return {parts.say(titleKey(format)),
            [controller, tr, format, &page] {
              askForNewFile(&page, tr("phrases.export_title"), fileName(format),
                            [controller, format](const std::string& path) {
                              controller->exportTo(path, format);
                            });
            },
            [controller] { return controller->canExport(); },
            {}};
  };
  addButtons(
      card, {{parts.say("phrases.add"), [controller] { controller->beginAdd(); }, canChange, {}},
             {parts.say("phrases.import"),
              [controller, tr, &page] {
                askForFile(&page, tr("phrases.pick_file"), "", "",
                           [controller](const std::string& path) { controller->importFile(path); });
              },
              canChange,
              {}},
             {parts.say("phrases.clear"),
              [controller] { controller->askClear(); },
              [controller] { return controller->canChange() && !controller->phrases().empty(); },
              {}}})
      .anchor("phrases-list");
  // The export row is hidden without phrases, while canExport() decides whether its buttons can be
  // pressed.
  addButtons(card, {exporting(PhraseExportFormat::sogou), exporting(PhraseExportFormat::rime)})
      .shown([controller] { return !controller->phrases().empty(); });
  card.note(parts.say("mac.working")).shown([controller] { return controller->isBusy(); });
  card.note(
          [controller, text] {
            return controller->blocked() ? text->tr(*controller->blocked()) : std::string();
          },
          NoteKind::error)
      .shown([controller] { return controller->blocked().has_value(); });
  // One note has two meanings: before the phrases are loaded it says so, and afterwards that there
  // are none. It is hidden while blocked, so that the error above stands alone.
  card.note([controller, tr] {
        return tr(controller->isLoaded() ? "phrases.empty" : "phrases.loading");
      })
      .shown([controller] { return !controller->blocked() && controller->phrases().empty(); });
}

}  // namespace

Page* makePhrasesPage(const PageParts& parts) {
  const auto model = parts.model;
  const auto text = parts.text;
  // No field of PageParts holds this controller. It lives through the shared pointers that the
  // page's functions copy, so capturing it by reference would leave them dangling.
  const auto controller = std::make_shared<PhrasesController>(parts.folder);
  auto* page = new Page(parts.say("nav.phrases"));

  Card& builtIn = page->card(parts.say("phrases.card"));
  // The second of each pair is the anchor; the date, time and week switches share the one on the
  // date row, and the last two pass an empty string.
  for (const auto& [key, anchor] :
       {std::pair{"phrases.enable", "phrases-enable"},
        std::pair{"phrases.builtin_date", "phrases-builtin"}, std::pair{"phrases.builtin_time", ""},
        std::pair{"phrases.builtin_week", ""}}) {
    // The key serves as both the text's key and the setting's name, so the two must stay equal.
    builtIn.toggle(parts.say(key), {}, model->boolBinding(key))
        .anchor(anchor)
        .enabled([model, key = key] { return model->isEnabled(key); });
  }

  Card& own = page->card(parts.say("phrases.list_label"));
  addCommands(parts, *page, own, controller);
  addList(parts, own, controller);
  addEditor(parts, *page, controller);
  askWhile(page, *controller, [controller, text]() -> std::optional<Question> {
    if (!controller->prompt()) return {};
    // A copy, because dismissing clears the prompt in the controller while its action is still to
    // be run.
    const PhrasesController::Prompt prompt = *controller->prompt();
    Question question{text->tr(prompt.text), {}};
    const auto dismiss = [controller] { controller->dismissPrompt(); };
    // A prompt without a yes text is a plain message and gets one OK button. Otherwise there are
    // two, and the second becomes Cancel; both ways it only dismisses.
    if (prompt.yes) {
      question.buttons.push_back({text->tr(std::string_view(prompt.yes)), [dismiss, prompt] {
                                    // Dismissed first, so that a prompt raised by the action
                                    // itself isn't cleared right after.
                                    dismiss();
                                    prompt.act();
                                  }});
    }
    question.buttons.push_back(
        {text->tr(std::string_view(prompt.yes ? "button.cancel" : "button.ok")), dismiss});
    return question;
  });

  // The file may have been changed by hand meanwhile.
  page->onVisitOrReturn([controller] { controller->load(); });
  page->follow(*model);
  page->follow(*text);
  page->follow(*controller);
  return page;
}

}  // namespace kolva::settings
