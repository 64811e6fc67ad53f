/*
 * Collects facts about the computer, its user and the installed programs, and turns them into the
 * input for a diagnostics package. DiagnosticsFacts::read takes a snapshot of the system, the home
 * folders and the names by which the user and the computer may appear in texts. diagnosticsInput
 * later joins that snapshot with the answers of the running programs, and reads the input method's
 * Info.plist afresh. From these it derives the folders to search for logs and crash reports, the
 * owners that reports are matched against, the info table, and the redactor that hides folders and
 * names.
 */
#include "KolvaSettings/logic/diagnostics/facts.h"

#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "KolvaSettings/logic/data/experience_records.h"
#include "KolvaSettings/logic/texts/localizer.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/preferences.h"
#include "platform/system_facts.h"

namespace kolva::settings {
namespace fs = std::filesystem;

namespace {

constexpr uint64_t largestInfoPlist = 1 << 20;

// Programs beside the input method, and how their identifiers end.
constexpr std::pair<const char*, const char*> helpers[] = {{"kolva-asr-worker", ".asr-worker"},
                                                           {"llama-server", ".llama-server"}};

// What follows `key` in the first line that begins with it, without quotes.
std::string valueIn(const char* file, std::string_view key) {
  // A file that does not open fails the first getline, so a missing file and a missing key both
  // give an empty string.
  std::ifstream lines(file);
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with(key)) continue;
    line.erase(0, line.find_first_not_of(" \t:=\"'", key.size()));
    line.erase(line.find_last_not_of(" \t\"'") + 1);
    return line;
  }
  return {};
}

// A missing key and an empty value look the same to callers, which test for empty before they
// build paths or identifiers from the result.
std::string textOf(const mivora::InfoPlist& info, const char* key) {
  const auto found = info.find(key);
  return found == info.end() ? "" : found->second;
}

// Keeps the order of first insertion, which matters for homes and data folders, where earlier
// entries take precedence.
void addNew(std::vector<std::string>& texts, const std::string& text) {
  if (std::find(texts.begin(), texts.end(), text) == texts.end()) texts.push_back(text);
}

// Trailing slashes go first, so `/home/a/` and `/home/a` count as one. Relative paths and the root
// are refused: diagnosticsInput has every home replaced by `~`, which makes no sense for `/`.
void addHome(std::vector<std::string>& homes, std::string home) {
  while (home.size() > 1 && home.ends_with('/')) home.pop_back();
  if (home.starts_with('/') && home != "/") addNew(homes, home);
}

JSONValue::Object readSystem() {
  // Half of this is added before the division so that memory is rounded to the nearest whole
  // number: 15.6 becomes 16 and 15.4 becomes 15.
  constexpr uint64_t gigabyte = 1 << 30;
  // Zeroed, so that release reads as an empty string if uname fails.
  utsname kernel{};
  ::uname(&kernel);
  std::vector<std::string> languages = preferredLanguages();
  languages.resize(std::min<size_t>(languages.size(), 3));
  return {{"macos", valueIn("/etc/os-release", "PRETTY_NAME=")},
          {"macos_build", std::string(kernel.release)},
          {"machine", valueIn("/sys/devices/virtual/dmi/id/product_name", "")},
          {"processor", valueIn("/proc/cpuinfo", "model name")},
          {"cpu_count", std::thread::hardware_concurrency()},
          {"memory_gb", (platform::physical_memory_bytes() + gigabyte / 2) / gigabyte},
          {"preferred_languages", JSONValue::strings(languages)}};
}

// The state's numeric value is the index, without a range check. The order must follow
// InputSourceState, and a new state needs a name here.
const char* nameOf(InputSourceState state) {
  constexpr std::array names = {"unknown", "notListed", "notEnabled", "enabled", "selected"};
  return names[static_cast<size_t>(state)];
}

// Where the input method keeps data when the user has chosen nothing.
std::string defaultFolder(const DiagnosticsFacts& facts, const mivora::InfoPlist& inputMethod) {
  // The name becomes one component of a path, so a name with a slash or one that climbs up is
  // refused. An empty result means that no usual folder is known.
  const std::string name = textOf(inputMethod, "KolvaAppSupportDir");
  if (name.empty() || name == ".." || name.find('/') != name.npos || facts.homes.empty()) return {};
  return facts.homes.front() + "/Library/Application Support/" + name;
}

