/*
 * Gathers a diagnostics package in memory and turns it into a zip archive. collect() appends the
 * info, the list of the app's files, the ends of the logs and the crash reports, in this order;
 * the README is made last, since it names the other entries, but is put in front. Contents taken
 * from disk pass the filters or the redactor before they become an entry. One stop token runs
 * through the slow steps: they break off early, and collect() then throws the partial result away.
 * Missing logs or reports don't make the package fail.
 */
#include "KolvaSettings/logic/diagnostics/bundle.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <set>
#include <thread>

#include "KolvaSettings/logic/packs/pack_files.h"
#include "formats/zip.h"
#include "platform/folder_walk.h"
#include "platform/system_facts.h"

namespace kolva::settings {
namespace {

using Kind = DiagnosticsEntry::Kind;
using DiagnosticsFilters::CrashOwner;

// The names of the entries are appended right after the last line, so that line has to stay last.
// A change in what is gathered or filtered needs a change here too.
constexpr const char* readmeText =
    R"(Kolva IME diagnostics (Linux)

info.json   versions and build numbers, system and hardware, whether the input source is added
files.txt   SHA-256 and size of every file of the app
logs/       the problem log and the basic records of the improvement program, when there are any.
            Rewritten line by line: only known messages and fields are kept.
crashes/    crash reports of the input method's own processes, when there are any: stacks and
            loaded libraries; registers, memory and most of the libraries' messages are removed.

Never included: what you typed, your words and quick phrases, learning data, the settings
file, the input records, developer traces, backups.
Home folder paths, the account name and the computer's names are replaced.
Nothing is sent anywhere: send this file yourself if you want to.

In this package:
)";

std::string readme(const std::vector<DiagnosticsEntry>& entries,
                   const std::vector<std::string>& notes) {
  std::string text = readmeText;
  for (const DiagnosticsEntry& entry : entries) text += "  " + entry.name + "\n";
  if (!notes.empty()) text += "\n";
  for (const std::string& note : notes) text += note + "\n";
  return text;
}

// In UTC, which the closing Z stands for: 1740821405 gives 2025-03-01T09:30:05Z.
std::string isoTime(std::time_t time) {
  const std::tm utc = platform::utc_time(time);
  char text[32];
  std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &utc);
  return text;
}

// Whole lines from the end of a file; links aren't followed.
std::optional<std::string> readTail(const std::string& path) {
  // O_NONBLOCK keeps the open from waiting when the name belongs to a pipe without a writer. The
  // type is then asked of the descriptor, not of the path, so the checked file is the one that is
  // read.
  const PackFiles::Fd file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  struct stat info {};
  if (!file || ::fstat(file.get(), &info) != 0 || !S_ISREG(info.st_mode)) return {};
  const auto size = static_cast<size_t>(info.st_size);
  const bool isCut = size > DiagnosticsCollector::logLimit;
  // One byte more: it tells whether the first line is whole.
  std::string bytes(isCut ? DiagnosticsCollector::logLimit + 1 : size, '\0');
  size_t have = 0;
  // The offset counts from the size seen at first, so lines added meanwhile don't shift the
  // window. pread may give less than asked for; 0 means that the file has shrunk, and what was
  // read so far is kept.
  while (have < bytes.size()) {
    const ssize_t got = ::pread(file.get(), bytes.data() + have, bytes.size() - have,
                                static_cast<off_t>(size - bytes.size() + have));
    if (got < 0) return {};
    if (got == 0) break;
    have += static_cast<size_t>(got);
  }
  bytes.resize(have);
  if (!isCut) return bytes;
  // Drops everything up to the first line break. A log of 31301 lines of 67 bytes has 2097167
  // bytes: reading starts at offset 14, inside the first line, and 31300 whole lines remain. If
  // the extra byte is itself a line break, only that byte goes. Without a line break there is no
  // whole line to give.
  const size_t line = bytes.find('\n');
  return line == bytes.npos ? std::nullopt : std::optional(bytes.substr(line + 1));
}

// The names of a bundle's files, below its folder. Links are files here.
std::vector<std::string> filesBelow(const std::string& root) {
  std::vector<std::string> files;
  std::vector<std::string> folders = {""};
  while (!folders.empty() && files.size() < DiagnosticsCollector::fileLimit) {
    const std::string folder = folders.back();
    folders.pop_back();
    for (const std::string& name : PackFiles::names(root + "/" + folder)) {
      const std::string path = folder + name;
      struct stat info {};
      // lstat doesn't follow links, so a link to a folder is listed and not entered, and links
      // that form a loop can't make the walk endless.
      if (::lstat((root + "/" + path).c_str(), &info) != 0) continue;
      if (S_ISDIR(info.st_mode)) {
        folders.push_back(path + "/");
      } else {
        files.push_back(path);
      }
    }
  }
  std::sort(files.begin(), files.end());
  return files;
}

