// What the desktop tells on its buses, played by the test on a bus of its own.

#include <gtest/gtest.h>

#include <QtCore/QCoreApplication>
#include <QtCore/QDeadlineTimer>
#include <QtCore/QProcess>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusObjectPath>
#include <QtDBus/QDBusVariant>
#include <QtDBus/QDBusVirtualObject>
#include <vector>

#include "desktop/appearance.h"
#include "desktop/system_events.h"

namespace kolva::desktop {
namespace {

const char* const kSession = "/org/freedesktop/login1/session/_31";

// Plays the login service and the portal at once: it is registered at both paths and tells the
// calls apart by their member and arguments.
class FakeDesktop : public QDBusVirtualObject {
 public:
  QString introspect(const QString&) const override { return {}; }

  bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
    if (message.member() == "GetSession") {
      return bus.send(message.createReply(QVariant::fromValue(QDBusObjectPath(kSession))));
    }
    // Anything but `GetSession` is taken for the portal's `Read`, whose second argument is the
    // key.
    const QString key = message.arguments().value(1).toString();
    if (key == "contrast") {  // too old to know it
      return bus.send(message.createErrorReply(QDBusError::InvalidArgs, "no such setting"));
    }
    // The bool and the number 1 cover both forms in which a setting can be on.
    const QDBusVariant on(key == "high-contrast" ? QVariant(true) : QVariant(1U));
    // Wrapped twice, so that the reader has to unwrap in a loop.
    return bus.send(
        message.createReply(QVariant::fromValue(QDBusVariant(QVariant::fromValue(on)))));
  }
};

class DesktopBus : public testing::Test {
 protected:
  DesktopBus() {
    // The daemon prints its address once it can be reached, so reading that line also waits for
    // the start.
    daemon.start("dbus-daemon", {"--session", "--nofork", "--print-address"});
    EXPECT_TRUE(daemon.waitForReadyRead(60000));
    const QByteArray address = daemon.readLine().trimmed();
    // Both variables must be set before the tested code first asks Qt for a bus, since Qt reads
    // them when it connects. One daemon serves as session and system bus.
    qputenv("DBUS_SESSION_BUS_ADDRESS", address);
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", address);
    // A connection with its own name, so the fake desktop is another peer on the bus than the code
    // under test.
    bus = QDBusConnection::connectToBus(address, "desktop");
    for (const char* service : {"org.freedesktop.login1", "org.freedesktop.portal.Desktop"}) {
      EXPECT_TRUE(bus.registerService(service));
    }
    for (const char* path : {"/org/freedesktop/login1", "/org/freedesktop/portal/desktop"}) {
      EXPECT_TRUE(bus.registerVirtualObject(path, &desktop));
    }
  }
  ~DesktopBus() override {
    daemon.kill();
    daemon.waitForFinished();
  }

  template <typename Done>
  static bool waitFor(Done done) {
    const QDeadlineTimer end(60000);
    while (!done() && !end.hasExpired()) {
      // Runs events for 10 ms at most before `done` is asked again. The fake desktop answers in
      // here too, as it lives on the same thread.
      QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    }
    return done();
  }

  // `QCoreApplication` keeps references to these, so they are declared before it and outlive it.
  int argc = 1;
  char name[5] = "test";
  char* argv[2] = {name, nullptr};
  QCoreApplication application{argc, argv};
  QProcess daemon;
  FakeDesktop desktop;
  // A placeholder, as the type has no default constructor; the fixture's constructor replaces it.
  QDBusConnection bus{""};
};

// Qt keeps its connections for the whole process, so one test has to do.
TEST_F(DesktopBus, TellsOfADarkLookThatComesLateAndOfTheSession) {
  int changes = 0;
  // The portal runs on this thread and can't answer before the first question is given up.
  const Appearance appearance([&] { ++changes; });
  // The blocking question has run out by now, and its late repeat is not answered before events
  // run.
  EXPECT_FALSE(appearance.isDark());
  EXPECT_TRUE(waitFor([&] { return appearance.isDark() && appearance.hasMoreContrast(); }));
  // One change for dark and one for "high-contrast". The refused "contrast" adds none.
  EXPECT_EQ(changes, 2);

  std::vector<SystemEvent> events;
  const SystemEvents following([&](SystemEvent event) { events.push_back(event); });
  const auto tell = [&](bool isActive) {
    QDBusMessage signal = QDBusMessage::createSignal(kSession, "org.freedesktop.DBus.Properties",
                                                     "PropertiesChanged");
    // The signal carries the interface, the changed properties and the list of invalidated ones,
    // which is empty here.
    signal << "org.freedesktop.login1.Session" << QVariantMap{{"Active", isActive}}
           << QStringList();
    bus.send(signal);
  };
  // The first ones may come before anybody listens.
  EXPECT_TRUE(waitFor([&] {
    // Sent again on each turn until one is heard, so several may still be under way afterwards.
    tell(false);
    return !events.empty();
  }));
  EXPECT_EQ(events.front(), SystemEvent::switchedOut);
  EXPECT_TRUE(waitFor([&] {
    tell(true);
    // Looks at the last event, since leftover signals from the loop above can come in first.
    return events.back() == SystemEvent::switchedIn;
  }));
}

}  // namespace
}  // namespace kolva::desktop
