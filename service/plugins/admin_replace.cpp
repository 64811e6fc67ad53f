// Puts a package in the place of an installed one, and removes plugins. A plugin that is
// in use is first taken out of its tasks. The folders change places in one step, and the
// emptied tasks are noted in a file, so that a crash leaves the old plugin or the new one
// at its work. The note also names the old plugin's folder until that is in the trash.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>

#include "platform/files.h"
#include "platform/json.h"
#include "service/plugins/admin_state.h"
#include "service/plugins/consents.h"
#include "service/plugins/model_roles.h"

namespace mivora::plugin {

using nlohmann::json;
using settings::models::kRoles;
using settings::models::Plugins;
using settings::models::Role;

namespace {

// Commits a held import, beside the installed plugin or over it, and deletes plugins. Replacing
// and deleting keep to one order: settle a note left from before, read the settings, note and
// clear the roles, wait for the process to exit, and only then touch the folder. A failure after
// the roles were cleared tries to give them back. The note goes once the settings are in order
// again, and one that is still there is picked up by finish_interrupted_replacement.
bool rename_folder(const std::string& from, const std::string& to, unsigned flags) {
  return ::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags) == 0;
}

// For "voice" this tries "voice (old)", then "voice (old 2)" up to "voice (old 99)". The last is
// returned untested; if it is taken as well, the rename in replace fails and the replacement is
// undone. finish_interrupted_replacement relies on this form of the name.
std::string free_old_name(const std::string& target) {
  std::string name = target + " (old)";
  for (int number = 2; number < 100 && exists(name); ++number) {
    name = target + " (old " + std::to_string(number) + ")";
  }
  return name;
}

}  // namespace

// A link without a target counts as existing, since its name is taken. Any failure of lstat counts
// as absent.
bool exists(const std::string& path) {
  struct stat status;
  return ::lstat(path.c_str(), &status) == 0;
}

// "/a/consents.json" gives "/a/plugin_roles.json". Without a slash, rfind returns npos, adding 1
// wraps to 0, and the bare file name remains.
std::string Admin::Impl::roles_note() const {
  const std::string& file = options.host.consent_file;
  return file.substr(0, file.rfind('/') + 1) + "plugin_roles.json";
}

// Must be on disk before the roles are cleared, or a crash in between would lose which ones the
// plugin held. `old` is a folder name without its path, and empty for a deletion.
bool Admin::Impl::note_roles(const Plugins& before, const std::string& id,
                             const std::string& old) const {
  json note = {{"id", id}, {"enable", before.enable}, {"roles", json::array()}, {"old", old}};
  for (const Role& role : kRoles) {
    if (before.*role.id == id) note["roles"].push_back(role.name);
  }
  return kolva::platform::write_file_atomically(roles_note(), note.dump());
}

// If the patch fails, the roles count as still held, and the note is removed because there is
// nothing to give back.
bool Admin::Impl::take_from_roles(const Plugins& before, const std::string& id) {
  if (patch(settings::models::clear_patch(before, id))) return true;
  kolva::platform::remove_file(roles_note());
  return false;
}

// Otherwise the note stays, for the next try.
bool Admin::Impl::give_roles_back(const Plugins& before, const std::string& id) {
  // The settings are read anew, as they may have changed since `before` was taken; restore_patch
  // gets both states.
  if (!patch(settings::models::restore_patch(before, plugins(), id))) return false;
  kolva::platform::remove_file(roles_note());
  return true;
}

void Admin::Impl::finish_interrupted_replacement() {
  std::string text;
  if (!kolva::platform::read_file(roles_note(), 4096, &text)) return;
  std::string id;
  std::string old;
  Plugins before;
  try {
    const json note = json::parse(text);
    id = note.at("id").get<std::string>();
    old = note.value("old", "");
    before.enable = note.at("enable").get<bool>();
    for (const Role& role : kRoles) {
      for (const json& held : note.at("roles")) {
        if (held == role.name) before.*role.id = id;
      }
    }
  } catch (const json::exception&) {
    // Parsing may break off with some fields already set. Clearing the id makes the check below
    // drop the note.
    id.clear();
  }
  if (!valid_plugin_id(id) || !exists(installed(id))) {
    kolva::platform::remove_file(roles_note());
    return;
  }
  const std::string left = options.host.plugins_dir + "/" + old;
  // The name comes from a file, so it must look like one from free_old_name before its folder goes
  // to the trash. For the id "voice", "voice (old 2)" passes, while "other" or a name with a slash
  // doesn't.
  if (old.starts_with(id + " (old") && old.find('/') == std::string::npos && exists(left) &&
      hooks.trash) {
    hooks.trash(left);
  }
  give_roles_back(before, id);
}

