#include "desktop/appearance.h"

#include <QtCore/QObject>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusPendingCallWatcher>
#include <QtDBus/QDBusVariant>
#include <utility>

namespace kolva::desktop {
namespace {

const char* const kService = "org.freedesktop.portal.Desktop";
const char* const kPath = "/org/freedesktop/portal/desktop";
const char* const kInterface = "org.freedesktop.portal.Settings";
const char* const kNamespace = "org.freedesktop.appearance";
const char* const kKey = "color-scheme";
constexpr int kAskLimit = 300;  // milliseconds; a portal that hangs must not hold up the start

bool saysDark(QVariant value) {
  // The portal wraps its answers once or twice.
  while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
  return value.toUInt() == 1;
}

bool saysDark(const QDBusMessage& answer) { return saysDark(answer.arguments().value(0)); }

}  // namespace

class Appearance::Watcher : public QObject {
  Q_OBJECT

 public:
  explicit Watcher(std::function<void()> changed) : changed_(std::move(changed)) {
    // Without it the signal's argument is unknown and the connection refused.
    QMetaType::fromType<QDBusVariant>().id();
    QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected()) return;
    bus.connect(kService, kPath, kInterface, "SettingChanged", this,
                SLOT(settingChanged(QString, QString, QDBusVariant)));
    QDBusMessage ask = QDBusMessage::createMethodCall(kService, kPath, kInterface, "Read");
    ask << QString(kNamespace) << QString(kKey);
    const QDBusMessage answer = bus.call(ask, QDBus::Block, kAskLimit);
    if (answer.type() == QDBusMessage::ReplyMessage) {
      isDark_ = saysDark(answer);
      return;
    }
    // When the person has just logged in, the portal may still be starting.
    auto* late = new QDBusPendingCallWatcher(bus.asyncCall(ask), this);
    connect(late, &QDBusPendingCallWatcher::finished, this, [this, late] {
      if (!late->isError()) setDark(saysDark(late->reply()));
      late->deleteLater();
    });
  }

  bool isDark() const { return isDark_; }

 private Q_SLOTS:
  void settingChanged(const QString& space, const QString& key, const QDBusVariant& value) {
    if (space == kNamespace && key == kKey) setDark(saysDark(value.variant()));
  }

 private:
  void setDark(bool dark) {
    if (dark != std::exchange(isDark_, dark) && changed_) changed_();
  }

  const std::function<void()> changed_;
  bool isDark_ = false;
};

Appearance::Appearance(std::function<void()> changed)
    : watcher_(std::make_unique<Watcher>(std::move(changed))) {}

Appearance::~Appearance() = default;

bool Appearance::isDark() const { return watcher_->isDark(); }

}  // namespace kolva::desktop

#include "appearance.moc"