std::string linkTarget(const std::filesystem::path& path) {
  std::error_code error;
  const std::filesystem::path target = std::filesystem::read_symlink(path, error);
  if (error) return "?";
  // Any ".." counts as leading out, even where the target would end up inside again. So
  // "../../out" is hidden, while a plain "a/b" is shown.
  const bool leadsOut =
      target.is_absolute() || std::find(target.begin(), target.end(), "..") != target.end();
  return leadsOut ? "(outside)" : target.string();
}

// Gives a whole line with its line break, or nothing when the file has vanished since the walk, so
// fileList() can join the results as they are. Pipes, sockets and devices are never opened, but
// listed as unreadable.
std::string describeFile(const std::string& root, const std::string& name,
                         const std::stop_token& stop) {
  const std::string path = root + "/" + name;
  struct stat info {};
  if (::lstat(path.c_str(), &info) != 0) return {};
  if (S_ISLNK(info.st_mode)) return "link  " + name + " -> " + linkTarget(path) + "\n";
  const PackFiles::Fd file = S_ISREG(info.st_mode) ? PackFiles::openRegular(path) : PackFiles::Fd();
  if (file) {
    if (const auto digest = PackFiles::sha256(file.get(), stop)) {
      return *digest + "  " + std::to_string(info.st_size) + "  " + name + "\n";
    }
  }
  return "unreadable  " + name + "\n";
}

std::string fileList(const DiagnosticsInput& input, const std::stop_token& stop) {
  std::error_code error;
  std::string root = std::filesystem::canonical(input.appBundle, error);
  if (error) root = input.appBundle;
  // With an empty root the walk would begin at "/", the root of the whole system.
  const std::vector<std::string> files =
      root.empty() ? std::vector<std::string>() : filesBelow(root);
  // Nearly all of the time goes into the digests, so several threads share the files.
  std::vector<std::string> lines(files.size());
  // Hands out each index once, and a thread writes only to the line of its index. The lines exist
  // beforehand, so no lock is needed, and the list keeps the sorted order whichever thread is done
  // first.
  std::atomic<size_t> next = 0;
  const auto work = [&] {
    for (size_t i = next++; i < files.size() && !stop.stop_requested(); i = next++) {
      lines[i] = describeFile(root, files[i], stop);
    }
  };
  {
    // The destructors join the threads at the end of this block, before the lines are read below.
    // hardware_concurrency() may give 0 when it doesn't know; one thread then does the work.
    std::vector<std::jthread> threads;
    const unsigned count = std::clamp(std::thread::hardware_concurrency(), 1u, 4u);
    for (unsigned i = 0; i < count; ++i) threads.emplace_back(work);
  }
  std::string text = "app: " + std::filesystem::path(input.appBundle).filename().string() + "\n";
  for (const std::string& line : lines) text += line;
  if (files.size() >= DiagnosticsCollector::fileLimit) text += "(more files than are listed)\n";
  return input.redactor.redact(text);
}

void addLogs(const DiagnosticsInput& input, const std::stop_token& stop,
             std::vector<DiagnosticsEntry>* entries) {
  std::set<std::string> seen;
  int number = 1;
  for (const std::string& folder : input.logFolders) {
    std::error_code error;
    const std::string resolved = std::filesystem::weakly_canonical(folder, error);
    // Links are resolved first, so a folder that is given twice, once through a link, is read
    // once. If resolving fails, the path as given has to do.
    if (!seen.insert(error ? folder : resolved).second) continue;
    const std::string prefix =
        number == 1 ? "logs/" : "logs/folder-" + std::to_string(number) + "/";
    const size_t before = entries->size();
    for (const char* name : {"problems.log", "problems.log.1"}) {
      if (const auto log = readTail(folder + "/" + name)) {
        entries->push_back(
            {prefix + name, Kind::problems, DiagnosticsFilters::problems(*log, input.redactor)});
      }
    }
    for (const char* name : {"experience.jsonl", "experience.1.jsonl"}) {
      if (const auto records = readTail(folder + "/" + name)) {
        entries->push_back({prefix + name, Kind::experience,
                            DiagnosticsFilters::experience(*records, input.redactor)});
      }
    }
    // Only a folder that gave an entry uses up a number. With a missing folder, then "one" and
    // "two", the logs of "one" go to "logs/" and those of "two" to "logs/folder-2/", so equal file
    // names don't collide in the archive.
    if (entries->size() > before) ++number;
    if (stop.stop_requested()) return;
  }
}

