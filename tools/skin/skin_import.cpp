/*
 * Brings a skin into the user's skins folder by way of a staging folder. SkinSource finds and
 * filters the files, an id is settled, the files are copied into staging and loaded there, and the
 * result is then moved to its final name. A skin that can't be copied or loaded therefore never
 * takes that name. import does the steps and fills in the result as it goes, and import_skin adds
 * the final verdict.
 */
#include "tools/skin/skin_import.h"

#include "formats/skin_id.h"
#include "platform/files.h"
#include "tools/shared/package_files.h"
#include "tools/shared/staging.h"
#include "tools/skin/skin_source.h"
#include "tools/skin/skin_store.h"

namespace mivora {

using skin_tool::Problem;

namespace {

const Problem kOldStays = {"无法替换原来的皮肤，可能有程序正在使用它",
                           "cannot replace the old skin, a program may be using it"};
const Problem kNotMoved = {"无法把皮肤放进皮肤文件夹",
                           "cannot move the skin into the skins folder"};

// An id of "skin" from derive_skin_id counts as no useful answer, and the next name is tried,
// unless the name really was a spelling of "skin". If no name helps, the id is "skin".
std::string id_from_names(const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    const std::string id = derive_skin_id(name);
    if (id != "skin" || name == "skin" || name == "Skin" || name == "SKIN") return id;
  }
  return "skin";
}

Problem open_problem(Staging::Opened opened) {
  switch (opened) {
    case Staging::Opened::no_packages_folder:
      return {"无法创建用户皮肤文件夹", "cannot create the user skins folder"};
    case Staging::Opened::is_link:
      return {"临时文件夹是链接，没有导入", "the staging folder is a link; nothing was imported"};
    // Also used by import when the skin's own folder inside staging can't be made.
    default:
      return {"无法创建临时文件夹", "cannot create the staging folder"};
  }
}

// Everything but `ok`; false with the problem.
bool import(const SkinRoots& roots, const std::string& path, const SkinImportOptions& options,
            SkinImportResult* result) {
  const auto fail = [&](Problem problem) {
    result->problem = std::move(problem);
    return false;
  };
  if (roots.user.empty()) {
    return fail({"找不到用户皮肤文件夹", "there is no user skins folder"});
  }
  SkinSource source;
  const bool opened = source.open(package_files::full_path(path), &result->problem);
  // Read before the check so that a refused source reports its count too.
  result->ignored_files = source.ignored_files();
  if (!opened) return false;
  std::string id = options.id.empty() ? id_from_names(source.names()) : options.id;
  // Covers ids that were given as well as derived ones. It has to come before the id becomes part
  // of a path below.
  if (!valid_skin_id(id)) {
    return fail({"皮肤 id 无效（小写字母、数字和 . _ -）",
                 "the skin id is not valid (a-z, 0-9 and . _ -)"});
  }

  const std::string skins = package_files::full_path(roots.user);
  Staging staging(skins);
  // Done before the id is looked up, so that the lookup sees the skins folder after earlier
  // leftovers were dealt with.
  staging.settle_leftovers();
  bool replace = false;
  if (skin_id_taken(roots, id)) {
    const std::string old = skins + "/" + id;
    // Stops before a file is copied. The caller gets the taken id and a free one, enough to ask
    // the user and call again with rename or replace.
    if (options.conflict == SkinConflict::ask) {
      result->id = id;
      result->id_taken = true;
      result->suggested_id = unused_skin_id(roots, id);
      return fail({"已经有一个叫 " + id + " 的皮肤", "a skin called " + id + " already exists"});
    }
    // Matters for replace alone, since rename leaves the old folder untouched.
    if (options.conflict == SkinConflict::replace && package_files::is_link(old)) {
      return fail({"同名的皮肤文件夹是链接，不能替换",
                   "the skin folder of that name is a link and is not replaced"});
    }
    // Replacing needs a skin.json in the user's own folder of that id. If the id is taken in
    // another way, even replace falls back to a new id, and result->replaced stays false.
    replace = options.conflict == SkinConflict::replace &&
              kolva::platform::file_exists(old + "/skin.json");
    if (!replace) id = unused_skin_id(roots, id);
  }

  const Staging::Opened ready = staging.open();
  if (ready != Staging::Opened::yes) return fail(open_problem(ready));
  const std::string fresh = staging.folder() + "/" + id;
  if (!kolva::platform::create_directory(fresh)) return fail(open_problem(Staging::Opened::no));
  if (!source.copy_to(fresh, &result->problem)) return false;
  SkinLoadResult loaded = load_skin_folder(fresh);
  // Moved out before the package is tested, so diagnostics reach the caller on success as well as
  // on failure.
  result->diagnostics = std::move(loaded.diagnostics);
  if (!loaded.package) {
    return fail({"这个皮肤有错误，没有导入", "the skin has errors and was not imported"});
  }
  const Staging::Installed installed = staging.install(id, replace);
  if (installed != Staging::Installed::yes) {
    return fail(installed == Staging::Installed::old_stays ? kOldStays : kNotMoved);
  }
  // Done after the install, so a failed import doesn't touch what is kept for this id.
  forget_skin_name(roots, id);
  result->id = id;
  result->folder = skins + "/" + id + "/";
  result->replaced = replace;
  return true;
}

}  // namespace

// Fields other than ok may be set on failure too, such as id_taken, diagnostics and ignored_files.
SkinImportResult import_skin(const SkinRoots& roots, const std::string& source,
                             const SkinImportOptions& options) {
  SkinImportResult result;
  result.ok = import(roots, source, options, &result);
  return result;
}

}  // namespace mivora
