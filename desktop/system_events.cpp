#include "desktop/system_events.h"

#include <QtCore/QObject>
#include <QtCore/QStringList>
#include <QtCore/QVariantMap>
#include <QtDBus/QDBusConnection>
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
  explicit Watcher(std::function<void(SystemEvent)> handler) : handler_(std::move(handler)) {
    QDBusConnection bus = QDBusConnection::systemBus();
    if (!bus.isConnected()) return;
    bus.connect(kService, kPath, kManager, "PrepareForSleep", this, SLOT(sleepChanged(bool)));
    // Signals come from the session's own path, never from ".../session/auto".
    QDBusMessage ask = QDBusMessage::createMethodCall(kService, kPath, kManager, "GetSession");
    ask << QString("auto");
    auto* session = new QDBusPendingCallWatcher(bus.asyncCall(ask), this);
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
    if (active == values.end()) return;
    handler_(active->toBool() ? SystemEvent::switchedIn : SystemEvent::switchedOut);
  }

 private:
  void follow(const QString& session) {
    QDBusConnection::systemBus().connect(kService, session, "org.freedesktop.DBus.Properties",
                                         "PropertiesChanged", this,
                                         SLOT(sessionChanged(QString, QVariantMap, QStringList)));
  }

  const std::function<void(SystemEvent)> handler_;
};

SystemEvents::SystemEvents(std::function<void(SystemEvent)> handler)
    : watcher_(std::make_unique<Watcher>(std::move(handler))) {}

SystemEvents::~SystemEvents() = default;

}  // namespace kolva::desktop

#include "system_events.moc"
