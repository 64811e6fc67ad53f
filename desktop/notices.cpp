#include "desktop/notices.h"

#include <QtCore/QObject>
#include <QtCore/QStringList>
#include <QtCore/QVariantMap>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusPendingCallWatcher>
#include <QtDBus/QDBusPendingReply>

namespace kolva::desktop {

void showNotice(const std::string& title, const std::string& message, void (*refused)()) {
  QDBusMessage call = QDBusMessage::createMethodCall("org.freedesktop.Notifications",
                                                     "/org/freedesktop/Notifications",
                                                     "org.freedesktop.Notifications", "Notify");
  constexpr uint kReplacesNone = 0;
  constexpr int kNeverExpires = 0;
  // The body is markup.
  call << QString::fromStdString(title) << kReplacesNone << QString()
       << QString::fromStdString(title) << QString::fromStdString(message).toHtmlEscaped()
       << QStringList() << QVariantMap() << kNeverExpires;
  auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call));
  QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, refused] {
    if (watcher->isError() && refused) refused();
    watcher->deleteLater();
  });
}

}  // namespace kolva::desktop
