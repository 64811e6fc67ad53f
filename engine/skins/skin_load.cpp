/*
 * Finds a skin by id below two roots, reads its skin.json and turns it into a package or a list of
 * diagnostics. load_skin looks up the folder and passes it to load_skin_folder, which checks the
 * folder, then the file, then the JSON text, and leaves the content to parse_skin. A refusal
 * before parse_skin ends the load with a single error and no package, while parse_skin can add
 * several diagnostics. No state is kept between calls.
 */
#include "engine/skins/skin_load.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string_view>

#include "engine/skins/skin_file.h"
#include "engine/skins/skin_parser.h"
#include "formats/json_nesting.h"
#include "formats/skin_id.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/json.h"

namespace mivora {
namespace fs = std::filesystem;
namespace platform = kolva::platform;

namespace {

constexpr uint64_t largest_description = 64 * 1024;
constexpr int deepest_nesting = 32;

// The pointer stays empty because these errors concern the skin as a whole.
SkinLoadResult failed(std::string zh, std::string en) {
  return {nullptr, {{true, "", std::move(zh), std::move(en)}}};
}

// An empty folder stays empty so that the lookups skip this root; adding "skins/" to it would give
// a path relative to the working directory.
std::string root_below(const std::string& folder) {
  return folder.empty() ? "" : platform::with_slash(folder) + "skins/";
}

SkinLoadResult syntax_error(std::string_view text, size_t byte) {
  const std::string_view before = text.substr(0, std::min(byte, text.size()));
  const auto line = std::to_string(1 + std::ranges::count(before, '\n'));
  const size_t feed = before.rfind('\n');
  const auto column =
      std::to_string(feed == before.npos ? before.size() : before.size() - feed - 1);
  return failed(
      "skin.json 不是有效的 UTF-8 JSON（第 " + line + " 行第 " + column + " 列附近）",
      "skin.json is not valid UTF-8 JSON (near line " + line + ", column " + column + ")");
}

}  // namespace

SkinRoots default_skin_roots() { return {root_below(user_data_dir()), root_below(data_dir())}; }

std::string find_skin_folder(const SkinRoots& roots, const std::string& id) {
  // Checked before the id becomes part of a path, so that "../ink" cannot lead out of a root.
  if (!valid_skin_id(id)) return "";
  std::error_code ignored;
  // The order gives the user's folder precedence. A directory of that name is enough to end the
  // search, whatever it holds.
  for (const std::string& root : {roots.user, roots.builtin}) {
    if (root.empty()) continue;
    const std::string folder = platform::with_slash(root) + id;
    if (fs::is_directory(folder, ignored)) return folder + "/";
  }
  return "";
}

SkinLoadResult load_skin_folder(const std::string& folder, const SkinLoadOptions& options) {
  std::error_code error;
  fs::path path;
  // System calls end a path at a NUL, so such a name would reach another folder. It leaves path
  // empty and is refused below.
  if (!folder.empty() && folder.find('\0') == folder.npos) {
    path = fs::absolute(folder, error).lexically_normal();
    // "/a/ink/" has an empty last component. Without this step the id would be empty and the link
    // check would look through the link.
    if (!path.has_filename()) path = path.parent_path();
  }
  if (path.empty() || !fs::is_directory(path, error)) {
    return failed("找不到皮肤文件夹", "the skin folder does not exist");
  }
  // is_directory follows links, so a link to a folder gets this far.
  if (fs::is_symlink(path)) {
    return failed("皮肤文件夹不能是链接", "the skin folder must not be a link");
  }
  const std::string id = path.filename();
  if (!valid_skin_id(id)) {
    return failed(
        "皮肤文件夹名只能用小写字母、数字和 . _ -（以字母或数字开头，最多 64 个字符）",
        "a skin folder name may only use a-z, 0-9 and . _ - (starting with a letter or digit, at "
        "most 64 characters)");
  }

  SkinFile file;
  switch (file.open(path / "skin.json")) {
    case SkinFile::Opened::yes:
      break;
    case SkinFile::Opened::missing:
      return failed("找不到 skin.json", "skin.json does not exist");
    case SkinFile::Opened::link:
      return failed("skin.json 不能是链接", "skin.json must not be a link");
    case SkinFile::Opened::unreadable:
      return failed("无法读取 skin.json", "skin.json cannot be read");
  }
  // Checked before read_all, so that a huge file is not loaded into memory. Exactly 65536 bytes
  // still pass.
  if (file.size() > largest_description) {
    return failed("skin.json 超过 64 KB", "skin.json is larger than 64 KB");
  }
  std::string text;
  if (!file.read_all(&text)) return failed("无法读取 skin.json", "skin.json cannot be read");
  // Dropped so that the positions in syntax_error count from the first real character.
  if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);
  // Measured on the raw text, before the parser builds any values from it.
  if (json_nesting(text) > deepest_nesting) {
    return failed("JSON 嵌套太深", "the JSON is nested too deeply");
  }

  nlohmann::json document;
  // parse_error derives from exception and carries the byte position, so it has to be caught
  // first.
  try {
    document = nlohmann::json::parse(text);
  } catch (const nlohmann::json::parse_error& problem) {
    return syntax_error(text, problem.byte);
  } catch (const nlohmann::json::exception&) {
    return failed("skin.json 不是有效的 UTF-8 JSON", "skin.json is not valid UTF-8 JSON");
  }
  if (!document.is_object()) {
    return failed("skin.json 应为一个对象 {…}", "skin.json must be an object {...}");
  }

  // Diagnostics are returned either way: a package may come with warnings, and after an error the
  // half-filled package is dropped.
  SkinLoadResult result;
  auto package = std::make_shared<SkinPackage>();
  package->id = id;
  package->folder = path.string() + "/";
  if (parse_skin(document, options, package.get(), &result.diagnostics)) {
    result.package = std::move(package);
  }
  return result;
}

SkinLoadResult load_skin(const SkinRoots& roots, const std::string& id,
                         const SkinLoadOptions& options) {
  // find_skin_folder would return empty for a bad id as well; checking here gives it a message of
  // its own.
  if (!valid_skin_id(id)) return failed("皮肤 id 无效", "the skin id is not valid");
  const std::string folder = find_skin_folder(roots, id);
  if (folder.empty()) return failed("找不到皮肤 " + id, "skin " + id + " was not found");
  return load_skin_folder(folder, options);
}

std::vector<std::string> list_skin_ids(const SkinRoots& roots) {
  // The set sorts the ids and merges one that is present in both roots.
  std::set<std::string> ids;
  std::error_code error;
  for (const std::string& root : {roots.user, roots.builtin}) {
    if (root.empty()) continue;
    // A root that cannot be opened yields the end iterator and adds nothing; opening the next root
    // sets the error anew.
    for (fs::directory_iterator entry(root, error), end; !error && entry != end;
         entry.increment(error)) {
      std::error_code unreadable;
      const fs::path description = entry->path() / "skin.json";
      // Looks at the name and the presence of skin.json, not at its content, so a listed skin may
      // still fail to load.
      if (valid_skin_id(entry->path().filename().string()) && fs::exists(description, unreadable) &&
          !fs::is_directory(description, unreadable)) {
        ids.insert(entry->path().filename());
      }
    }
  }
  return {ids.begin(), ids.end()};
}

}  // namespace mivora
