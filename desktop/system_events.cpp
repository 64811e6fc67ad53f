/*
 * Turns signals of the system's login service into SystemEvents for one handler. The Watcher
 * subscribes to sleep at once, but to the session only after the service has answered with the
 * session's path. All of it runs through the event loop, so the constructor doesn't wait for that
 * answer.
 */
#include "desktop/system_events.h"

#include <QtCore/QObject>
#include <QtCore/QStringList>
#include <QtCore/QVariantMap>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusConnectionInterface>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusObjectPath>
#include <QtDBus/QDBusPendingCallWatcher>
#include <QtDBus/QDBusPendingReply>

namespace kolva::desktop {
namespace {

const char* const kService = "org.freedesktop.login1";
const char* const kPath = "/org/freedesktop/login1";
const char* const kManager = "org.freedesktop.login1.Manager";

}  // namespace

class SystemEvents::Watcher : public QObject {
  Q_OBJECT

 public:
  Watcher(std::function<void(SystemEvent)> handler, QDBusConnection bus)
      : handler_(std::move(handler)), bus_(std::move(bus)) {
    // Without a bus nothing is subscribed and the handler is never called.
    if (!bus_.isConnected()) return;
    bus_.connect(sender(), kPath, kManager, "PrepareForSleep", this, SLOT(sleepChanged(bool)));
    // Signals come from the session's own path, never from ".../session/auto".
    QDBusMessage ask = QDBusMessage::createMethodCall(kService, kPath, kManager, "GetSession");
    ask << QString("auto");
    auto* session = new QDBusPendingCallWatcher(bus_.asyncCall(ask), this);
    // A failed answer costs only the session's events; those of sleep go on.
    connect(session, &QDBusPendingCallWatcher::finished, this, [this, session] {
      const QDBusPendingReply<QDBusObjectPath> path = *session;
      if (!path.isError()) follow(path.value().path());
      session->deleteLater();
    });
  }

 private Q_SLOTS:
  void sleepChanged(bool asleep) { handler_(asleep ? SystemEvent::asleep : SystemEvent::awake); }

  void sessionChanged(const QString&, const QVariantMap& values, const QStringList&) {
    const auto active = values.find("Active");
    // The signal also comes for other properties of the session, and then says nothing about
    // "Active".
    if (active == values.end()) return;
    handler_(active->toBool() ? SystemEvent::switchedIn : SystemEvent::switchedOut);
  }

 private:
  // Where no bus stands between, nobody has a name.
  QString sender() const { return bus_.interface() ? kService : ""; }

  void follow(const QString& session) {
    // Qt finds the slot by this text, so its types must match the declaration of `sessionChanged`.
    bus_.connect(sender(), session, "org.freedesktop.DBus.Properties", "PropertiesChanged", this,
                 SLOT(sessionChanged(QString, QVariantMap, QStringList)));
  }

  const std::function<void(SystemEvent)> handler_;
  QDBusConnection bus_;
};

SystemEvents::SystemEvents(std::function<void(SystemEvent)> handler, const std::string& connection)
    : watcher_(std::make_unique<Watcher>(
          std::move(handler), connection.empty()
                                  ? QDBusConnection::systemBus()
                                  : QDBusConnection(QString::fromStdString(connection)))) {}

// Defined here because the header only declares Watcher, and unique_ptr needs the whole type to
// delete it.
SystemEvents::~SystemEvents() = default;

}  // namespace kolva::desktop

#include "system_events.moc"
