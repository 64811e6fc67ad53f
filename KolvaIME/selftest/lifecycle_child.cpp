/*
 * Runs the application on a bus that stands in for the desktop, and drives it from the callback
 * that follows the launch: first the menu, then typing in two sessions. It ends itself with
 * SIGTERM while the second session is still composing. Results go to stdout as fixed lines that
 * the parent process searches for, so their wording must change on both sides together.
 */
#include <QtCore/QDeadlineTimer>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <csignal>
#include <cstdio>
#include <set>
#include <utility>
#include <vector>

#include "KolvaIME/delegate/run_application.h"
#include "KolvaIME/headless/doubles.h"
#include "KolvaIME/selftest/reporter.h"
#include "KolvaIME/selftest/selftest.h"
#include "KolvaIME/selftest/selftest_lifecycle.h"
#include "KolvaIME/values/engine_values.h"

namespace kolva {
namespace {

void say(const char* what) {
  std::printf("lifecycle-child: %s\n", what);
  // Output to a pipe is buffered in blocks, and a line still in the buffer would be lost if a
  // signal ended the process.
  std::fflush(stdout);
}

// In place of the desktop: one text field, and a panel that shows our menu.
class RecordingBus : public InputBus {
 public:
  // focusField and choose call through these events, so start must have come before them.
  void start(InputBusEvents events) override { events_ = std::move(events); }
  void stop() override { say("menu bar item removed"); }
  bool isSelected() const override { return true; }
  void setMenu(const BusMenu& menu) override { face_ = menu.face; }
  void showLookupTable(const LookupTable&) override {}
  void hideLookupTable() override {}
  ModifierFlags modifiers() const override { return ModifierFlags::none; }

  void focusField() { events_.focusIn("field", client_); }

  // The face that the menu has after the choice.
  std::string choose(MenuCommand command) {
    // Read before the choice, since setMenu may run during the call itself.
    const std::string before = face_;
    events_.menuChosen(static_cast<int64_t>(command));
    return faceAfter(before);
  }
  // Runs the event loop in turns of up to 50 ms so that setMenu can be reached. After 5 seconds it
  // returns the old face, which makes the caller's comparison fail.
  std::string faceAfter(const std::string& before) const {
    const QDeadlineTimer patience(5000);
    while (face_ == before && !patience.hasExpired()) {
      QApplication::processEvents(QEventLoop::AllEvents, 50);
    }
    return face_;
  }

 private:
  InputBusEvents events_;
  std::string face_;
  const std::shared_ptr<TextClient> client_ = std::make_shared<FieldClient>();
};

bool menuFollows(AppEnvironment& environment, RecordingBus& bus) {
  const auto adapter = environment.makeAdapter();
  const bool isFollowed = environment.statusMayHaveChanged && adapter->imeStatusDidChange;
  adapter->close();
  environment.forget(adapter.get());

  bus.focusField();
  const std::string first = bus.faceAfter("");
  const bool isChinese = first == "中";
  const std::string second = bus.choose(isChinese ? MenuCommand::english : MenuCommand::chinese);
  const std::string third = bus.choose(isChinese ? MenuCommand::chinese : MenuCommand::english);
  // Starting from 中, the choices give 英 and then 中 again. A choice without effect leaves first and
  // second equal, and the set then has one member instead of two.
  return isFollowed && std::set{first, second} == std::set<std::string>{"中", "英"} &&
         third == first;
}

}  // namespace

int SelfTestLifecycle::runChild(const ProductIdentity& given,
                                const std::optional<std::string>& dataDirectory, int argc,
                                char** argv) {
  // The running input method keeps its control channel.
  ProductIdentity identity = given;
  identity.controlChannel.reset();
  RecordingBus bus;
  std::vector<std::shared_ptr<BridgeSession>> sessions;  // open until the end

  const auto live = [&](AppEnvironment& environment) {
    for (int i = 0; i < 2; i++) sessions.push_back(environment.host().makeSession());
    if (!sessions[0] || !sessions[1]) {
      say("no session");
      return QApplication::exit(3);
    }
    if (menuFollows(environment, bus)) say("menu bar follows");

    Reporter reporter;
    SelfTest::typeWord(*sessions[0], reporter);
    sessions[1]->focusIn();
    // Capital letters double as virtual key codes. Nothing commits this word, so the exit meets an
    // open composition.
    for (const char letter : std::string("ZHONG")) {
      sessions[1]->processKey({.virtualKey = static_cast<uint32_t>(letter)});
    }
    say(reporter.failures() == 0 ? "typed and composing" : "typing failed");
    // The delay lets this callback return to the event loop before the signal arrives.
    QTimer::singleShot(300, [] { std::raise(SIGTERM); });
  };
  return runApplication(identity, argc, argv,
                        {.bus = &bus, .dataDirectory = dataDirectory, .launched = live});
}

}  // namespace kolva