// Newest first.
std::vector<std::string> reportsOf(const std::string& process,
                                   const std::vector<std::string>& folders) {
  std::vector<std::pair<std::time_t, std::string>> found;
  for (const std::string& folder : folders) {
    for (const std::string& name : PackFiles::names(folder)) {
      const std::string path = folder + "/" + name;
      struct stat info {};
      if (DiagnosticsFilters::isReport(name, process) && ::lstat(path.c_str(), &info) == 0) {
        found.emplace_back(info.st_mtime, path);
      }
    }
  }
  // Sorting through reverse iterators gives descending order; for equal times the greater path
  // comes first.
  std::sort(found.rbegin(), found.rend());
  std::vector<std::string> paths;
  for (auto& [time, path] : found) paths.push_back(std::move(path));
  return paths;
}

void addCrashes(const DiagnosticsInput& input, const std::stop_token& stop,
                std::vector<DiagnosticsEntry>* entries, std::vector<std::string>* notes) {
  for (const CrashOwner& owner : input.crashOwners) {
    int count = 0;
    for (const std::string& path : reportsOf(owner.process, input.crashFolders)) {
      // The count grows only when a report is kept, so damaged reports and those of other owners
      // don't use up the limit, and the numbers in the names have no gaps. Number 1 is the newest
      // one kept.
      if (count == DiagnosticsCollector::reportsPerProcess || stop.stop_requested()) break;
      std::string bytes;
      const bool isRead =
          platform::read_regular_file(path, DiagnosticsCollector::reportLimit, &bytes);
      const auto report = isRead ? DiagnosticsFilters::parseReport(bytes) : std::nullopt;
      if (!report) {
        notes->push_back("A crash report of " + owner.process +
                         " could not be read (or is too large) and is left out.");
      } else if (DiagnosticsFilters::belongs(*report, owner)) {
        entries->push_back({"crashes/" + owner.process + "-" + std::to_string(++count) + ".ips",
                            Kind::crash, DiagnosticsFilters::crashReport(*report, input.redactor)});
      }
    }
  }
}

}  // namespace

const char* DiagnosticsEntry::textKey() const {
  switch (kind) {
    case Kind::readme:
      return "mac.diag.what_readme";
    case Kind::files:
      return "mac.diag.what_files";
    case Kind::problems:
      return "mac.diag.what_problems";
    case Kind::experience:
      return "mac.diag.what_experience";
    case Kind::crash:
      return "mac.diag.what_crash";
    case Kind::info:
      break;
  }
  return "mac.diag.what_info";
}

std::optional<std::string> DiagnosticsBundle::zip() const {
  constexpr size_t mostEntries = 65534;
  constexpr size_t mostBytes = 2'147'483'646;
  size_t total = 0;
  // The limits apply to the sizes before the archive is written, so a package that is too large is
  // turned down before any work on it.
  for (const DiagnosticsEntry& entry : entries) total += entry.data.size();
  if (entries.size() > mostEntries || total > mostBytes) return {};
  mivora::ZipWriter writer(platform::local_time(madeAt));
  for (const DiagnosticsEntry& entry : entries) writer.add(entry.name, entry.data);
  return writer.finish();
}

std::optional<DiagnosticsBundle> DiagnosticsCollector::collect(const DiagnosticsInput& input,
                                                               std::stop_token stop) {
  DiagnosticsBundle bundle;
  bundle.madeAt = input.now;
  JSONValue::Object info = input.info;
  info["collected_at"] = isoTime(input.now);
  bundle.entries.push_back(
      {"info.json", Kind::info,
       DiagnosticsFilters::pretty(input.redactor.redactJSON(JSONValue(std::move(info)))) + "\n"});
  bundle.entries.push_back({"files.txt", Kind::files, fileList(input, stop)});
  addLogs(input, stop, &bundle.entries);
  std::vector<std::string> notes;
  addCrashes(input, stop, &bundle.entries, &notes);
  // A stopped step returns what it has so far, without saying so. This check keeps such a partial
  // package from being handed out as a complete one.
  if (stop.stop_requested()) return {};
  // Made before the insertion, so the list in the README doesn't name the README itself.
  const std::string about = readme(bundle.entries, notes);
  bundle.entries.insert(bundle.entries.begin(), {"README.txt", Kind::readme, about});
  return bundle;
}

}  // namespace kolva::settings