std::vector<DiagnosticsFilters::CrashOwner> crashOwners(const DiagnosticsFacts& facts,
                                                        const mivora::InfoPlist& inputMethod) {
  std::vector<DiagnosticsFilters::CrashOwner> owners;
  std::optional<std::string> part;
  if (facts.host) {
    // For a host at `/x/Kolva.app` this is `/Kolva.app/Contents/`, which belongs looks for inside
    // a report's program path, wherever the bundle is installed.
    part = "/" + fs::path(facts.host->url).filename().string() + "/Contents/";
    const std::string program = textOf(inputMethod, "CFBundleExecutable");
    if (!program.empty() && program.find('/') == program.npos) {
      owners.push_back({program, {facts.host->bundleIdentifier}, part});
    }
  }
  if (const std::string program = textOf(facts.settings, "CFBundleExecutable"); !program.empty()) {
    // An empty identifier must not get into the set: belongs compares an empty text when a report
    // has no bundleInfo, and would then claim it. Without a host, part is unset too, and the
    // identifier is the sole way to match.
    const std::string identifier = textOf(facts.settings, "CFBundleIdentifier");
    owners.push_back({program, {}, part});
    if (!identifier.empty()) owners.back().identifiers.insert(identifier);
  }
  // The helpers' identifiers are the host's with an ending, so without a host there is nothing to
  // build them from.
  for (const auto& [program, ending] : helpers) {
    if (facts.host) {
      owners.push_back({program, {facts.host->bundleIdentifier + ending}, part});
    }
  }
  return owners;
}

}  // namespace

DiagnosticsFacts DiagnosticsFacts::read(std::string settingsBundle, mivora::InfoPlist settings,
                                        std::optional<InputMethodHost> host) {
  DiagnosticsFacts facts;
  facts.settingsBundle = std::move(settingsBundle);
  facts.settings = std::move(settings);
  facts.host = std::move(host);
  facts.system = readSystem();

  // The order counts: homes.front() is the base for the usual data folder and for the log and
  // crash folders. The later sources add further spellings to hide.
  addHome(facts.homes, platform::home_directory());
  if (const char* home = std::getenv("HOME")) addHome(facts.homes, home);
  // The strings in account point into this buffer, so it has to live until they are copied below.
  std::array<char, 4096> buffer;
  passwd account{};
  passwd* found = nullptr;
  // getpwuid_r also returns 0 when there is no entry for the user, and then leaves found null.
  if (::getpwuid_r(::getuid(), &account, buffer.data(), buffer.size(), &found) == 0 && found) {
    addHome(facts.homes, account.pw_dir);
    // The field may hold more than the name, separated by commas: `Full Name,Room 5` gives `Full
    // Name`. Without a comma the whole field is taken.
    const std::string fullName = account.pw_gecos;
    facts.userNames = {account.pw_name, fullName.substr(0, fullName.find(','))};
  }

  // Zeroed and passed one byte short, so the name stays terminated even if gethostname cuts it.
  std::array<char, 256> host_name{};
  facts.computerNames = {valueIn("/etc/machine-info", "PRETTY_HOSTNAME=")};
  if (::gethostname(host_name.data(), host_name.size() - 1) == 0) {
    const std::string whole = host_name.data();
    addNew(facts.computerNames, whole);
    // `box.lan` is listed as `box.lan` and as `box`. A name without a dot gives the same text
    // twice, and addNew drops the second.
    addNew(facts.computerNames, whole.substr(0, whole.find('.')));
  }
  return facts;
}

mivora::InfoPlist readInfoPlist(const std::string& bundle) {
  std::string xml;
  platform::read_file(bundle + "/Contents/Info.plist", largestInfoPlist, &xml);
  return mivora::parse_info_plist(xml);
}

std::string dataFolderPointer(const InputMethodHost& host) {
  const std::string name = textOf(readInfoPlist(host.url), "KolvaAppSupportDir");
  std::string folder;
  // The name is part of the preference's key, so without it there is nothing to look up. The empty
  // result then counts as no choice by the user.
  if (!name.empty()) {
    platform::read_preference(host.bundleIdentifier, "UserDataFolder." + name, &folder);
  }
  return folder;
}

