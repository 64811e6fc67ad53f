/*
 * Reads the JSON list of dictionary files, compares the listed files with their recorded size and
 * SHA-256, and maps files that passed. Loading resolves the paths against the manifest's folder;
 * both validating functions then share `validate` and differ in whether a file is read by path or
 * through a descriptor that stays open. Those descriptors belong to VerifiedDictionaryFiles, and
 * guards link such sets into a chain per thread, which the mapping function walks. So the order is
 * load, open, guard, map. Inside, a fault travels as a message, empty for none, and becomes a bool
 * at the public functions.
 */
#include "engine/dict/dictionary_manifest.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <set>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/ascii.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/retry.h"
#include "platform/sha256.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using kolva::platform::ascii_lower;
using nlohmann::json;

constexpr char kManifestName[] = "dictionary_manifest.json";
constexpr uint64_t kLargestManifest = 64 << 20;

// The result is false in every case, so a caller can set the message and return in one statement.
bool fail(std::string* error, const std::string& message) {
  if (error) *error = message;
  return false;
}

// Manifests made elsewhere may hold backslashes.
bool is_separator(char c) { return c == '/' || c == '\\'; }

// Examples: "x/y/z" gives "x/y", and a bare "z" gives ".".
std::string dirname_of(const std::string& path) {
  const size_t last = path.find_last_of("/\\");
  if (last == std::string::npos) return ".";
  // A root keeps its separator: "/a" gives "/" here and "C:\a" gives "C:\" below. Cut off as
  // usual, "/a" would give an empty folder, which join_path takes for no folder at all.
  if (last == 0) return path.substr(0, 1);
  if (last == 2 && path[1] == ':') return path.substr(0, 3);
  return path.substr(0, last);
}

std::string join_path(const std::string& base, std::string relative) {
  if (relative.empty()) return base;
  // A path that starts at a root or names a drive replaces the base instead of being added to it.
  if (is_separator(relative[0]) || (relative.size() > 1 && relative[1] == ':')) return relative;
  if (base.empty() || base == ".") return relative;
  std::replace(relative.begin(), relative.end(), '\\', '/');
  return base + (base.back() == '/' ? "" : "/") + relative;
}

// A path that cannot lead out of the manifest's folder.
bool is_safe_manifest_path(std::string_view path) {
  // Takes one piece per round, up to the next separator of either kind. A leading, doubled or
  // trailing separator yields an empty piece, so "/a", "a//b" and "a/" are refused, as is the
  // empty path. The colon rules out drive names such as "C:".
  for (;;) {
    const size_t end = path.find_first_of("/\\");
    const std::string_view piece = path.substr(0, end);
    if (piece.empty() || piece == "." || piece == ".." || piece.find(':') != piece.npos) {
      return false;
    }
    if (end == path.npos) return true;
    path.remove_prefix(end + 1);
  }
}

// Reads members over their defaults and remembers the first of a wrong type.
class Members {
 public:
  // Only a reference is kept, so the JSON object has to outlive this reader.
  explicit Members(const json& object) : object_(object) {}

  void read(const char* key, std::string* value) {
    // A missing member and one of the wrong type both leave the default in place; only the second
    // is remembered in `wrong_`.
    if (const json* member = find(key, &json::is_string)) *value = *member;
  }
  void read(const char* key, uint64_t* value) {
    // The parser stores whole numbers without a sign as unsigned, so -1 and 1.5 both count as a
    // wrong type.
    if (const json* member = find(key, &json::is_number_unsigned)) *value = *member;
  }
  void read(const char* key, bool* value) {
    if (const json* member = find(key, &json::is_boolean)) *value = *member;
  }
  const std::string& wrong() const { return wrong_; }

