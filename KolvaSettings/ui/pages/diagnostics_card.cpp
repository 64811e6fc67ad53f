// A package for somebody who helps: what is in it, and saving it.

#include <QtCore/QLocale>
#include <QtCore/QStandardPaths>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

using State = DiagnosticsController::State;

// The texts are looked up when the dialog is about to open, so they match the language in use
// then.
SaveQuestion whereTo(const Localizer& text) {
  return {text.tr("mac.diag.save_title"),
          QStandardPaths::writableLocation(QStandardPaths::DesktopLocation).toStdString(),
          DiagnosticsController::proposedName(),
          "zip",
          text.tr("file.replace"),
          text.tr("file.replace_button"),
          text.tr("button.cancel")};
}

// "problems.log (12 KB)", and what it is, for each file.
std::string contents(const PageParts& parts) {
  std::string list;
  for (const DiagnosticsEntry& entry : parts.diagnostics->bundle().entries) {
    // Sizes count in thousands without decimals, so 12345 bytes round to 12. The C locale keeps
    // the figures the same in every interface language; the description after them is translated.
    const QString size = QLocale::c().formattedDataSize(static_cast<qint64>(entry.data.size()), 0,
                                                        QLocale::DataSizeSIFormat);
    // The break goes before every entry but the first, so the list has no empty line at its end.
    if (!list.empty()) list += "\n";
    list += entry.name + " (" + size.toStdString() + ")  " +
            parts.text->tr(std::string_view(entry.textKey()));
  }
  return list;
}

}  // namespace

void addDiagnosticsCard(const PageParts& parts, Page& page) {
  const auto diagnostics = parts.diagnostics;
  const auto text = parts.text;
  // Makes the condition for showing a row in one state. The rows for all states are created once,
  // and the controller's state decides which of them are visible. The inner lambda holds copies
  // because the row keeps it after this function has returned.
  const auto in = [diagnostics](State state) {
    return [diagnostics, state] { return diagnostics->state() == state; };
  };
  const auto cancel = [diagnostics] { diagnostics->cancel(); };
  Card& card = page.card(parts.say("mac.diag.card"));
  card.note(parts.say("mac.diag.hint")).anchor("diagnostics");

  addButtons(card, {{parts.say("mac.diag.export"), [diagnostics] { diagnostics->prepare(); },
                     [diagnostics] { return diagnostics->isAvailable(); }}})
      .shown(in(State::idle));

  card.progress(parts.say("mac.diag.collecting"), [] { return -1.0; }).shown(in(State::collecting));
  // Stands in a row of its own, so the user can break off while the files are still being
  // collected.
  addButtons(card, {{parts.say("button.cancel"), cancel, {}}}).shown(in(State::collecting));

  card.widget(
          parts.say("mac.diag.list"), [parts] { return contents(parts); }, nullptr)
      .shown(in(State::ready));
  card.note(parts.say("mac.diag.never")).shown(in(State::ready));
  // Depends on the failure and not on a state, so the message is visible in whichever state the
  // controller is when it has one.
  card.note(
          [text, diagnostics] {
            return diagnostics->failure() ? text->tr(*diagnostics->failure()) : "";
          },
          NoteKind::error)
      .shown([diagnostics] { return diagnostics->failure().has_value(); });
  // Saving is a step apart from collecting: the user sees the list of files first. Save is
  // disabled while a save is running, so a second one cannot be started from this button.
  addButtons(card, {{parts.say("mac.diag.save"),
                     [diagnostics, text, &page] {
                       askWhereToSave(page.window(), whereTo(*text),
                                      [diagnostics](const auto& path) { diagnostics->save(path); });
                     },
                     [diagnostics] { return !diagnostics->isSaving(); }},
                    {parts.say("button.cancel"), cancel, {}}})
      .shown(in(State::ready));

  card.note([text, diagnostics] {
        return text->format("mac.diag.saved", {diagnostics->savedPath()});
      })
      .shown(in(State::saved));
  // The OK button calls cancel as well, since closing the finished export and giving one up go
  // through the same controller call.
  addButtons(card, {{parts.say("mac.backup.show_in_finder"),
                     [diagnostics] { desktop::showInFolder(diagnostics->savedPath()); },
                     {}},
                    {parts.say("button.ok"), cancel, {}}})
      .shown(in(State::saved));
  // The conditions above read the controller, so the page has to follow it to notice a change of
  // state.
  page.follow(*diagnostics);
}

}  // namespace kolva::settings
