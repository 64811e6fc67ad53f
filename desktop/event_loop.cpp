/*
 * Ties two files that become readable to the Qt event loop: the main queue's wake file and one
 * that signals write to. In both cases the work itself runs on the loop. The Qt application has to
 * exist before either function is called, as it owns the notifiers.
 */
#include "desktop/event_loop.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QtCore/QCoreApplication>
#include <QtCore/QSocketNotifier>
#include <csignal>
#include <cstdint>

#include "platform/main_queue.h"

namespace kolva::desktop {
namespace {

int endRequest = -1;  // an event file that the signal handler may write

// Runs inside a signal handler, where little is allowed; `write` is, while the end itself is left
// to the event loop.
void askToEnd(int) {
  // An event file takes exactly eight bytes, which are added to its counter.
  const uint64_t one = 1;
  [[maybe_unused]] const ssize_t written = ::write(endRequest, &one, sizeof one);
}

void whenReadable(int file, std::function<void()> run) {
  QCoreApplication* application = QCoreApplication::instance();
  auto* notifier = new QSocketNotifier(file, QSocketNotifier::Read, application);
  QObject::connect(notifier, &QSocketNotifier::activated, application,
                   [run = std::move(run)] { run(); });
}

}  // namespace

void serveMainQueue() {
  platform::MainQueue& queue = platform::main_queue();
  whenReadable(queue.wake_fd(), [&queue] { queue.drain(); });
}

void onEndRequest(std::function<void()> end) {
  // Made before the handlers are installed, so that they find a valid file.
  endRequest = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  whenReadable(endRequest, [end = std::move(end)] {
    // One signal is one request, also when the end takes its time.
    uint64_t requests = 0;
    // Reading empties the counter: two signals before it give a 2 and one call of `end`. Left
    // unread, the file would stay readable and wake the loop again.
    if (::read(endRequest, &requests, sizeof requests) > 0) end();
  });
  for (const int signal : {SIGTERM, SIGINT}) std::signal(signal, askToEnd);
}

}  // namespace kolva::desktop
