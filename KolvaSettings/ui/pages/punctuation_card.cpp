/*
 * Adds the punctuation card to a page, with a sheet where the user sets what each key types in
 * half and full width. One PunctuationController, shared by card and sheet, holds the values and
 * the edit in progress. Cells pass typing to it, and refresh() carries its state back through
 * sheet, table, rows and cells. Changes stay with the controller until the sheet's OK button calls
 * save(). Every refresh rewrites the texts too, so a new language shows without building the table
 * again.
 */
#include <QtGui/QKeyEvent>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>

#include "KolvaSettings/logic/punctuation/punctuation_controller.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "KolvaSettings/ui/parts/sheet.h"

namespace kolva::settings {
namespace {

constexpr QSize tableSize(600, 360);
constexpr int cellWidth = 130;

QString asQString(const std::string& text) { return QString::fromStdString(text); }

// Sets the style only when it differs, since a new style sheet makes Qt work out the widget's
// style again and refreshes come often. It replaces the whole style sheet, so the widget can't
// carry other rules.
void setTextColor(QWidget* widget, const QColor& color) {
  const QString style = QString("color: %1;").arg(color.name());
  if (widget->styleSheet() != style) widget->setStyleSheet(style);
}

// What one key types. Return takes the cell and Escape drops it; without an edit they are
// the table's.
class PunctuationCell : public QLineEdit {
 public:
  using Cell = PunctuationController::Cell;

  PunctuationCell(std::shared_ptr<PunctuationController> controller, Cell cell)
      : controller_(std::move(controller)), cell_(cell) {
    setFixedWidth(cellWidth);
    setObjectName(
        asQString("cell " + Punctuation::keyText(cell.key) + (cell.fullWidth ? " full" : " half")));
    // Only the user's typing emits textEdited, so the setText in refresh() doesn't come back to
    // the controller as an edit.
    connect(this, &QLineEdit::textEdited, this,
            [this](const QString& text) { controller_->type(cell_, text.toStdString()); });
  }

  void refresh() {
    const QString now = asQString(controller_->value(cell_));
    // Text that is already right isn't set again: that would move the caret to the end while the
    // user types in the middle.
    if (text() != now) setText(now);
    // Each cell asks about its own column, so a change to the half-width value doesn't color the
    // full-width cell.
    const auto column = cell_.fullWidth ? PunctColumn::full : PunctColumn::half;
    setTextColor(this, controller_->isChanged(cell_.key, column) ? look::colors().accent
                                                                 : look::colors().text);
  }

 protected:
  // During an edit, Return and Escape end here: leaving without the base call keeps the event from
  // going on to the sheet, where the same keys would act on the whole table. Without an edit they
  // go the usual way.
  void keyPressEvent(QKeyEvent* event) override {
    const bool isEditing = controller_->isEditing(cell_);
    switch (event->key()) {
      case Qt::Key_Return:
      case Qt::Key_Enter:
        if (!isEditing) break;
        controller_->endEdit();
        return;
      case Qt::Key_Escape:
        if (!isEditing) break;
        controller_->cancelEdit();
        return;
      default:
        break;
    }
    QLineEdit::keyPressEvent(event);
  }

  void focusOutEvent(QFocusEvent* event) override {
    QLineEdit::focusOutEvent(event);
    // Leaving a cell by mouse or Tab takes the edit, as Return does. Only Escape drops it.
    if (controller_->isEditing(cell_)) controller_->endEdit();
  }

 private:
  const std::shared_ptr<PunctuationController> controller_;
  const Cell cell_;
};

// A scrolling grid with the heads in row 0 and one row for each custom key below. The widgets are
// made once in the constructor; afterwards refresh() only changes their texts, colors and
// enabling.
class PunctuationTable : public QScrollArea {
 public:
  PunctuationTable(std::shared_ptr<PunctuationController> controller,
                   std::shared_ptr<Localizer> text)
      : controller_(std::move(controller)), text_(std::move(text)) {
    setMinimumSize(tableSize);
    setWidgetResizable(true);
    // Keeps the scroll area itself out of the Tab order, so that Tab goes from control to control.
    setFocusPolicy(Qt::NoFocus);
    auto* column = new QWidget;
    auto* grid = new QGridLayout(column);
    grid->setContentsMargins(4, 4, 14, 4);
    grid->setHorizontalSpacing(8);
    grid->setVerticalSpacing(4);
    for (int i = 0; i < 4; ++i) {
      heads_[i] = plainLabel(column);
      heads_[i]->setWordWrap(false);
      grid->addWidget(heads_[i], 0, i);
    }
    // Starts at 1, because row 0 holds the heads.
    int line = 1;
    for (const char character : Punctuation::customKeys) {
      // The cast avoids negative values where char is signed, as keys are uint8_t everywhere else.
      addRow(grid, line++, static_cast<uint8_t>(character));
    }
    // Columns 0 to 4 hold controls; the empty column 5 takes the spare width, so that they stay
    // together on the left.
    grid->setColumnStretch(5, 1);
    setWidget(column);
  }

