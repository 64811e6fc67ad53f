// The panels in which people add words of their own, and find, correct and remove them.

#include <QtCore/QPointer>
#include <QtCore/QSignalBlocker>
#include <QtGui/QFocusEvent>
#include <QtGui/QFontInfo>
#include <QtGui/QShortcut>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPushButton>
#include <algorithm>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/plain_text_box.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "KolvaSettings/ui/parts/sheet.h"

namespace kolva::settings {
namespace {

// Sizes of the panels and their parts, in Qt's device-independent pixels.
constexpr int addWidth = 560;
constexpr int editWidth = 600;
constexpr int boxHeight = 130;
constexpr int previewHeight = 150;
constexpr int listHeight = 280;

QString asQString(const std::string& text) { return QString::fromStdString(text); }

// A line of its own, asked for at each refresh.
QLabel* addLabel(Sheet* sheet, const Text& text) {
  QLabel* label = plainLabel(sheet);
  sheet->add(label);
  sheet->then([label, text] { label->setText(asQString(text())); });
  return label;
}

// Side by side in one line.
QWidget* addLine(Sheet* sheet, const std::vector<QWidget*>& widgets, QWidget* wide) {
  auto* line = new QWidget(sheet);
  auto* layout = new QHBoxLayout(line);
  layout->setContentsMargins(0, 0, 0, 0);
  // The comparison becomes the stretch factor: 1 for the wide widget, 0 for the others, so it
  // alone takes up spare room. Adding a widget also makes the line its parent in place of the
  // sheet.
  for (QWidget* widget : widgets) layout->addWidget(widget, widget == wide);
  sheet->add(line);
  return line;
}

QPushButton* makeButton(Sheet* sheet, Text label, std::function<void()> press,
                        std::function<bool()> enabled) {
  auto* button = new QPushButton(sheet);
  // In a Qt dialog an auto-default button can take the Return key, which is needed for other
  // things here.
  button->setAutoDefault(false);
  QObject::connect(button, &QPushButton::clicked, sheet, [press = std::move(press)] { press(); });
  // Label and state are set at refresh and not here, so the button has no text until the sheet is
  // first refreshed.
  sheet->then([button, label = std::move(label), enabled = std::move(enabled)] {
    setButtonText(button, asQString(label()));
    setControlEnabled(button, enabled());
  });
  return button;
}

Sheet* makeAddSheet(const PageParts& parts, Page& page) {
  const auto lists = parts.words;
  const auto add = lists->addWords();
  const auto text = parts.text;
  const auto close = [lists] { lists->closeMyWordsDialog(); };
  // The functions given to the sheet share ownership of this controller. The sheet counts as open
  // only while the word lists still hold the same one, and it refuses to close while words are
  // being added.
  auto* sheet = new Sheet(
      &page, *add, parts.say("words.dialog_add"), [lists, add] { return lists->addWords() == add; },
      [add, close] {
        if (!add->isAdding()) close();
      });
  sheet->setObjectName("add-words");
  sheet->setFixedWidth(addWidth);
  addLabel(sheet, [text] {
    return text->format("words.add_hint", {}, {{"max", std::to_string(MyWordOps::maxLines)}});
  });

  auto* box = new PlainTextBox([add](const std::string& typed) { add->setText(typed); }, sheet);
  box->setObjectName("new-words");
  box->setFixedHeight(boxHeight);
  sheet->add(box);
  addLabel(sheet, parts.say("words.preview_label"));
  auto* preview = new QPlainTextEdit(sheet);
  preview->setObjectName("new-words-preview");
  preview->setReadOnly(true);
  // Without this, a plain text box may keep the Tab key for itself, and people using the keyboard
  // could not move on.
  preview->setTabChangesFocus(true);
  preview->setFixedHeight(previewHeight);
  sheet->add(preview);
  addLabel(sheet, [add, text] {
    return text->tr(add->summary());
  })->setObjectName("new-words-summary");
  sheet->status([add, text] {
    return add->isAdding() ? text->tr(std::string_view("mac.working")) : std::string();
  });
  sheet->then([parts, add, box, preview] {
    // Typing goes to the controller and comes back from it here, so the box shows the controller's
    // text and is locked whenever that cannot be edited.
    box->setReadOnly(!add->canEdit());
    box->setAccessibleName(asQString(parts.text->tr(std::string_view("words.dialog_add"))));
    box->setContent(add->text());
    preview->setAccessibleName(asQString(parts.text->tr(std::string_view("words.preview_label"))));
    const QString rows = asQString(parts.text->tr(LocalText::lines(add->rows())));
    // Setting the text resets the cursor, selection and scroll position, so it is done only when
    // the rows have changed.
    if (preview->toPlainText() != rows) preview->setPlainText(rows);
  });

  sheet->button(parts.say("words.cancel"), close, [add] { return !add->isAdding(); })
      ->setAutoDefault(false);
  QPushButton* go = sheet->button(
      parts.say("words.add"), [add] { add->add(); }, [add] { return add->canAdd(); });
  go->setDefault(true);
  // Return alone starts a new line in the text box, so adding from the keyboard needs a modifier.
  // On macOS Qt takes Qt::CTRL to mean the Command key.
  go->setShortcut(QKeySequence(Qt::CTRL | Qt::Key_Return));

  askWhile(sheet, *add, [add, text]() -> std::optional<Question> {
    if (!add->prompt()) return {};
    return Question{text->tr(add->prompt()->text),
                    {{text->tr(std::string_view("button.ok")), [add] { add->acknowledge(); }}}};
  });
  // Finishing is noticed at a refresh: once the controller says it is done, the panel closes
  // itself.
  sheet->then([add, close] {
    if (add->isFinished()) close();
  });
  box->setFocus();
  return sheet;
}

// Its letters go past the input method, which would turn them into characters.
class PinyinField : public QLineEdit {
 public:
  using QLineEdit::QLineEdit;