 private:
  // The type test is passed as a pointer to a member function of json, so that the three overloads
  // of `read` share this lookup.
  const json* find(const char* key, bool (json::*has_type)() const noexcept) {
    const auto found = object_.find(key);
    if (found == object_.end()) return nullptr;
    if (((*found).*has_type)()) return &*found;
    if (wrong_.empty()) wrong_ = key;
    return nullptr;
  }

  const json& object_;
  std::string wrong_;
};

// What is wrong with one entry, or nothing.
std::string read_file_entry(const json& entry, DictionaryManifestFile* file) {
  if (!entry.is_object()) return "manifest file entry must be an object";
  Members members(entry);
  members.read("role", &file->role);
  members.read("path", &file->path);
  members.read("sha256", &file->sha256);
  members.read("size", &file->size);
  members.read("required", &file->required);
  // Comes before the tests for empty values: a member of the wrong type has kept its default and
  // would otherwise be reported as missing.
  if (!members.wrong().empty()) {
    return "manifest file entry has a wrong type: " + members.wrong();
  }
  if (file->role.empty() || file->path.empty()) {
    return "manifest file entry missing role or path";
  }
  if (file->size == 0 || file->sha256.empty()) {
    return "manifest file entry missing size or sha256";
  }
  if (!is_safe_manifest_path(file->path)) {
    return "manifest file path is not relative: " + file->path;
  }
  return "";
}

std::string read_manifest(const json& document, DictionaryManifest* manifest) {
  if (!document.is_object()) return "dictionary manifest must be an object";
  Members members(document);
  // Stays 0 when the member is absent or not a number, so both cases end as an unsupported schema.
  uint64_t schema = 0;
  members.read("schema", &schema);
  if (schema != 1) return "unsupported dictionary manifest schema";
  const auto files = document.find("files");
  if (files == document.end() || !files->is_array()) return "manifest files must be an array";
  members.read("generation", &manifest->generation);
  if (!members.wrong().empty()) return "manifest has a wrong type: " + members.wrong();
  for (const json& entry : *files) {
    DictionaryManifestFile file;
    if (std::string fault = read_file_entry(entry, &file); !fault.empty()) return fault;
    // Needs manifest->folder, which the loader sets before it calls this function.
    file.full_path = join_path(manifest->folder, file.path);
    manifest->files.push_back(std::move(file));
  }
  return "";
}

// The first fault of the list itself. `wanted` receives the files of the required
// roles that stand before it.
std::string find_fault(const DictionaryManifest& manifest, const std::vector<std::string>& roles,
                       std::vector<const DictionaryManifestFile*>* wanted) {
  // Stops at the first fault, so `wanted` holds just the files whose entries precede it. For
  // entries a, b, a with the roles a and b, it receives the first two and the answer is the
  // duplicate role.
  std::set<std::string> seen_roles;
  std::set<std::string> seen_paths;
  for (const DictionaryManifestFile& file : manifest.files) {
    if (!seen_roles.insert(file.role).second) return "manifest duplicate role: " + file.role;
    // Compared without regard to case: "DICT\A" repeats "dict\a".
    if (!seen_paths.insert(ascii_lower(file.path)).second) {
      return "manifest duplicate path: " + file.path;
    }
    // The loader has made this test already, but a manifest can also be filled in by hand, as its
    // members are public.
    if (!is_safe_manifest_path(file.path)) {
      return "manifest file path is not relative: " + file.path;
    }
    if (!kolva::platform::is_sha256_hex(ascii_lower(file.sha256)))
      return "manifest sha256 is invalid: " + file.path;
    // The pointers lead into manifest.files, so that vector must not change while they are in use.
    if (std::find(roles.begin(), roles.end(), file.role) != roles.end()) wanted->push_back(&file);
  }
  return "";
}

std::string find_missing_role(const DictionaryManifest& manifest,
                              const std::vector<std::string>& roles) {
  for (const std::string& role : roles) {
    // A role marked optional is refused when a caller requires it, even if its file is there. This
    // also catches the absent optional file that `not_found` lets pass.
    const DictionaryManifestFile* file = manifest.find_role(role);
    if (!file) return "manifest missing " + role;
    if (!file->required) return "manifest required role marked optional: " + role;
  }
  return "";
}

