/*
 * Locates the single skin in a zip file or folder, picks the files worth taking, and copies them
 * out. open settles where the skin begins, at the top or one folder down, and passes the
 * candidates to choose, which sorts them by kind and applies the limits. copy_to then works from
 * the chosen list, so open must have succeeded first. The list, names and totals are never
 * cleared, so an object serves for one open.
 */
#include "tools/skin/skin_source.h"

#include <algorithm>
#include <string_view>

#include "platform/ascii.h"
#include "platform/files.h"
#include "tools/shared/package_files.h"

namespace mivora {

using package_files::Entry;
using skin_tool::Problem;

namespace {

constexpr const char* kDescription = "skin.json";
// The limits act differently: a description or picture that is too large refuses the whole import,
// while a text over its limit is just left out and counted as ignored.
constexpr uint64_t kDescriptionLimit = 65536;
constexpr uint64_t kPictureLimit = 4 << 20;
constexpr uint64_t kTextLimit = 256 << 10;
constexpr size_t kMostFiles = 200;
constexpr uint64_t kTotalLimit = 64 << 20;
constexpr int kDeepest = 8;  // folders below the skin's own

enum class Kind { description, picture, text, other };

using kolva::platform::ascii_lower;

// Works on the lower-case path, so "Logo.PNG" is a picture and "Skin.json" a description. The
// description must be the whole path: "old/skin.json" is Kind::other.
Kind kind_of(const std::string& path) {
  const std::string name = ascii_lower(path);
  const auto ends = [&](std::string_view end) { return name.ends_with(end); };
  // The whole path is tested, folders included. "art/bg 1.png" has a space, so it is Kind::other
  // and is left behind in spite of its ending.
  const bool plain = std::all_of(name.begin(), name.end(), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
           std::string_view("-./@_").find(c) != std::string_view::npos;
  });
  if (name == kDescription) return Kind::description;
  if (!plain) return Kind::other;
  if (ends(".png") || ends(".jpg") || ends(".jpeg")) return Kind::picture;
  return ends(".md") || ends(".txt") ? Kind::text : Kind::other;
}

bool refuse(Problem* problem, Problem why) {
  *problem = std::move(why);
  return false;
}

// Zip entries come as full paths, so a dot at the start of an inner folder or file counts as well.
// The added "/" lets the second test catch __MACOSX at the top too.
bool is_hidden(const std::string& path) {
  return path.starts_with('.') || path.find("/.") != std::string::npos ||
         ("/" + path).find("/__MACOSX/") != std::string::npos;
}

// The first description that lies somewhere below the folder, for the message.
std::string find_nested(const std::string& folder, const std::string& relative, int depth) {
  std::vector<Entry> entries;
  // A listing that fails isn't reported, because the search serves just to word an error that is
  // coming anyway.
  package_files::list(folder + "/" + relative, &entries);
  for (const Entry& entry : entries) {
    // Skipping links keeps the search inside the folder, and the depth limit bounds it.
    if (entry.name.starts_with('.') || entry.link) continue;
    if (!entry.directory && ascii_lower(entry.name) == kDescription) return relative + entry.name;
    if (!entry.directory || depth == kDeepest) continue;
    const std::string found = find_nested(folder, relative + entry.name + "/", depth + 1);
    if (!found.empty()) return found;
  }
  return "";
}

bool has_description(const std::string& folder) {
  return kolva::platform::file_exists(folder + "/" + kDescription);
}

}  // namespace

bool SkinSource::open(const std::string& path, Problem* problem) {
  if (path.empty() || !package_files::exists(path)) {
    return refuse(problem,
                  {"找不到要导入的文件或文件夹", "the file or folder to import does not exist"});
  }
  if (package_files::is_link(path)) {
    return refuse(problem, {"不能导入链接", "a link cannot be imported"});
  }
  // Only a file can be a zip here; a folder whose name ends in ".zip" is treated as a folder.
  const bool is_file = kolva::platform::file_exists(path);
  is_zip_ = is_file && ascii_lower(path).ends_with(".zip");
  if (is_zip_) {
    if (!open_zip(path, problem)) return false;
  } else {
    // Picking skin.json itself means the folder around it. Other files are refused, and the name
    // must match exactly, capitals included.
    if (is_file && package_files::file_name(path) != kDescription) {
      return refuse(problem, {"要导入 .zip、皮肤文件夹或 skin.json",
                              "import a .zip, a skin folder or a skin.json"});
    }
    const std::string folder = is_file ? package_files::parent_of(path) : path;
    if (!kolva::platform::directory_exists(folder)) {
      return refuse(problem, {"找不到皮肤文件夹", "the skin folder does not exist"});
    }
    if (!open_folder(folder, problem)) return false;
  }
  // Puts the description at the end for copy_to, so a copy that stops early has no skin.json yet.
  // The other files keep their order.
  std::stable_partition(files_.begin(), files_.end(),
                        [](const File& file) { return kind_of(file.path) != Kind::description; });
  return true;
}

