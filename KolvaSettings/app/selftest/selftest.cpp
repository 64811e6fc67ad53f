/*
 * Runs the application's self-test inside an event loop of its own and turns the outcome into one
 * printed line and an exit status. start() prepares the environment and a temporary home, then
 * runAndExit() awaits run() and ends the loop. run() loads the fake backend, walks the pages in
 * two languages, and then checks the shuangpin keyboard, a window with no server, the socket path
 * and the save before quitting. The first failure ends the run, and its text travels up as a
 * Failure. The checks are coroutines on the main thread, so painting and saving go on while they
 * wait.
 */
#include "KolvaSettings/app/selftest/selftest.h"

#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "KolvaSettings/app/app_delegate.h"
#include "KolvaSettings/app/selftest/page_pictures.h"
#include "KolvaSettings/logic/channel/socket_backend.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/window/settings_window.h"
#include "desktop/event_loop.h"
#include "formats/info_plist.h"

namespace kolva::settings::SelfTest {
namespace {

using Arguments = std::vector<std::string>;
using LoadState = ConfigModel::LoadState;
using Problem = Drawing::Problem;

constexpr QSize windowSize(900, 620);
// No socket can be there, so connecting fails and the window takes its "not running" state.
constexpr const char* nobodysSocket = "/nonexistent/kolva-selftest/kolva-none.sock";

std::unique_ptr<SettingsWindow> show(const AppContext& context) {
  auto window = std::make_unique<SettingsWindow>(context.parts());
  window->resize(windowSize);
  window->show();
  return window;
}

std::string describe(const ConfigModel& model) {
  switch (model.loadState()) {
    case LoadState::notLoaded:
      return "notLoaded";
    case LoadState::loading:
      return "loading";
    case LoadState::ready:
      return "ready";
    case LoadState::failed:
      // Reads the error without a check: a failed load must have set one.
      return "failed (" + ErrorMessages::text(*model.loadError(), UIStrings()) + ")";
  }
  return "";
}

// Selects each page of the sidebar and stops at the first that is not drawn properly. `seen` is
// new for each call, so a page must differ from the earlier pages in the same language, but may
// look the same in another language.
Task<Failure> walkPages(AppContext* context, SettingsWindow* window, std::string language,
                        Arguments arguments) {
  const auto seen = std::make_shared<Pictures>();
  for (const PageInfo& page : PageRegistry::sidebar()) {
    const std::string id = page.id;
    if (!context->parts().router->select(page.page)) co_return "cannot select " + id;
    auto drawing = draw(window, seen, id);
    const Drawing drawn = co_await drawing;
    const std::string where = id + " (" + language + ")";
    switch (drawn.problem) {
      case Problem::none:
        keep(drawn.picture, arguments, language + "-" + id);
        break;
      case Problem::noPane:
        co_return id + ": the detail pane of the window was not found";
      case Problem::noBitmap:
        co_return "no bitmap for " + id;
      case Problem::blank:
        co_return where + ": " + drawn.detail;
      case Problem::repeated:
        co_return where + " drew the same pixels as " + drawn.detail;
    }
  }
  co_return Failure();
}

// The outcome of checkShuangpin(). With neither field set, the page has no such picture and there
// was nothing to check.
struct KeyboardCheck {
  bool isThere = false;  // the page has a picture of the keyboard
  Failure failure;
};

// The picture of the keyboard comes with shuangpin.
Task<KeyboardCheck> checkShuangpin(AppContext* context, SettingsWindow* window) {
  const char* const style = "engine.input_style";
  ConfigModel& model = *context->parts().model;
  if (!context->parts().router->select(SettingsPage::general)) {
    co_return KeyboardCheck{true, "cannot select the General page"};
  }
  const std::string before = model.string(style);
  // Both drawings share this, so the page with shuangpin must differ from the page with "full"; if
  // the setting changed nothing, the second drawing would be `repeated`.
  const auto seen = std::make_shared<Pictures>();
  model.set(style, "full");
  auto drawingWithout = draw(window, seen, "full");
  const Drawing without = co_await drawingWithout;
  if (!without) co_return KeyboardCheck{true, "general: not drawn"};
  // Looked up after the first drawing, when the General page has been built. A page without the
  // widget is no failure: the setting is put back and `isThere` stays false.
  const auto* keyboard = window->findChild<QWidget*>("shuangpin-keyboard");
  if (!keyboard) {
    model.set(style, before);
    co_return KeyboardCheck{};
  }
  model.set(style, "shuangpin");
  auto drawingWith = draw(window, seen, "shuangpin");
  const Drawing with = co_await drawingWith;
  // A changed picture is not enough, as something else on the page could have changed; the
  // keyboard itself must be visible too.
  const bool isDrawn = with && keyboard->isVisible();
  model.set(style, before);
  if (isDrawn) co_return KeyboardCheck{true, {}};
  co_return KeyboardCheck{true, "general with shuangpin: not drawn, or drawn without the keyboard"};
}

// The pages that must work without the input method.
std::vector<PageInfo> independentPages() {
  std::vector<PageInfo> pages;
  for (const SettingsPage page : {SettingsPage::guide, SettingsPage::about}) {
    if (PageRegistry::info(page).isShown) pages.push_back(PageRegistry::info(page));
  }
  return pages;
}

// Expects `seen` to hold the "not running" pane already. A page that shows that pane instead of
// its own content is then found as `repeated`.
Task<Failure> checkWithoutInputMethod(AppContext* context, SettingsWindow* window,
                                      std::shared_ptr<Pictures> seen, Arguments arguments) {
  for (const PageInfo& page : independentPages()) {
    const std::string where = std::string(page.id) + " while not running";
    if (!context->parts().router->select(page.page)) co_return "cannot select " + where;
    auto drawing = draw(window, seen, page.id);
    const Drawing drawn = co_await drawing;
    switch (drawn.problem) {
      case Problem::none:
        keep(drawn.picture, arguments, std::string("not-running-") + page.id);
        break;
      case Problem::noPane:
        co_return where + ": no detail pane";
      case Problem::noBitmap:
        co_return "no bitmap for " + where;
      case Problem::blank:
        co_return where + ": " + drawn.detail;
      case Problem::repeated:
        co_return where + " drew the 'not running' pane or the page before";
    }
  }
  co_return Failure();
}

// Builds a second context and window that use the real socket backend with nobody at the other
// end. The load must fail as serverUnavailable, edits must be refused, and the pane must still
// draw something.
Task<Failure> checkNotRunning(Arguments arguments) {
  Arguments others = arguments;
  // With this option left in, the new context would not take the way to the socket that is tested
  // here.
  std::erase(others, "--selftest");
  others.insert(others.end(), {"--control-socket", nobodysSocket});
  const auto context = std::make_unique<AppContext>(others);
  const PageParts& parts = context->parts();
  // Makes sure that the real backend is in use, as the checks below would prove nothing on the
  // fake one.
  if (context->fake() || !dynamic_cast<SocketBackend*>(parts.model->backend().get())) {
    co_return "without --selftest the app does not use the control socket";
  }
  auto loading = parts.model->load();
  co_await loading;
  // The state is tested first, since loadError() is read only after a failed load.
  if (parts.model->loadState() != LoadState::failed ||
      parts.model->loadError()->kind != SettingsError::Kind::serverUnavailable) {
    co_return "with nobody on the socket the window is " + describe(*parts.model) +
        ", not 'not running'";
  }
  if (parts.model->set("theme", "moon_dark")) {
    co_return "a window that is not loaded took an edit";
  }
  parts.router->select(SettingsPage::general);  // a new user would see the guide
  // Declared after `context`, whose parts it uses, and so destroyed before it.
  const auto window = show(*context);
  const auto seen = std::make_shared<Pictures>();
  auto drawing = draw(window.get(), seen, "not running");
  const Drawing drawn = co_await drawing;
  // Without a pane there is no picture to keep. Other bad drawings are kept before the failure is
  // reported, so that a blank one can be looked at.
  if (drawn.problem == Problem::noPane) co_return "not running: no detail pane";
  keep(drawn.picture, arguments, "not-running");
  if (!drawn) {
    co_return "the 'not running' pane: " +
        (drawn.problem == Problem::noBitmap ? "no bitmap" : drawn.detail);
  }
  auto checking = checkWithoutInputMethod(context.get(), window.get(), seen, arguments);
  co_return co_await checking;
}

std::string joined(const std::vector<std::string>& parts) {
  std::string text;
  for (const std::string& part : parts) text += (text.empty() ? "" : ", ") + part;
  return text;
}

void say(std::FILE* to, const std::string& line) {
  std::fputs((line + "\n").c_str(), to);
  std::fflush(to);
}

// The outermost coroutine: nobody takes a result from it, so it reports the outcome itself. The
// status is 1 after a failure, otherwise 0, and start() gets it back from exec().
Task<void> runAndExit(Arguments arguments) {
  auto running = run(std::move(arguments));
  const Result result = co_await running;
  if (result.failure) {
    say(stderr, "selftest FAILED: " + *result.failure);
  } else {
    say(stdout, "selftest ok: " + result.checked);
  }
  QCoreApplication::exit(result.failure ? 1 : 0);
}

// A home that goes away, so that nothing of the user's is touched.
class ScratchHome {
 public:
  ScratchHome() {
    std::string name = std::filesystem::temp_directory_path() / "kolva-selftest-XXXXXX";
    // mkdtemp() writes the real name over the X's in place. If it fails, `path_` stays empty, the
    // object is false and the variables are left as they were.
    if (!::mkdtemp(name.data())) return;
    path_ = name;
    for (const char* variable : {"KOLVA_HOME", "XDG_CONFIG_HOME"}) {
      ::setenv(variable, path_.c_str(), 1);
    }
  }
  ~ScratchHome() {
    std::error_code ignored;
    // An empty path means that no folder was made, so nothing is removed. Errors are ignored, as a
    // destructor must not throw.
    if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
  }
  // A copy would remove the folder while the other object still uses it.
  ScratchHome(const ScratchHome&) = delete;
  ScratchHome& operator=(const ScratchHome&) = delete;

