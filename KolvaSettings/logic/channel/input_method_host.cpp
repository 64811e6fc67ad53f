/*
 * Finds the input method whose bundle contains the settings application, checks its model files,
 * and starts it on request. hostFor() decides whether there is anything to start, using locate(),
 * and the host it gives is what a starter is built with. The starter then moves through its states
 * in start() and tells its observers at each step; message() turns the current state into a text
 * for the user.
 */
#include "KolvaSettings/logic/channel/input_method_host.h"

#include <algorithm>
#include <filesystem>

#include "formats/info_plist.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

namespace fs = std::filesystem;

constexpr const char* kDefaultModels = "vexa";
constexpr const char* kDefaultGraph = "vexa.int8g.onnx";
constexpr const char* kOneGraphModels[] = {"vexa.feather.onnx",         "vexa.one.next.slim.onnx",
                                           "vexa.one.next.w8.onnx",     "vexa.one.w4.onnx",
                                           "vexa.one.fused.int8g.onnx", "vexa.one.int8g.onnx"};

// Follows links. When the status can't be read, exists() is false, so an unreadable path counts as
// missing.
bool isFile(const fs::path& path) {
  std::error_code error;
  const auto status = fs::status(path, error);
  return fs::exists(status) && !fs::is_directory(status);
}

}  // namespace

std::optional<InputMethodHost> InputMethodHost::locate(
    const std::string& settingsBundle, const std::optional<std::string>& identifier) {
  constexpr uint64_t kMostBytes = 1u << 20;
  std::error_code error;
  // Resolves links first, so that the folder names checked below are the real ones. It fails when
  // the path doesn't exist; the error is looked at together with the names.
  fs::path settings = fs::canonical(settingsBundle, error);
  const fs::path helpers = settings.parent_path();
  const fs::path contents = helpers.parent_path();
  const fs::path bundle = contents.parent_path();
  if (error || settings.extension() != ".app" || helpers.filename() != "Helpers" ||
      contents.filename() != "Contents" || bundle.extension() != ".app") {
    return {};
  }
  std::string xml;
  if (!platform::read_file(contents / "Info.plist", kMostBytes, &xml)) return {};
  const mivora::InfoPlist info = mivora::parse_info_plist(xml);
  const auto text = [&](const char* key) {
    const auto found = info.find(key);
    return found == info.end() ? std::string() : found->second;
  };
  // A missing key reads as empty text, so the checks below treat absent and empty alike.
  const std::string own = text("CFBundleIdentifier");
  // With the bundle identifier "a.b" only "a.b.settings" passes. An absent identifier never equals
  // a text, so it fails too.
  if (text("CFBundlePackageType") != "APPL" || own.empty() || identifier != own + ".settings" ||
      text("InputMethodConnectionName").empty()) {
    return {};
  }
  return InputMethodHost{bundle, own, text("KolvaControlChannel")};
}

bool InputMethodHost::hasContextModel(const std::optional<std::string>& modelDirectory,
                                      const std::optional<std::string>& wholeGraph) const {
  // An empty text counts as not given and yields the default.
  const auto given = [](const std::optional<std::string>& text, const char* otherwise) {
    return text && !text->empty() ? *text : std::string(otherwise);
  };
  const fs::path contents = fs::path(url) / "Contents";
  // An absolute folder replaces what stands before it.
  const fs::path models = contents / "Resources" / given(modelDirectory, kDefaultModels);
  if (!isFile(models / "tokenizer.json")) return false;
  // The named or default graph is enough by itself. Failing that, one of the one-graph models will
  // do, but only together with unified_vocab.json.
  if (!isFile(models / given(wholeGraph, kDefaultGraph))) {
    const bool oneGraph = std::any_of(std::begin(kOneGraphModels), std::end(kOneGraphModels),
                                      [&](const char* name) { return isFile(models / name); });
    if (!oneGraph || !isFile(models / "unified_vocab.json")) return false;
  }
  return isFile(contents / "Frameworks" / "libonnxruntime.so");
}

InputMethodStarter::InputMethodStarter(
    InputMethodHost host, std::function<bool()> isRunning,
    std::function<Task<std::optional<std::string>>(std::string url)> open,
    std::function<Task<bool>()> answerTime)
    : host_(std::move(host)),
      isRunning_(std::move(isRunning)),
      open_(std::move(open)),
      answerTime_(std::move(answerTime)) {}

std::optional<InputMethodHost> InputMethodStarter::hostFor(
    const std::vector<std::string>& arguments, const std::string& settingsBundle,
    const std::optional<std::string>& identifier, const std::optional<std::string>& channel) {
  for (const std::string& argument : arguments) {
    if (argument == "--control-socket" || argument == "--channel") return {};
  }
  auto host = InputMethodHost::locate(settingsBundle, identifier);
  // Two empty channels would be equal, so an empty one is refused before the comparison.
  if (!host || !channel || channel->empty() || *channel != host->channel) return {};
  return host;
}

void InputMethodStarter::become(State state) {
  // Set before changed(), so that observers who ask for state() or message() get the new one.
  state_ = state;
  changed();
}

Task<void> InputMethodStarter::start() {
  // Keeps the starter alive while the coroutine is suspended, even if its owner lets go of it.
  const auto self = shared_from_this();
  if (!canStart()) co_return;
  if (isRunning_()) {
    become(State::alreadyRunning);
    co_return;
  }
  // From here canStart() is false, so a second start() during the waits returns at once.
  become(State::starting);
  auto opening = open_(host_.url);
  const auto error = co_await opening;
  if (error) {
    // Stored before the state changes, because message() reads it as soon as observers hear of the
    // failure.
    error_ = *error;
    become(State::failed);
    co_return;
  }
  auto answering = answerTime_();
  // The result of the wait isn't used: once it ends, the state becomes noAnswer, from which
  // start() may be tried again.
  co_await answering;
  become(State::noAnswer);
}

std::optional<ErrorMessage> InputMethodStarter::message() const {
  switch (state_) {
    case State::idle:
      return {};
    case State::alreadyRunning:
      return ErrorMessage{"mac.not_running.already_running", {}};
    case State::starting:
      return ErrorMessage{"mac.not_running.starting", {}};
    case State::noAnswer:
      return ErrorMessage{"mac.not_running.no_answer", {}};
    case State::failed:
      return ErrorMessage{"mac.not_running.start_failed", {error_}};
  }
  return {};
}

}  // namespace kolva::settings