DiagnosticsInput diagnosticsInput(const DiagnosticsFacts& facts, const DiagnosticsAnswers& answers,
                                  std::time_t now) {
  const auto& host = facts.host;
  const mivora::InfoPlist inputMethod = host ? readInfoPlist(host->url) : mivora::InfoPlist();
  const std::string standard = defaultFolder(facts, inputMethod);
  // Without an answer a default value stands in, so the code below needs no further checks.
  // Whether there was an answer is recorded separately as input_method_answered.
  const DataFolderInfo answered = answers.dataFolder.value_or(DataFolderInfo());

  DiagnosticsInput input;
  input.now = now;
  input.appBundle = host ? host->url : facts.settingsBundle;
  input.crashOwners = crashOwners(facts, inputMethod);
  std::vector<std::string> dataFolders;
  // Answers of the input method come first, the computed folder last. Duplicates are found after
  // normalizing, so two spellings of one folder give one log folder, and what normalized rejects
  // is skipped.
  for (const std::string& folder :
       {answered.path, answered.pointedPath, answers.pointer, answered.defaultPath, standard}) {
    if (const auto path = ExperienceRecords::normalized(folder)) addNew(dataFolders, *path);
  }
  for (const std::string& folder : dataFolders) input.logFolders.push_back(folder + "/logs");
  if (!facts.homes.empty()) {
    const std::string logs = facts.homes.front() + "/Library/Logs/";
    if (host) input.logFolders.push_back(logs + "KolvaIME");
    input.crashFolders = {logs + "DiagnosticReports", logs + "DiagnosticReports/Retired"};
  }

  input.info = facts.system;
  input.info["settings_version"] = textOf(facts.settings, "CFBundleShortVersionString");
  input.info["settings_build"] = textOf(facts.settings, "CFBundleVersion");
  input.info["settings_identifier"] = textOf(facts.settings, "CFBundleIdentifier");
  input.info["channel"] = textOf(facts.settings, "KolvaControlChannel");
  input.info["input_source"] = nameOf(answers.inputSource);
  input.info["input_method_answered"] = answers.dataFolder.has_value();
  // When it is not known whether the input method runs, the entry is absent rather than false.
  if (answers.isRunning) input.info["input_method_running"] = *answers.isRunning;
  if (host) {
    input.info["input_method_identifier"] = host->bundleIdentifier;
    input.info["input_method_version"] = textOf(inputMethod, "CFBundleShortVersionString");
    input.info["input_method_build"] = textOf(inputMethod, "CFBundleVersion");
    input.info["input_method_folder"] = fs::path(host->url).parent_path().string();
  }
  // Just a word goes in, not the path. The input method's own answer wins; without it, a host with
  // an empty pointer gives `default`, a host with a pointer `moved`, and no host `unknown`.
  if (!answered.path.empty()) {
    input.info["data_folder"] = answered.isDefault ? "default" : "moved";
  } else {
    input.info["data_folder"] = !host ? "unknown" : answers.pointer.empty() ? "default" : "moved";
  }

  // A folder that the user chose says something about them, the usual one doesn't.
  DiagnosticsRedactor::Folders folders;
  for (const std::string& folder : {answered.path, answered.pointedPath, answers.pointer}) {
    // Normalized forms are compared, but the folder is handed on in the spelling it came in.
    if (!folder.empty() &&
        ExperienceRecords::normalized(folder) != ExperienceRecords::normalized(standard)) {
      folders.emplace_back(folder, "<data folder>");
    }
  }
  std::vector<std::string> names = facts.userNames;
  for (const std::string& home : facts.homes) {
    folders.emplace_back(home, "~");
    // The last part of a home is often the account's name, so it is hidden on its own as well:
    // `/home/user1` adds `user1`.
    names.push_back(fs::path(home).filename());
  }
  names.insert(names.end(), facts.computerNames.begin(), facts.computerNames.end());
  input.redactor = DiagnosticsRedactor(folders, names);
  return input;
}

}  // namespace kolva::settings
