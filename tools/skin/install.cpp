// `import`, `remove` and `rename`.

#include "platform/ordered_json.h"
#include "tools/skin/commands.h"
#include "tools/skin/selection.h"
#include "tools/skin/skin_import.h"

namespace mivora::skin_tool {

using kolva::platform::OrderedJson;

namespace {

constexpr const char* kSkinSettings[] = {"skin", "skin_light", "skin_dark"};

// What to change so that no setting names the skin.
OrderedJson patch_without(const std::string& id) {
  // An empty patch tells run_remove that the skin is not in use. With `skin` and `skin_light` set
  // to `moon` and `skin_dark` to another id, `moon` gives {"skin": "", "skin_light": ""}.
  const OrderedJson settings = user_settings();
  OrderedJson patch = OrderedJson::object();
  for (const char* key : kSkinSettings) {
    // The test for the key has to come first: `[]` on a const JSON object must not be given a key
    // it lacks.
    if (settings.contains(key) && settings[key] == id) patch[key] = "";
  }
  return patch;
}

// Ends remove and rename alike. `problem` is read only when `ok` is false, so the callers may pass
// it empty after a success.
int answer(bool ok, const std::string& id, const Problem& problem, const std::string& success,
           const Arguments& arguments, const Output& output) {
  if (arguments.json) {
    OrderedJson object = {{"id", id}};
    if (!ok) object["error"] = message_json(problem);
    return output.json_result(std::move(object), ok);
  }
  if (!ok) return output.fail(problem);
  output.line(success + id);
  return 0;
}

int tell_import(const SkinImportResult& result, const Output& output) {
  output.diagnostics(result.diagnostics);
  if (!result.ok) {
    // The hint is printed before the failure, because fail() also gives the exit status and so
    // comes last.
    if (result.id_taken) {
      output.problem("可以换一个 id：--id " + result.suggested_id +
                     "，或用 --replace / --rename / use another id: --id " + result.suggested_id +
                     ", or --replace / --rename");
    }
    return output.fail(result.problem);
  }
  output.line((result.replaced ? "已替换 / replaced: " : "已导入 / imported: ") + result.id + "  " +
              result.folder);
  if (result.ignored_files > 0) {
    const std::string count = std::to_string(result.ignored_files);
    output.line("有 " + count + " 个文件不属于皮肤，没有复制 / " + count +
                " file(s) that are not part of a skin were not copied");
  }
  output.line("下一步 / next: kolva-skin apply " + result.id);
  return 0;
}

}  // namespace

int run_import(const Arguments& arguments, const Output& output) {
  if (arguments.replace && arguments.rename) {
    return output.fail("--replace 和 --rename 只能用一个 / use only one of --replace and --rename");
  }
  // At most one of the two flags is set here, so the order in which they are asked does not
  // matter. With neither, a taken id is left to the user, for whom tell_import prints the ways
  // out.
  const SkinConflict conflict = arguments.replace  ? SkinConflict::replace
                                : arguments.rename ? SkinConflict::rename
                                                   : SkinConflict::ask;
  const SkinImportResult result =
      import_skin(default_skin_roots(), arguments.positionals[0], {arguments.id, conflict});
  if (!arguments.json) return tell_import(result, output);
  // These members are there after a success and after a failure, so a program can read id_taken
  // and suggested_id without asking for `ok` first. Only `error` depends on the result.
  OrderedJson object = {{"id", result.id},
                        {"folder", result.folder},
                        {"replaced", result.replaced},
                        {"id_taken", result.id_taken},
                        {"suggested_id", result.suggested_id},
                        {"ignored_files", result.ignored_files},
                        {"errors", diagnostics_json(result.diagnostics, true)},
                        {"warnings", diagnostics_json(result.diagnostics, false)}};
  if (!result.ok) object["error"] = message_json(result.problem);
  return output.json_result(std::move(object), result.ok);
}

int run_remove(const Arguments& arguments, const Environment& environment, const Output& output) {
  const std::string& id = arguments.positionals[0];
  const OrderedJson patch = patch_without(id);
  if (!patch.empty() && !arguments.reset) {
    if (!arguments.json) {
      return output.fail(
          "这个皮肤正在使用；加 --reset 先恢复内置外观 / the skin is in use; add --reset to go "
          "back "
          "to the built-in look first");
    }
    // The member in_use lets a program tell this refusal from a removal that failed. Nothing has
    // been changed at this point.
    const Problem problem = {"这个皮肤正在使用，先恢复内置外观",
                             "the skin is in use; go back to the built-in look first"};
    return output.json_result({{"id", id}, {"in_use", true}, {"error", message_json(problem)}},
                              false);
  }
  // The settings let go of the skin before its folder goes away. If they cannot be changed the
  // folder stays, so that they are not left naming a removed skin.
  if (!patch.empty() && !patch_settings(patch, environment, output)) return kError;
  Problem problem;
  const bool ok = remove_user_skin(default_skin_roots(), id, &problem);
  return answer(ok, id, problem, "已移到回收站 / moved to the Recycle Bin: ", arguments, output);
}

int run_rename(const Arguments& arguments, const Output& output) {
  const std::string& id = arguments.positionals[0];
  Problem problem;
  // Needs two positionals; their number is not checked here.
  const bool ok = rename_user_skin(default_skin_roots(), id, arguments.positionals[1], &problem);
  return answer(ok, id, problem, "已改名 / renamed: ", arguments, output);
}

}  // namespace mivora::skin_tool