// Runs `check(i)` for every file, several at once and the largest first, since one
// file cannot be shared out. Answers with the first fault in the files' own order.
template <typename Check>
std::string check_files(const std::vector<const DictionaryManifestFile*>& files, Check check) {
  // Holds indexes into `files`, sorted by size: sizes 5, 40 and 12 give the order 1, 2, 0.
  std::vector<size_t> order(files.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::sort(order.begin(), order.end(),
            [&](size_t a, size_t b) { return files[a]->size > files[b]->size; });

  std::vector<std::string> faults(files.size());
  // Each position is handed out once, and a thread writes only the slot of the file it took, so
  // the faults need no lock. A thread that draws a position past the end stops.
  std::atomic<size_t> next{0};
  const auto work = [&] {
    for (size_t i = next++; i < order.size(); i = next++) faults[order[i]] = check(order[i]);
  };
  std::vector<std::thread> helpers;
  // The calling thread works too: three files on eight cores start two helpers.
  // hardware_concurrency may answer 0, and then this thread does everything.
  const size_t most = std::min<size_t>(files.size(), std::thread::hardware_concurrency());
  try {
    while (helpers.size() + 1 < most) helpers.emplace_back(work);
  } catch (const std::system_error&) {
    // This thread does what the others would have done.
  }
  work();
  // The faults may be read only after the joins, and the helpers use local variables of this
  // function by reference.
  for (std::thread& helper : helpers) helper.join();

  const auto fault = std::find_if(faults.begin(), faults.end(),
                                  [](const std::string& text) { return !text.empty(); });
  return fault == faults.end() ? "" : *fault;
}

// A file that stands before a fault of the list is checked first.
template <typename Check>
bool validate(const DictionaryManifest& manifest, const std::vector<std::string>& roles,
              std::string* error, Check check) {
  // The order decides which message wins: first the files that stand before a fault of the list,
  // then that fault, then a missing role. `error` is left alone on success.
  std::vector<const DictionaryManifestFile*> wanted;
  const std::string fault_of_list = find_fault(manifest, roles, &wanted);
  std::string fault = check(wanted);
  if (fault.empty()) fault = fault_of_list;
  if (fault.empty()) fault = find_missing_role(manifest, roles);
  return fault.empty() || fail(error, fault);
}

std::string not_found(const DictionaryManifestFile& file) {
  return file.required ? "manifest file not found: " + file.path : "";
}

std::string check_size(const DictionaryManifestFile& file, int64_t actual) {
  if (static_cast<uint64_t>(actual) == file.size) return "";
  return "manifest size mismatch: " + file.path + " expected=" + std::to_string(file.size) +
         " actual=" + std::to_string(actual);
}

std::string check_hash(const DictionaryManifestFile& file, const std::string& actual) {
  return ascii_lower(file.sha256) == actual ? "" : "manifest hash mismatch: " + file.path;
}

std::string check_by_path(const DictionaryManifestFile& file) {
  kolva::platform::FileInfo info;
  if (!kolva::platform::get_file_info(file.full_path, &info) || !info.is_regular_file) {
    return not_found(file);
  }
  // The size is compared first, so a file of the wrong length is refused without being hashed.
  std::string fault = check_size(file, info.size);
  std::string hash;
  if (!fault.empty() || !compute_file_sha256(file.full_path, &hash, &fault)) return fault;
  return check_hash(file, hash);
}

bool hash_descriptor(int fd, uint64_t size, std::string* hex) {
  std::vector<char> block(1 << 20);
  kolva::platform::Sha256 hash;
  for (uint64_t done = 0; done < size;) {
    // Reads at most 1 MiB at a time: 2.5 MiB take two full blocks and a half one. A short read
    // just moves `done` by less.
    const size_t piece = std::min<uint64_t>(block.size(), size - done);
    const ssize_t got = kolva::platform::retried(
        [&] { return ::pread(fd, block.data(), piece, static_cast<off_t>(done)); });
    // A result of 0 means that the file ended before the recorded size, which is a failure like a
    // read error.
    if (got <= 0) return false;
    hash.update(block.data(), static_cast<size_t>(got));
    done += static_cast<uint64_t>(got);
  }
  *hex = kolva::platform::sha256_hex(hash.finish());
  return true;
}

// Nanoseconds count as well, since a rewrite of equal length can fall within the same second.
bool same_file(const struct stat& a, const struct stat& b) {
  return a.st_size == b.st_size && a.st_ino == b.st_ino && a.st_mtim.tv_sec == b.st_mtim.tv_sec &&
         a.st_mtim.tv_nsec == b.st_mtim.tv_nsec;
}

std::string check_descriptor(const DictionaryManifestFile& file, int fd) {
  struct stat before;
  // A negative descriptor stands for a failed open; it and anything but a regular file, such as a
  // folder, are reported as not found.
  if (fd < 0 || ::fstat(fd, &before) != 0 || !S_ISREG(before.st_mode)) return not_found(file);
  if (std::string fault = check_size(file, before.st_size); !fault.empty()) return fault;
  std::string hash;
  if (!hash_descriptor(fd, file.size, &hash)) return "read file failed: " + file.full_path;
  // The status is taken again after hashing, so that a write during the read is noticed instead of
  // passing as a matching hash.
  struct stat after;
  if (::fstat(fd, &after) != 0 || !same_file(before, after)) {
    return "manifest file changed while it was read: " + file.path;
  }
  return check_hash(file, hash);
}

// Head of this thread's chain of guards, linked through `outer_`; null when there is none.
thread_local const ScopedVerifiedDictionaryFiles* innermost_guard = nullptr;

}  // namespace

