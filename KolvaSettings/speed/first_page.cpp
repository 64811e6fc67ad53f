// Loaded into the settings application by `settings_speed`: tells when the first page is
// drawn and how much memory that took, and ends the program.

#include <unistd.h>

#include <QtCore/QCoreApplication>
#include <QtCore/QEvent>
#include <QtCore/QTimer>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

namespace {

// Since the time that the starter noted.
double milliseconds() {
  const char* started = std::getenv("KOLVA_STARTED");  // nanoseconds of the steady clock
  const std::chrono::nanoseconds since(started ? std::atoll(started) : 0);
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration<double, std::milli>(now - since).count();
}

double megabytes(const char* name) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(name)) return std::stod(line.substr(line.find(':') + 1)) / 1024;
  }
  return 0;
}

class FirstPage : public QObject {
 public:
  bool eventFilter(QObject* object, QEvent* event) override {
    if (event->type() == QEvent::Paint && object->parent() &&
        object->parent()->inherits("kolva::settings::Page")) {
      QTimer::singleShot(0, [] {
        std::printf("%f %f %f %f\n", milliseconds(), 1e3 * std::clock() / CLOCKS_PER_SEC,
                    megabytes("VmRSS"), megabytes("RssAnon"));
        std::fflush(stdout);
        _exit(0);
      });
    }
    return false;
  }
};

void watch() {
  qunsetenv("LD_PRELOAD");  // not for the programs that this one starts
  qApp->installEventFilter(new FirstPage);
}
Q_COREAPP_STARTUP_FUNCTION(watch)

}  // namespace
