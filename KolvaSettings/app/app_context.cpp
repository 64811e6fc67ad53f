/*
 * Builds the controllers behind the settings pages and wires them to one backend, which is either
 * a fake or a socket to the input method. The constructor goes from the bottom up: Info.plist,
 * backend, model, guide, then the router, which asks the guide for its first page, and the
 * controllers that take these as parts. makeDataParts does the same for packs, models, backup,
 * diagnostics and updates, and reads a null data folder transport as a fake run. Nothing is loaded
 * from the backend here until open is called, and the destructor closes the controllers that need
 * it.
 */
#include "KolvaSettings/app/app_context.h"

#include <unistd.h>

#include <QtCore/QStandardPaths>
#include <algorithm>
#include <ctime>
#include <filesystem>

#include "KolvaSettings/app/input_sources.h"
#include "KolvaSettings/app/pack_https.h"
#include "KolvaSettings/logic/channel/socket_backend.h"
#include "KolvaSettings/logic/diagnostics/facts.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/fakes/fake_scheme_tool.h"
#include "KolvaSettings/logic/fakes/fake_skin_tool.h"
#include "desktop/open.h"
#include "formats/info_plist.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/linux/process_table.h"

namespace kolva::settings {
namespace fs = std::filesystem;

namespace {

// 1 << 20 is 1,048,576 bytes, the limit given to read_file.
constexpr uint64_t largestInfoPlist = 1 << 20;
constexpr double dataFolderTimeout = 15;  // seconds

// The folder "KolvaSettings.app" that this program lies in.
std::string bundleFolder() {
  // Takes off the program's name, "MacOS" and "Contents":
  // "/opt/KolvaSettings.app/Contents/MacOS/KolvaSettings" gives "/opt/KolvaSettings.app". Started
  // from elsewhere, the program gets whatever folder lies three levels up.
  return fs::path(platform::executable_path()).parent_path().parent_path().parent_path();
}

mivora::InfoPlist readInfo(const std::string& bundle) {
  std::string xml;
  platform::read_file(bundle + "/Contents/Info.plist", largestInfoPlist, &xml);
  return mivora::parse_info_plist(xml);
}

// Looks through /proc, where a process is a folder named by its number; entries such as "meminfo"
// don't begin with a digit and are skipped. Whole paths are compared, so a program of the same
// name in another folder does not count.
bool isRunning(const std::string& program) {
  std::vector<platform::DirectoryEntry> processes;
  platform::list_directory("/proc", &processes);
  return std::any_of(processes.begin(), processes.end(), [&](const auto& process) {
    return std::isdigit(static_cast<unsigned char>(process.name[0])) &&
           platform::process_executable_path(process.name) == program;
  });
}

std::shared_ptr<InputMethodStarter> makeStarter(const InputMethodHost& host) {
  // The URL may end with a slash or not: "/opt/KolvaIME.app" and "/opt/KolvaIME.app/" both give
  // "/opt/KolvaIME.app/Contents/".
  const std::string contents = host.url + (host.url.ends_with('/') ? "Contents/" : "/Contents/");
  const std::string program = contents + "MacOS/KolvaIME";
  // Starts the supervisor with the input method's path as its argument. An empty optional means
  // that it started; otherwise the result names the helper that did not. The paths are captured by
  // value, since the starter calls this after makeStarter has returned.
  const auto open = [contents, program](std::string) {
    std::optional<std::string> error;
    if (!desktop::startProgram(contents + "Helpers/kolva-supervisor", {program})) {
      error = "kolva-supervisor";
    }
    return finished_task(error);
  };
  return std::make_shared<InputMethodStarter>(
      host, [program] { return isRunning(program); }, open);
}

// Asks this computer and the programs that run.
Task<DiagnosticsInput> gatherDiagnostics(std::string bundle, mivora::InfoPlist info,
                                         std::optional<InputMethodHost> host,
                                         std::shared_ptr<DataFolderTransport> dataFolder,
                                         std::function<InputSourceState()> inputSource) {
  constexpr double answerTime = 5;  // seconds
  DiagnosticsAnswers answers;
  // The client, like the parameters taken by value, lives in the coroutine's frame and so is still
  // there after each co_await. References to a caller's locals would not be.
  const DataFolderClient client(dataFolder, answerTime);
  auto asking = client.query();
  const auto answer = co_await asking;
  // Without an answer the report is still made, with dataFolder left as it was.
  if (answer) answers.dataFolder = *answer;
  // InputSources keeps its state without a lock, so it is asked here and not in the worker's
  // function below.
  if (inputSource) answers.inputSource = inputSource();
  // The worker gets its own copies of everything it reads. It walks /proc and reads files, which
  // would hold up the window on the main thread; mutable lets it fill in its copy of the answers.
  auto reading = on_worker([bundle, info, host, answers]() mutable {
    if (host) {
      answers.pointer = dataFolderPointer(*host);
      answers.isRunning = isRunning(host->url + "/Contents/MacOS/KolvaIME");
    }
    return diagnosticsInput(DiagnosticsFacts::read(bundle, info, host), answers,
                            std::time(nullptr));
  });
  const DiagnosticsInput input = co_await reading;
  co_return input;
}

}  // namespace

AppContext::AppContext(const std::vector<std::string>& arguments) {
  const auto has = [&](const char* option) {
    return std::find(arguments.begin(), arguments.end(), option) != arguments.end();
  };
  // Either option chooses the fakes for the whole run.
  const bool isFake = has("--fake-backend") || has("--selftest");
  const std::string bundle = bundleFolder();
  info_ = readInfo(bundle);
  const auto value = [&](const char* key) -> std::optional<std::string> {
    const auto found = info_.find(key);
    return found == info_.end() ? std::nullopt : std::optional(found->second);
  };
  identifier_ = value("CFBundleIdentifier").value_or("");
  parts_.version = value("CFBundleShortVersionString").value_or("");

  std::shared_ptr<SettingsBackend> backend;
  std::shared_ptr<DataFolderTransport> dataFolder;  // null without an input method
  // A reference into parts_, so that locating the host below also fills the field that the pages
  // and the diagnostics read. It stays empty in a fake run.
  std::optional<InputMethodHost>& host = parts_.host;
  if (isFake) {
    backend = fake_ = std::make_shared<FakeBackend>();
    parts_.requester = fake_;
    parts_.staging = std::make_shared<StagingArea>(StagingArea::fakeRoot());
    parts_.folder = FixedPhraseFolder::fake();
    parts_.skinTool = std::make_shared<FakeSkinTool>();
    parts_.schemeTool = std::make_shared<FakeSchemeTool>();
  } else {
    // One socket object serves as the model's backend, as the data folder's transport and as the
    // requester, so all three talk to the same path. The staging area is derived from that path
    // too.
    const auto path = ControlChannelConfig::socketPath(arguments, info_);
    const auto socket =
        std::make_shared<SocketBackend>(path, BackendInfo{parts_.version, /*build=*/""});
    backend = socket;
    dataFolder = socket;
    parts_.requester = socket;
    parts_.staging = std::make_shared<StagingArea>(StagingArea::rootForSocketPath(path));
    parts_.folder =
        std::make_shared<InputMethodPhraseFolder>(DataFolderClient(socket, dataFolderTimeout));
    host = InputMethodHost::locate(bundle, identifier_);
    // Without an input method the tools stay unset, as there is no bundle to run them from.
    if (host) {
      parts_.skinTool = ProcessHelperTool::skin(host->url);
      parts_.schemeTool = ProcessHelperTool::scheme(host->url);
    }
  }

  parts_.model = std::make_shared<ConfigModel>(backend);
  GuideController::Parts guide;
  if (host) {
    // The host is copied into the function, which the model keeps for longer than this constructor
    // runs.
    parts_.model->contextModelCheck = [host = *host](const auto& folder, const auto& file) {
      return host.hasContextModel(folder, file);
    };
    // parts_.guide is assigned further down, but the function reads it when it is called. That
    // happens from IBus's asynchronous answer and not while InputSources is being made.
    sources_ = std::make_unique<InputSources>([this] { parts_.guide->refresh(); });
    guide.query = [this] { return sources_->state(); };
    guide.name = [url = host->url](const std::string& language) {
      return InputMethodNames::displayName(url, language);
    };
    guide.memory = std::make_shared<DefaultsGuideMemory>(identifier_);
  }
  guide.openKeyboardSettings = openKeyboardSettings;
  // The starter does not depend on the host found above: hostFor decides by the arguments and
  // Info.plist. In a fake run its result is dropped, so a test starts no real input method.
  if (const auto startable =
          InputMethodStarter::hostFor(arguments, bundle, identifier_, value("KolvaControlChannel"));
      startable && !isFake) {
    guide.starter = makeStarter(*startable);
  }
  parts_.guide = std::make_shared<GuideController>(std::move(guide));
  // Needs the finished guide, which decides the first page together with the arguments.
  parts_.router = std::make_shared<Router>(parts_.guide->initialPage(arguments));
  parts_.text = std::make_shared<Localizer>(
      optionValue(arguments, "--ui-dir").value_or(bundle + "/Contents/Resources/ui"));
  parts_.text->follow(parts_.model);
  // Comes after the model, folder, requester and staging area, which it hands on, and before the
  // controllers below.
  makeDataParts(arguments, bundle, dataFolder);
  parts_.words = std::make_shared<WordListsController>(parts_.requester, parts_.staging);
  parts_.schemes = std::make_shared<SchemeController>(SchemeController::Parts{
      parts_.model, parts_.schemeTool, parts_.staging,
      std::make_shared<SchemeCatalog>(SchemeCatalog::Parts{
          parts_.schemeTool, parts_.folder,
          host ? host->url + "/Contents/Resources/data/auxcode" : std::string()}),
      desktop::openWithDesktop});
  parts_.skins = std::make_shared<SkinController>(
      SkinController::Parts{parts_.model, parts_.skinTool, parts_.staging, parts_.folder,
                            desktop::openWithDesktop, [this] { return appearance_.isDark(); }});
  // The characters' readings lie among the input method's data.
  parts_.search = std::make_shared<SearchController>(fs::path(bundle).parent_path().parent_path() /
                                                     "Resources/data/uv_chars.tsv");
}

// What has to do with the user's data, with packs and with updates.
void AppContext::makeDataParts(const std::vector<std::string>& arguments, const std::string& bundle,
                               const std::shared_ptr<DataFolderTransport>& dataFolder) {
  // The constructor sets the transport in a real run and leaves it null with the fakes, so this
  // equals its own isFake.
  const bool isFake = !dataFolder;
  const auto https = makePackTransport();
  parts_.packs = std::make_shared<PackController>(PackController::Parts{
      parts_.folder, isFake ? PackApplication() : PackApplication::around(bundle), parts_.version,
      https});
  parts_.packs->opened(arguments);
  // A fake run claims that voice and translator are available, so that their cards can be shown
  // without the programs.
  const bool canRecognize = isFake || parts_.packs->application().voiceAvailable();
  ModelsController::Parts models{parts_.model,
                                 parts_.packs,
                                 parts_.requester,
                                 parts_.folder,
                                 isFake || parts_.packs->translatorServerAvailable(),
                                 canRecognize};
  models.openFolder = desktop::openWithDesktop;
  parts_.models = std::make_shared<ModelsController>(std::move(models));
  // Each controller is connected once it is in parts_. Models come before learning and voice,
  // which are given them.
  parts_.models->connect();
  parts_.learning = std::make_shared<LearningController>(parts_.model, parts_.packs, parts_.models);
  parts_.learning->connect();
  parts_.voice = std::make_shared<VoiceController>(
      VoiceController::Parts{parts_.model, parts_.packs, parts_.models, canRecognize});
  parts_.voice->connect();

  parts_.dataFolder = std::make_shared<DataFolderFlow>(dataFolder);
  parts_.backup = std::make_shared<BackupController>(BackupController::Parts{
      parts_.requester, parts_.staging, std::make_shared<DefaultsFolderMemory>(identifier_),
      parts_.model, parts_.packs,
      QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation).toStdString()});

