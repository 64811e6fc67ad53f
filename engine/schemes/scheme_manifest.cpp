#include "engine/schemes/scheme_manifest.h"

#include <algorithm>
#include <set>

#include "engine/schemes/manifest_reader.h"
#include "formats/scheme_ref.h"
#include "formats/visible_text.h"
#include "platform/json.h"
#include "platform/sha256.h"

namespace mivora {
namespace {

using Json = nlohmann::json;

constexpr char kFileName[] = "scheme.json";
constexpr size_t kMaxDepth = 32;

// What the parser would let through: repeated keys and endless nesting.
class StructureCheck : public nlohmann::json_sax<Json> {
 public:
  std::string repeated_key;
  bool too_deep = false;
  bool repeated = false;
  size_t error_position = 0;
  std::string error_message;

  bool null() override { return true; }
  bool boolean(bool) override { return true; }
  bool number_integer(number_integer_t) override { return true; }
  bool number_unsigned(number_unsigned_t) override { return true; }
  bool number_float(number_float_t, const string_t&) override { return true; }
  bool string(string_t&) override { return true; }
  bool binary(binary_t&) override { return true; }
  bool start_object(size_t) override { return open(); }
  bool start_array(size_t) override { return open(); }
  bool end_object() override { return close(); }
  bool end_array() override { return close(); }
  bool key(string_t& key) override {
    if (keys_.back().insert(key).second) return true;
    repeated = true;
    repeated_key = key;
    return false;
  }
  bool parse_error(size_t position, const std::string&, const Json::exception& error) override {
    error_position = position;
    error_message = error.what();
    return false;
  }

 private:
  bool open() {
    too_deep = keys_.size() == kMaxDepth;
    keys_.emplace_back();
    return !too_deep;
  }
  bool close() {
    keys_.pop_back();
    return true;
  }

