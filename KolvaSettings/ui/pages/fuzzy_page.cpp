/*
 * Builds the page for fuzzy groups: a menu of regions and presets, rows to save or delete a
 * preset, and a switch for each group. The rows share one FuzzyState, which reads groups and
 * presets from the config model on every call and keeps just the selection and whether the naming
 * row is open. Picking from the menu goes through the region binding, and flipping a switch
 * reports the new groups to the same selection. After a change the rows are refreshed and work out
 * again what to show.
 */
#include <QtGui/QShortcut>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/logic/settings/fuzzy_presets.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {
namespace {

constexpr const char* groupsKey = "engine.fuzzy_groups";
constexpr const char* presetsKey = "engine.fuzzy_presets";
constexpr int groupsInALine = 2;

// A choice as the menu keeps it.
std::string stored(const FuzzyChoice& choice) {
  // The prefixes keep the kinds apart whatever a preset is called: one named "custom" becomes
  // "preset custom", and region 0 becomes "region0". The strings are compared and never parsed, so
  // the formats need only stay distinct.
  switch (choice.kind) {
    case FuzzyChoice::Case::region:
      return "region" + std::to_string(choice.region);
    case FuzzyChoice::Case::preset:
      return "preset " + choice.preset;
    case FuzzyChoice::Case::custom:
      break;
  }
  return "custom";
}

// What the rows of the page share.
struct FuzzyState {
  std::shared_ptr<ConfigModel> model;
  // The region binding gets this same object and the group switches report to it, so menu and
  // switches cannot disagree about the selection.
  std::shared_ptr<FuzzySelection> selection = std::make_shared<FuzzySelection>();
  bool isNaming = false;  // the row for the name of a preset is open

  bool isEnabled() const { return model->isEnabled(groupsKey); }
  FuzzyGroups groups() const { return model->stringList(groupsKey); }
  FuzzyPresets presets() const { return FuzzyPreset::list(model->value(presetsKey)); }
  FuzzyChoice shown() const { return selection->shown(groups(), presets()); }

  // The order is the order of the menu: custom, the regions, then the presets. The number in a
  // region's choice is its index in FuzzyRules::regions(), which addRegions uses to find the
  // title. With three regions and two presets there are six choices.
  std::vector<FuzzyChoice> choices() const {
    std::vector<FuzzyChoice> all = {FuzzyChoice::custom()};
    for (size_t i = 0; i < FuzzyRules::regions().size(); ++i) {
      all.push_back(FuzzyChoice::ofRegion(static_cast<int>(i)));
    }
    for (const FuzzyPreset& preset : presets()) all.push_back(FuzzyChoice::ofPreset(preset.name));
    return all;
  }

  // Changes nothing when the page is disabled, when the rules give no new list, or when the typed
  // text gives no name. The naming row then stays open for another try. The selection moves to the
  // new preset after the model has accepted the list, so it does not name a preset that was not
  // stored.
  void save(const std::string& typed) {
    const auto list = FuzzyRules::saving(typed, groups(), presets());
    const auto name = FuzzyPreset::savedName(typed);
    if (!isEnabled() || !list || !name) return;
    if (!model->set(presetsKey, FuzzyRules::json(*list))) return;
    selection->saved(*name);
    isNaming = false;
  }

