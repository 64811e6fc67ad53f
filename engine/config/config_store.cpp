/*
 * Turns the user's settings text into the configuration that the engine runs on, and saves changes
 * to that text. Each build starts from the package settings, lays the user's document over them,
 * then loads the themes and applies the skin. `initialize` must come first, since it sets the
 * paths and the document that the other calls use. After that, `prepare_update` works on a copy
 * and `commit_update` makes the result the current document. Failures come back as errno values,
 * and those of an update are logged as well.
 */
#include "engine/config/config_store.h"

#include <cerrno>

#include "engine/config/json_values.h"
#include "formats/json_nesting.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/problem_log.h"

namespace mivora {
namespace {

using nlohmann::json;

// Yields true exactly when `error` is 0, so a caller can store the code and return in one
// statement.
bool finish(uint64_t* out, int error) {
  if (out) *out = static_cast<uint64_t>(error);
  return error == 0;
}

bool refuse(uint64_t* out, int error, const std::string& problem) {
  log_problem("config", problem);
  return finish(out, error);
}

// What is wrong with the text, or nothing.
std::string parse_settings(const std::string& text, json* out) {
  // Measured on the plain text, before the parser builds a tree of it. With the limit at 64, an
  // object around 64 nested arrays has 65 levels and is refused.
  if (json_nesting(text) > kMaxSettingsDepth) return "the new settings are nested too deeply";
  try {
    *out = json::parse(text);
    return {};
  } catch (const json::exception& failure) {
    // The rest of the message would quote the user's settings in the log.
    const std::string message = failure.what();
    // The library's messages open with a tag such as [json.exception.parse_error.101], and the cut
    // keeps just that. Without a bracket, npos + 1 wraps to 0 and nothing of the message is
    // logged.
    return "the new settings are not valid JSON: " + message.substr(0, message.find(']') + 1);
  }
}

// A section that is not an object counts as lacking the key, while a key whose value is null
// counts as present.
bool has_member(const json& document, const char* section, const char* key) {
  const json* object = json_values::find_object(document, section);
  return object && object->contains(key);
}

bool is_utf8(const std::string& path) {
  std::wstring wide;
  return kolva::platform::utf8_to_wide_strict(path, &wide);
}

}  // namespace

bool ConfigStore::initialize(const std::string& package_path, const std::string& user_path,
                             const std::string& themes, std::shared_ptr<const Config>* config,
                             uint64_t* error, ConfigStoreFailure* failure) {
  if (failure) *failure = ConfigStoreFailure::none;
  // Bad arguments return with `failure` still at none, because no file is to blame.
  if (!config || package_path.empty() || user_path.empty() || themes.empty()) {
    return finish(error, EINVAL);
  }
  const auto fail = [&](int code) {
    if (failure) *failure = ConfigStoreFailure::user_settings;
    return finish(error, code);
  };
  if (!is_utf8(user_path)) return fail(EILSEQ);

  // A user without a settings file starts from the empty object. Other lookup errors go on to
  // `read_file`, whose error code is then the one reported.
  std::string text = "{}";
  int file_error = 0;
  kolva::platform::FileInfo info;
  const bool found = kolva::platform::get_file_info(user_path, &info, &file_error);
  if (found && info.is_directory) return fail(EISDIR);
  if (found || (file_error != ENOENT && file_error != ENOTDIR)) {
    if (!kolva::platform::read_file(user_path, kMaxUserSettingsBytes, &text, &file_error)) {
      return fail(file_error);
    }
  }
  json document;
  if (!parse_settings(text, &document).empty() || !document.is_object()) return fail(EILSEQ);

  // `build_effective_config` reads the paths from these members, so they are set before it runs.
  package_settings_path = package_path;
  user_settings_path = user_path;
  themes_path = themes;
  // Kept in the form that `prepare_update` also produces. A file that differs just in spacing
  // therefore compares as equal in `commit_update` and is not rewritten.
  text = json_values::serialize(document);
  if (!build_effective_config(text, config, error, failure)) return false;
  user_settings_text = std::move(text);
  return finish(error, 0);
}

// `config` must not be null. It is assigned once all three loads have succeeded, so a failed build
// leaves the caller's former configuration in place.
bool ConfigStore::build_effective_config(const std::string& user_settings,
                                         std::shared_ptr<const Config>* config, uint64_t* error,
                                         ConfigStoreFailure* failure) {
  auto built = std::make_shared<Config>();
  ConfigStoreFailure stopped_by = ConfigStoreFailure::none;
  if (!built->load(package_settings_path)) {
    stopped_by = ConfigStoreFailure::package_settings;
  } else if (!built->load_user_json(engine_user_json(*built, user_settings))) {
    stopped_by = ConfigStoreFailure::user_settings;
  } else if (!built->load_themes(themes_path)) {
    stopped_by = ConfigStoreFailure::themes;
  }
  if (failure) *failure = stopped_by;
  if (stopped_by != ConfigStoreFailure::none) return finish(error, EILSEQ);
  // The skin comes last because it recolours schemes that the themes have loaded. It has no code
  // in `ConfigStoreFailure`, so a broken skin does not stop the build.
  skin_loader.apply(built.get());
  *config = std::move(built);
  return finish(error, 0);
}

std::string ConfigStore::engine_user_json(const Config& defaults,
                                          const std::string& user_settings) {
  json document = json::parse(user_settings, nullptr, false);
  // Text that does not parse goes back as it is, and `load_user_json` decides about it.
  if (!document.is_object()) return user_settings;

  const json* schema = json_values::find_object(document, "schema");
  const json* version = schema ? json_values::find(*schema, "version") : nullptr;
  const bool has_version = version && version->is_string();
  // A length in any of these four places counts as the user's own choice.
  // {"vexa":{"context_chars":9}} thus gains a version and an empty learning object, but no
  // context.
  const bool has_context = json_values::find_object(document, "context") ||
                           has_member(document, "plugins", "context_chars") ||
                           has_member(document, "vexa", "context_chars") ||
                           has_member(document, "learning", "translator_context_chars");
  if (has_version && has_context) return user_settings;

  const json current = json::parse(defaults.to_user_json());
  if (!has_version) {
    // A schema that is not an object, such as 3, has to be replaced first, as indexing a number by
    // key throws.
    if (!schema) document["schema"] = json::object();
    document["schema"]["version"] = current["schema"]["version"];
    if (!json_values::find_object(document, "learning")) document["learning"] = json::object();
  }
  if (!has_context) document["context"] = current["context"];
  return document.dump();
}

bool ConfigStore::prepare_update(const std::vector<ConfigMutation>& mutations,
                                 PreparedConfigUpdate* update, uint64_t* error) {
  if (!update || mutations.empty()) return finish(error, EINVAL);
  json document;
  std::string problem = parse_settings(user_settings_text, &document);
  for (const ConfigMutation& mutation : mutations) {
    json change;
    if (problem.empty()) problem = parse_settings(mutation.text, &change);
    if (!problem.empty()) return refuse(error, EILSEQ, problem);
    if (mutation.kind == UserConfigMutationKind::Replace) {
      document = std::move(change);
    } else {
      document.merge_patch(change);
    }
    // Needed for both kinds, since a merge patch that is not an object replaces the whole
    // document. The check follows each mutation, so a later one cannot make up for it.
    if (!document.is_object()) {
      return refuse(error, EILSEQ, "the new settings are not a JSON object");
    }
  }

  PreparedConfigUpdate prepared;
  prepared.user_settings = json_values::serialize(document);
  // With its final line feed, the file must be one that the next start reads.
  if (prepared.user_settings.size() >= kMaxUserSettingsBytes &&
      prepared.user_settings != user_settings_text) {
    // `commit_update` adds a line feed, so 65536 bytes would become 65537, one more than a start
    // reads. An unchanged document is let through, as committing it writes nothing.
    return refuse(
        error, EFBIG,
        "the new settings are longer than " + std::to_string(kMaxUserSettingsBytes) + " bytes");
  }
  ConfigStoreFailure failure = ConfigStoreFailure::none;
  // The package settings and themes are read again for each update, so they can stop one whose own
  // text is fine.
  if (!build_effective_config(prepared.user_settings, &prepared.config, error, &failure)) {
    return refuse(error, EILSEQ,
                  failure == ConfigStoreFailure::package_settings
                      ? "cannot read the package settings " + package_settings_path
                  : failure == ConfigStoreFailure::themes ? "cannot read the themes " + themes_path
                                                          : "the new settings were not accepted");
  }
  *update = std::move(prepared);
  // `error` already holds 0 from `build_effective_config`.
  return true;
}

// The update replaces the whole document. Of two updates prepared from the same text, the one
// committed second drops the changes of the first.
bool ConfigStore::commit_update(const PreparedConfigUpdate& update, uint64_t* error) {
  if (!update.config || update.user_settings.empty()) return finish(error, EINVAL);
  if (update.user_settings == user_settings_text) return finish(error, 0);
  if (!is_utf8(user_settings_path)) {
    return refuse(error, EILSEQ, "the settings file path is not valid UTF-8");
  }
  int write_error = 0;
  if (!kolva::platform::write_file_atomically(user_settings_path, update.user_settings + "\n",
                                              &write_error)) {
    return refuse(
        error, write_error,
        "cannot write " + user_settings_path + ": " + kolva::platform::error_text(write_error));
  }
  // Set after the write has succeeded, so that a failed save can be tried again instead of passing
  // for unchanged.
  user_settings_text = update.user_settings;
  return finish(error, 0);
}

// Set this before `initialize` if the first configuration is to use it, because that call already
// applies the skin.
void ConfigStore::set_skin_image_check(SkinLoader::ImageCheck check) {
  skin_loader.set_image_check(std::move(check));
}

void ConfigStore::set_skin_light_mode(SkinLoader::LightMode light) {
  skin_loader.set_light_mode(std::move(light));
}

}  // namespace mivora
