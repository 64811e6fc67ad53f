/*
 * Builds the page for word lists: a card with the imported lists, a card with the user's own
 * words, and the questions that go with them. The controller holds the state; rows read it through
 * callbacks, and buttons call it. What a button starts may leave a prompt in the controller, which
 * `question` turns into text and buttons whose presses answer the controller again. Loading
 * belongs to visiting the page, not to building it.
 */
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QProgressBar>

#include "KolvaSettings/logic/texts/one_line.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

using Controller = std::shared_ptr<WordListsController>;
using Kind = WordListsController::Prompt::Kind;

// In one line, with places to break: a label cuts off what is longer than its width.
std::string shownName(const WordListInfo& list) {
  constexpr int longestPiece = 16;
  // A space of no width: it allows a line break but can't be seen.
  constexpr const char* breakHere = "\u200B";
  std::string shown;
  int piece = 0;
  for (const char c : oneLine(list.name)) {
    // In a signed `char` the bytes of a multi-byte UTF-8 character are negative, so they reset the
    // count as a blank does and no break lands inside a character.
    piece = c > ' ' ? piece + 1 : 0;  // other scripts than ours break anywhere
    // A word of 20 letters gets its break before the 17th: the count reaches 17, starts again at 1
    // for that letter and ends at 4.
    if (piece > longestPiece) {
      shown += breakHere;
      piece = 1;
    }
    shown += c;
  }
  return shown;
}

// A list with its buttons and, at the edge, the switch.
Row& addSwitched(Card& card, const Text& title, Text hint, std::vector<RowButton> buttons,
                 Binding<bool> binding) {
  Row& row = addButtons(card, title, std::move(hint), std::move(buttons));
  auto* control = new Switch;
  // The layout is the one `addButtons` has filled, so the switch comes after the last button.
  row.control()->layout()->addWidget(control);
  // `clicked` is sent for the user's clicks but not by `setChecked`, so bringing the switch up to
  // date below doesn't call `binding.set`. The row as context ends the connection along with the
  // row.
  QObject::connect(control, &QAbstractButton::clicked, &row, binding.set);
  return row.then([control, title, binding] {
    control->setChecked(binding.get());
    control->setAccessibleName(QString::fromStdString(title()));
  });
}

// The row of the list at this place. `lists` is what the page shows at the moment.
void addListRow(const PageParts& parts, Card& card,
                const std::shared_ptr<const std::vector<WordListInfo>>& lists, size_t place) {
  const Controller controller = parts.words;
  // There is no range check here, so this may be called only while `place` is below the size of
  // `lists`. The reference is into the shared vector and doesn't survive its next assignment.
  const auto list = [lists, place]() -> const WordListInfo& { return (*lists)[place]; };
  // A row belongs to a place and not to a certain list, and its buttons look up the id when they
  // are pressed. If the second of three lists goes, the row at place 1 shows the former third and
  // the row at place 2 hides.
  addSwitched(
      card, [list] { return shownName(list()); },
      [list, text = parts.text] { return text->tr(WordListsController::detail(list())); },
      {{parts.say("wordlists.view"),
        [controller, list] { controller->showReadings(list().id); },
        {},
        [list] { return list().guessed > 0; }},
       {parts.say("wordlists.remove"),
        [controller, list] { controller->askRemove(list().id); },
        {},
        {}}},
      {[list] { return list().enabled; },
       [controller, list](bool isOn) { controller->setEnabled(list().id, isOn); }})
      .shown([lists, place] { return place < lists->size(); });
}

void addLists(const PageParts& parts, Page& page) {
  const Controller controller = parts.words;
  const auto text = parts.text;
  Card& card = page.card(parts.say("wordlists.card"));
  card.note(parts.say("wordlists.hint")).anchor("wordlists-list");
  const auto isFree = [controller] { return !controller->isBusy(); };
  // Joins the extensions with single blanks, the form `askForFile` expects; the first one gets no
  // blank before it.
  const auto pickFile = [controller, text, &page] {
    std::string endings;
    for (const std::string_view ending : WordListOps::extensions) {
      endings.append(endings.empty() ? "" : " ").append(ending);
    }
    askForFile(page.window(), text->tr("wordlists.pick_file"), "", endings,
               [controller](const std::string& path) { controller->beginImport(path); });
  };
  const auto workingText = [controller, text] {
    return controller->isBusy() ? text->tr("mac.working") : std::string();
  };
  Row& commands =
      addButtons(card, workingText, {}, {{parts.say("wordlists.import"), pickFile, isFree, {}}});
  // In the same line: most imports are over before the rows below could have made room.
  auto* working = new QProgressBar;
  // An empty range makes the bar run without showing progress, as the end of the work isn't known.
  working->setRange(0, 0);
  working->setTextVisible(false);
  working->setFixedWidth(120);
  // `insertWidget` belongs to `QBoxLayout`, hence the cast; `addButtons` lays its row out with a
  // `QHBoxLayout`, which is one. Place 0 puts the bar before the import button.
  qobject_cast<QBoxLayout*>(commands.control()->layout())->insertWidget(0, working);
  commands.then([controller, working] { working->setVisible(controller->isBusy()); });
  // One note serves both cases, as an empty collection may only mean that loading isn't over yet.
  card.note([controller, text] {
        return text->tr(controller->isLoaded() ? "wordlists.empty" : "wordlists.loading");
      })
      .shown([controller] { return controller->lists().empty(); });

  // The rows below are made when there are lists for them, and stay.
  const auto lists = std::make_shared<std::vector<WordListInfo>>();
  // Counts the rows made so far, which is also the place of the next one. It is shared because the
  // callback below needs it from one run to the next.
  const auto made = std::make_shared<size_t>(0);
  // The lists have to be copied before rows are added, since the new rows read from that vector.
  // With two rows made and three lists, one row is added for place 2. With fewer lists than rows
  // nothing is made, and the surplus rows hide themselves.
  commands.then([parts, controller, lists, made, &card] {
    *lists = controller->fileLists();
    while (*made < lists->size()) addListRow(parts, card, lists, (*made)++);
  });
}

