/*
 * Decides whether the user's data folder can go under a chosen folder, and measures what the move
 * would need. check() leaves the work to examine(), which resolves the paths, compares the new
 * place with the folders in use, and then asks about its surroundings, its volume, its contents
 * and its space. Each of these questions answers with a word for the refusal, or with null to let
 * the next one be asked. The result is filled on the way, so after a refusal the fields of later
 * questions keep their defaults.
 */
#include "service/datamove/check.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "platform/directories.h"
#include "platform/files.h"
#include "service/datamove/data_folder.h"
#include "service/datamove/move_status.h"

namespace kvb::datamove {

using kolva::platform::VolumeKind;
using kolva::platform::with_slash;

namespace {

constexpr uint64_t kSpaceMargin = 64 << 20;

// Programs and system services own these. The folders under which removable disks
// appear are not among them.
constexpr const char* kSystemFolders[] = {"/bin/",   "/boot/",  "/dev/", "/etc/",  "/lib/",
                                          "/lib32/", "/lib64/", "/opt/", "/proc/", "/run/user/",
                                          "/sbin/",  "/snap/",  "/sys/", "/usr/",  "/var/"};

// Below the home folder: emptied, synchronised or guarded by others.
struct HomeFolder {
  const char* path;
  const char* refusal;
};
// Searched from the top, and the first folder around the target gives the refusal. The paths are
// appended to the home folder, which already ends in a slash.
constexpr HomeFolder kHomeFolders[] = {
    {"Library/Caches/", "caches_folder"},
    {".cache/", "caches_folder"},
    {"Desktop/", "protected_folder"},
    {"Documents/", "protected_folder"},
    {"Downloads/", "protected_folder"},
    {"Library/Mobile Documents/", "protected_folder"},
    {"Library/CloudStorage/", "protected_folder"},
    {"Library/Containers/", "protected_folder"},
    {"Library/Group Containers/", "protected_folder"},
    {".Trash/", "protected_folder"},
    {".local/share/Trash/", "protected_folder"},
};
constexpr const char* kApplicationSupport = "Library/Application Support/";

// Falls back on the given path when the folder cannot be resolved, so that the comparisons still
// have something to work with.
std::string real_or_given(const std::string& folder) {
  const std::string real = real_dir(folder);
  return real.empty() ? with_slash(folder) : real;
}

// The application folder that the path lies in, or else the path.
std::string application_around(const std::string& path) {
  constexpr std::string_view kEnd = ".app/";
  // The first match is the outermost application: "/Programs/A.app/Contents/B.app/data/" gives
  // "/Programs/A.app/".
  const size_t found = path.find(kEnd);
  return found == path.npos ? path : path.substr(0, found + kEnd.size());
}

bool other_data_above(const std::string& target) {
  // Starts above the target, whose own contents refusal_by_target judges. For "/a/b/Kolva/" it
  // looks into "/a/b/", "/a/" and "/", where it has to break off.
  for (std::string folder = parent_of(target); !folder.empty(); folder = parent_of(folder)) {
    if (has_kolva_data(folder)) return true;
    if (folder == "/") break;
  }
  return false;
}

const char* refusal_by_place(const std::string& target, const std::string& base) {
  const std::string home = real_dir(kolva::platform::home_directory());
  const auto holds_target = [&](const std::string& folder) { return within(target, folder); };
  // Some systems keep the home folders themselves in /var.
  const bool at_home = home.size() > 1 && holds_target(home);
  if (base == "/" || (!at_home && std::any_of(std::begin(kSystemFolders), std::end(kSystemFolders),
                                              holds_target))) {
    return "system_folder";
  }
  if (!at_home) return nullptr;
  for (const HomeFolder& folder : kHomeFolders) {
    if (holds_target(home + folder.path)) return folder.refusal;
  }
  // Directly in it lies one folder for each program; deeper down is theirs.
  const std::string support = home + kApplicationSupport;
  // The support folder itself may be chosen, as the default place lies there; a base such as
  // "Browser/" inside it is refused.
  return holds_target(support) && !same_folder(base, support) ? "inside_other_data" : nullptr;
}

const char* refusal_by_volume(const std::string& target, const std::string& base) {
  const TestHooks hooks = test_hooks();
  // Resolved first, because /tmp is a symbolic link on some systems and the target is already a
  // real path.
  if (!hooks.allow_temporary && within(target, real_dir("/tmp"))) return "temporary_folder";
  switch (hooks.volume_kind ? hooks.volume_kind(base) : kolva::platform::volume_kind(base)) {
    case VolumeKind::network:
      return "network_volume";
    case VolumeKind::removable:
      return "removable_volume";
    case VolumeKind::local:
      break;
  }
  return nullptr;
}

bool can_write_in(const std::string& folder) {
  const std::string probe = folder + ".kolva-write-test-" + std::to_string(::getpid());
  // O_EXCL and O_NOFOLLOW let the open fail rather than touch a file or link that already has this
  // name.
  const int fd = ::open(probe.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (fd < 0) return false;
  // Creating an empty file can succeed on a full disk, so one byte is written as well. The file is
  // removed either way.
  const bool written = ::write(fd, "z", 1) == 1;
  ::close(fd);
  ::unlink(probe.c_str());
  return written;
}

// What is at the target now, and whether files can be made there.
const char* refusal_by_target(const std::string& target, bool* existing) {
  // With the slash at its end, lstat would follow a symbolic link. Without it a link is seen as a
  // link and refused as no folder, even if it leads to one.
  const std::string folder = without_slash(target);
  struct stat status;
  if (::lstat(folder.c_str(), &status) != 0) {
    // Nothing is there yet, so the folder is made on trial, written into and removed again. This
    // also shows whether the base allows new folders.
    if (::mkdir(folder.c_str(), 0700) != 0) return "not_writable";
    const bool writable = can_write_in(target);
    ::rmdir(folder.c_str());
    return writable ? nullptr : "not_writable";
  }
  if (!S_ISDIR(status.st_mode)) return "target_not_folder";
  *existing = has_kolva_data(target);
  std::vector<std::string> names;
  // Our own data is accepted here and reported through `existing`. Any other folder must be listed
  // and found empty; one that cannot be listed counts as not empty.
  if (!*existing && !(entries_of(target, &names) && names.empty())) return "target_not_empty";
  return can_write_in(target) ? nullptr : "not_writable";
}

const char* measure_space(const std::string& base, Mode mode, Check* result) {
  const int64_t pretended = test_hooks().free_bytes;
  result->free_bytes = pretended >= 0 ? static_cast<uint64_t>(pretended)
                                      : kolva::platform::free_bytes(without_slash(base));
  // 100 MiB of data need 164 MiB, as the margin of 64 << 20 bytes is 64 MiB.
  const uint64_t wanted = result->size_bytes + kSpaceMargin;
  result->needed_bytes = mode == Mode::use_existing ? 0 : wanted;
  // Without a mode, the move counts as a copy when no data lies there. With data there, the choice
  // is still open, so lack of space is no refusal yet, though needed_bytes already tells what a
  // copy would take.
  const bool copies =
      mode == Mode::copy || mode == Mode::replace || (mode == Mode::none && !result->existing);
  return copies && result->free_bytes < wanted ? "no_space" : nullptr;
}

// Fills `result` up to the first reason against the move, which it returns.
const char* examine(const Context& context, const std::string& chosen, Mode mode, Check* result) {
  if (context.name.empty()) return "not_movable";
  if (move_active()) return "busy";
  const std::string current = real_or_given(context.current);
  result->size_bytes = data_size(current);

  std::string base;
  if (result->to_default) {
    const std::string parent = parent_of(default_dir(context.name));
    if (parent.empty()) return "not_a_folder";
    // The parents of the default place may not exist yet, and real_dir needs a folder it can
    // resolve. They stay even if the move is refused later.
    kolva::platform::create_directories(without_slash(parent));
    base = real_dir(parent);
  } else {
    if (!chosen.starts_with('/')) return "bad_request";
    base = real_dir(chosen);
  }
  if (base.empty() || !is_dir(base)) return "not_a_folder";
  result->target = base + context.name + "/";
  const std::string& target = result->target;

  // Asked before the tests for nesting, so that the present place is accepted and not refused as
  // inside itself. The remaining questions are skipped: free_bytes and needed_bytes stay 0.
  result->same = same_folder(target, current);
  if (result->same) return nullptr;
  if (within(target, current)) return "inside_current";
  if (within(current, target)) return "contains_current";
  if (within(target, real_dir(context.app_bundle))) return "inside_app";
  if (!context.data_folder.empty() &&
      within(target, application_around(real_or_given(context.data_folder)))) {
    return "inside_app";
  }
  if (other_data_above(target)) return "inside_other_data";
  if (const char* refusal = refusal_by_place(target, base)) return refusal;
  if (const char* refusal = refusal_by_volume(target, base)) return refusal;
  if (const char* refusal = refusal_by_target(target, &result->existing)) return refusal;
  if (const char* refusal = measure_space(base, mode, result)) return refusal;
  // The mode is judged last, so a caller that gets "needs_mode" also has `existing` and the sizes
  // to show with its question.
  if (mode == Mode::use_existing && !result->existing) return "no_existing_data";
  if (mode == Mode::copy && result->existing) return "needs_mode";
  return nullptr;
}

}  // namespace

Mode mode_from(std::string_view word) {
  // Compares with mode_name, so the words stand in one place. An unknown or empty word gives
  // Mode::none.
  for (const Mode mode : {Mode::copy, Mode::use_existing, Mode::replace}) {
    if (word == mode_name(mode)) return mode;
  }
  return Mode::none;
}

const char* mode_name(Mode mode) {
  switch (mode) {
    case Mode::copy:
      return "copy";
    case Mode::use_existing:
      return "use_existing";
    case Mode::replace:
      return "replace";
    case Mode::none:
      break;
  }
  return "";
}

Check check(const Context& context, const std::string& chosen, bool to_default, Mode mode) {
  Check result;
  result.to_default = to_default;
  const char* refusal = examine(context, chosen, mode, &result);
  result.ok = !refusal;
  if (refusal) result.error = refusal;
  return result;
}

}  // namespace kvb::datamove