// The pointer leads into `files` and is good until that vector changes.
const DictionaryManifestFile* DictionaryManifest::find_role(std::string_view role) const {
  const auto found = std::find_if(files.begin(), files.end(),
                                  [&](const DictionaryManifestFile& f) { return f.role == role; });
  return found == files.end() ? nullptr : &*found;
}

// The manifest is looked for beside the dictionary: "data/x.bin" gives
// "data/dictionary_manifest.json", and a bare file name gives the bare manifest name.
std::string dictionary_manifest_path_for_dict(const std::string& dict_path) {
  return join_path(dirname_of(dict_path), kManifestName);
}

std::string dictionary_manifest_default_path() { return data_path(kManifestName); }

// The old contents are dropped first. After a failure the manifest may be partly filled, with the
// entries that stood before the faulty one, so use it only when this returns true.
bool load_dictionary_manifest(const std::string& path, DictionaryManifest* manifest,
                              std::string* error) {
  *manifest = {};
  std::string text;
  if (!read_text_file_utf8(path, &text, kLargestManifest)) {
    return fail(error, "manifest not found: " + path);
  }
  json document;
  try {
    document = json::parse(text);
  } catch (const json::exception& exception) {
    return fail(error, std::string("manifest parse failed: ") + exception.what());
  }
  manifest->path = path;
  manifest->folder = dirname_of(path);
  const std::string fault = read_manifest(document, manifest);
  return fault.empty() || fail(error, fault);
}

bool validate_dictionary_manifest_files(const DictionaryManifest& manifest,
                                        const std::vector<std::string>& required_roles,
                                        std::string* error) {
  return validate(manifest, required_roles, error, [](const auto& files) {
    return check_files(files, [&](size_t i) { return check_by_path(*files[i]); });
  });
}