  DiagnosticsController::Gather gather;
  // With the fakes gather stays an empty function, and the controller gets nothing to ask with.
  if (!isFake) {
    // sources_ and the host are looked at when a report is gathered. Without sources_ an empty
    // function is passed, which gatherDiagnostics tests before it calls it.
    gather = [this, bundle, dataFolder] {
      return gatherDiagnostics(
          bundle, info_, parts_.host, dataFolder,
          sources_ ? [this] { return sources_->state(); } : std::function<InputSourceState()>());
    };
  }
  parts_.diagnostics = std::make_shared<DiagnosticsController>(std::move(gather));

  UpdateController::Parts updates;
  updates.currentVersion = parts_.version;
  updates.openInstaller = desktop::openWithDesktop;
  // A fake run has neither a feed nor folders for updates, so it gets no release list and no place
  // to keep one.
  if (!isFake) {
    updates.feed = UpdateFeed::fromInfo(info_, https);
    updates.folders = UpdateFolders::standard(identifier_);
  }
  parts_.updates = std::make_shared<UpdateController>(std::move(updates));
  parts_.updates->opened(arguments);
}

AppContext::~AppContext() {
  // Learning and voice are closed before the packs that they were given.
  parts_.learning->close();
  parts_.voice->close();
  parts_.packs->close();
  parts_.updates->close();
}

void AppContext::open() {
  parts_.updates->open(parts_.model, *parts_.router);
  parts_.packs->checkWhenOpened(parts_.model);
  // Observed before the first load: in the other order, a change between the two calls could go
  // unnoticed.
  parts_.model->observeBackend();
  parts_.model->load();
  parts_.packs->load();
}

}  // namespace kolva::settings
