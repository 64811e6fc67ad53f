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
  if (bus.registerService(service)) return;
  isElsewhere_ = true;
  bus.call(QDBusMessage::createMethodCall(service, "/Window", "org.kolva.Settings", "Raise"),
           QDBus::Block, 2000);
}

}  // namespace kolva::settings