bool open_validated_dictionary_files(const DictionaryManifest& manifest,
                                     const std::vector<std::string>& required_roles,
                                     VerifiedDictionaryFiles* files, std::string* error) {
  // Whatever the set held before is closed, even if the new files turn out to be bad.
  files->clear();
  const bool valid = validate(manifest, required_roles, error, [&](const auto& wanted) {
    // Every file is opened before hashing starts. A failed open is stored as well, to keep
    // files_[i] in step with wanted[i], and the vector no longer grows when the threads read it.
    for (const DictionaryManifestFile* file : wanted) {
      // O_NONBLOCK keeps the open from waiting on a pipe without a writer, which is then refused
      // as not a regular file. O_CLOEXEC closes the descriptor in programs started by this
      // process.
      const int fd = kolva::platform::retried(
          [&] { return ::open(file->full_path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC); });
      files->files_.push_back({file->full_path, fd, file->size});
    }
    return check_files(wanted,
                       [&](size_t i) { return check_descriptor(*wanted[i], files->files_[i].fd); });
  });
  if (!valid) files->clear();
  return valid;
}

VerifiedDictionaryFiles::VerifiedDictionaryFiles(VerifiedDictionaryFiles&& other) noexcept
    : files_(std::exchange(other.files_, {})) {}

VerifiedDictionaryFiles& VerifiedDictionaryFiles::operator=(
    VerifiedDictionaryFiles&& other) noexcept {
  // Moving a set onto itself would otherwise close its own descriptors. The set on the right is
  // left empty, so each descriptor has one owner.
  if (this != &other) {
    clear();
    files_ = std::exchange(other.files_, {});
  }
  return *this;
}

void VerifiedDictionaryFiles::clear() {
  for (const File& file : files_) {
    if (file.fd >= 0) ::close(file.fd);
  }
  files_.clear();
}

bool VerifiedDictionaryFiles::has_path(const std::string& full_path) const {
  return std::any_of(files_.begin(), files_.end(),
                     [&](const File& file) { return file.full_path == full_path; });
}

bool VerifiedDictionaryFiles::map(const std::string& full_path, const char** data,
                                  size_t* size) const {
  const auto file = std::find_if(files_.begin(), files_.end(),
                                 [&](const File& entry) { return entry.full_path == full_path; });
  struct stat status;
  // The size is tested again because touching mapped pages beyond the end of a shortened file
  // raises SIGBUS.
  if (file == files_.end() || ::fstat(file->fd, &status) != 0 || !S_ISREG(status.st_mode) ||
      static_cast<uint64_t>(status.st_size) != file->size) {
    return false;
  }
  // Mapped from the descriptor, so a new file under the same path makes no difference. The region
  // stays valid after the descriptor is closed.
  void* start = ::mmap(nullptr, file->size, PROT_READ, MAP_SHARED, file->fd, 0);
  if (start == MAP_FAILED) return false;
  ::madvise(start, file->size, MADV_WILLNEED);
  *data = static_cast<const char*>(start);
  *size = file->size;
  return true;
}

// The set is held by reference and has to outlive the guard.
ScopedVerifiedDictionaryFiles::ScopedVerifiedDictionaryFiles(const VerifiedDictionaryFiles& files)
    : files_(files), outer_(innermost_guard) {
  innermost_guard = this;
}

ScopedVerifiedDictionaryFiles::~ScopedVerifiedDictionaryFiles() { innermost_guard = outer_; }

int map_verified_dictionary_file(const std::string& full_path, const char** data, size_t* size) {
  for (const auto* guard = innermost_guard; guard; guard = guard->outer_) {
    // The innermost guard that lists the path decides. If its mapping fails the answer is 2, and
    // no outer guard is tried.
    if (guard->files_.has_path(full_path)) return guard->files_.map(full_path, data, size) ? 1 : 2;
  }
  return 0;
}

bool compute_file_sha256(const std::string& path, std::string* hex, std::string* error) {
  return kolva::platform::sha256_file_hex(path, hex, error);
}

}  // namespace mivora
