#include "desktop/system_events.h"

#include <QtCore/QObject>
#include <QtCore/QStringList>
#include <QtCore/QVariantMap>
#include <QtDBus/QDBusConnection>

namespace kolva::desktop {
namespace {

const char* const kService = "org.freedesktop.login1";

}  // namespace

class SystemEvents::Watcher : public QObject {
  Q_OBJECT

 public:
  explicit Watcher(std::function<void(SystemEvent)> handler) : handler_(std::move(handler)) {
    QDBusConnection bus = QDBusConnection::systemBus();
    if (!bus.isConnected()) return;
    bus.connect(kService, "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
                "PrepareForSleep", this, SLOT(sleepChanged(bool)));
    bus.connect(kService, "/org/freedesktop/login1/session/auto", "org.freedesktop.DBus.Properties",
                "PropertiesChanged", this, SLOT(sessionChanged(QString, QVariantMap, QStringList)));
  }

 private Q_SLOTS:
  void sleepChanged(bool asleep) { handler_(asleep ? SystemEvent::asleep : SystemEvent::awake); }

  void sessionChanged(const QString&, const QVariantMap& values, const QStringList&) {
    const auto active = values.find("Active");
    if (active == values.end()) return;
    handler_(active->toBool() ? SystemEvent::switchedIn : SystemEvent::switchedOut);
  }

 private:
  const std::function<void(SystemEvent)> handler_;
};

SystemEvents::SystemEvents(std::function<void(SystemEvent)> handler)
    : watcher_(std::make_unique<Watcher>(std::move(handler))) {}

SystemEvents::~SystemEvents() = default;

}  // namespace kolva::desktop

#include "system_events.moc"
