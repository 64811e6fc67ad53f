// The sheet with all schemes: what each is, and what can be done with it.

#include <QtCore/QSignalBlocker>
#include <QtGui/QFontDatabase>
#include <QtWidgets/QButtonGroup>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/scheme_list.h"
#include "KolvaSettings/ui/parts/sheet.h"

namespace kolva::settings {
namespace {

constexpr int kWidth = 680;
constexpr int kListHeight = 250;
constexpr int kDetailsHeight = 140;

// The tabs hold no choice of their own. A click only tells the controller which kind to show, and
// the callback given to the sheet reads tab() back and sets the checked state from it.
QWidget* makeTabs(const PageParts& parts, Sheet* sheet) {
  auto* line = new QWidget(sheet);
  auto* layout = new QHBoxLayout(line);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(0);
  // A button group is exclusive by default, and Qt then refuses to uncheck the checked button
  // directly. The old tab goes off when the new one is checked, so it does not matter which tab's
  // callback runs first.
  auto* group = new QButtonGroup(line);
  for (const SchemeKind kind : allSchemeKinds) {
    auto* tab = new QPushButton(line);
    tab->setCheckable(true);
    // Inside a dialog Qt makes push buttons auto-default, and Enter could then press a tab.
    tab->setAutoDefault(false);
    group->addButton(tab);
    layout->addWidget(tab);
    const auto schemes = parts.schemes;
    QObject::connect(tab, &QPushButton::clicked, sheet, [schemes, kind] { schemes->show(kind); });
    const Text label =
        parts.say(kind == SchemeKind::aux ? "scheme.tab_aux" : "scheme.tab_shuangpin");
    // label() is called inside the callback, so every run takes the text as it is at that moment.
    sheet->then([schemes, kind, tab, label] {
      setButtonText(tab, QString::fromStdString(label()));
      tab->setChecked(schemes->tab() == kind);
    });
  }
  layout->addStretch();
  return line;
}

QWidget* makeDetails(const PageParts& parts, Sheet* sheet) {
  auto* details = new QPlainTextEdit(sheet);
  details->setReadOnly(true);
  details->setFixedHeight(kDetailsHeight);
  details->setTabChangesFocus(true);
  sheet->then([schemes = parts.schemes, text = parts.text, details] {
    const SchemeController::Details shown = schemes->details(text->strings());
    // A fixed font keeps the columns of a table in line. QFont() is the application's default font
    // and undoes the fixed one when the choice moves from a table to something else.
    details->setFont(shown.isTable ? QFontDatabase::systemFont(QFontDatabase::FixedFont) : QFont());
    const QString wanted = QString::fromStdString(shown.text);
    // setPlainText throws away the selection and the scroll position, so the text is set only when
    // it differs.
    if (details->toPlainText() != wanted) details->setPlainText(wanted);
  });
  return details;
}

// One button of the row below the list. The label is a text key and also becomes the button's
// object name. The enabled test is asked only when there is a chosen entry, so it may use the
// entry without a check.
struct Action {
  const char* label;
  std::function<void()> press;
  std::function<bool(const SchemeEntry& chosen)> enabled;
  // Left false, the button is off while the controller works. Opening the folder is the one action
  // here that sets it.
  bool duringWork = false;
};

// Asks for a path first and exports from the callback. The ref is captured at the press, so a
// later change of the selection does not change which scheme is written.
void save(const PageParts& parts, Sheet* sheet) {
  const auto schemes = parts.schemes;
  const auto& text = parts.text;
  const auto entry = schemes->chosen();
  if (!entry) return;
  askWhereToSave(
      sheet,
      {text->tr("scheme.export_title"), "", schemes->exportName(), "zip",
       text->tr("scheme.overwrite"), text->tr("skin.replace"), text->tr("button.cancel")},
      [schemes, ref = entry->ref](const std::string& path) { schemes->exportPack(ref, path); });
}

QWidget* makeActions(const PageParts& parts, Sheet* sheet) {
  const auto schemes = parts.schemes;
  const auto always = [](const SchemeEntry&) { return true; };
  // This vector is gone when the function returns, while the buttons live on. That is why the
  // lambdas below copy press and the whole action; a reference to an element would dangle.
  const std::vector<Action> actions = {
      {"scheme.export", [parts, sheet] { save(parts, sheet); },
       [](const SchemeEntry& entry) { return entry.canExport; }},
      {"skin.delete", [schemes] { schemes->askRemove(); },
       [](const SchemeEntry& entry) { return entry.canDelete; }},
      {"scheme.recheck", [schemes] { schemes->recheck(); },
       [](const SchemeEntry& entry) { return !entry.builtin; }},
      {"scheme.view_keys", [schemes] { schemes->view(); }, always},
      {"scheme.open_folder", [schemes] { schemes->openChosenFolder(); },
       [](const SchemeEntry& entry) { return !entry.folder.empty(); }, true}};
  auto* line = new QWidget(sheet);
  auto* layout = new QHBoxLayout(line);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(8);
  for (const Action& action : actions) {
    auto* button = new QPushButton(line);
    button->setAutoDefault(false);
    button->setObjectName(action.label);
    layout->addWidget(button);
    QObject::connect(button, &QPushButton::clicked, sheet, [press = action.press] { press(); });
    sheet->then([schemes, text = parts.text, button, action] {
      // The label is turned into a std::string so that characters are compared, not pointers. On
      // the aux tab this button reads scheme.view_table, on the other scheme.view_keys; its object
      // name stays the same on both.
      const bool isTable =
          schemes->tab() == SchemeKind::aux && action.label == std::string("scheme.view_keys");
      setButtonText(button, QString::fromStdString(text->tr(
                                std::string_view(isTable ? "scheme.view_table" : action.label))));
      const auto entry = schemes->chosen();
      // The entry is tested first because the next part dereferences it. For a builtin entry
      // recheck is off even when idle. During work an entry with a folder can still be opened,
      // while the other four buttons are off.
      button->setEnabled(entry && action.enabled(*entry) &&
                         (action.duringWork || !schemes->isWorking()));
    });
  }
  layout->addStretch();
  return line;
}

}  // namespace

// The sheet gets a test and a close callback instead of being opened by hand: isManaging() in the
// controller says whether it is wanted. Tabs, list, details and actions read the same controller,
// so a selection in the list reaches the other parts without direct calls between them.
QWidget* makeSchemeManager(const PageParts& parts, QWidget* over) {
  const auto schemes = parts.schemes;
  const auto text = parts.text;
  auto* sheet = new Sheet(
      over, *schemes, parts.say("scheme.manager_title"),
      [schemes] { return schemes->isManaging(); }, [schemes] { schemes->close(); });
  sheet->setFixedWidth(kWidth);
  sheet->add(makeTabs(parts, sheet));
  auto* list =
      new SchemeListView([schemes](const std::string& ref) { schemes->select(ref); }, sheet);
  list->setFixedHeight(kListHeight);
  sheet->add(list);
  sheet->then([schemes, text, list] {
    const auto entry = schemes->chosen();
    list->setAccessibleName(
        QString::fromStdString(text->tr(std::string_view("scheme.manager_title"))));
    // With nothing chosen the list is given an empty ref. The choice is read from the controller
    // here, since the list's own callback does no more than pass a ref to select().
    list->show(schemes->rows(text->strings()), entry ? entry->ref : "",
               text->tr(std::string_view("skin.tag_in_use")));
  });
  sheet->add(makeDetails(parts, sheet));
  sheet->add(makeActions(parts, sheet));
  sheet->button(parts.say("scheme.close"), [schemes] { schemes->close(); });
  return sheet;
}

}  // namespace kolva::settings