  std::vector<std::set<std::string>> keys_;  // of each open object or array
};

bool check_structure(std::string_view text, SchemeReport* report) {
  StructureCheck check;
  if (Json::sax_parse(text, &check)) return true;
  std::vector<std::string> args;
  if (check.too_deep) {
    args = {"1", "nested more than 32 levels"};
  } else if (check.repeated) {
    args = {"?", "the key \"" + check.repeated_key + "\" appears twice"};
  } else {
    const auto before = text.substr(0, check.error_position);
    args = {std::to_string(1 + std::count(before.begin(), before.end(), '\n')),
            check.error_message};
  }
  report->error("scheme.err_json", std::move(args), kFileName);
  return false;
}

bool distinct_letters(std::string_view text) {
  return std::all_of(text.begin(), text.end(),
                     [&](char c) { return c >= 'a' && c <= 'z' && text.find(c) == text.rfind(c); });
}

}  // namespace

const std::string& SchemeManifest::display_name(bool chinese) const {
  return chinese || name_en.empty() ? name : name_en;
}

const std::string& SchemeManifest::menu_name(bool chinese) const {
  if (!chinese && !short_name_en.empty()) return short_name_en;
  if (!chinese && !name_en.empty()) return name_en;
  return short_name.empty() ? name : short_name;
}

bool parse_scheme_manifest(std::string_view text, const SchemeParseOptions& options,
                           SchemeManifest* manifest, SchemeReport* report) {
  *manifest = {};
  if (text.size() > kSchemeJsonLimit) {
    report->error("scheme.err_too_big", {std::to_string(text.size()) + " bytes", "256 KB"},
                  kFileName);
    return false;
  }
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  const size_t errors_before = report->error_count;
  if (!check_structure(text, report)) return false;
  try {
    ManifestReader(options, *manifest, *report).read(Json::parse(text));
  } catch (const Json::exception& error) {
    report->error("scheme.err_json", {"?", error.what()}, kFileName);
  }
  return report->error_count == errors_before;
}

void ManifestReader::field_error(const std::string& path, const std::string& message) {
  report_.error("scheme.err_field", {path.empty() ? "/" : path, message}, path);
}

std::string ManifestReader::child(const std::string& path, std::string_view key) {
  std::string pointer = path + "/";
  for (const char c : key) {
    if (c == '~') {
      pointer += "~0";
    } else if (c == '/') {
      pointer += "~1";
    } else {
      pointer += c;
    }
  }
  return pointer;
}

const ManifestReader::Json* ManifestReader::object_at(const Json& object, const char* key,
                                                      const std::string& path) {
  const auto found = object.find(key);
  if (found == object.end()) return nullptr;
  if (found->is_object()) return &*found;
  field_error(child(path, key), "not an object");
  return nullptr;
}

void ManifestReader::unknown_keys(const Json& object, std::initializer_list<std::string_view> known,
                                  const std::string& path) {
  for (const auto& [key, value] : object.items()) {
    if (std::find(known.begin(), known.end(), key) != known.end()) continue;
    const std::string pointer = child(path, key);
    report_.warning("scheme.warn_unknown_field", {pointer}, pointer);
  }
}

bool ManifestReader::text(const Json& object, const char* key, const std::string& path,
                          const TextRule& rule, std::string* target) {
  const std::string pointer = child(path, key);
  const auto found = object.find(key);
  if (found == object.end()) {
    if (rule.required) field_error(pointer, "missing");
    return !rule.required;
  }
  if (!found->is_string()) {
    field_error(pointer, "not a string");
    return false;
  }
  std::string value = *found;
  if (rule.strip) value = strip_invisible_characters(value);
  const size_t length = utf8_length(value);
  if (length < rule.min) {
    field_error(pointer, "empty");
    return false;
  }
  if (length > rule.max) {
    field_error(pointer, "longer than " + std::to_string(rule.max) + " characters");
    return false;
  }
  *target = std::move(value);
  return true;
}

void ManifestReader::boolean(const Json& object, const char* key, const std::string& path,
                             bool* target) {
  const auto found = object.find(key);
  if (found == object.end()) return;
  if (found->is_boolean()) {
    *target = *found;
  } else {
    field_error(child(path, key), "not true or false");
  }
}

void ManifestReader::read(const Json& document) {
  if (!document.is_object()) {
    field_error("", "the file must be one JSON object");
    return;
  }
  unknown_keys(document,
               {"$schema", "schema_version", "kind", "id", "name", "name_en", "short_name",
                "short_name_en", "version", "author", "license", "source_url", "description",
                "description_en", "converted_from", "shuangpin", "aux_code"},
               "");
  read_schema_version(document);
  const bool has_kind = read_kind(document);
  read_id(document);
  read_texts(document);
  read_converted_from(document);
  if (!has_kind) return;

  const bool aux = manifest_.kind == SchemeKind::aux_code;
  if (aux && document.contains("shuangpin")) {
    field_error("/shuangpin", "an aux-code scheme has no shuangpin");
  }
  if (!aux && document.contains("aux_code")) {
    field_error("/aux_code", "a shuangpin scheme has no aux_code");
  }
  const char* section = aux ? "aux_code" : "shuangpin";
  if (!document.contains(section)) {
    field_error(child("", section), "missing");
  } else if (aux) {
    read_aux_code(document[section]);
  } else {
    read_shuangpin(document[section]);
  }
}

void ManifestReader::read_schema_version(const Json& document) {
  const std::string path = "/schema_version";
  const auto found = document.find("schema_version");
  if (found == document.end()) {
    field_error(path, "missing");
  } else if (!found->is_number_integer()) {
    field_error(path, "not a whole number");
  } else if (*found > 1) {
    report_.error("scheme.err_version", {found->dump()}, path);
  } else if (*found < 1) {
    field_error(path, "must be 1");
  } else {
    manifest_.schema_version = 1;
  }
}

bool ManifestReader::read_kind(const Json& document) {
  const auto found = document.find("kind");
  if (found == document.end()) {
    field_error("/kind", "missing");
  } else if (!found->is_string()) {
    field_error("/kind", "not a string");
  } else if (*found == "shuangpin" || *found == "aux_code") {
    manifest_.kind = *found == "shuangpin" ? SchemeKind::shuangpin : SchemeKind::aux_code;
    return true;
  } else {
    field_error("/kind", "must be shuangpin or aux_code");
  }
  return false;
}

void ManifestReader::read_id(const Json& document) {
  const auto found = document.find("id");
  std::string& id = manifest_.id;
  if (found == document.end()) {
    id = options_.folder_id.empty() ? options_.fallback_id : options_.folder_id;
    if (id.empty()) {
      field_error("/id", "missing");
    } else if (!valid_scheme_id(id)) {
      field_error("/id", "not a valid id");
    }
    return;
  }
  if (!found->is_string() || !valid_scheme_id(found->get_ref<const std::string&>())) {
    field_error("/id", "not a valid id (a-z 0-9 . _ -, up to 64, no trailing .)");
    return;
  }
  id = *found;
  if (!options_.folder_id.empty() && id != options_.folder_id) {
    field_error("/id", "differs from the folder's name " + options_.folder_id);
  }
}

void ManifestReader::read_texts(const Json& document) {
  SchemeManifest& m = manifest_;
  text(document, "name", "", {.min = 1, .max = 40, .required = true}, &m.name);
  text(document, "name_en", "", {.min = 1, .max = 80}, &m.name_en);
  text(document, "short_name", "", {.min = 1, .max = 8}, &m.short_name);
  text(document, "short_name_en", "", {.min = 1, .max = 16}, &m.short_name_en);
  text(document, "version", "", {.max = 32}, &m.version);
  text(document, "author", "", {.max = 80}, &m.author);
  text(document, "license", "", {.max = 80}, &m.license);
  if (m.license.empty() && options_.origin == SchemeOrigin::imported) m.license = "用户自备";
  text(document, "source_url", "", {.max = 300, .strip = false}, &m.source_url);
  if (!m.source_url.empty() && !m.source_url.starts_with("https://")) {
    field_error("/source_url", "only https:// links");
    m.source_url.clear();
  }
  text(document, "description", "", {.max = 400}, &m.description);
  text(document, "description_en", "", {.max = 400}, &m.description_en);
}

void ManifestReader::read_converted_from(const Json& document) {
  const std::string path = "/converted_from";
  const Json* source = object_at(document, "converted_from", "");
  if (!source) return;
  SchemeManifest& m = manifest_;
  unknown_keys(*source, {"format", "file", "sha256", "options"}, path);
  m.has_converted_from = true;
  text(*source, "format", path, {.max = 32, .strip = false}, &m.converted_format);
  text(*source, "file", path, {.max = 260, .strip = false}, &m.converted_file);
  text(*source, "sha256", path, {.max = 64, .strip = false}, &m.converted_sha256);
  if (const Json* options = object_at(*source, "options", path)) {
    m.converted_options = options->dump();
  }
  if (m.converted_file.find_first_of("/:\\") != std::string::npos) {
    field_error(child(path, "file"), "a file name without folders");
  }
}

void ManifestReader::read_aux_code(const Json& section) {
  const std::string path = "/aux_code";
  if (!section.is_object()) {
    field_error(path, "not an object");
    return;
  }
  AuxCodeSpec& spec = manifest_.aux_code;
  unknown_keys(section,
               {"alphabet", "max_code_len", "data", "data_sha256", "root_initial_keys", "match",
                "suggested_match", "example", "hint_column"},
               path);
  auto field = [&](const char* key) { return section.value(key, Json()); };

  const Json alphabet = field("alphabet");
  if (alphabet.is_string() && !alphabet.get_ref<const std::string&>().empty() &&
      distinct_letters(alphabet.get_ref<const std::string&>())) {
    spec.alphabet = alphabet;
  } else {
    field_error(child(path, "alphabet"), "letters a-z, each once");
  }

  const Json length = field("max_code_len");
  if (length.is_number_integer() && length >= 1 && length <= 24) {
    spec.max_code_len = length;
  } else {
    field_error(child(path, "max_code_len"), "a whole number 1-24");
  }

  if (field("data") != "chars.tsv") field_error(child(path, "data"), "must be chars.tsv");

  if (!section.contains("data_sha256")) {
    if (options_.origin == SchemeOrigin::builtin) {
      field_error(child(path, "data_sha256"), "a built-in scheme must give its data's hash");
    }
  } else if (const Json hash = field("data_sha256");
             hash.is_string() && kolva::platform::is_sha256_hex(hash.get<std::string>())) {
    spec.data_sha256 = hash;
  } else {
    field_error(child(path, "data_sha256"), "64 lowercase hex digits");
  }

  read_root_initial_keys(section, path);

  if (section.contains("match") && field("match") != "prefix") {
    field_error(child(path, "match"), "only prefix");
  }
  boolean(section, "hint_column", path, &spec.hint_column);
  if (const Json match = field("suggested_match"); match == "last" || match == "any") {
    spec.suggested_match = match;
  } else if (section.contains("suggested_match")) {
    field_error(child(path, "suggested_match"), "last or any");
  }
  read_aux_example(section, path);
}

void ManifestReader::read_root_initial_keys(const Json& section, const std::string& path) {
  const Json* keys = object_at(section, "root_initial_keys", path);
  if (!keys) return;
  const std::string keys_path = child(path, "root_initial_keys");
  for (const auto& [initial, value] : keys->items()) {
    const std::string key = value.is_string() ? value.get<std::string>() : "";
    if ((initial == "zh" || initial == "ch" || initial == "sh") && key.size() == 1 &&
        (key[0] == ';' || (key[0] >= 'a' && key[0] <= 'z'))) {
      manifest_.aux_code.root_initial_keys[initial] = key[0];
    } else {
      field_error(child(keys_path, initial), "zh, ch or sh with one key");
    }
  }
}

void ManifestReader::read_aux_example(const Json& section, const std::string& path) {
  const auto example = section.find("example");
  if (example == section.end()) return;
  AuxCodeSpec& spec = manifest_.aux_code;
  const std::string example_path = child(path, "example");
  if (example->is_string()) {
    text(section, "example", path, {.max = 40}, &spec.example_zh);
  } else if (example->is_object()) {
    unknown_keys(*example, {"zh", "en"}, example_path);
    text(*example, "zh", example_path, {.max = 40}, &spec.example_zh);
    text(*example, "en", example_path, {.max = 80}, &spec.example_en);
  } else {
    field_error(example_path, "a text or {zh, en}");
  }
}

}  // namespace mivora
