// `apply` and `reset`.

#include "engine/skins/skin_status.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/ordered_json.h"
#include "tools/shared/package_files.h"
#include "tools/skin/commands.h"
#include "tools/skin/selection.h"
#include "tools/skin/skin_folder.h"

namespace mivora::skin_tool {

using kolva::platform::create_directories;
using kolva::platform::OrderedJson;
using kolva::platform::read_regular_file;

namespace {

// Takes the first name that is free, so that an earlier backup is not written over: for the id
// `moon` it tries `.moon.previous`, then `.moon.previous-2`, `.moon.previous-3` and so on. The
// folder itself is created by copy_in.
std::string free_backup_folder(const std::string& skins, const std::string& id) {
  const std::string first = skins + "/." + id + ".previous";
  std::string folder = first;
  for (int number = 2; package_files::exists(folder); ++number) {
    folder = first + "-" + std::to_string(number);
  }
  return folder;
}

// Brings the skin's new and changed files among the user's skins and keeps the old ones
// aside. `tell` gets what was done. The text of what went wrong, or an empty one.
std::string copy_in(const std::string& source, const std::string& id,
                    const std::function<void(const std::string&)>& tell) {
  const std::string skins = package_files::full_path(default_skin_roots().user);
  if (skins.empty()) return "找不到用户皮肤文件夹 / there is no user skins folder";
  const std::string target = skins + "/" + id;
  // Copying a folder to a place inside itself must not start. The added `/` makes the comparison
  // end at a whole folder name: `/a` holds `/a/skins/moon`, but `/a/sk` does not, although the
  // text begins alike.
  if (target.starts_with(source + "/")) {
    return "这个文件夹包含了用户皮肤文件夹 / the folder contains your skins folder";
  }
  std::vector<std::string> files;
  std::string error;
  if (!list_files(source, &files, &error)) return error;
  // A target that does not exist yet is fine; one that exists has to be a real folder. A link is
  // refused, or the files would land wherever it points.
  if (package_files::exists(target) &&
      (package_files::is_link(target) || !kolva::platform::directory_exists(target))) {
    return "目标不是普通文件夹 / the target is not a plain folder: " + target;
  }

  std::vector<std::string> copied;
  std::vector<std::string> kept;
  // Sorts the files by what has to happen to them: the same content in both places means nothing,
  // a different one goes into `kept` and `copied`, a new file into `copied` alone. A read that
  // fails on either side counts as a difference. Files that only the target has are not looked at
  // and stay there.
  for (const std::string& file : files) {
    std::string old;
    std::string fresh;
    if (package_files::exists(target + "/" + file)) {
      if (read_regular_file(target + "/" + file, kSkinFolderLimit, &old) &&
          read_regular_file(source + "/" + file, kSkinFolderLimit, &fresh) && old == fresh) {
        continue;
      }
      kept.push_back(file);
    }
    copied.push_back(file);
  }
  // Also a success: applying an unchanged folder again copies nothing and leaves no empty backup
  // behind.
  if (copied.empty()) return "";
  // The backup is finished before the first file in the target changes, so a failure in it leaves
  // the installed skin as it was.
  if (!kept.empty()) {
    const std::string backup = free_backup_folder(skins, id);
    if (!create_directories(backup)) return "无法备份 / cannot back up to " + backup;
    if (!copy_files(target, backup, kept, &error)) return error;
    tell("原来的文件保存在 / the files replaced are kept in " + backup);
  }
  if (!create_directories(target)) return "无法创建 / cannot create " + target;
  if (!copy_files(source, target, copied, &error)) return error;
  tell("已复制到 / copied to " + target);
  return "";
}

// A folder that lies directly among the user's or the built-in skins.
bool is_installed(const std::string& folder) {
  // Only the direct parent counts, so a folder deeper inside an installed skin is not installed
  // itself. Without the test for an empty parent, a root whose path comes out empty would match
  // it.
  const std::string parent = package_files::parent_of(folder);
  const SkinRoots roots = default_skin_roots();
  return !parent.empty() && (parent == package_files::full_path(roots.user) ||
                             parent == package_files::full_path(roots.builtin));
}

int tell_status(const SkinStatus& status, const Arguments& arguments, const Output& output) {
  if (arguments.json) {
    return output.json_result({{"id", status.id},
                               {"using_last_good", status.using_last_good},
                               {"images_disabled", status.images_disabled},
                               {"errors", diagnostics_json(status.errors, true)},
                               {"warnings", diagnostics_json(status.warnings, false)}},
                              status.ok);
  }
  output.diagnostics(status.errors);
  output.diagnostics(status.warnings);
  if (status.images_disabled) {
    output.line(
        "图片已停用：上次启动没能画出来 / images are off: the last start did not finish "
        "drawing them");
  }
  if (!status.ok) {
    return output.fail(
        std::string("输入法没能读取这个皮肤 / the input method could not load the skin") +
        (status.using_last_good ? "（仍用之前读到的版本 / the version loaded before stays in use）"
                                : ""));
  }
  output.line("已启用皮肤 / the skin is in use: " + status.id);
  output.line(summary(status.errors.size(), status.warnings.size()));
  return arguments.strict && !status.warnings.empty() ? kWarnings : 0;
}

int apply_look(bool dark, const Arguments& arguments, const Environment& environment,
               const Output& output) {
  const OrderedJson patch = choosing_patch(builtin_skin_entry(dark), current_selection());
  const std::string& name = arguments.positionals[0];
  if (!patch_settings(patch, environment, output)) return kError;
  if (arguments.json) return output.json_result({{"id", name}, {"patch", patch}}, true);
  output.line("已启用内置外观 / the built-in look is in use: " + name);
  return 0;
}

}  // namespace

// Goes from check to copy to settings to status and stops at the first step that fails. The
// settings come after the copy, so that they do not name a skin whose files are not there yet.
int run_apply(const Arguments& arguments, const Environment& environment, const Output& output) {
  const std::string& name = arguments.positionals[0];
  if (name == kSkinLightId || name == kSkinDarkId) {
    return apply_look(name == kSkinDarkId, arguments, environment, output);
  }
  const std::string folder = skin_folder_of(name);
  const SkinLoadResult loaded = load_checked(folder);
  if (!arguments.json) output.diagnostics(loaded.diagnostics);
  if (!loaded.package) {
    if (arguments.json) {
      return output.json_result({{"errors", diagnostics_json(loaded.diagnostics, true)},
                                 {"warnings", diagnostics_json(loaded.diagnostics, false)}},
                                false);
    }
    return output.fail("皮肤有错误，没有启用 / the skin has errors and was not applied: " + folder);
  }

  // Refers into loaded.package, so `loaded` has to live as long as `id` is used.
  const std::string& id = loaded.package->id;
  if (!is_installed(folder)) {
    // With --json the progress goes to the error stream, which leaves the output stream to the one
    // JSON value.
    const auto tell = [&](const std::string& text) {
      arguments.json ? output.problem(text) : output.line(text);
    };
    const std::string error = copy_in(folder, id, tell);
    if (!error.empty()) return output.fail(error);
  } else if (package_files::full_path(find_skin_folder(default_skin_roots(), id)) != folder) {
    // The settings hold an id, not a folder. If looking up that id finds another folder than the
    // one given, such as a user's skin in front of a built-in one, the wrong skin would be put on.
    return output.fail("同名的用户皮肤会盖过它 / a skin of yours with the same id hides it: " + id);
  }

  const OrderedJson patch =
      choosing_patch(skin_entry(default_skin_roots(), id), current_selection());
  if (!patch_settings(patch, environment, output)) return kError;
  SkinStatus status;
  // A status that names another skin says nothing about this one, so it counts as none.
  if (!read_skin_status(local_data_path(kSkinStatusName), &status) || status.id != id) {
    return output.fail(
        "设置已保存，但没有读到它的 skin_status.json（运行中的版本支持皮肤吗？） / saved, but "
        "there "
        "is no skin_status.json for it (does the running version have skins?)");
  }
  return tell_status(status, arguments, output);
}

int run_reset(const Arguments& arguments, const Environment& environment, const Output& output) {
  if (arguments.light && arguments.dark) {
    return output.fail("--light 和 --dark 只能用一个 / use only one of --light and --dark");
  }
  // Without --light or --dark only `skin` is emptied. With one of them the whole patch is
  // replaced; --light alone leaves `arguments.dark` false, which picks the light look.
  OrderedJson patch = {{"skin", ""}};
  if (arguments.light || arguments.dark) {
    patch = choosing_patch(builtin_skin_entry(arguments.dark), current_selection());
  }
  if (!patch_settings(patch, environment, output)) return kError;
  if (arguments.json) return output.json_result({{"patch", patch}}, true);
  output.line("已恢复内置外观 / back to the built-in look");
  return 0;
}

}  // namespace mivora::skin_tool
