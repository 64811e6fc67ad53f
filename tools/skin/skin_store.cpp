/*
 * Finds skins in two roots, the user's folder and the built-in one, and turns each skin folder
 * into a SkinEntry. The user's root comes first throughout, so a user skin hides a built-in one
 * with the same id. Names given by the user sit in one JSON file beside the skin folders and are
 * laid over an entry after its package is loaded; skin.json itself isn't changed here. Nothing is
 * kept between calls, so folders and names are read anew. Removing and renaming do their checks
 * before they touch the disk.
 */
#include "tools/skin/skin_store.h"

#include <algorithm>

#include "formats/skin_id.h"
#include "formats/visible_text.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "platform/trash.h"
#include "tools/shared/package_files.h"

namespace mivora {

using kolva::platform::directory_exists;
using kolva::platform::file_exists;
using kolva::platform::with_slash;
using nlohmann::json;
using skin_tool::Problem;

namespace {

constexpr const char* kNamesFile = ".names.json";
constexpr uint64_t kNamesLimit = 65536;  // bytes
// Reading stops at this many and write_names refuses more, so a name for one more skin can't be
// saved while those already there can still be changed.
constexpr size_t kMostNames = 500;
constexpr size_t kLongestName = 40;
// In bytes, with the number that unused_skin_id puts behind an id included.
constexpr size_t kLongestId = 64;

// Only whether the strict conversion succeeds matters; the UTF-16 text is thrown away.
bool is_text(const std::string& text) {
  std::u16string ignored;
  return kolva::platform::utf8_to_utf16_strict(text, &ignored);
}

std::vector<std::string> ids_in(const std::string& folder) {
  std::vector<kolva::platform::DirectoryEntry> entries;
  // The result isn't looked at: whatever is in entries afterwards is used, and an empty root gives
  // no ids.
  if (!folder.empty()) kolva::platform::list_directory(folder, &entries);
  std::vector<std::string> ids;
  for (const auto& entry : entries) {
    // A folder without skin.json isn't listed, and neither is one whose name isn't a valid id.
    if (entry.info.is_directory && valid_skin_id(entry.name) &&
        file_exists(with_slash(folder) + entry.name + "/skin.json")) {
      ids.push_back(entry.name);
    }
  }
  return ids;
}

// Loads the folder and copies what the package says. A skin that doesn't load still gives an
// entry, with ok false and the first error, so that it can be shown in a list.
SkinEntry entry_from_folder(const std::string& id, SkinOrigin origin, const std::string& root) {
  SkinEntry entry;
  // The id serves as the name until a package supplies a better one.
  entry.id = entry.name = id;
  entry.origin = origin;
  entry.folder = with_slash(root) + id + "/";
  const SkinLoadResult loaded = load_skin_folder(entry.folder);
  for (const SkinDiagnostic& diagnostic : loaded.diagnostics) {
    if (!diagnostic.error) {
      ++entry.warnings;
    } else if (entry.problem_en.empty()) {
      // Both languages come from the same diagnostic; later errors are dropped.
      entry.problem_zh = diagnostic.zh;
      entry.problem_en = diagnostic.en;
    }
  }
  if (!loaded.package) return entry;
  const SkinPackage& package = *loaded.package;
  entry.ok = true;
  entry.name = package.name;
  entry.name_en = package.name_en;
  entry.author = package.author;
  entry.version = package.version;
  entry.description = package.description;
  entry.base = package.base;
  entry.package = loaded.package;
  return entry;
}

// Replaces the name in both languages, since the user gives just one. Must come after
// entry_from_folder, which would otherwise put the package's name back.
void take_name(const std::map<std::string, std::string>& names, SkinEntry* entry) {
  const auto name = names.find(entry->id);
  if (name != names.end()) entry->name = entry->name_en = name->second;
}

bool write_names(const SkinRoots& roots, const std::map<std::string, std::string>& names) {
  return !roots.user.empty() && names.size() <= kMostNames &&
         kolva::platform::write_file_atomically(with_slash(roots.user) + kNamesFile,
                                                json(names).dump(2) + "\n");
}

// Without what nobody sees at either end.
std::string trimmed_name(const std::string& name) {
  std::string text;
  for (const char c : name) {
    // Control characters go from the middle as well. Without the cast, bytes of Chinese characters
    // would be negative where char is signed, and would be dropped too.
    if (static_cast<unsigned char>(c) >= 0x20 && c != 0x7F) text += c;
  }
  constexpr const char* kSpaces[] = {" ", "　"};
  for (bool again = true; again;) {
    again = false;
    for (const std::string space : kSpaces) {
      if (text.starts_with(space)) {
        text.erase(0, space.size());
        again = true;
      } else if (text.ends_with(space)) {
        text.resize(text.size() - space.size());
        again = true;
      }
    }
  }
  return text;
}

}  // namespace

// The looks have neither folder nor package, so there is nothing to load and ok is set at once.
SkinEntry builtin_skin_entry(bool dark) {
  SkinEntry entry;
  entry.id = dark ? kSkinDarkId : kSkinLightId;
  entry.origin = SkinOrigin::look;
  entry.name = dark ? "柯瓦深色" : "柯瓦浅色";
  entry.name_en = dark ? "Kolva Dark" : "Kolva Light";
  entry.base = dark ? "moon_dark" : "moon_light";
  entry.ok = true;
  return entry;
}

std::vector<SkinEntry> list_skins(const SkinRoots& roots) {
  std::vector<SkinEntry> entries = {builtin_skin_entry(false), builtin_skin_entry(true)};
  const std::map<std::string, std::string> names = read_skin_names(roots);
  const std::vector<std::string> own = ids_in(roots.user);
  // User skins come right behind the two looks, and the built-in folders last.
  for (const std::string& id : own) {
    entries.push_back(entry_from_folder(id, SkinOrigin::user, roots.user));
    take_name(names, &entries.back());
  }
  for (const std::string& id : ids_in(roots.builtin)) {
    // Compares ids, not loaded skins, so a user skin with errors hides the built-in one as well.
    if (std::find(own.begin(), own.end(), id) != own.end()) continue;
    entries.push_back(entry_from_folder(id, SkinOrigin::built_in, roots.builtin));
  }
  return entries;
}

SkinEntry skin_entry(const SkinRoots& roots, const std::string& id) {
  if (id == kSkinLightId || id == kSkinDarkId) return builtin_skin_entry(id == kSkinDarkId);
  // The id becomes part of a path below, so it is checked first. The looks had to be answered
  // before this, as they have no folder.
  if (!valid_skin_id(id)) return {};
  if (!roots.user.empty() && directory_exists(with_slash(roots.user) + id)) {
    SkinEntry entry = entry_from_folder(id, SkinOrigin::user, roots.user);
    take_name(read_skin_names(roots), &entry);
    return entry;
  }
  if (!roots.builtin.empty() && directory_exists(with_slash(roots.builtin) + id)) {
    return entry_from_folder(id, SkinOrigin::built_in, roots.builtin);
  }
  return {};
}

std::map<std::string, std::string> read_skin_names(const SkinRoots& roots) {
  std::map<std::string, std::string> names;
  std::string text;
  if (roots.user.empty() || !kolva::platform::read_regular_file(with_slash(roots.user) + kNamesFile,
                                                                kNamesLimit, &text)) {
    return names;
  }
  // Without exceptions: text that isn't JSON gives a discarded value, which is no object, and so
  // no names.
  const json document = json::parse(text, nullptr, false);
  if (!document.is_object()) return names;
  for (const auto& [id, value] : document.items()) {
    if (names.size() == kMostNames) break;
    // A bad entry is skipped without losing the others. It is gone from the file the next time the
    // names are written.
    if (!valid_skin_id(id) || !value.is_string()) continue;
    const std::string name = value;
    if (!name.empty() && is_text(name) && utf8_length(name) <= kLongestName) names[id] = name;
  }
  return names;
}

void forget_skin_name(const SkinRoots& roots, const std::string& id) {
  std::map<std::string, std::string> names = read_skin_names(roots);
  // Writes only if there was a name. If the name stayed, a later skin with the same id would show
  // it.
  if (names.erase(id) > 0) write_names(roots, names);
}

// Works byte by byte: "My_Skin v1.0!" first becomes "my_skin-v1.0-" and then loses the dash at the
// end. The result may already be taken; unused_skin_id sees to that.
std::string derive_skin_id(const std::string& text) {
  std::string id;
  for (char c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    const bool starts = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
    if (starts || (!id.empty() && (c == '_' || c == '.'))) {
      // Runs of other bytes, dashes included, give a single dash, and none at the start. A Chinese
      // character is three such bytes and so one dash.
      id += c;
    } else if (!id.empty() && id.back() != '-') {
      id += '-';
    }
  }
  // Cut before trimming, since the cut itself can leave a dash or dot at the end.
  id = id.substr(0, kLongestId);
  while (id.ends_with('-') || id.ends_with('.')) id.pop_back();
  return valid_skin_id(id) ? id : "skin";
}

std::string unused_skin_id(const SkinRoots& roots, const std::string& id) {
  if (!skin_id_taken(roots, id)) return id;
  // Counts from 2, the plain id being the first. A free and valid id is the only way out of the
  // loop, so the id passed in must stay valid with a number behind it.
  for (int number = 2;; ++number) {
    const std::string suffix = "-" + std::to_string(number);
    // Makes room for the suffix: of an id with 64 characters, 62 stay before "-2" and 61 before
    // "-10".
    std::string other = id.substr(0, kLongestId - suffix.size());
    while (other.ends_with('-') || other.ends_with('.')) other.pop_back();
    other += suffix;
    if (valid_skin_id(other) && !skin_id_taken(roots, other)) return other;
  }
}

bool skin_id_taken(const SkinRoots& roots, const std::string& id) {
  // Asks for the path itself, not for a skin.json in it. Built-in ids count too, since a user
  // folder of that name would hide the built-in skin.
  return (!roots.user.empty() && package_files::exists(with_slash(roots.user) + id)) ||
         (!roots.builtin.empty() && package_files::exists(with_slash(roots.builtin) + id));
}

bool remove_user_skin(const SkinRoots& roots, const std::string& id, Problem* problem) {
  // Sets the reason and gives false, so that a check can leave the function in one statement. On
  // success the problem isn't touched.
  const auto refuse = [&](Problem why) {
    *problem = std::move(why);
    return false;
  };
  if (!valid_skin_id(id)) return refuse({"皮肤 id 无效", "the skin id is not valid"});
  const std::string root = package_files::full_path(roots.user);
  if (root.empty()) return refuse({"找不到用户皮肤文件夹", "there is no user skins folder"});
  const std::string folder = root + "/" + id;
  if (!directory_exists(folder)) return refuse({"找不到这个皮肤", "the skin does not exist"});
  // A link may lead to a folder outside the skins folder.
  if (package_files::is_link(folder)) {
    return refuse({"皮肤文件夹是链接，不删除", "the skin folder is a link and is not deleted"});
  }
  if (!file_exists(folder + "/skin.json")) {
    return refuse({"没有这个皮肤：同名的文件夹里没有 skin.json，不删除",
                   "there is no such skin: the folder of that name has no skin.json, and is not "
                   "deleted"});
  }
  if (!kolva::platform::move_to_trash(folder)) {
    return refuse({"无法把皮肤移到回收站", "cannot move the skin to the Recycle Bin"});
  }
  // Comes after the move, so that a skin that couldn't be removed keeps its name.
  forget_skin_name(roots, id);
  return true;
}

bool rename_user_skin(const SkinRoots& roots, const std::string& id, const std::string& name,
                      Problem* problem) {
  const auto refuse = [&](Problem why) {
    *problem = std::move(why);
    return false;
  };
  if (!valid_skin_id(id)) return refuse({"皮肤 id 无效", "the skin id is not valid"});
  // Needs a folder of the user's own, so a skin that exists only among the built-in ones is
  // refused.
  if (roots.user.empty() || !file_exists(with_slash(roots.user) + id + "/skin.json")) {
    return refuse({"只能重命名你自己的皮肤", "only your own skins can be renamed"});
  }
  // Has to come before the name is saved: the JSON library throws when it writes text that isn't
  // valid UTF-8.
  if (!is_text(name)) return refuse({"名称不是有效的文字", "the name is not valid text"});
  const std::string shown = trimmed_name(name);
  if (shown.empty()) return refuse({"名称不能为空", "the name cannot be empty"});
  // Counted after trimming, so spaces at the ends don't use up the limit.
  if (utf8_length(shown) > kLongestName) {
    return refuse({"名称最多 40 个字符", "the name has at most 40 characters"});
  }
  // The file holds the names of all skins, so they are read, changed and written back together.
  std::map<std::string, std::string> names = read_skin_names(roots);
  names[id] = shown;
  if (!write_names(roots, names)) return refuse({"无法保存名称", "cannot save the name"});
  return true;
}

}  // namespace mivora