  QVariant inputMethodQuery(Qt::InputMethodQuery query) const override {
    // Only the question whether input methods are enabled is answered differently; all others go
    // to the base class, so the field otherwise behaves as usual.
    return query == Qt::ImEnabled ? QVariant(false) : QLineEdit::inputMethodQuery(query);
  }
};

// Selects a word as soon as the Tab key arrives: with the arrow keys the first one could only
// be reached by way of the second.
class WordList : public QListWidget {
 public:
  using QListWidget::QListWidget;

 protected:
  void focusInEvent(QFocusEvent* event) override {
    QListWidget::focusInEvent(event);
    const bool isByKey =
        event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason;
    // A mouse click selects for itself, an empty list has nothing to select, and an existing
    // selection must not be replaced.
    if (!isByKey || count() == 0 || !selectedItems().isEmpty()) return;
    // Without a current row currentRow() is -1, which becomes 0, the first word. If row 4 was
    // current, it stays current and is selected.
    setCurrentRow(std::max(currentRow(), 0), QItemSelectionModel::ClearAndSelect);
  }
};

// The words of one page. What is selected in it is the controller's to say.
QListWidget* makeWordList(Sheet* sheet, const PageParts& parts,
                          const std::shared_ptr<EditWordsController>& edit) {
  auto* list = new WordList(sheet);
  list->setObjectName("my-words-rows");
  list->setFixedHeight(listHeight);
  list->setUniformItemSizes(true);
  list->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list->setTextElideMode(Qt::ElideRight);
  list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  QObject::connect(list, &QListWidget::itemSelectionChanged, sheet, [edit, list] {
    // The whole set is sent each time, not the difference. The numbers are rows of the page on
    // display, not positions in the full word list.
    std::set<int> selected;
    for (const QModelIndex& index : list->selectionModel()->selectedRows()) {
      selected.insert(index.row());
    }
    edit->select(selected);
  });
  auto* remove = new QShortcut(QKeySequence::Delete, list);
  // The shortcut works only while the list itself has the focus, so Delete still removes letters
  // in the search and reading fields.
  remove->setContext(Qt::WidgetShortcut);
  QObject::connect(remove, &QShortcut::activated, sheet, [edit] { edit->askRemove(); });
  sheet->then([edit, list, text = parts.text] {
    // Changing items and their selection below would emit itemSelectionChanged, and the handler
    // above would then overwrite the controller's selection with a half-updated one.
    const QSignalBlocker silent(list);
    // Qt measures the font for Latin letters, which cuts Chinese ones.
    const QSize size(0, QFontInfo(list->font()).pixelSize() * 9 / 5);
    const std::vector<LocalText> rows = edit->rows();
    const int count = static_cast<int>(rows.size());
    while (list->count() > count) delete list->takeItem(list->count() - 1);
    // Items are reused rather than made anew, which spares the scroll position and the current
    // row. Going from 5 rows to 3 removes the last two beforehand; going from 3 to 5 rewrites
    // three where needed and appends at 3 and 4.
    for (int i = 0; i < count; ++i) {
      const QString row = asQString(text->tr(rows[static_cast<size_t>(i)]));
      if (i == list->count()) list->addItem(row);
      if (list->item(i)->text() != row) list->item(i)->setText(row);
      // A font of 15 pixels gives a height of 15 * 9 / 5 = 27. Setting only differing hints avoids
      // needless layout work.
      if (list->item(i)->sizeHint() != size) list->item(i)->setSizeHint(size);
      const bool isSelected = edit->selection().contains(i);
      if (list->item(i)->isSelected() != isSelected) list->item(i)->setSelected(isSelected);
    }
    list->setAccessibleName(asQString(text->tr(std::string_view("words.dialog_edit"))));
  });
  return list;
}

Sheet* makeEditSheet(const PageParts& parts, Page& page) {
  const auto lists = parts.words;
  const auto edit = lists->editWords();
  const auto text = parts.text;
  const auto isFree = [edit] { return !edit->isBusy(); };
  // Closing is refused while the controller is busy. The close button is disabled then too, but
  // the sheet is also given this function and can call it by another way.
  const auto close = [lists, edit] {
    if (!edit->isBusy()) lists->closeMyWordsDialog();
  };
  auto* sheet = new Sheet(
      &page, *edit, parts.say("words.dialog_edit"),
      [lists, edit] { return lists->editWords() == edit; }, close);
  sheet->setObjectName("edit-words");
  sheet->setFixedWidth(editWidth);

  addLabel(sheet, parts.say("words.search"));
  auto* search = new QLineEdit(sheet);
  search->setObjectName("my-words-search");
  sheet->add(search);
  QObject::connect(search, &QLineEdit::textChanged, sheet,
                   [edit](const QString& typed) { edit->setQuery(typed.toStdString()); });
  sheet->card().widget({}, {}, makeWordList(sheet, parts, edit));

  QLabel* place = plainLabel(sheet);
  place->setObjectName("my-words-page");
  QLabel* working = plainLabel(sheet);
  addLine(sheet,
          {makeButton(
               sheet, parts.say("words.previous"), [edit] { edit->previousPage(); },
               [edit] { return edit->canGoBack(); }),
           makeButton(
               sheet, parts.say("words.next"), [edit] { edit->nextPage(); },
               [edit] { return edit->canGoForward(); }),
           place, working},
          place);

  QLabel* label = plainLabel(sheet);
  auto* reading = new PinyinField(sheet);
  reading->setObjectName("my-words-reading");
  // textEdited reports typing only, unlike textChanged. The refresh below can therefore set the
  // reading of a newly selected word without it being sent back as an edit.
  QObject::connect(reading, &QLineEdit::textEdited, sheet,
                   [edit](const QString& typed) { edit->setReading(typed.toStdString()); });
  // Return does the same as the button. It needs no check of its own, as the field is disabled
  // while no reading can be set, and a disabled field gets no keys.
  QObject::connect(reading, &QLineEdit::returnPressed, sheet, [edit] { edit->changeReading(); });
  const auto canSet = [edit] { return edit->canSetReading(); };
  addLine(sheet,
          {label, reading,
           makeButton(
               sheet, parts.say("words.set_reading"), [edit] { edit->changeReading(); }, canSet),
           makeButton(
               sheet, parts.say("words.remove_selected"), [edit] { edit->askRemove(); },
               [edit] { return edit->canRemove(); })},
          reading);

  sheet->then([edit, text, search, place, working, label, reading] {
    const auto tr = [&text](std::string_view key) { return asQString(text->tr(key)); };
    search->setAccessibleName(tr("words.search"));
    place->setText(asQString(text->tr(edit->pageText())));
    working->setText(edit->isBusy() ? tr("mac.working") : "");
    label->setText(tr("words.reading"));
    reading->setAccessibleName(tr("words.reading"));
    setControlEnabled(reading, edit->canSetReading());
    const QString now = asQString(edit->reading());
    // Setting the text moves the cursor to the end, so an equal text is left alone; otherwise
    // typing in the middle of a reading would be disturbed.
    if (reading->text() != now) reading->setText(now);
  });
  sheet->button(parts.say("mac.words.close"), close, isFree)->setAutoDefault(false);

  askWhile(sheet, *edit, [edit, text]() -> std::optional<Question> {
    if (!edit->prompt()) return {};
    // Works on a copy, and the remove button keeps its own list of words, so neither depends on
    // the controller's prompt staying in place.
    const EditWordsController::Prompt prompt = *edit->prompt();
    Question question{text->tr(prompt.text), {}};
    // A prompt with words asks for consent and offers removing and cancelling. One without words
    // only informs, so the dismissing button is the sole one and reads as OK.
    if (!prompt.words.empty()) {
      question.buttons.push_back({text->tr(std::string_view("words.remove_selected")),
                                  [edit, words = prompt.words] { edit->remove(words); }});
    }
    question.buttons.push_back(
        {text->tr(std::string_view(prompt.words.empty() ? "button.ok" : "words.cancel")),
         [edit] { edit->dismissPrompt(); }});
    return question;
  });
  search->setFocus();
  // The first load is asked for last, when the fields, buttons and prompt are all in place to show
  // its outcome.
  edit->load(0);
  return sheet;
}

// Makes a panel whenever one opens, and takes it away again.
class MyWordsDialogs : public QObject {
 public:
  MyWordsDialogs(const PageParts& parts, Page& page) : QObject(&page), parts_(parts), page_(page) {
    followingLists_ = parts.words->subscribe([this] { update(); });
    followingTexts_ = parts.text->subscribe([this] {
      if (sheet_) sheet_->refresh();
    });
  }