void addMyWords(const PageParts& parts, Page& page) {
  const Controller controller = parts.words;
  const auto text = parts.text;
  const auto tr = [text](std::string_view key) { return text->tr(key); };
  const auto isFree = [controller] { return !controller->isBusy(); };
  Card& card = page.card(parts.say("wordlists.mine"));
  addSwitched(
      card, parts.say("wordlists.mine"),
      [controller, text] { return text->tr(controller->myWordsDetail()); },
      {{parts.say("wordlists.remove"), [controller] { controller->askRemoveMyWords(); }, {}, {}}},
      {[controller] { return controller->myWordsEnabled(); },
       [controller](bool isOn) { controller->setMyWordsEnabled(isOn); }})
      .anchor("my-words-list")
      .shown([controller] { return !controller->myWords().empty(); });
  // Export and import wait until the controller is free, while the two buttons that open the
  // sheets have no such condition. Export is hidden as long as there are no words to write.
  addButtons(
      card,
      {{parts.say("wordlists.add_words"), [controller] { controller->openAddWords(); }, {}, {}},
       {parts.say("wordlists.edit"), [controller] { controller->openEditWords(); }, {}, {}},
       {parts.say("words.export"),
        [controller, tr, &page] {
          // The title, the suggested name and later the header are looked up at the moment of use,
          // so they match the language then in force.
          askForNewFile(page.window(), tr("words.export_title"), tr("words.export_file_name"),
                        [controller, tr](const std::string& path) {
                          controller->exportMyWords(path, tr("words.export_header"));
                        });
        },
        isFree, [controller] { return controller->myWordsHasWords(); }},
       {parts.say("words.import"),
        [controller, tr, &page] {
          askForFile(
              page.window(), tr("words.import_title"), "", "",
              [controller](const std::string& path) { controller->beginMyWordsImport(path); });
        },
        isFree,
        {}}})
      .anchor("my-words-commands");
  card.note(parts.say("wordlists.hint_add")).anchor("my-words");
}

std::optional<Question> question(const PageParts& parts) {
  const Controller controller = parts.words;
  // No prompt means no question.
  if (!controller->prompt()) return {};
  // Works on a copy, and the remove button keeps the id from it, so its press doesn't depend on
  // what the controller's prompt is by then.
  const WordListsController::Prompt prompt = *controller->prompt();
  const auto button = [&](std::string_view key, std::function<void()> press) {
    return PromptButton{parts.text->tr(key), std::move(press)};
  };
  const auto dismiss = [controller] { controller->dismissPrompt(); };
  Question question{parts.text->tr(prompt.text), {}};
  switch (prompt.kind) {
    // Cancelling an import has a call of its own in the controller, here and for the user's words
    // below; turning down a removal merely dismisses the prompt.
    case Kind::confirmImport:
      question.buttons = {
          button("mac.wordlists.import_button", [controller] { controller->confirmImport(); }),
          button("button.cancel", [controller] { controller->cancelImport(); })};
      break;
    case Kind::confirmRemove:
      question.buttons = {
          button("wordlists.remove", [controller, id = prompt.id] { controller->remove(id); }),
          button("button.cancel", dismiss)};
      break;
    case Kind::confirmRemoveMyWords:
      question.buttons = {button("wordlists.remove", [controller] { controller->removeMyWords(); }),
                          button("button.cancel", dismiss)};
      break;
    case Kind::confirmMyWordsImport:
      question.buttons = {
          button("words.import_do", [controller] { controller->confirmMyWordsImport(); }),
          button("button.cancel", [controller] { controller->cancelMyWordsImport(); })};
      break;
    // These only tell something, so a single button that dismisses them is enough.
    case Kind::readings:
    case Kind::notice:
    case Kind::failed:
      question.buttons = {button("button.ok", dismiss)};
      break;
  }
  return question;
}

}  // namespace

Page* makeWordListsPage(const PageParts& parts) {
  const Controller controller = parts.words;
  auto* page = new Page(parts.say("nav.wordlists"));
  addLists(parts, *page);
  addMyWords(parts, *page);
  addMyWordsSheets(parts, *page);
  // The question is built from the controller's prompt at each call, so the page keeps no copy of
  // what is being asked.
  askWhile(page, *controller, [parts] { return question(parts); });
  page->onVisit([controller] { controller->load(); }, [controller] { controller->leave(); });
  page->follow(*controller);
  // Titles, hints and notes come from `parts.text`, so the page follows it as well as the
  // controller.
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