  // The groups stay as they are.
  void deleteShown() {
    // Taken before anything changes, because shown() depends on the selection and the presets that
    // are altered below. Regions and the custom choice cannot be deleted.
    const FuzzyChoice choice = shown();
    if (choice.kind != FuzzyChoice::Case::preset) return;
    FuzzyPresets kept = presets();
    std::erase_if(kept, [&](const FuzzyPreset& one) { return one.name == choice.preset; });
    // The selection lets go of the preset before the shorter list is stored, so whoever reads
    // shown() upon that change does not meet a name that is gone.
    selection->deleted(groups());
    model->set(presetsKey, FuzzyRules::json(kept));
  }
};
using State = std::shared_ptr<FuzzyState>;

QHBoxLayout* lineOf(QWidget* widget) {
  auto* line = new QHBoxLayout(widget);
  line->setContentsMargins(0, 0, 0, 0);
  line->setSpacing(8);
  return line;
}

void addRegions(const PageParts& parts, const State& state, Card& card) {
  // The binding deals in FuzzyChoice and the menu in strings; the two lambdas given to card.choice
  // translate between them.
  const Binding<FuzzyChoice> choice = parts.model->fuzzyRegionBinding(groupsKey, state->selection);
  const auto offered = [state, text = parts.text] {
    std::vector<Choice> choices;
    bool hasLine = false;
    for (const FuzzyChoice& one : state->choices()) {
      // A preset keeps the name the user gave it; the other two kinds replace this with a
      // translated title.
      std::string title = one.preset;
      if (one.kind == FuzzyChoice::Case::custom) title = text->tr("fuzzy.region_custom");
      if (one.kind == FuzzyChoice::Case::region) {
        title = text->tr(FuzzyRules::regions()[one.region].titleKey);
      }
      // Puts one line between the fixed choices and the presets. The first preset finds hasLine
      // false and sets it to true, so the second adds no line. Without presets there is no line at
      // all.
      if (one.kind == FuzzyChoice::Case::preset && !std::exchange(hasLine, true)) {
        choices.push_back({"line", "", false});
      }
      choices.push_back({stored(one), title});
    }
    return choices;
  };
  card.choice(parts.say("fuzzy.region"), {}, offered,
              {[choice] { return stored(choice.get()); },
               [choice, state](const std::string& value) {
                 // Looks the value up among the present choices. If a preset has vanished since
                 // the menu was filled, nothing matches and nothing is set.
                 for (const FuzzyChoice& one : state->choices()) {
                   if (stored(one) == value) return choice.set(one);
                 }
               }})
      .anchor("fuzzy-region")
      .enabled([state] { return state->isEnabled(); });
}

void addPresets(const PageParts& parts, const State& state, Page& page, Card& card) {
  const auto text = parts.text;

  auto* buttons = new QWidget;
  auto* remove = new QPushButton(buttons);
  auto* add = new QPushButton(buttons);
  QHBoxLayout* line = lineOf(buttons);
  line->addWidget(remove);
  line->addWidget(add);
  card.widget({}, {}, buttons)
      .anchor("fuzzy-presets")
      .enabled([state] { return state->isEnabled(); })
      .then([state, text, remove, add] {
        setButtonText(remove, QString::fromStdString(text->tr("fuzzy.delete_preset")));
        setButtonText(add, QString::fromStdString(text->tr("fuzzy.save_preset")));
        // The same condition as in deleteShown, so the button is visible when there is something
        // to delete.
        remove->setVisible(state->shown().kind == FuzzyChoice::Case::preset);
        add->setEnabled(state->isEnabled() && !state->isNaming);
      });

  auto* naming = new QWidget;
  auto* name = new QLineEdit(naming);
  auto* save = new QPushButton(naming);
  auto* cancel = new QPushButton(naming);
  name->setMinimumWidth(180);
  line = lineOf(naming);
  line->addWidget(name);
  line->addWidget(save);
  line->addWidget(cancel);
  // Judges the text as it stands in the field. Both the hint and the state of the OK button come
  // from here, so they agree.
  const auto note = [state, name] {
    return FuzzyRules::saveNote(name->text().toStdString(), state->groups(), state->presets());
  };
  const auto hint = [note, text] {
    const auto key = note().key;
    return key ? text->format(*key, {std::to_string(ConfigSchema::maxFuzzyPresets)}) : "";
  };
  card.widget({}, hint, naming)
      .anchor("fuzzy-naming")
      .shown([state] { return state->isNaming && state->isEnabled(); })
      .then([text, note, name, save, cancel] {
        name->setPlaceholderText(QString::fromStdString(text->tr("fuzzy.preset_name")));
        name->setAccessibleName(name->placeholderText());
        setButtonText(save, QString::fromStdString(text->tr("button.ok")));
        setButtonText(cancel, QString::fromStdString(text->tr("button.cancel")));
        save->setEnabled(note().canSave);
      });

  // The Return key gets here even when the OK button is disabled, so FuzzyState::save must check
  // the name itself.
  const auto store = [state, name, &page] {
    state->save(name->text().toStdString());
    page.refreshSoon();
  };
  const auto close = [state, &page] {
    state->isNaming = false;
    page.refreshSoon();
  };
  // The page is the context of these connections, so Qt drops them when it is destroyed and the
  // captured reference is not used after that.
  QObject::connect(remove, &QPushButton::clicked, &page, [state] { state->deleteShown(); });
  QObject::connect(add, &QPushButton::clicked, &page, [state, name, &page] {
    name->setText(QString::fromStdString(state->shown().preset));
    state->isNaming = true;
    // Refreshed at once and not soon, so the row is already open when the field takes the focus.
    page.refresh();
    name->setFocus();
    name->selectAll();
  });
  // Each edit can change the verdict on the name, so the hint and the OK button are worked out
  // again.
  QObject::connect(name, &QLineEdit::textChanged, &page, [&page] { page.refreshSoon(); });
  QObject::connect(name, &QLineEdit::returnPressed, &page, store);
  QObject::connect(save, &QPushButton::clicked, &page, store);
  QObject::connect(cancel, &QPushButton::clicked, &page, close);
  auto* escape = new QShortcut(Qt::Key_Escape, name);
  // Escape closes the row while the field itself has the focus; elsewhere in the window it keeps
  // its usual meaning.
  escape->setContext(Qt::WidgetShortcut);
  QObject::connect(escape, &QShortcut::activated, &page, close);
}

void addGroups(const PageParts& parts, const State& state, Card& card, const char* title,
               const char* anchor, const FuzzyGroups& groups) {
  auto* all = new QWidget;
  auto* grid = new QGridLayout(all);
  grid->setContentsMargins(0, 4, 0, 4);
  grid->setHorizontalSpacing(12);
  grid->setVerticalSpacing(10);
  Row& row = card.widget(parts.say(title), {}, all);
  row.anchor(anchor).enabled([state] { return state->isEnabled(); });
  int place = 0;
  for (const std::string& group : groups) {
    // The callback hands the new groups to the selection, so a change made by hand is reflected in
    // the menu as well.
    const Binding<bool> binding = parts.model->memberBinding(
        groupsKey, group, [state](const FuzzyGroups& now) { state->selection->manual(now); });
    auto* label = new QLabel(QString::fromStdString(FuzzyLayout::label(group)), all);
    label->setFixedWidth(130);
    label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    auto* control = new Switch(all);
    control->setObjectName(QString::fromStdString(group));
    control->setAccessibleName(label->text());
    // A group takes two columns, one for the label and one for the switch. With two groups in a
    // line, place 3 lands in row 1, its label in column 2 and its switch in column 3.
    grid->addWidget(label, place / groupsInALine, place % groupsInALine * 2);
    grid->addWidget(control, place / groupsInALine, place % groupsInALine * 2 + 1);
    ++place;
    // Listens to clicked, which setChecked does not emit, so bringing the switch up to date never
    // writes to the model. The value is read back after set because the binding can refuse the
    // change.
    QObject::connect(control, &QAbstractButton::clicked, &row, [control, binding](bool on) {
      binding.set(on);
      control->setChecked(binding.get());  // the last group stays
    });
    row.then([control, binding] { control->setChecked(binding.get()); });
  }
}

}  // namespace

Page* makeFuzzyPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.fuzzy"));
  const auto state = std::make_shared<FuzzyState>();
  // Set before the rows are made, since everything they ask of the state goes through the model.
  state->model = parts.model;
  Card& card = page->card();
  card.toggle(parts.say("fuzzy.enable"), {}, parts.model->boolBinding("engine.fuzzy_pinyin"))
      .anchor("fuzzy-enable");
  addRegions(parts, state, card);
  addPresets(parts, state, *page, card);
  Card& groups = page->card();
  addGroups(parts, state, groups, "fuzzy.initials", "fuzzy-initials", FuzzyLayout::initials());
  addGroups(parts, state, groups, "fuzzy.finals", "fuzzy-finals", FuzzyLayout::finals());
  groups.note(parts.say("fuzzy.hint"));
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