// Looks about every 20 ms, so some 250 times in 5000 ms. Without a host there is nothing to wait
// for. False means a stop or a timeout, which the callers tell apart by `stopped`.
bool Admin::Impl::wait_for_exit(const std::string& id) const {
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::milliseconds(options.exit_wait_ms);
  while (host && host->has_process(id)) {
    if (stopped || std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return true;
}

void Admin::Impl::commit_job(const HeldImport& import, bool replace_installed) {
  if (replace_installed) {
    replace(import);
    return discard(import);
  }
  // The id is chosen now and not taken from the earlier "keep_both_id", since that may have been
  // used in the meantime.
  const std::string id = settings::models::unused_plugin_id(
      import.id, [this](const std::string& other) { return exists(installed(other)); });
  const bool moved = rename_folder(import.package, installed(id), RENAME_NOREPLACE);
  discard(import);
  if (moved) {
    finish({{"id", id}});
  } else {
    fail("io");
  }
}

void Admin::Impl::replace(const HeldImport& import) {
  const std::string& id = import.id;
  const std::string target = installed(id);
  finish_interrupted_replacement();  // its note is about to be written over
  const std::string old = free_old_name(target);
  const Plugins before = plugins();
  const bool used = settings::models::uses_plugin(before, id);
  // The note is written even for a plugin without roles, because it also has to name the old
  // folder.
  if (!note_roles(before, id, old.substr(old.rfind('/') + 1)) ||
      (used && !take_from_roles(before, id))) {
    return fail("patch_failed");
  }
  const auto give_up = [&](const char* error, const char* detail) {
    if (used) {
      give_roles_back(before, id);
    } else {
      kolva::platform::remove_file(roles_note());
    }
    fail(error, detail);
  };
  if (!wait_for_exit(id)) {
    return give_up(stopped ? "stopped" : "replace_failed", "the plugin is still running");
  }
  const bool had_old = exists(target);
  // The exchange needs both paths to exist, hence the other flag when nothing is installed. After
  // it, the old plugin lies at the import's path and the target was at no moment empty.
  if (!rename_folder(import.package, target, had_old ? RENAME_EXCHANGE : RENAME_NOREPLACE)) {
    return give_up("replace_failed", "");
  }
  json result = {{"id", id}, {"replaced", true}};
  if (had_old) {
    // From here the file manager can restore it; from the folder of the import it can't.
    if (!rename_folder(import.package, old, RENAME_NOREPLACE)) {
      // Swaps the two back, so the old plugin is at its place again and the new one is where
      // discard expects it.
      rename_folder(import.package, target, RENAME_EXCHANGE);
      return give_up("replace_failed", "");
    }
    // Failing to trash the old folder doesn't undo the replacement; the result says where it was
    // left.
    if (!hooks.trash || !hooks.trash(old)) result["left_at"] = old;
  }
  finish(result);
  // Of a plugin without tasks this only lets the host look at it anew.
  if (!give_roles_back(before, id) && used) {
    fail("patch_failed", "the plugin was replaced, but its tasks could not be given back yet");
  }
}

// A path that is already gone counts as removed. Of a link only the link itself is deleted, not
// what it points to.
bool Admin::Impl::remove_to_trash(const std::string& path) const {
  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) return errno == ENOENT;
  if (S_ISLNK(status.st_mode)) return ::unlink(path.c_str()) == 0;
  return hooks.trash && hooks.trash(path);
}

void Admin::Impl::delete_job(const std::string& id) {
  const std::string folder = installed(id);
  if (!exists(folder)) return fail("not_found");
  finish_interrupted_replacement();  // its note is about to be written over
  const Plugins before = plugins();
  const bool used = settings::models::names_plugin(before, id);
  // Unlike in replace, a note is needed only if there are roles to restore, as no old folder is
  // set aside.
  if (used && (!note_roles(before, id, "") || !take_from_roles(before, id))) {
    return fail("patch_failed");
  }
  const auto give_up = [&](const char* error, const std::string& detail) {
    if (used) give_roles_back(before, id);
    fail(error, detail);
  };
  if (!wait_for_exit(id)) {
    return give_up(stopped ? "stopped" : "trash_failed", "the plugin is still running");
  }
  if (!remove_to_trash(folder)) return give_up("trash_failed", folder);
  // The plugin is gone, so its roles aren't given back and the note has served its purpose.
  if (used) kolva::platform::remove_file(roles_note());
  json result = {{"id", id}};
  const std::string data = options.host.data_dir + "/" + id;
  // With an empty data_dir the path would be "/voice" for the id "voice", at the root of the file
  // system, hence the test. Data that can't be removed is reported and doesn't fail the job.
  if (!options.host.data_dir.empty() && !remove_to_trash(data)) result["data_left_at"] = data;
  // Comes after the folder's removal, so a deletion that was given up leaves the consent as it
  // was.
  revoke_consent(options.host.consent_file, id);
  if (!used) reload();
  finish(result);
}

}  // namespace mivora::plugin