bool SkinSource::open_zip(const std::string& path, Problem* problem) {
  zip_.drop_execute_bits();
  ZipError why;
  if (!zip_.open(path, {}, &why)) return refuse(problem, {why.zh, why.en});

  std::vector<std::string> places;
  std::string misplaced;
  for (const ZipEntry& entry : zip_.files()) {
    // The added slash makes a top-level "skin.json" match the ending too, while "myskin.json"
    // doesn't.
    const std::string name = "/" + ascii_lower(entry.name);
    if (is_hidden(entry.name) || !name.ends_with("/skin.json")) continue;
    // What comes before the file name is the prefix: "moon/skin.json" has 14 characters, less 9
    // leaves 5, which gives "moon/". At the top of the zip it is empty.
    const size_t start = entry.name.size() - std::string_view(kDescription).size();
    // Counts the added slash: 1 for "skin.json", 2 for "moon/skin.json". "a/moon/skin.json" has 3,
    // and is kept just to tell the user where it was found.
    if (std::count(name.begin(), name.end(), '/') <= 2) {
      places.push_back(entry.name.substr(0, start));
    } else if (misplaced.empty()) {
      misplaced = entry.name;
    }
  }
  // A skin.json at the top and another one folder down also count as two. open_folder differs:
  // there the top one wins and the subfolders aren't searched.
  if (places.size() > 1) {
    return refuse(problem, {"zip 里有不止一个皮肤（或 skin.json 不在最外层）",
                            "the zip has more than one skin (or skin.json is not at the top)"});
  }
  if (places.empty() && !misplaced.empty()) {
    return refuse(problem, {"skin.json 的位置不对：找到的是 " + misplaced +
                                "。它必须在 zip 的最外层，或在 zip 唯一的一个最外层文件夹里",
                            "skin.json is in the wrong place (found at " + misplaced +
                                "): it must be at the top of the zip or in its one top folder"});
  }
  if (places.empty()) {
    return refuse(problem, {"zip 里没有 skin.json", "there is no skin.json in the zip"});
  }
  prefix_ = places[0];
  // The folder inside the zip is the better name, so it goes first, without its slash. The zip's
  // own name follows without its ending: "Moon.v2.zip" gives "Moon.v2".
  if (!prefix_.empty()) names_.push_back(prefix_.substr(0, prefix_.size() - 1));
  const std::string name = package_files::file_name(path);
  names_.push_back(name.substr(0, name.rfind('.')));

  for (const ZipEntry& entry : zip_.files()) {
    // The size test drops the entry of the top folder itself, whose path within the skin would be
    // empty.
    const bool inside = entry.name.starts_with(prefix_) && entry.name.size() > prefix_.size();
    const std::string relative = inside ? entry.name.substr(prefix_.size()) : "";
    if (!inside || is_hidden(relative)) {
      ++ignored_;
    } else if (!choose({relative, entry.size, entry}, problem)) {
      return false;
    }
  }
  return true;
}

