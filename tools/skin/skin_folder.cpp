/*
 * Resolves a command-line word to a skin folder, loads that folder with its pictures decoded, and
 * lists and copies its files. list_files walks the tree and yields paths relative to the folder;
 * copy_files takes such a list and keeps its order, which puts the description after the files it
 * describes.
 */
#include "tools/skin/skin_folder.h"

#include <algorithm>

#include "engine/skins/skin_decode.h"
#include "tools/shared/package_files.h"

namespace mivora::skin_tool {
namespace {

constexpr size_t kMostFiles = 200;
// The skin folder itself is depth 0. Files eight folders down are still taken, and a folder inside
// the eighth is refused.
constexpr int kDeepest = 8;

// relative is empty or ends in "/", as names are appended to it directly. files and total are
// shared by the whole recursion, so the limits hold for the tree and not for each folder. After a
// failure files keeps what was found so far.
bool walk(const std::string& root, const std::string& relative, int depth,
          std::vector<std::string>* files, uint64_t* total, std::string* error) {
  std::vector<package_files::Entry> entries;
  if (!package_files::list(root + "/" + relative, &entries)) {
    *error = "无法读取文件夹 / cannot read the folder " + root;
    return false;
  }
  for (const package_files::Entry& entry : entries) {
    const std::string path = relative + entry.name;
    // Comes before the other checks, so a hidden link or a large hidden folder neither fails the
    // listing nor counts towards the limits.
    if (entry.name.starts_with('.')) continue;
    if (entry.directory) {
      if (depth == kDeepest) {
        *error = "文件夹层次太深 / folders are nested too deeply";
        return false;
      }
      if (!walk(root, path + "/", depth + 1, files, total, error)) return false;
      continue;
    }
    if (!entry.regular) {
      *error = "不允许链接 / links are not allowed: " + path;
      return false;
    }
    *total += entry.size;
    files->push_back(path);
    // Tested after adding, so exactly 200 files or exactly 64 MB still pass.
    if (files->size() > kMostFiles || *total > kSkinFolderLimit) {
      *error =
          "文件太多或太大，这不像一个皮肤文件夹（最多 200 个文件、64 MB） / too many or too large "
          "files for a skin folder (at most 200 files, 64 MB)";
      return false;
    }
  }
  return true;
}

}  // namespace

// A path with a skin.json wins over an installed skin of the same name. If neither is found the
// plain path comes back, possibly empty, and the caller has to cope with a folder that holds no
// skin.
std::string skin_folder_of(const std::string& argument) {
  const std::string path = package_files::full_path(argument);
  if (!path.empty() && package_files::exists(path + "/skin.json")) return path;
  const std::string installed = find_skin_folder(default_skin_roots(), argument);
  return installed.empty() ? path : package_files::full_path(installed);
}

SkinLoadResult load_checked(const std::string& folder) {
  SkinLoadResult result = load_skin_folder(folder, {.check_picture_contents = true});
  if (!result.package) return result;
  const std::vector<std::string> damaged = undecodable_skin_images(*result.package);
  for (const std::string& name : damaged) {
    result.diagnostics.push_back({true, "", "图片解不开（文件损坏？）：" + name,
                                  "an image cannot be decoded (a damaged file?): " + name});
  }
  // Dropped after the loop, so each damaged picture gets its own diagnostic. Callers must test
  // package before using it.
  if (!damaged.empty()) result.package = nullptr;
  return result;
}

bool list_files(const std::string& folder, std::vector<std::string>* files, std::string* error) {
  uint64_t total = 0;
  if (!walk(folder, "", 0, files, &total, error)) return false;
  // Compares the whole relative path, so a skin.json in a subfolder keeps its place. The other
  // files keep their order.
  std::stable_partition(files->begin(), files->end(),
                        [](const std::string& file) { return file != "skin.json"; });
  return true;
}

// Stops at the first file that fails and leaves the earlier ones in the target folder.
bool copy_files(const std::string& from, const std::string& to,
                const std::vector<std::string>& files, std::string* error) {
  for (const std::string& file : files) {
    if (package_files::copy_file_beneath(from, to, file, kSkinFolderLimit, true)) continue;
    *error = "无法复制 / cannot copy " + file;
    return false;
  }
  return true;
}

}  // namespace mivora::skin_tool
