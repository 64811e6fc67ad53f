#pragma once

// One window at a time: a second start raises the first one. Main thread only.

#include <QtCore/QObject>
#include <functional>
#include <string>

namespace kolva::settings {

class SingleWindow : public QObject {
  Q_OBJECT
  Q_CLASSINFO("D-Bus Interface", "org.kolva.Settings")

 public:
  // `name` on the session's bus. Without a bus, or a name, every start has its window.
  SingleWindow(const std::string& name, std::function<void()> raise);

  // The window belongs to another process, which was asked to raise it.
  bool isElsewhere() const { return isElsewhere_; }

 public Q_SLOTS:
  Q_SCRIPTABLE void Raise() { raise_(); }

 private:
  const std::function<void()> raise_;
  bool isElsewhere_ = false;
};

}  // namespace kolva::settings
