/*
 * Finds the folder that holds the user's data for a name: the one the stored pointer leads to if
 * it can be used, else the default one below the home folder. resolve joins the two and remembers
 * the result, so that name_for can later give the name for that path. The helpers for paths and
 * contents look at the disk afresh at each call. One mutex guards the remembered names and the
 * test hooks, and is held only while values are copied in or out.
 */
#include "service/datamove/data_folder.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unicode/locid.h>
#include <unicode/normalizer2.h>
#include <unicode/unistr.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <system_error>
#include <utility>

#include "formats/info_plist.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/preferences.h"
#include "service/service_log.h"

namespace kvb::datamove {

using kolva::platform::with_slash;

namespace {

// Any of these shows that a folder holds our user's data.
constexpr std::array kDataFiles = {"default.json", "learning_pinyin.tsv", "user_pinyin.tsv",
                                   "learning_english.json", "input_state.json"};

struct Shared {
  std::mutex mutex;  // never held during file work
  std::map<std::string, std::string> names;
  TestHooks hooks;
};

Shared& shared() {
  static Shared& all = *new Shared;  // the mover's thread may still ask at exit
  return all;
}

std::string pointer_key(const std::string& name) { return "UserDataFolder." + name; }

std::string bundle_identifier() {
  constexpr std::string_view kPrograms = "MacOS/";
  constexpr uint64_t kLargestInfo = 1 << 20;
  std::string contents = kolva::platform::executable_directory();
  // "/x/Contents/MacOS/" is cut to "/x/Contents/", where Info.plist is read. A program that lies
  // elsewhere has no identifier, and pointer_domain falls back to the shared domain.
  if (!contents.ends_with(kPrograms)) return "";
  contents.resize(contents.size() - kPrograms.size());
  std::string xml;
  if (!kolva::platform::read_file(contents + "Info.plist", kLargestInfo, &xml)) return "";
  const mivora::InfoPlist info = mivora::parse_info_plist(xml);
  const auto found = info.find("CFBundleIdentifier");
  return found == info.end() || found->second.find('/') != std::string::npos ? "" : found->second;
}

bool exists(const std::string& path) {
  struct stat status;
  return ::lstat(path.c_str(), &status) == 0;
}

// Brings a path to one spelling for comparing: composed letters, then lower case by the rules of
// no particular language. An accented letter thus matches itself whether it was written as one
// code point or two.
std::string folded(const std::string& path) {
  std::u16string valid;
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* composer = icu::Normalizer2::getNFCInstance(error);
  // The converted text is not used; this only tests the path. One that is not valid UTF-8 is
  // returned unchanged, since converting it would replace the bad bytes and could make different
  // paths look equal.
  if (U_FAILURE(error) || !kolva::platform::utf8_to_utf16_strict(path, &valid)) return path;
  std::string out;
  composer->normalize(icu::UnicodeString::fromUTF8(path), error)
      .toLower(icu::Locale::getRoot())
      .toUTF8String(out);
  return out;
}

}  // namespace

std::string default_dir(const std::string& name) {
  // A name with a slash would lead to some other folder than one directly below Application
  // Support.
  if (name.empty() || name.find('/') != name.npos) return "";
  const std::string home = kolva::platform::home_directory();
  if (home.size() <= 1) return "";
  return home + "Library/Application Support/" + name + "/";
}

std::string pointer_domain() {
  if (std::string domain = test_hooks().pointer_domain; !domain.empty()) return domain;
  // Read once and kept for the life of the process.
  static const std::string& own = *new std::string(bundle_identifier());
  return own.empty() ? mivora::shared_preferences_domain() : own;
}

// Earlier versions kept the pointer in the shared domain.
std::string read_pointer(const std::string& name) {
  std::string value;
  if (name.empty() ||
      (!kolva::platform::read_preference(pointer_domain(), pointer_key(name), &value) &&
       !kolva::platform::read_preference(mivora::shared_preferences_domain(), pointer_key(name),
                                         &value))) {
    return "";
  }
  // Only an absolute path counts; any other value is treated as no pointer.
  return value.starts_with('/') ? with_slash(value) : "";
}

bool write_pointer(const std::string& name, const std::string& folder) {
  if (name.empty() || test_hooks().fail_pointer_write) return false;
  const std::string domain = pointer_domain();
  const std::string old_domain = mivora::shared_preferences_domain();
  // With one domain for both there is no old value, and clearing it would erase the new one.
  const auto forget_old = [&] {
    return domain == old_domain ||
           kolva::platform::write_preference(old_domain, pointer_key(name), "");
  };
  // The old one would show through a removed one, so it goes first.
  if (folder.empty() && !forget_old()) return false;
  if (!kolva::platform::write_preference(domain, pointer_key(name), with_slash(folder))) {
    return false;
  }
  // The result does not matter: read_pointer asks the program's own domain first, so the new value
  // hides an old one that stays.
  if (!folder.empty()) forget_old();
  return true;
}

Resolved resolve(const std::string& name) {
  Resolved result{default_dir(name), read_pointer(name)};
  if (!result.pointed_path.empty()) {
    const std::string folder = without_slash(result.pointed_path);
    // Creating files in a folder needs both the right to write and the right to enter.
    if (is_dir(folder) && ::access(folder.c_str(), W_OK | X_OK) == 0) {
      result.path = result.pointed_path;
    } else {
      // The pointer itself is kept, so the chosen folder is used again once it is back.
      result.pointer_unavailable = true;
      log_error(
          "the chosen user data folder is missing or cannot be written; "
          "the default is used");
    }
  }
  if (!result.path.empty()) remember(result.path, name);
  return result;
}

void remember(const std::string& folder, const std::string& name) {
  std::lock_guard lock(shared().mutex);
  // Keys end in "/", so a folder is found with or without one.
  shared().names[with_slash(folder)] = name;
}

std::string name_for(const std::string& folder) {
  std::lock_guard lock(shared().mutex);
  const auto found = shared().names.find(with_slash(folder));
  return found == shared().names.end() ? "" : found->second;
}

std::string without_slash(std::string path) {
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

std::string real_dir(const std::string& path) {
  if (path.empty()) return "";
  // realpath allocates the result itself when given no buffer, so it must go back through free. A
  // path that does not exist gives an empty string.
  const std::unique_ptr<char, decltype(&::free)> real(
      ::realpath(without_slash(path).c_str(), nullptr), &::free);
  return real ? with_slash(real.get()) : "";
}

std::string parent_of(const std::string& path) {
  const std::string folder = without_slash(path);
  // "/a/b/" gives "/a/", and "/" gives itself. The result keeps its slash, so a name can be
  // appended directly.
  return folder.substr(0, folder.rfind('/') + 1);
}

// The slash at both ends keeps "/a/Data2" from counting as inside "/a/Data". A folder is within
// itself.
bool within(const std::string& path, const std::string& base) {
  return !path.empty() && !base.empty() &&
         folded(with_slash(path)).starts_with(folded(with_slash(base)));
}

// Compares device and inode, so two spellings of one folder match. False when either is missing.
bool same_folder(const std::string& a, const std::string& b) {
  struct stat first;
  struct stat second;
  return ::lstat(without_slash(a).c_str(), &first) == 0 &&
         ::lstat(without_slash(b).c_str(), &second) == 0 && first.st_dev == second.st_dev &&
         first.st_ino == second.st_ino;
}

bool is_dir(const std::string& path) {
  struct stat status;
  return ::lstat(without_slash(path).c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

bool entries_of(const std::string& folder, std::vector<std::string>* names) {
  names->clear();
  std::error_code error;
  // Errors come back in the code instead of as exceptions. When reading breaks off, the names
  // found so far stay in the list and the result is false, so a caller that deletes or copies must
  // look at it.
  for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    std::string name = entry->path().filename();
    // A file manager's note, not the user's.
    if (name != ".DS_Store") names->push_back(std::move(name));
  }
  return !error;
}

bool has_kolva_data(const std::string& folder) {
  const std::string path = with_slash(folder);
  // Asked first, because a half copy may already hold some of the files below.
  if (exists(path + kIncompleteMarker)) return false;
  for (const char* file : kDataFiles) {
    if (exists(path + file)) return true;
  }
  return false;
}

uint64_t data_size(const std::string& folder) {
  const std::string path = with_slash(folder);
  std::vector<std::string> names;
  entries_of(path, &names);
  uint64_t size = 0;
  for (const std::string& name : names) {
    struct stat status;
    // What cannot be read is skipped and links add nothing, so the sum can be too small but does
    // not fail.
    if (::lstat((path + name).c_str(), &status) != 0) continue;
    if (S_ISDIR(status.st_mode)) size += data_size(path + name);
    if (S_ISREG(status.st_mode)) size += static_cast<uint64_t>(status.st_size);
  }
  return size;
}

TestHooks test_hooks() {
  std::lock_guard lock(shared().mutex);
  // Returns a copy, so that a hook runs without the mutex and may itself call functions that lock
  // it.
  return shared().hooks;
}

void set_test_hooks(TestHooks hooks) {
  std::lock_guard lock(shared().mutex);
  // The swap leaves the old hooks in the parameter, which is destroyed only after the lock is
  // released.
  std::swap(shared().hooks, hooks);
}

void move_step(const char* name) {
  if (const auto step = test_hooks().step) step(name);
}

}  // namespace kvb::datamove