 private:
  void update() {
    const auto add = parts_.words->addWords();
    const auto edit = parts_.words->editWords();
    // The address of the open controller serves as the mark of what is shown; it is null when no
    // panel is open. The cast gives both branches the common base type.
    const Observable* const now = add ? static_cast<Observable*>(add.get()) : edit.get();
    // Stores the new mark and compares the old one in a single step. Notices that leave the same
    // panel open end here, so the sheet and what was typed in it are kept.
    if (std::exchange(shown_, now) == now) return;
    if (sheet_) {
      sheet_->hide();
      // Deletion is put off because this can run inside a click on the sheet's own close button;
      // hiding makes it vanish at once.
      sheet_->deleteLater();
    }
    // If both controllers were present, adding would win, in line with the choice of the mark
    // above.
    sheet_ = add ? makeAddSheet(parts_, page_) : edit ? makeEditSheet(parts_, page_) : nullptr;
    if (sheet_) sheet_->refresh();
  }

  // A copy, because sheets are made long after the constructor has returned.
  const PageParts parts_;
  Page& page_;
  const Observable* shown_ = nullptr;
  // Turns null by itself if the sheet is destroyed elsewhere, so the tests before each use hold.
  QPointer<Sheet> sheet_;
  Subscription followingLists_;
  Subscription followingTexts_;
};

}  // namespace

void addMyWordsSheets(const PageParts& parts, Page& page) {
  new MyWordsDialogs(parts, page);  // the page owns it
}

}  // namespace kolva::settings
