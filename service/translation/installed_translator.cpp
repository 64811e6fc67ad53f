/*
 * Works out which model file and which server program the local translator has to run.
 * `find_installed` reads `translator.json` in the translator's folder, builds the paths from it
 * and checks that both files are there. Folder and program given in the `Runtime` take precedence
 * over the user's folder and the application's bundle.
 */
#include "service/translation/installed_translator.h"

#include <unistd.h>

#include <optional>
#include <utility>

#include "formats/installed_model.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace mivora::mt {
namespace {

bool is_file(const std::string& path) {
  kolva::platform::FileInfo info;
  return kolva::platform::get_file_info(path, &info) && info.is_regular_file;
}

}  // namespace

std::string bundled_server_program(std::string_view executable) {
  constexpr std::string_view kPrograms = "/Contents/MacOS/";
  constexpr std::string_view kNested = ".app/Contents/Helpers/";
  // Without a slash `rfind` gives `npos`, and adding one wraps to 0: the folder is empty and the
  // next test fails.
  const std::string_view folder = executable.substr(0, executable.rfind('/') + 1);
  if (!folder.ends_with(kPrograms)) return {};
  std::string_view bundle = folder.substr(0, folder.size() - kPrograms.size());
  if (bundle.size() <= 4 || !bundle.ends_with(".app")) return {};
  // The settings application lies among the helpers of the input method.
  const size_t outer = bundle.rfind(kNested);
  // "/x/K.app/Contents/Helpers/S.app" has `outer` at 4 and no slash after the helpers' folder, so
  // the first 8 characters, "/x/K.app", remain.
  if (outer != std::string_view::npos &&
      bundle.find('/', outer + kNested.size()) == std::string_view::npos) {
    bundle = bundle.substr(0, outer + 4);
  }
  return std::string(bundle) + "/Contents/Helpers/llama-server";
}

std::string translator_directory() {
  const std::string folder = user_data_dir();
  return folder.empty() ? folder : folder + "translator/";
}

bool find_installed(const Runtime& runtime, InstalledModel* model) {
  const std::string root = runtime.translator_dir.empty()
                               ? translator_directory()
                               : kolva::platform::with_slash(runtime.translator_dir);
  if (root.empty()) return false;
  std::optional<ModelRecord> record = read_translator_record(root + "translator.json");
  if (!record) return false;
  // Filled apart from `*model`, which stays as it was when a check below fails.
  InstalledModel found;
  found.dir = root + record->dir + "/";
  found.model = found.dir + record->model;
  found.server = runtime.server_program.empty()
                     ? bundled_server_program(kolva::platform::executable_path())
                     : runtime.server_program;
  found.version = record->version;
  found.name = std::move(record->name);
  found.prompt = std::move(record->prompt);
  if (!is_file(found.model) || !is_file(found.server) ||
      ::access(found.server.c_str(), X_OK) != 0) {
    return false;
  }
  *model = std::move(found);
  return true;
}

}  // namespace mivora::mt
