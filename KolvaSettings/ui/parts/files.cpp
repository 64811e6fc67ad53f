/*
 * Asks for files and folders with Qt's dialogs and passes the chosen path to a callback. Each
 * function makes a dialog, sets it up for its purpose and gives it to `open`, which returns at
 * once; the answer arrives later through a signal.
 */
#include "KolvaSettings/ui/parts/files.h"

#include <QtCore/QFileInfo>
#include <QtWidgets/QFileDialog>

#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

QFileDialog* makeDialog(QWidget* over, const std::string& title, const std::string& start) {
  auto* dialog =
      new QFileDialog(over, QString::fromStdString(title), QString::fromStdString(start));
  look::dress(dialog);
  // Nobody keeps the pointer after `open`, so the dialog deletes itself once it is closed.
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  return dialog;
}

void open(QFileDialog* dialog, Chosen chosen) {
  // The parent is the context of the connection: if it goes away, `chosen` is no longer called.
  // This needs a dialog with a parent, so `over` must not be null.
  QObject::connect(dialog, &QFileDialog::fileSelected, dialog->parentWidget(),
                   [chosen = std::move(chosen)](const QString& path) {
                     if (!path.isEmpty()) chosen(path.toStdString());
                   });
  dialog->open();
}

// In small and capital letters: some desktops' dialogs tell them apart.
QStringList filters(const std::string& endings) {
  // "txt csv" becomes "*.txt, *.csv (*.txt *.TXT *.csv *.CSV)": the part before the bracket is for
  // people, the patterns in it do the filtering.
  QStringList patterns;
  for (const QString& ending : QString::fromStdString(endings).split(' ')) {
    patterns << "*." + ending << "*." + ending.toUpper();
  }
  return {"*." + QString::fromStdString(endings).replace(' ', ", *.") + " (" + patterns.join(' ') +
          ")"};
}

}  // namespace

void askForFolder(QWidget* over, const std::string& title, const std::string& start,
                  Chosen chosen) {
  QFileDialog* dialog = makeDialog(over, title, start);
  dialog->setFileMode(QFileDialog::Directory);
  dialog->setOption(QFileDialog::ShowDirsOnly);
  open(dialog, std::move(chosen));
}

void askForFile(QWidget* over, const std::string& title, const std::string& start,
                const std::string& endings, Chosen chosen) {
  QFileDialog* dialog = makeDialog(over, title, start);
  dialog->setFileMode(QFileDialog::ExistingFile);
  if (!endings.empty()) dialog->setNameFilters(filters(endings));
  open(dialog, std::move(chosen));
}

void askWhereToSave(QWidget* over, const SaveQuestion& question, Chosen chosen,
                    std::function<void()> cancelled) {
  QFileDialog* dialog = makeDialog(over, question.title, question.folder);
  dialog->setAcceptMode(QFileDialog::AcceptSave);
  dialog->setNameFilters(filters(question.ending));
  dialog->selectFile(QString::fromStdString(question.name));
  if (cancelled) QObject::connect(dialog, &QFileDialog::rejected, over, cancelled);
  // The dialog adds no ending to "backup 2.0", and asks only about the name it has seen.
  open(dialog, [over, question, chosen = std::move(chosen), cancelled](std::string path) {
    const std::string ending = "." + question.ending;
    // The name is the one the dialog has seen, so it has already asked about replacing the file.
    if (path.ends_with(ending)) return chosen(path);
    // With the ending "zip", "backup 2.0" becomes "backup 2.0.zip". The dialog knows nothing of
    // that file, so if it exists the question has to be asked here.
    path += ending;
    if (!QFileInfo::exists(QString::fromStdString(path))) return chosen(path);
    std::string text = question.replace;
    // Only the first "{0}" is filled in; a text without one is shown as it stands.
    if (const size_t place = text.find("{0}"); place != text.npos) text.replace(place, 3, path);
    ask(over, text, {{question.yes, [chosen, path] { chosen(path); }}, {question.no, cancelled}});
  });
}

void askForNewFile(QWidget* over, const std::string& title, const std::string& name,
                   Chosen chosen) {
  QFileDialog* dialog = makeDialog(over, title, "");
  dialog->setAcceptMode(QFileDialog::AcceptSave);
  dialog->selectFile(QString::fromStdString(name));
  open(dialog, std::move(chosen));
}

}  // namespace kolva::settings
