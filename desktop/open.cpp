/*
 * Hands files, addresses and programs over to the desktop. `showInFolder` asks the file manager
 * over D-Bus and falls back to `openWithDesktop`, which runs xdg-open through `startProgram`.
 */
#include "desktop/open.h"

#include <QtCore/QFileInfo>
#include <QtCore/QProcess>
#include <QtCore/QProcessEnvironment>
#include <QtCore/QUrl>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusPendingCallWatcher>

namespace kolva::desktop {

bool openWithDesktop(const std::string& pathOrAddress) {
  return startProgram("xdg-open", {pathOrAddress});
}

void showInFolder(const std::string& path) {
  const QString file = QString::fromStdString(path);
  QDBusMessage show = QDBusMessage::createMethodCall("org.freedesktop.FileManager1",
                                                     "/org/freedesktop/FileManager1",
                                                     "org.freedesktop.FileManager1", "ShowItems");
  show << QStringList{QUrl::fromLocalFile(file).toString(QUrl::FullyEncoded)} << QString();
  // The file manager may have to start first.
  auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(show));
  QObject::connect(answer, &QDBusPendingCallWatcher::finished, answer, [answer, file] {
    // With no file manager that answers, the folder itself is opened, without the file being
    // selected.
    if (answer->isError()) openWithDesktop(QFileInfo(file).absolutePath().toStdString());
    answer->deleteLater();
  });
}

bool startProgram(const std::string& path, const std::vector<std::string>& arguments) {
  QProcess process;
  process.setProgram(QString::fromStdString(path));
  QStringList list;
  for (const std::string& argument : arguments) list << QString::fromStdString(argument);
  process.setArguments(list);
  // Our own windows do without an input method; the input method itself keeps the
  // person's choice here.
  QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
  // Three cases: unset leaves the environment as it is, empty removes QT_IM_MODULE, and any other
  // value takes its place. The KOLVA variable itself is never handed on.
  if (environment.contains("KOLVA_QT_IM_MODULE")) {
    const QString module = environment.value("KOLVA_QT_IM_MODULE");
    environment.remove("KOLVA_QT_IM_MODULE");
    environment.remove("QT_IM_MODULE");
    if (!module.isEmpty()) environment.insert("QT_IM_MODULE", module);
  }
  process.setProcessEnvironment(environment);
  process.setStandardInputFile(QProcess::nullDevice());
  // True says only that the program started; how it ends later is not seen here.
  return process.startDetached();
}

}  // namespace kolva::desktop