  void refresh() {
    constexpr std::string_view titles[] = {"punct.col_key", "punct.col_half", "punct.col_full",
                                           "punct.col_join"};
    // The titles and heads_ go together by index, so both loops over the heads and the array must
    // keep the same four entries. The reset column has no head.
    for (int i = 0; i < 4; ++i) heads_[i]->setText(asQString(text_->tr(titles[i])));
    for (const Line& line : lines_) refresh(line);
  }

 private:
  // The pointers don't own anything: the widgets belong to the grid's parent widget, which lives
  // as long as the table.
  struct Line {
    uint8_t key;
    QLabel* label;
    PunctuationCell* half;
    PunctuationCell* full;
    QPushButton* join;
    QPushButton* reset;
  };

  // Without this, a button in the table could take Return away from the sheet's OK button.
  static QPushButton* makeButton() {
    auto* button = new QPushButton;
    button->setAutoDefault(false);
    return button;
  }

  void addRow(QGridLayout* grid, int at, uint8_t key) {
    // Both cells have the same key and differ in the flag: false is half width, true is full
    // width. The widgets start without a parent and get one when they are added to the grid.
    const Line line{key,
                    plainLabel(nullptr),
                    new PunctuationCell(controller_, {key, false}),
                    new PunctuationCell(controller_, {key, true}),
                    makeButton(),
                    makeButton()};
    line.label->setText(asQString(Punctuation::keyText(key)));
    line.label->setMinimumWidth(40);
    grid->addWidget(line.label, at, 0);
    grid->addWidget(line.half, at, 1);
    grid->addWidget(line.full, at, 2);
    grid->addWidget(line.join, at, 3);
    grid->addWidget(line.reset, at, 4);
    connect(line.join, &QPushButton::clicked, this, [this, key] { controller_->toggleJoin(key); });
    connect(line.reset, &QPushButton::clicked, this, [this, key] { controller_->reset(key); });
    lines_.push_back(line);
  }

  void refresh(const Line& line) {
    const look::Colors& colors = look::colors();
    const auto tr = [this](std::string_view key) { return text_->tr(key); };
    // Goes before each accessible name, because every row has the same buttons and columns and a
    // screen reader couldn't tell them apart otherwise.
    const std::string key = Punctuation::keyText(line.key) + "  ";
    // Asked without a column, so the label stands for the key as a whole, while each cell colors
    // itself by its own column.
    setTextColor(line.label, controller_->isChanged(line.key) ? colors.accent : colors.text);
    line.half->refresh();
    line.full->refresh();
    line.half->setAccessibleName(asQString(key + tr("punct.col_half")));
    line.full->setAccessibleName(asQString(key + tr("punct.col_full")));
    // The button shows the present state of joining as its title, and the accessible name repeats
    // it after the column's title.
    const std::string join = tr(controller_->joinKey(line.key));
    setButtonText(line.join, asQString(join));
    // Joining can't be switched for a page key, so the button shows its state but can't be
    // pressed.
    line.join->setEnabled(!controller_->isPageKey(line.key));
    line.join->setAccessibleName(asQString(key + tr("punct.col_join") + "  " + join));
    setButtonText(line.reset, asQString(tr("mac.punct.reset_row")));
    line.reset->setAccessibleName(asQString(key + tr("mac.punct.reset_row")));
    line.reset->setEnabled(controller_->isChanged(line.key));
  }