bool SkinSource::open_folder(const std::string& folder, Problem* problem) {
  std::vector<std::string> places;
  if (has_description(folder)) {
    places.push_back(folder);
  } else {
    std::vector<Entry> entries;
    package_files::list(folder, &entries);
    for (const Entry& entry : entries) {
      const std::string path = folder + "/" + entry.name;
      // Looks one level down, and only when the folder has no description of its own.
      if (entry.directory && !entry.name.starts_with('.') && has_description(path)) {
        places.push_back(path);
      }
    }
  }
  if (places.size() > 1) {
    return refuse(problem,
                  {"这个文件夹里有不止一个皮肤", "there is more than one skin in this folder"});
  }
  if (places.empty()) {
    const std::string found = find_nested(folder, "", 0);
    if (found.empty()) {
      return refuse(problem,
                    {"这个文件夹里没有 skin.json", "there is no skin.json in this folder"});
    }
    return refuse(problem, {"skin.json 的位置不对：找到的是 " + found +
                                "。它必须在你选的文件夹里，或在它唯一的一个子文件夹里",
                            "skin.json is in the wrong place (found at " + found +
                                "): it must be in the folder you picked, or in its one subfolder"});
  }
  root_ = places[0];
  names_.push_back(package_files::file_name(root_));
  // When the skin lay in a subfolder, the name of the folder that was picked serves as second
  // choice.
  if (root_ != folder) names_.push_back(package_files::file_name(folder));
  return walk("", 0, problem);
}

// relative is empty or ends in "/". Hidden entries are skipped without being counted in ignored_,
// unlike those of a zip.
bool SkinSource::walk(const std::string& relative, int depth, Problem* problem) {
  std::vector<Entry> entries;
  if (!package_files::list(root_ + "/" + relative, &entries)) {
    return refuse(problem, {"无法读取这个文件夹", "the folder cannot be read"});
  }
  for (const Entry& entry : entries) {
    const std::string path = relative + entry.name;
    if (entry.name.starts_with('.')) continue;
    // Comes before the directory test, so a linked folder is refused and not entered.
    if (entry.link) {
      return refuse(problem,
                    {"文件夹里有链接，不能导入", "the folder has a link and cannot be imported"});
    }
    if (entry.directory) {
      if (depth >= kDeepest) {
        return refuse(problem, {"文件夹层次太深", "folders are nested too deeply"});
      }
      if (!walk(path + "/", depth + 1, problem)) return false;
    } else if (!entry.regular || (kind_of(path) == Kind::description && path != kDescription)) {
      ++ignored_;
    } else if (!choose({path, entry.size, {}}, problem)) {
      return false;
    }
  }
  return true;
}

// True means carry on, also when the file was left out; false ends the import with the reason.
// Left-out files don't count towards the limits.
bool SkinSource::choose(File file, Problem* problem) {
  const Kind kind = kind_of(file.path);
  if (kind == Kind::description && file.size > kDescriptionLimit) {
    return refuse(problem, {"skin.json 超过 64 KB", "skin.json is larger than 64 KB"});
  }
  if (kind == Kind::picture && file.size > kPictureLimit) {
    return refuse(problem,
                  {"有图片超过 4 MB：" + file.path, "a picture is larger than 4 MB: " + file.path});
  }
  if (kind == Kind::other || (kind == Kind::text && file.size > kTextLimit)) {
    ++ignored_;
    return true;
  }
  total_ += file.size;
  files_.push_back(std::move(file));
  // Tested after adding, so the 200th file passes and the 201st is refused.
  if (files_.size() <= kMostFiles && total_ <= kTotalLimit) return true;
  return refuse(problem,
                {"文件太多或太大，这不像一个皮肤文件夹（最多 200 个文件、64 MB）",
                 "too many or too large files for a skin folder (at most 200 files, 64 MB)"});
}

// Stops at the first failure and leaves the files copied so far, so clearing the folder is up to
// the caller. For a folder source, the size noted in open, or 1 for an empty file, is passed on as
// the limit for each copy.
bool SkinSource::copy_to(const std::string& folder, Problem* problem) {
  for (const File& file : files_) {
    if (is_zip_) {
      ZipError why;
      if (!zip_.extract(file.entry, folder, prefix_, &why))
        return refuse(problem, {why.zh, why.en});
      // Other systems don't mind "Skin.json".
      if (kind_of(file.path) == Kind::description && file.path != kDescription &&
          !package_files::move_entry(folder + "/" + file.path, folder + "/" + kDescription)) {
        return refuse(problem, {"无法复制 " + file.path, "cannot copy " + file.path});
      }
    } else if (!package_files::copy_file_beneath(root_, folder, file.path,
                                                 std::max<uint64_t>(file.size, 1), false)) {
      return refuse(problem, {"无法复制 " + file.path, "cannot copy " + file.path});
    }
  }
  return true;
}

}  // namespace mivora