  explicit operator bool() const { return !path_.empty(); }

 private:
  std::string path_;
};

}  // namespace

// Compares two ways to the socket path: the one worked out here from the channel in Info.plist,
// and the one that the app's backend uses when launched without options. If they differ, the app
// would talk to another socket than the channel names.
Failure checkChannelWiring() {
  const std::string key = ControlChannelConfig::infoKey;
  const AppContext context({});
  const mivora::InfoPlist& info = context.info();
  const auto channel = info.find(key);
  if (channel == info.end()) return "the bundle's Info.plist has no " + key;
  const std::string expected = mivora::control_socket_path(channel->second);
  if (expected.empty()) {
    return "the Info.plist channel " + JSONValue(channel->second).serialized() +
           " gives no socket path";
  }
  const auto* backend = dynamic_cast<SocketBackend*>(context.parts().model->backend().get());
  if (!backend) return "launched without options the app does not use the control socket";
  const auto& path = backend->socketPath();
  if (!path) return "launched without options the app has no socket path";
  if (*path != expected) {
    return "launched without options the app uses " + *path + ", not " + expected;
  }
  return {};
}

// Needs a loaded model on the fake backend. First it quits with nothing to save, which must be
// allowed at once, then with an unsaved edit, which must wait until the backend has the edit.
Task<Failure> checkQuit(AppDelegate* delegate, double limit) {
  ConfigModel& model = *delegate->context().parts().model;
  // Shared with the callback, which stays in the delegate after this coroutine has ended and must
  // not refer to its locals.
  const auto isAllowed = std::make_shared<bool>(false);
  delegate->replyToTerminate = [isAllowed](bool) { *isAllowed = true; };
  // Saves what earlier checks have edited; otherwise the first quit would rightly have to wait.
  auto flushing = model.flush();
  co_await flushing;
  // An immediate quit is told by the return value alone, so the callback must not have been
  // called.
  if (delegate->shouldTerminate() != AppDelegate::Termination::now || *isAllowed) {
    co_return "quitting with nothing to save did not quit at once";
  }
  // Takes the theme that is not set, so that the edit is a real change: "moon_dark" becomes
  // "moon_light", and anything else becomes "moon_dark".
  const std::string theme = model.string("theme") == "moon_dark" ? "moon_light" : "moon_dark";
  if (!model.set("theme", theme) || !model.hasUnsavedChanges()) {
    co_return "the quit edit was refused";
  }
  if (delegate->shouldTerminate() != AppDelegate::Termination::later) {
    co_return "quitting with an unsaved edit did not wait for the save";
  }
  const auto deadline = std::chrono::steady_clock::now() + milliseconds(limit);
  while (!*isAllowed) {
    if (std::chrono::steady_clock::now() >= deadline) {
      co_return "the quit was never allowed after the save";
    }
    // Gives the event loop a turn, without which the save could not finish.
    auto turn = pause(0.005);
    co_await turn;
  }
  const FakeBackend* fake = delegate->context().fake();
  if (!fake) co_return "the selftest does not run on the fake backend";
  // Reads what reached the backend. The model shows the new theme as soon as it is edited, so
  // asking it would not prove a save.
  const JSONValue* saved = fake->config.member("theme");
  if (saved && *saved == JSONValue(theme) && !model.hasUnsavedChanges() && !model.isSaving()) {
    co_return Failure();
  }
  co_return "the quit was allowed before the edit was saved";
}

// The checks share one delegate and one window, and each builds on the state that the one before
// left behind. `delegate` is declared first and so outlives the window and the tasks that point
// into its context.
Task<Result> run(Arguments arguments) {
  const auto delegate = std::make_unique<AppDelegate>(arguments);
  AppContext& context = delegate->context();
  const PageParts& parts = context.parts();
  if (parts.text->languages().empty()) {
    co_return Result{"no strings files in " + parts.text->directory(), ""};
  }
  auto loading = parts.model->load();
  co_await loading;
  if (parts.model->loadState() != LoadState::ready) {
    co_return Result{"the fake backend did not load", ""};
  }
  const auto window = show(context);
  for (const std::string language : {"zh-CN", "en-US"}) {
    parts.model->set("ui.language", language);
    // Tested right after the edit with no wait between, so the strings must follow the setting
    // within set() itself.
    if (parts.text->strings().language() != language) {
      co_return Result{"language " + language + " was not followed from ui.language", ""};
    }
    auto walking = walkPages(&context, window.get(), language, arguments);
    const Failure walked = co_await walking;
    if (walked) co_return Result{walked, ""};
  }
  std::vector<std::string> checked = {std::to_string(PageRegistry::sidebar().size()) + " pages"};

  auto shuangpin = checkShuangpin(&context, window.get());
  const KeyboardCheck keyboard = co_await shuangpin;
  if (keyboard.failure) co_return Result{keyboard.failure, ""};
  if (keyboard.isThere) checked.push_back("the shuangpin keyboard");

  auto withoutServer = checkNotRunning(arguments);
  const Failure notRunning = co_await withoutServer;
  if (notRunning) co_return Result{notRunning, ""};
  std::string independent;
  for (const PageInfo& page : independentPages()) {
    independent += independent.empty() ? "the " : " and ";
    independent += page.page == SettingsPage::about ? "About" : page.id;
  }
  checked.push_back("the not-running pane (and " + independent + " without the input method)");

  if (const Failure wiring = checkChannelWiring()) co_return Result{wiring, ""};
  checked.push_back("the Info.plist channel");

  // Comes last, since it leaves the theme changed and the delegate asked to quit.
  auto quitting = checkQuit(delegate.get());
  const Failure quit = co_await quitting;
  if (quit) co_return Result{quit, ""};
  checked.push_back("quit saved the pending edit");
  co_return Result{{}, joined(checked)};
}

int start(int argc, char** argv) {
  // Made before anything can read the variables it sets, and destroyed last, when the application
  // no longer uses the folder.
  const ScratchHome home;
  if (!home) {
    say(stderr, "selftest FAILED: no temporary folder");
    return 1;
  }
  // No screen, no bus, no input method: none of them is missed.
  ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
  ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  // Like the two variables above, these must be settled before QApplication is constructed,
  // because Qt picks its platform and input plugins then.
  for (const char* variable : {"QT_IM_MODULE", "IBUS_ADDRESS"}) ::unsetenv(variable);
  QApplication application(argc, argv);
  // The windows of the checks come and go. Without this, closing the last one could end the loop
  // with status 0 before the outcome is known.
  QApplication::setQuitOnLastWindowClosed(false);
  desktop::serveMainQueue();
  look::apply(application, false);
  // Read after QApplication has taken its own options out of argc and argv, so that just the app's
  // are left.
  const Arguments arguments(argv + 1, argv + argc);
  // Starts from within the event loop, as an exit() called before exec() would have no effect. The
  // reference holds because `arguments` lives until exec() returns.
  QTimer::singleShot(0, [&arguments] { runAndExit(arguments); });
  return QApplication::exec();
}

}  // namespace kolva::settings::SelfTest
