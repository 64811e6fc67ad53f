/*
 * Installs packages by renaming, so that a half-written one is not seen among the others. After
 * open, the caller fills a folder in the work folder, and install moves it to its place; the work
 * folder goes when the object does. With `replace` the old package is first set aside below
 * .staging, and the name of that folder tells settle_leftovers, after a run that was cut short,
 * whether to give the package back or to trash it.
 */
#include "tools/shared/staging.h"

#include <unistd.h>

#include <chrono>
#include <ctime>
#include <utility>

#include "platform/files.h"
#include "platform/trash.h"
#include "tools/shared/package_files.h"

namespace mivora {

using namespace package_files;
using kolva::platform::create_directories;
using kolva::platform::create_directory;

namespace {

constexpr const char* kAside = "old-";
constexpr const char* kGone = "gone-";
constexpr int64_t kStaleSeconds = 3600;  // younger ones may belong to a tool at work

// The process number parts tools that run at once, the microseconds parts calls within one tool.
std::string tag() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::to_string(::getpid()) + "-" +
         std::to_string(std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

}  // namespace

Staging::Staging(std::string packages)
    : packages_(std::move(packages)), staging_(packages_ + "/.staging") {}

// The staging folder itself only goes when no other tool and no leftover is in it.
Staging::~Staging() {
  if (work_.empty()) return;
  remove_tree(work_);
  remove_empty_folder(staging_);
}

void Staging::settle(const std::string& leftover, bool replaced) {
  std::vector<Entry> packages;
  list(leftover, &packages);
  for (const Entry& package : packages) {
    if (!package.directory) continue;
    const std::string path = leftover + "/" + package.name;
    const std::string home = packages_ + "/" + package.name;
    // A package goes home only if its place is free and it was not replaced. The trash is told
    // `home` as the place it came from.
    if (replaced || exists(home)) {
      kolva::platform::move_to_trash(path, nullptr, home);
    } else {
      move_entry(path, home);
    }
  }
  // Does nothing while a package is still inside, so a later run can try again.
  remove_empty_folder(leftover);
}

void Staging::settle_leftovers() {
  std::vector<Entry> entries;
  if (is_link(staging_) || !list(staging_, &entries)) return;
  for (const Entry& entry : entries) {
    const std::string path = staging_ + "/" + entry.name;
    const bool gone = entry.name.starts_with(kGone);
    if (!entry.directory) continue;
    // Packages of the user's lie in these, so they are settled at any age; other folders hold only
    // unfinished work.
    if (gone || entry.name.starts_with(kAside)) {
      settle(path, gone);
    } else if (std::time(nullptr) - entry.time > kStaleSeconds) {
      remove_tree(path);
    }
  }
}

// work_ is set last, so after a failure the destructor removes nothing.
Staging::Opened Staging::open() {
  if (!create_directories(packages_)) return Opened::no_packages_folder;
  if (is_link(staging_)) return Opened::is_link;
  const std::string work = staging_ + "/" + tag();
  if (exists(work) || !create_directory(staging_) || !create_directory(work)) return Opened::no;
  work_ = work;
  return Opened::yes;
}

Staging::Installed Staging::install(const std::string& id, bool replace) {
  const std::string fresh = work_ + "/" + id;
  const std::string target = packages_ + "/" + id;
  if (!replace) return move_entry(fresh, target) ? Installed::yes : Installed::no;

  const std::string name = tag();
  const std::string aside = staging_ + "/" + kAside + name;
  const std::string old = aside + "/" + id;
  // If any of the three fails, the old package is still in its place.
  if (is_link(target) || !create_directory(aside) || !move_entry(target, old)) {
    remove_empty_folder(aside);
    return Installed::old_stays;
  }
  if (!move_entry(fresh, target)) {
    // Puts the old package back. If that fails too, it stays under "old-", and settle_leftovers
    // gives it back later.
    if (move_entry(old, target)) remove_empty_folder(aside);
    return Installed::no;
  }
  if (!kolva::platform::move_to_trash(old, nullptr, target)) {
    // The new package is in place by now. The name "gone-" keeps the old one from coming back,
    // even if the new one is removed before the next try.
    move_entry(aside, staging_ + "/" + kGone + name);
  }
  remove_empty_folder(aside);
  return Installed::yes;
}

}  // namespace mivora
