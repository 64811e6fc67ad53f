#include "KolvaIME/selftest/system_event_checks.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QDeadlineTimer>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusObjectPath>
#include <QtDBus/QDBusServer>
#include <QtDBus/QDBusVirtualObject>
#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

#include "desktop/system_events.h"

namespace kolva {
namespace {

const char* const kManager = "/org/freedesktop/login1";
const char* const kSession = "/org/freedesktop/login1/session/self";
const char* const kConnection = "selftest";

bool runUntil(const std::function<bool()>& done, int milliseconds = 5000) {
  const QDeadlineTimer patience(milliseconds);
  while (!done() && !patience.hasExpired()) {
    QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
  }
  return done();
}

// In place of the system, which only knows the way to the person's session.
class LoginManager : public QDBusVirtualObject {
 public:
  LoginManager() {
    QObject::connect(&server_, &QDBusServer::newConnection, this,
                     [this](const QDBusConnection& connection) {
                       listener_ = connection;
                       listener_->registerVirtualObject(kManager, this);
                     });
    QDBusConnection::connectToPeer(server_.address(), kConnection);
  }
  ~LoginManager() override { QDBusConnection::disconnectFromPeer(kConnection); }

  bool isReached() const { return listener_.has_value(); }
  bool wasAsked() const { return wasAsked_; }

  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override {
    wasAsked_ = true;
    return connection.send(message.createReply(QVariant::fromValue(QDBusObjectPath(kSession))));
  }

  void sleep(bool begins) {
    QDBusMessage signal =
        QDBusMessage::createSignal(kManager, "org.freedesktop.login1.Manager", "PrepareForSleep");
    listener_->send(signal << begins);
  }
  void activate(bool session) {
    QDBusMessage signal = QDBusMessage::createSignal(kSession, "org.freedesktop.DBus.Properties",
                                                     "PropertiesChanged");
    listener_->send(signal << "org.freedesktop.login1.Session" << QVariantMap{{"Active", session}}
                           << QStringList());
  }

 private:
  QDBusServer server_;
  std::optional<QDBusConnection> listener_;
  bool wasAsked_ = false;
};

}  // namespace

void SelfTestWindow::checkSystemEvents(Reporter& reporter) {
  using desktop::SystemEvent;
  LoginManager system;
  if (!runUntil([&] { return system.isReached(); })) {
    return reporter.check(false, "the system can reach us");
  }
  std::vector<SystemEvent> heard;
  std::optional<desktop::SystemEvents> events(
      std::in_place, [&](SystemEvent event) { heard.push_back(event); }, kConnection);
  system.sleep(true);
  system.sleep(false);
  runUntil([&] { return heard.size() == 2 && system.wasAsked(); });
  // Told again until somebody listens there.
  runUntil([&] {
    system.activate(false);
    return heard.size() > 2;
  });
  runUntil([&] {
    system.activate(true);
    return heard.back() == SystemEvent::switchedIn;
  });
  const auto last = std::unique(heard.begin(), heard.end());
  reporter.check(std::vector(heard.begin(), last) ==
                     std::vector{SystemEvent::asleep, SystemEvent::awake, SystemEvent::switchedOut,
                                 SystemEvent::switchedIn},
                 "menu bar: sleep and another user are heard");
  events.reset();
  const size_t before = heard.size();
  system.sleep(true);
  runUntil([&] { return heard.size() > before; }, 50);
  reporter.check(heard.size() == before, "menu bar: a stopped observer says nothing");
}

}  // namespace kolva
