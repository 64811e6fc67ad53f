/*
 * Shows one message box with the program's name and summary, and reuses the open one with fresh
 * texts.
 */
#include "KolvaIME/menu/about_panel.h"

#include <QMessageBox>
#include <QPointer>

namespace kolva {

void showAboutPanel(const ProductIdentity& identity, const std::string& summary) {
  // Turns null once closing has deleted the box, so the next call builds another.
  static QPointer<QMessageBox> panel;
  if (!panel) {
    panel = new QMessageBox;
    panel->setAttribute(Qt::WA_DeleteOnClose);
    panel->setTextFormat(Qt::PlainText);
    panel->setModal(false);
  }
  const QString name = QString::fromStdString(identity.displayName);
  panel->setWindowTitle(name);
  panel->setText(name);
  panel->setInformativeText(QString::fromStdString(summary));
  panel->show();
  panel->raise();
  panel->activateWindow();
}

}  // namespace kolva
