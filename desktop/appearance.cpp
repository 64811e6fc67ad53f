#include "desktop/appearance.h"

#include <QtCore/QObject>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusPendingCallWatcher>
#include <QtDBus/QDBusPendingReply>
#include <QtDBus/QDBusVariant>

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
    if (answer.type() == QDBusMessage::ReplyMessage && !answer.arguments().isEmpty()) {
      isDark_ = saysDark(answer.arguments().first());
    }
  }

  bool isDark() const { return isDark_; }

 private Q_SLOTS:
  void settingChanged(const QString& space, const QString& key, const QDBusVariant& value) {
    if (space != kNamespace || key != kKey) return;
    const bool dark = saysDark(value.variant());
    if (dark == std::exchange(isDark_, dark)) return;
    if (changed_) changed_();
  }

 private:
  const std::function<void()> changed_;
  bool isDark_ = false;
};

Appearance::Appearance(std::function<void()> changed)
    : watcher_(std::make_unique<Watcher>(std::move(changed))) {}

Appearance::~Appearance() = default;

bool Appearance::isDark() const { return watcher_->isDark(); }

}  // namespace kolva::desktop

#include "appearance.moc"
