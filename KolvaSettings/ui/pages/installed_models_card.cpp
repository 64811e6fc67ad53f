// The models and plugins that are installed, and what can be done with them.

#include <QtWidgets/QBoxLayout>
#include <utility>

#include "KolvaSettings/logic/data/backup_texts.h"
#include "KolvaSettings/logic/models/plugin_texts.h"
#include "KolvaSettings/logic/texts/one_line.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/pick_list.h"

namespace kolva::settings {
namespace {

// Turns the controller's rows into display rows, in the same order. A model named "Abc" with
// version "1.2" reads "Abc   1.2"; with an empty version it is just "Abc".
std::vector<PickRow> pickRows(const ModelsController& models, const Localizer& text) {
  std::vector<PickRow> rows;
  for (const InstalledModelRow& model : models.installedRows()) {
    PickRow row;
    row.id = model.id;
    row.name = oneLine(text.tr(model.name));
    if (!model.version.empty()) row.name += "   " + model.version;
    for (const LocalText& use : model.uses) {
      row.tags.push_back({text.tr(use), PickRow::Tag::Kind::use});
    }
    // A valid model gets a line listing its abilities. An invalid one gets an error tag after its
    // use tags instead, and its detail stays unset.
    if (model.isValid) {
      const LocalText abilities =
          LocalText::joined(model.abilities, text.tr("mac.models.list_separator"));
      row.detail = text.tr(LocalText::filled("models.col_caps", {abilities}));
    } else {
      row.tags.push_back({text.tr("plugins.state_invalid"), PickRow::Tag::Kind::error});
    }
    rows.push_back(std::move(row));
  }
  return rows;
}

void addList(const PageParts& parts, Card& card) {
  const auto models = parts.models;
  const auto text = parts.text;
  // Selection goes round in a circle: the list reports the chosen id to the controller, and each
  // refresh hands the controller's rows and selected id back to the list.
  auto* list = new PickList([models](const std::string& id) { models->select(id); });
  Row& row = card.widget({}, {}, list);
  row.anchor("installed-list").then([models, text, list] {
    list->show(pickRows(*models, *text), models->selected());
  });
}

void addActions(const PageParts& parts, Page& page, Card& card) {
  const auto models = parts.models;
  const auto text = parts.text;
  // The window is asked for when the button is pressed, not when the card is built. The import
  // itself begins in the callback, once there is a path.
  const auto import = [models, text, &page] {
    askForFile(page.window(), text->tr("models.import"), {}, "zip",
               [models](const std::string& path) { models->importPlugin(path); });
  };
  const auto isIdle = [models] { return models->isIdle(); };
  // Deleting and showing details both need a selected plugin and an idle controller. Idleness
  // alone is enough for reloading.
  const auto canInspect = [models] { return models->isIdle() && models->selectedPlugin(); };
  const auto showsDetails = [models] { return models->details().has_value(); };
  addButtons(card,
             {{parts.say("models.import"), import, [models] { return models->canImport(); }},
              {parts.say("models.delete"), [models] { models->askRemove(); }, canInspect},
              {parts.say("plugins.reload"), [models] { models->reload(); }, isIdle},
              {[text, showsDetails] {
                 return text->tr(showsDetails() ? "mac.models.hide_details" : "mac.models.details");
               },
               [models, showsDetails] {
                 // Label and action ask the same question, so the button does what it says. The
                 // cast drops the result of showDetails(), because both branches of the
                 // conditional must have the same type.
                 showsDetails() ? models->hideDetails() : void(models->showDetails());
               },
               canInspect}})
      .anchor("model-actions");
  addButtons(card, {{parts.say("plugins.open_folder"), [models] { models->openPluginsFolder(); }},
                    {parts.say("plugins.open_data_folder"), [models] { models->openDataFolder(); },
                     [models] { return models->canOpenData(); }},
                    {parts.say("models.confirm_voice"), [models] { models->confirmVoice(); },
                     isIdle, [models] { return models->needsVoiceConsent(); }}})
      .anchor("model-folders");
}

// What happens now, what came of the last thing, and how the plugins are doing.
void addState(const PageParts& parts, Card& card) {
  const auto models = parts.models;
  const auto text = parts.text;
  // The order of the checks matters: waiting wins over any byte count, a missing count gives an
  // empty text, and a count below one names no amount. Otherwise the shift by 20 gives whole
  // mebibytes, rounded down: 7000000 bytes read as 6.
  const auto activity = [models, text]() -> std::string {
    if (models->isWaiting()) return text->tr("mac.models.waiting");
    const auto bytes = models->importedBytes();
    if (!bytes) return {};
    if (*bytes < 1) return text->tr("models.importing");
    return text->format("models.importing_mb", {std::to_string(*bytes >> 20)});
  };
  // The fraction stays at -1 throughout; only the text tells how far an import has come.
  card.progress(activity, [] { return -1.0; }).shown([models] { return models->isBusy(); });
  // A note's kind is given when it is added, so there is one for hints and one for warnings. At
  // most one of them is shown, the one that matches noteWarns(); without a note, neither is.
  for (const bool warns : {false, true}) {
    card.note([models, text] { return models->note() ? text->tr(*models->note()) : ""; },
              warns ? NoteKind::warning : NoteKind::hint)
        .selectable()
        .shown([models, warns] { return models->note() && models->noteWarns() == warns; });
  }
  card.note([models, text] { return text->tr(LocalText::lines(models->statusLines())); })
      .selectable()
      .anchor("model-status");
}

std::string detailLines(const PluginDetails& details, const Localizer& text) {
  std::string lines;
  // Skips empty lines and puts the break before each line but the first, so "a", "" and "b" give
  // "a\nb" with no break at either end.
  const auto add = [&](const std::string& line) {
    if (!line.empty()) lines += (lines.empty() ? "" : "\n") + line;
  };
  // The label and its spaces make the line non-empty, so a named value appears even when it is
  // empty itself.
  const auto addNamed = [&](const char* name, const std::string& value) {
    add(text.tr(std::string_view(name)) + "   " + value);
  };
  add(oneLine(details.summary));
  addNamed("mac.models.command", details.command);
  addNamed("mac.models.folder", details.folder);
  // The heading for the environment is added only if there are variables to list under it.
  if (!details.environment.empty()) add(text.tr("plugins.consent_env"));
  for (const std::string& variable : details.environment) add("   " + variable);
  addNamed("mac.models.files",
           text.format("mac.models.files_value",
                       {std::to_string(details.files), BackupText::size(details.bytes)}));
  add(text.tr(LocalText::lines(PluginTexts::signature(details))));
  add(text.tr(details.granted ? "mac.models.consent_granted" : "mac.models.consent_needed"));
  return lines;
}

}  // namespace

void addInstalledModelsCard(const PageParts& parts, Page& page) {
  const auto models = parts.models;
  const auto text = parts.text;
  Card& card = page.card(parts.say("models.card_installed"));
  card.note(parts.say("models.installed_hint")).anchor("installed-models");
  addList(parts, card);
  addActions(parts, page, card);
  addState(parts, card);
  // The text checks for details itself, so it does not depend on being asked only while the row is
  // shown.
  card.note([models, text] {
        return models->details() ? detailLines(*models->details(), *text) : std::string();
      })
      .selectable()
      .anchor("model-details")
      .shown([models] { return models->details().has_value(); });
}

}  // namespace kolva::settings
