// Unpacks a package beside the installed plugins, and moves it in when its id is free.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <set>

#include "formats/safe_zip.h"
#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "protocols/control_socket.h"
#include "service/plugins/admin_state.h"
#include "service/plugins/model_roles.h"
#include "service/plugins/plugin_text.h"

namespace mivora::plugin {

using control_socket::Fd;
using nlohmann::json;

namespace {

// Turns a package file from the incoming folder into an installed plugin. import_job clears away
// old leftovers, unpack extracts the archive into a staging folder and checks its manifest, and a
// rename then puts the whole folder in place, so the final path doesn't show a half-unpacked
// plugin. When the id is taken, the unpacked import is held and the job's state becomes "exists",
// which leaves the choice to a later commit. The package file itself is used up by the attempt,
// whether it succeeds or not.
constexpr const char* kIncoming = ".incoming";
constexpr const char* kStaging = ".import-";
constexpr const char* kManifest = "plugin.json";
constexpr int kStagingAttempts = 100;

// Both size limits are 2 GiB: 2 << 30 is 2,147,483,648, one more than a 32-bit int can hold, hence
// the uint64_t.
ZipLimits package_limits() {
  ZipLimits limits;
  limits.max_entries = 5000;
  limits.max_total_size = uint64_t{2} << 30;
  limits.max_archive_size = uint64_t{2} << 30;
  limits.max_depth = 16;
  limits.max_name_length = 240;
  return limits;
}

// What earlier imports have left: entries that begin with `prefix`, but for `keep`.
void remove_stale(const std::string& path, const std::string& prefix, const std::string& keep,
                  int64_t age_s) {
  const Fd folder(kolva::platform::open_folder(path));
  std::vector<kolva::platform::DirectoryEntry> entries;
  if (!folder || !kolva::platform::list_directory(path, &entries)) return;
  for (const auto& entry : entries) {
    struct stat status;
    // Age counts from the last status change, which a modification time carried over from
    // elsewhere doesn't alter. With a limit of 3600 seconds an entry of exactly that age stays,
    // and one of 3601 goes. Links are judged by their own age, not their target's.
    if (entry.name != keep && entry.name.starts_with(prefix) &&
        ::fstatat(folder.get(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
        std::time(nullptr) - status.st_ctim.tv_sec > age_s) {
      kolva::platform::remove_beneath(folder.get(), entry.name);
    }
  }
}

// Where the plugin lies in the archive: at its top (""), or in its one folder with a
// manifest. Absent when that isn't clear.
std::optional<std::string> find_plugin(const std::vector<ZipEntry>& files) {
  // Only the first slash counts: "a/plugin.json" gives "a/", but "a/b/plugin.json" is passed over.
  // With "a/plugin.json" and "b/plugin.json" the set holds two folders and the result is absent. A
  // manifest at the top wins over both.
  std::set<std::string> folders;
  for (const ZipEntry& file : files) {
    if (file.name == kManifest) return "";
    const size_t slash = file.name.find('/');
    if (slash != std::string::npos && file.name.substr(slash + 1) == kManifest) {
      folders.insert(file.name.substr(0, slash));
    }
  }
  return folders.size() == 1 ? std::optional(*folders.begin() + "/") : std::nullopt;
}

// Some packers forget that the plugin's own program is one.
void make_program_executable(const HeldImport& import, const Manifest& manifest) {
  std::string program = manifest.command.empty() ? "" : manifest.command.front();
  while (program.starts_with("./")) program.erase(0, 2);
  if (program.starts_with('/') || program.find('/') == std::string::npos) return;
  const Fd folder(kolva::platform::open_folder(import.package));
  const Fd file(folder ? kolva::platform::open_file_beneath(folder.get(), program) : -1);
  char head[4] = {};
  // Only a file that begins as an ELF binary gets the mode; a script stays as it was extracted.
  // Check and change go through one descriptor, so they concern the same file.
  if (file && ::read(file.get(), head, sizeof head) == sizeof head &&
      std::string_view(head, 4) ==
          "\x7F"
          "ELF") {
    ::fchmod(file.get(), 0700);
  }
}

}  // namespace

void Admin::Impl::import_job(const std::string& file) {
  const std::string& folder = options.host.plugins_dir;
  kolva::platform::create_directories(folder);
  remove_stale(folder, kStaging, "", options.stale_age_s);
  // The empty prefix matches every name, so the package of this very job must be spared by name,
  // however old it is.
  remove_stale(folder + "/" + kIncoming, "", file, options.stale_age_s);
  HeldImport import;
  std::string version;
  // unpack can fail before it has made a staging folder, so discard must also cope with an import
  // whose paths are empty.
  if (!unpack(file, &import, &version)) return discard(import);

  json result = {{"id", import.id}, {"version", version}};
  const std::string target = installed(import.id);
  if (!exists(target)) {
    // The test above is only a first look. Should the target turn up in between, RENAME_NOREPLACE
    // makes this fail instead of replacing it.
    const bool moved = ::renameat2(AT_FDCWD, import.package.c_str(), AT_FDCWD, target.c_str(),
                                   RENAME_NOREPLACE) == 0;
    discard(import);
    return moved ? finish(result) : fail("io");
  }
  Manifest old;
  // An installed folder whose manifest can't be loaded still leads to "exists", just without its
  // version.
  if (load_manifest(folder, import.id, &old, nullptr)) {
    result["installed_version"] = fold_plugin_text(old.version);
  }
  result["keep_both_id"] = settings::models::unused_plugin_id(
      import.id, [this](const std::string& id) { return exists(installed(id)); });
  // The import isn't discarded here, because the commit needs its staging folder. Held import,
  // state and result change under one lock, so whoever takes it sees them together.
  const std::lock_guard lock(mutex);
  held = import;
  job.state = "exists";
  job.result = result.dump();
}

bool Admin::Impl::make_staging_folder(HeldImport* import) const {
  static std::atomic<uint32_t> counter{0};
  for (int i = 0; i < kStagingAttempts; ++i) {
    // For process 4711 the first name is ".import-4711-1". The process number keeps processes
    // apart, the shared counter the imports within one.
    const std::string path = options.host.plugins_dir + "/" + kStaging +
                             std::to_string(::getpid()) + "-" + std::to_string(++counter);
    // mkdir tests and claims the name in one step. Any failure, not just a taken name, uses up one
    // of the attempts.
    if (::mkdir(path.c_str(), 0700) != 0) continue;
    import->staging = path;
    return true;
  }
  return false;
}

// On failure the job has its error already.
bool Admin::Impl::unpack(const std::string& file, HeldImport* import, std::string* version) {
  const auto refuse = [this](const std::string& error, const std::string& detail = "") {
    fail(error, detail);
    return false;
  };
  const auto refuse_zip = [&](const ZipError& why) {
    return refuse("zip", speaks_chinese() ? why.zh : why.en);
  };
  const std::string folder = options.host.plugins_dir + "/" + kIncoming;
  const Fd incoming(kolva::platform::open_folder(folder));
  if (!incoming) return refuse("bad_file");
  struct Removal {  // whatever becomes of the import
    // Runs before `incoming` closes, as that was declared earlier and is destroyed later. The name
    // is only borrowed from the caller and has to outlive this function's scope.
    ~Removal() { ::unlinkat(folder, name.c_str(), 0); }
    int folder;
    const std::string& name;
  } const removal{incoming.get(), file};
  if (!Fd(kolva::platform::open_file_beneath(incoming.get(), file))) return refuse("bad_file");
  if (!make_staging_folder(import)) return refuse("io");

  SafeZip zip;
  ZipError why;
  if (!zip.open(folder + "/" + file, package_limits(), &why)) return refuse_zip(why);
  zip.set_stop(stop_check());
  // An empty prefix is a valid find, unlike an absent one. The id then derives from the file name
  // without its last extension, "voice-1.2" for "voice-1.2.zip"; otherwise from the folder,
  // "voice" for "voice/".
  const std::optional<std::string> prefix = find_plugin(zip.files());
  if (!prefix) return refuse("no_manifest");
  import->id = settings::models::derive_plugin_id(
      prefix->empty() ? file.substr(0, file.rfind('.')) : prefix->substr(0, prefix->size() - 1));
  import->package = import->staging + "/" + import->id;
  if (::mkdir(import->package.c_str(), 0700) != 0) return refuse("io");

  uint64_t total = 0;
  uint64_t done = 0;
  // Entries skipped below are counted as well, so the finished bytes can end short of the total.
  for (const ZipEntry& entry : zip.files()) total += entry.size;
  for (const ZipEntry& entry : zip.files()) {
    if (stopped) return refuse("stopped");
    if (!entry.name.starts_with(*prefix) ||
        plugin_package_leaves_out(std::string_view(entry.name).substr(prefix->size()))) {
      continue;
    }
    if (!zip.extract(entry, import->package, *prefix, &why)) {
      return stopped ? refuse("stopped") : refuse_zip(why);
    }
    done += entry.size;
    // Taken anew for each entry and not during extraction, so others needn't wait for a large file
    // to learn the progress.
    const std::lock_guard lock(mutex);
    job.done_bytes = done;
    job.total_bytes = total;
  }
  Manifest manifest;
  std::string problem;
  // The staging folder plays the part of the plugins folder here, which works because the
  // package's folder bears the id.
  if (!load_manifest(import->staging, import->id, &manifest, &problem)) {
    return refuse("invalid", problem);
  }
  make_program_executable(*import, manifest);
  *version = fold_plugin_text(manifest.version);
  return true;
}

}  // namespace mivora::plugin
