#include "desktop/open.h"

#include <QtCore/QProcess>
#include <QtCore/QProcessEnvironment>

namespace kolva::desktop {

bool openWithDesktop(const std::string& pathOrAddress) {
  return startProgram("xdg-open", {pathOrAddress});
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
  if (environment.contains("KOLVA_QT_IM_MODULE")) {
    const QString module = environment.value("KOLVA_QT_IM_MODULE");
    environment.remove("KOLVA_QT_IM_MODULE");
    environment.remove("QT_IM_MODULE");
    if (!module.isEmpty()) environment.insert("QT_IM_MODULE", module);
  }
  process.setProcessEnvironment(environment);
  process.setStandardInputFile(QProcess::nullDevice());
  return process.startDetached();
}

}  // namespace kolva::desktop
