// Saving the user's data in a file, and getting it back.

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

using Prompt = BackupController::Prompt;

// The folder is read once, so the proposed name is worked out for the same folder the dialog
// starts in.
SaveQuestion whereTo(const PageParts& parts) {
  const auto& text = parts.text;
  const std::string folder = parts.backup->startFolder();
  return {text->tr("mac.backup.save_title"),
          folder,
          parts.backup->proposedName(text->tr("backup.file_prefix"), folder),
          BackupOps::fileExtension,
          text->tr("file.replace"),
          text->tr("file.replace_button"),
          text->tr("button.cancel")};
}

// Turns the controller's current prompt into a question with buttons, or gives nothing when there
// is no prompt. Although backup is a reference here, the lambdas capture it by value and so hold
// their own pointer, which lets the buttons work after this function has returned.
std::optional<Question> question(const PageParts& parts, QWidget* window) {
  const auto& backup = parts.backup;
  const auto& text = parts.text;
  if (!backup->prompt()) return {};
  const Prompt prompt = *backup->prompt();
  const auto button = [&](const char* key, std::function<void()> press) {
    return PromptButton{text->tr(key), std::move(press)};
  };
  const auto dismiss = [backup] { backup->dismiss(); };
  // The two questions asked before an import are left through cancelImport, because an import is
  // waiting for the answer. The prompts that come after the work are merely dismissed.
  const auto cancel = button("button.cancel", [backup] { backup->cancelImport(); });
  Question question{text->tr(prompt.text), {}};
  switch (prompt.kind) {
    case Prompt::Kind::confirmImport:
      question.buttons = {button("mac.backup.import_button", [backup] { backup->confirmImport(); }),
                          cancel};
      break;
    case Prompt::Kind::backupFirst:
      question.buttons = {
          button("mac.backup.backup_first_button",
                 [parts, backup, window] {
                   // The question is dismissed before the save dialog opens, but the import still
                   // waits. That is why the dialog gets two callbacks: a chosen path goes on to
                   // backUpFirst, and the other one calls cancelImport.
                   backup->dismiss();
                   askWhereToSave(
                       window, whereTo(parts),
                       [backup](const std::string& path) { backup->backUpFirst(path); },
                       [backup] { backup->cancelImport(); });
                 }),
          button("mac.backup.import_without_button", [backup] { backup->importWithoutBackup(); }),
          cancel};
      break;
    case Prompt::Kind::exported:
      // The path is copied into the button, since prompt is a local that is gone by the time the
      // button is pressed.
      question.buttons = {button("mac.backup.show_in_finder",
                                 [backup, path = prompt.path] {
                                   desktop::showInFolder(path);
                                   backup->dismiss();
                                 }),
                          button("button.ok", dismiss)};
      break;
    case Prompt::Kind::imported:
      question.buttons = {button("button.ok", [backup] {
        // Dismiss has to come first: askForMissingPacks can lead to a new prompt, and dismissing
        // after it would take that one away unseen.
        backup->dismiss();
        backup->askForMissingPacks();
      })};
      break;
    case Prompt::Kind::packsMissing:
      question.buttons = {button("mac.backup.open_learning_button",
                                 [backup, router = parts.router] {
                                   backup->dismiss();
                                   router->select(SettingsPage::learning);
                                 }),
                          button("mac.backup.not_now_button", dismiss)};
      break;
    case Prompt::Kind::failed:
      question.buttons = {button("button.ok", dismiss)};
      break;
  }
  return question;
}

}  // namespace

void addBackupCard(const PageParts& parts, Page& page) {
  const auto backup = parts.backup;
  Card& card = page.card(parts.say("backup.card"));
  card.note(parts.say("backup.hint")).anchor("backup");
  // Shared by both buttons, so neither an export nor an import can be started from here while the
  // controller is busy.
  const auto isFree = [backup] { return !backup->isBusy(); };
  addButtons(card, {{parts.say("backup.export"),
                     [parts, backup, &page] {
                       // The window is asked for at the press, not while the card is built: a page
                       // that has not been put into a window yet would give itself.
                       askWhereToSave(page.window(), whereTo(parts),
                                      [backup](const auto& path) { backup->exportTo(path); });
                     },
                     isFree},
                    {parts.say("backup.import"),
                     [parts, backup, &page] {
                       askForFile(page.window(), parts.text->tr("backup.pick_file"),
                                  backup->startFolder(), "",
                                  [backup](const auto& path) { backup->beginImport(path); });
                     },
                     isFree}});
  // The progress value is a constant, so the row tells that work is going on but not how far it
  // has come.
  card.progress(parts.say("mac.working"), [] { return -1.0; }).shown([backup] {
    return backup->isBusy();
  });
  page.follow(*backup);
  // The question is built from the prompt of the moment, so one callback serves every kind of
  // prompt.
  askWhile(&page, *backup, [parts, &page] { return question(parts, page.window()); });
}

}  // namespace kolva::settings
