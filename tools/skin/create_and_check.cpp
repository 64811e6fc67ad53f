// `new` and `validate`.

#include "formats/skin_id.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/ordered_json.h"
#include "tools/shared/package_files.h"
#include "tools/skin/commands.h"
#include "tools/skin/skin_folder.h"

namespace mivora::skin_tool {
namespace {

constexpr size_t kLongestName = 40;

// A skin starts with the name of its folder.
void write_name(const std::string& folder, const std::string& name) {
  const std::string path = folder + "/skin.json";
  const std::string marker = "\"name\": \"My skin\"";
  std::string text;
  kolva::platform::read_file(path, kSkinFolderLimit, &text);
  // Works on the text instead of parsing it, so the rest of the file keeps its layout. The marker
  // has to match to the byte; a template without it stays as it is.
  const size_t found = text.find(marker);
  if (found == std::string::npos) return;
  // The cut counts bytes. run_new has checked the name as a skin id, so it is plain ASCII without
  // quotes: no character is split and none needs escaping in JSON. The folder `moon` gives
  // `"name": "moon"`.
  text.replace(found, marker.size(), "\"name\": \"" + name.substr(0, kLongestName) + "\"");
  kolva::platform::write_file_atomically(path, text);
}

}  // namespace

int run_new(const Arguments& arguments, const Output& output) {
  const std::string& wanted = arguments.positionals[0];
  if (arguments.template_name != "basic" && arguments.template_name != "figure") {
    return output.fail("模板只有 basic 和 figure / the templates are basic and figure");
  }
  // A plain id such as `moon` goes to the user's skins; anything else, such as `./moon`, is taken
  // as a path. The join adds no separator, so the root has to end in one.
  const std::string skins = default_skin_roots().user;
  const std::string target =
      package_files::full_path(valid_skin_id(wanted) && !skins.empty() ? skins + wanted : wanted);
  const std::string name = package_files::file_name(target);
  // Checked again on the last part of the path, since a target like `./My Skin` gets this far.
  if (!valid_skin_id(name)) {
    return output.fail(
        "皮肤文件夹名只能用小写字母、数字和 . _ -（以字母或数字开头） / a skin folder name may "
        "only "
        "use a-z, 0-9 and . _ - (starting with a letter or digit): " +
        name);
  }
  // An existing target passes only if it can be listed and turns out empty, so that no file of the
  // user is written over.
  std::vector<package_files::Entry> entries;
  if (package_files::exists(target) &&
      (!package_files::list(target, &entries) || !entries.empty())) {
    return output.fail(
        "目标已经存在且不是空文件夹 / the target exists and is not an empty folder: " + target);
  }
  // The template is looked for before the target is created, so that a missing one leaves no empty
  // folder behind.
  const std::string source =
      package_files::full_path(data_path("skins/templates/") + arguments.template_name);
  if (!package_files::exists(source + "/skin.json")) {
    return output.fail("找不到模板 / the template is missing: " + source);
  }
  std::vector<std::string> files;
  std::string error;
  if (!list_files(source, &files, &error)) return output.fail(error);
  if (!kolva::platform::create_directories(target)) {
    return output.fail("无法创建 / cannot create " + target);
  }
  if (!copy_files(source, target, files, &error)) return output.fail(error);
  write_name(target, name);
  output.line("已创建 / created " + target);
  output.line("接下来 / next: 改 skin.json -> kolva-skin validate -> apply (docs/skins.md)");
  return 0;
}

int run_validate(const Arguments& arguments, const Output& output) {
  const std::string folder = skin_folder_of(arguments.positionals[0]);
  const SkinLoadResult result = load_checked(folder);
  const bool ok = result.package != nullptr;
  const size_t errors = count_errors(result.diagnostics);
  const size_t warnings = result.diagnostics.size() - errors;
  if (arguments.json) {
    output.json({{"ok", ok},
                 {"folder", folder},
                 {"id", package_files::file_name(folder)},
                 {"errors", diagnostics_json(result.diagnostics, true)},
                 {"warnings", diagnostics_json(result.diagnostics, false)}});
  } else {
    output.diagnostics(result.diagnostics);
    output.line((ok ? "可用 / valid: " : "不可用 / not valid: ") + folder);
    output.line(summary(errors, warnings));
  }
  // Holds for both kinds of output. A valid skin with 3 diagnostics, none of them an error, has 3
  // warnings and gives kWarnings with --strict, 0 without it.
  if (!ok) return kError;
  return arguments.strict && warnings > 0 ? kWarnings : 0;
}

}  // namespace mivora::skin_tool
