/*
 * Sends notices to the desktop's notification service over the session bus without waiting for the
 * answer. Both public functions go through `notify` and differ in lifetime, hints and whether a
 * refusal is reported.
 */
#include "desktop/notices.h"

#include <QtCore/QObject>
#include <QtCore/QStringList>
#include <QtCore/QVariantMap>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusPendingCallWatcher>
#include <QtDBus/QDBusPendingReply>

namespace kolva::desktop {

namespace {

void notify(const std::string& title, const std::string& message, int milliseconds,
            const QVariantMap& hints, void (*refused)()) {
  QDBusMessage call = QDBusMessage::createMethodCall("org.freedesktop.Notifications",
                                                     "/org/freedesktop/Notifications",
                                                     "org.freedesktop.Notifications", "Notify");
  constexpr uint kReplacesNone = 0;
  // The body is markup.
  call << QString::fromStdString(title) << kReplacesNone << QString()
       << QString::fromStdString(title) << QString::fromStdString(message).toHtmlEscaped()
       << QStringList() << hints << milliseconds;
  // The watcher is its own context and has no parent, so the handler must delete it. `refused`
  // runs later, from the event loop, and may be null.
  auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call));
  QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, refused] {
    if (watcher->isError() && refused) refused();
    watcher->deleteLater();
  });
}

}  // namespace

void showNotice(const std::string& title, const std::string& message, void (*refused)()) {
  // In the notification protocol 0 means no expiry, while -1 would leave the time to the server.
  constexpr int kNeverExpires = 0;
  notify(title, message, kNeverExpires, {}, refused);
}

void showBriefNotice(const std::string& title, const std::string& message) {
  constexpr int kMilliseconds = 2200;
  // The transient hint asks the server not to keep the notice once it has gone.
  notify(title, message, kMilliseconds, {{QStringLiteral("transient"), true}}, nullptr);
}

}  // namespace kolva::desktop
