/*
 * Reads the desktop's look from the settings portal on the session bus and follows its changes.
 * The constructor first subscribes to the change signal, then asks for the contrast settings
 * without waiting, and last asks for the dark setting with a short wait. Late answers and signals
 * both end in `set()`, which stores the flag and reports a real change. They arrive through the Qt
 * event loop, so it has to run.
 */
#include "desktop/appearance.h"

#include <QtCore/QObject>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusPendingCallWatcher>
#include <QtDBus/QDBusVariant>
#include <algorithm>
#include <array>
#include <utility>

namespace kolva::desktop {
namespace {

const char* const kService = "org.freedesktop.portal.Desktop";
const char* const kPath = "/org/freedesktop/portal/desktop";
const char* const kInterface = "org.freedesktop.portal.Settings";
constexpr int kAskLimit = 300;  // milliseconds; a portal that hangs must not hold up the start

struct Setting {
  const char* space;
  const char* key;
};
constexpr Setting kDark{"org.freedesktop.appearance", "color-scheme"};
// Older desktops know only the second.
constexpr std::array kContrast{Setting{"org.freedesktop.appearance", "contrast"},
                               Setting{"org.gnome.desktop.a11y.interface", "high-contrast"}};

// Dark and more contrast are both 1, or true.
bool isOn(QVariant value) {
  // The portal wraps its answers once or twice.
  while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
  // A bool true converts to 1. Other numbers, such as 2, and values that are no number count as
  // off.
  return value.toUInt() == 1;
}

// `value(0)` yields an invalid value for an answer without arguments, which then counts as off.
bool isOn(const QDBusMessage& answer) { return isOn(answer.arguments().value(0)); }

QDBusMessage question(const Setting& setting) {
  QDBusMessage ask = QDBusMessage::createMethodCall(kService, kPath, kInterface, "Read");
  ask << QString(setting.space) << QString(setting.key);
  return ask;
}

}  // namespace

class Appearance::Watcher : public QObject {
  Q_OBJECT

 public:
  explicit Watcher(std::function<void()> changed) : changed_(std::move(changed)) {
    // Without it the signal's argument is unknown and the connection refused.
    QMetaType::fromType<QDBusVariant>().id();
    QDBusConnection bus = QDBusConnection::sessionBus();
    // Without a bus all flags stay false and `changed_` never runs.
    if (!bus.isConnected()) return;
    // Subscribed before the questions go out, so a change made between an answer and the
    // subscription can't be missed.
    bus.connect(kService, kPath, kInterface, "SettingChanged", this,
                SLOT(settingChanged(QString, QString, QDBusVariant)));
    // Sent before the blocking call below, so the portal can work on them during that wait.
    for (size_t i = 0; i < kContrast.size(); i++) {
      askLater(kContrast[i], &contrast_[i]);
    }
    const QDBusMessage answer = bus.call(question(kDark), QDBus::Block, kAskLimit);
    if (answer.type() == QDBusMessage::ReplyMessage) {
      // Stored directly and not through `set()`: the first look is no change, and the owner is
      // still being built.
      isDark_ = isOn(answer);
    } else {
      // When the person has just logged in, the portal may still be starting.
      askLater(kDark, &isDark_);
    }
  }

  bool isDark() const { return isDark_; }
  // Either setting is enough, since a desktop may know just one of them.
  bool hasMoreContrast() const { return std::ranges::count(contrast_, true) > 0; }

 private Q_SLOTS:
  void settingChanged(const QString& space, const QString& key, const QDBusVariant& value) {
    const auto is = [&](const Setting& s) { return space == s.space && key == s.key; };
    if (is(kDark)) set(&isDark_, isOn(value.variant()));
    for (size_t i = 0; i < kContrast.size(); i++) {
      if (is(kContrast[i])) set(&contrast_[i], isOn(value.variant()));
    }
  }

 private:
  void askLater(const Setting& setting, bool* flag) {
    // A child of this object, so an answer still outstanding is given up when the watcher goes.
    // `flag` points into this object and can't outlive it either.
    auto* late = new QDBusPendingCallWatcher(
        QDBusConnection::sessionBus().asyncCall(question(setting)), this);
    connect(late, &QDBusPendingCallWatcher::finished, this, [this, late, flag] {
      // An error leaves the flag as it was, as with a setting the desktop does not know.
      if (!late->isError()) set(flag, isOn(late->reply()));
      // Deleted later, because it is still sending the signal that runs this code.
      late->deleteLater();
    });
  }
  void set(bool* flag, bool on) {
    // The new value is in place before `changed_` runs, so a callback that asks `isDark()` gets
    // the new answer. A repeated value is not reported.
    if (on != std::exchange(*flag, on) && changed_) changed_();
  }

  const std::function<void()> changed_;
  bool isDark_ = false;
  std::array<bool, kContrast.size()> contrast_{};
};

Appearance::Appearance(std::function<void()> changed)
    : watcher_(std::make_unique<Watcher>(std::move(changed))) {}

Appearance::~Appearance() = default;

bool Appearance::isDark() const { return watcher_->isDark(); }
bool Appearance::hasMoreContrast() const { return watcher_->hasMoreContrast(); }

}  // namespace kolva::desktop

#include "appearance.moc"
