#include "KolvaSettings/app/single_window.h"

#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>

namespace kolva::settings {

SingleWindow::SingleWindow(const std::string& name, std::function<void()> raise)
    : raise_(std::move(raise)) {
  QDBusConnection bus = QDBusConnection::sessionBus();
  if (name.empty() || !bus.isConnected()) return;
  const QString service = QString::fromStdString(name);
  bus.registerObject("/Window", this, QDBusConnection::ExportScriptableSlots);
  // A window that closes just now may be gone before it answers; one that hangs must not
  // keep the user from the settings.
  for (int attempt = 0; attempt < 2; ++attempt) {
    if (bus.registerService(service)) return;
    const QDBusMessage answer =
        bus.call(QDBusMessage::createMethodCall(service, "/Window", "org.kolva.Settings", "Raise"),
                 QDBus::Block, 2000);
    isElsewhere_ = answer.type() == QDBusMessage::ReplyMessage;
    if (isElsewhere_) return;
  }
}

}  // namespace kolva::settings