  const std::shared_ptr<PunctuationController> controller_;
  const std::shared_ptr<Localizer> text_;
  QLabel* heads_[4];
  std::vector<Line> lines_;
};

// Puts the table, a hint and a notice into a sheet that counts as open while the controller is
// open. Cancel closes the controller and OK saves it; both are disabled while it is busy.
class PunctuationSheet : public Sheet {
 public:
  PunctuationSheet(QWidget* over, const std::shared_ptr<PunctuationController>& controller,
                   const std::shared_ptr<Localizer>& text)
      : Sheet(
            over, *controller, [text] { return text->tr(std::string_view("punct.card")); },
            [controller] { return controller->isOpen(); }, [controller] { controller->close(); }) {
    // Both captures are copies, as the returned function is kept by the button. The key is a bare
    // pointer and must be a string literal.
    const auto say = [text](const char* key) -> Text {
      return [text, key] { return text->tr(std::string_view(key)); };
    };
    const auto isIdle = [controller] { return !controller->isBusy(); };
    auto* table = new PunctuationTable(controller, text);
    fill(table);
    auto* hint = plainLabel(this);
    hint->setFont(look::hintFont());
    auto* notice = plainLabel(this);
    notice->setObjectName("notice");
    notice->setTextInteractionFlags(Qt::TextSelectableByMouse);
    add(hint);
    add(notice);
    button(
        say("punct.reset_all"),
        [this, controller, text] {
          // Counted at the click, so the question names the number of keys changed at that moment.
          // Nothing is reset until the first button is pressed.
          const size_t count = controller->changedKeys();
          ask(this, text->format("punct.reset_all_confirm", {}, {{"count", std::to_string(count)}}),
              {{text->tr(std::string_view("punct.reset_all")),
                [controller] { controller->resetAll(); }},
               {text->tr(std::string_view("button.cancel")), {}}});
        },
        [controller] { return !controller->isBusy() && controller->changedKeys() > 0; })
        ->setAutoDefault(false);
    button(
        say("button.cancel"), [controller] { controller->close(); }, isIdle)
        ->setAutoDefault(false);
    button(
        say("button.ok"), [controller] { controller->save(); }, isIdle)
        ->setDefault(true);
    // Runs at each update, not just once, so it captures by value: the constructor's locals are
    // gone by then, and the widget pointers stay good as long as the sheet.
    then([=] {
      table->refresh();
      hint->setText(asQString(text->tr(std::string_view("punct.table_hint"))));
      setTextColor(hint, look::colors().second);
      const auto& problem = controller->notice();
      notice->setText(problem ? asQString(text->tr(*problem)) : QString());
      // An empty notice is hidden and not just cleared, so that it takes no room.
      notice->setVisible(problem.has_value());
      setTextColor(notice, look::colors().error);
    });
  }
};

}  // namespace

void addPunctuationCard(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto text = parts.text;
  // Not part of PageParts: the functions below keep it alive by their copies, and the sheet gets
  // the same one, so the card sees when it is busy or fails.
  const auto controller = std::make_shared<PunctuationController>(
      model, parts.folder, parts.text->directory() + "/punctuation.json");

  Card& card = page.card(parts.say("punct.card"));
  // The status is worked out from the settings document, so it can be shown before the sheet has
  // ever been made.
  card.button([text, model] { return text->tr(PunctuationController::status(model->document())); },
              parts.say("punct.hint"), parts.say("punct.open"),
              [controller, text, &page] {
                // Made when it is first wanted: it has a hundred controls.
                if (!page.findChild<PunctuationSheet*>()) {
                  new PunctuationSheet(&page, controller, text);
                }
                // Called after the sheet is made, because the sheet takes its visibility from the
                // controller.
                controller->open();
              })
      .anchor("punctuation")
      .enabled([controller] { return !controller->isBusy(); });
  card.toggle(parts.say("punct.auto_pair"), parts.say("punct.auto_pair_hint"),
              model->boolBinding("punctuation.auto_pair"))
      .anchor("auto-pair");

  // Failing to open is told over the page, not in the sheet's notice, which can be seen only once
  // the sheet is open.
  askWhile(&page, *controller, [controller, text]() -> std::optional<Question> {
    if (!controller->openFailure()) return {};
    return Question{text->tr(*controller->openFailure()),
                    {{text->tr(std::string_view("button.ok")),
                      [controller] { controller->dismissFailure(); }}}};
  });
  page.follow(*controller);
}

}  // namespace kolva::settings
