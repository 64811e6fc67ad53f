// The "shuangpin" object of a scheme.json: a layout's keys.

#include <algorithm>
#include <array>
#include <span>

#include "engine/schemes/manifest_reader.h"
#include "engine/schemes/shuangpin_encoder.h"
#include "formats/visible_text.h"
#include "platform/json.h"

namespace mivora {
namespace {

constexpr char kSection[] = "/shuangpin";

// The names that "finals" and the aliases may use, with v standing for ü. The array size must
// match the list: spare elements would be empty views, and is_in would then accept an empty name
// as a final.
constexpr std::array<std::string_view, 42> kFinals = {
    "a",   "ai", "an", "ang", "ao",   "e",   "ei", "en",  "eng", "er", "i",  "ia",  "ian", "iang",
    "iao", "ie", "in", "ing", "iong", "iu",  "o",  "ong", "ou",  "u",  "ua", "uai", "uan", "uang",
    "ue",  "ui", "un", "uo",  "v",    "van", "ve", "vn",  "ng",  "m",  "n",  "hm",  "hng", "ê"};

bool is_in(std::span<const std::string_view> names, std::string_view name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

// Callers that read the start of a code refuse ; themselves, because it is a legal key elsewhere.
bool is_key(char c) { return c == ';' || (c >= 'a' && c <= 'z'); }

// The limit of 6 counts characters, not bytes, so "zhuang" just fits and ê counts as one.
bool is_pinyin_spelling(std::string_view text) {
  const size_t length = utf8_length(text);
  if (length < 1 || length > 6) return false;
  while (!text.empty()) {
    if (text[0] >= 'a' && text[0] <= 'z') {
      text.remove_prefix(1);
    } else if (text.starts_with("ê")) {
      // ê takes two bytes in UTF-8.
      text.remove_prefix(2);
    } else {
      return false;
    }
  }
  return true;
}

// The position of the name in kModes becomes the enum value, so the list must keep the order of
// ZeroInitialMode. A missing field arrives here as null and is refused like an unknown name; *mode
// is then left as it was.
bool parse_mode(const nlohmann::json& value, ZeroInitialMode* mode) {
  static constexpr std::string_view kModes[] = {"explicit", "double_first", "first_plus_final",
                                                "fixed_key"};
  if (!value.is_string()) return false;
  const auto* found =
      std::find(std::begin(kModes), std::end(kModes), value.get_ref<const std::string&>());
  if (found == std::end(kModes)) return false;
  *mode = static_cast<ZeroInitialMode>(found - kModes);
  return true;
}

// One text, or a list whose other elements count as empty texts.
std::vector<std::string> texts_of(const nlohmann::json& value) {
  if (value.is_string()) return {value.get<std::string>()};
  std::vector<std::string> texts;
  if (!value.is_array()) return texts;
  for (const auto& element : value) {
    // The empty text keeps the element's place in the count and fails the callers' later checks,
    // since it is neither a final nor a pinyin spelling.
    texts.push_back(element.is_string() ? element.get<std::string>() : "");
  }
  return texts;
}

}  // namespace

// Accepts one key that the layout's alphabet contains, so read_alphabet must have run before. A
// value that is not a string is treated as empty text and reported as "not one key". *key is
// written on success alone.
bool ManifestReader::key_char(const Json& value, const std::string& path, char* key) {
  const std::string text = value.is_string() ? value.get<std::string>() : "";
  if (text.size() != 1) {
    field_error(path, "not one key");
  } else if (!is_key(text[0])) {
    field_error(path, "a key must be a-z or ;");
  } else if (manifest_.shuangpin.alphabet.find(text[0]) == std::string::npos) {
    report_.error("scheme.err_key", {path, text}, path);
  } else {
    *key = text[0];
    return true;
  }
  return false;
}

// Reads one code or a list of 1-4 codes, each of one or two keys. Problems are reported code by
// code, and *codes is replaced only when none was found, so a caller never gets half a list.
bool ManifestReader::codes(const Json& value, const std::string& path,
                           std::vector<std::string>* codes) {
  if (!value.is_string() && !(value.is_array() && value.size() >= 1 && value.size() <= 4)) {
    field_error(path, "not a code or a list of 1-4 codes");
    return false;
  }
  if (value.is_array() &&
      !std::all_of(value.begin(), value.end(), [](const Json& code) { return code.is_string(); })) {
    field_error(path, "codes must be strings");
    return false;
  }
  // The report is shared by the whole manifest and may already hold errors, so success here means
  // that the count has not grown, not that it is zero.
  const size_t errors_before = report_.error_count;
  const std::vector<std::string> list = texts_of(value);
  const std::string& alphabet = manifest_.shuangpin.alphabet;
  for (const std::string& code : list) {
    const size_t foreign = code.find_first_not_of(alphabet);
    if (code.size() != 1 && code.size() != 2) {
      report_.error("scheme.err_code_len", {path, code}, path);
    } else if (code[0] == ';') {
      field_error(path, "a code cannot start with ;");
    } else if (!std::all_of(code.begin(), code.end(), is_key)) {
      field_error(path, "a code is keys a-z or ;");
    } else if (foreign != std::string::npos) {
      // The branch above has ruled out everything but a-z and ;, so the one byte cut out here is a
      // whole character that can be shown in the message.
      report_.error("scheme.err_key", {path, code.substr(foreign, 1)}, path);
    }
  }
  for (size_t i = 0; i < list.size(); ++i) {
    // Looks for the code among those before it; finding nothing returns begin() + i. With ["ab",
    // "cd", "ab"] the search at i = 2 stops at element 0, and the repeat is reported once.
    if (std::find(list.begin(), list.begin() + i, list[i]) == list.begin() + i) continue;
    field_error(path, "the same code twice");
    break;
  }
  if (report_.error_count != errors_before) return false;
  *codes = list;
  return true;
}

// Fills a map from spelling to codes. A bad entry is reported and left out while the rest are
// still read, but an object with too many entries is skipped as a whole.
void ManifestReader::spelling_codes(const Json& section, const char* key, SpellingCodes* target) {
  const Json* spellings = object_at(section, key, kSection);
  if (!spellings) return;
  const std::string path = child(kSection, key);
  constexpr size_t kMaxEntries = 1000;
  if (spellings->size() > kMaxEntries) {
    field_error(path, "more than " + std::to_string(kMaxEntries) + " entries");
    return;
  }
  for (const auto& [spelling, value] : spellings->items()) {
    const std::string pointer = child(path, spelling);
    std::vector<std::string> list;
    if (!is_pinyin_spelling(spelling)) {
      field_error(pointer, "not a pinyin spelling");
    } else if (codes(value, pointer, &list)) {
      (*target)[spelling] = std::move(list);
    }
  }
}

// The order matters: keys are checked against the alphabet, read_finals looks at the initials
// already read, and the last check compares aliases with the finals. Most steps report and carry
// on, so one pass can show several problems.
void ManifestReader::read_shuangpin(const Json& section) {
  if (!section.is_object()) {
    field_error(kSection, "not an object");
    return;
  }
  unknown_keys(section,
               {"alphabet", "initials", "finals", "zero_initial", "zero_initials",
                "final_aliases_by_initial", "syllables", "expected_collisions", "example"},
               kSection);
  // Every later check needs the alphabet.
  if (!read_alphabet(section)) return;
  read_initials(section);
  read_finals(section);
  read_zero_initial(section);
  ShuangpinSpec& spec = manifest_.shuangpin;
  spelling_codes(section, "zero_initials", &spec.zero_initials);
  spelling_codes(section, "syllables", &spec.syllables);
  // fixed_key counts whether it is the main mode or the additional one. A code for er may then
  // come from finals, zero_initials or syllables, and the check has to wait until those three are
  // read.
  const bool fixed_key = spec.zero_mode == ZeroInitialMode::fixed_key ||
                         (spec.has_also && spec.also_mode == ZeroInitialMode::fixed_key);
  if (fixed_key && !spec.finals.contains("er") && !spec.zero_initials.contains("er") &&
      !spec.syllables.contains("er")) {
    field_error("/shuangpin/finals/er",
                "fixed_key needs finals.er or a code for er in zero_initials");
  }
  read_final_aliases(section);
  read_expected_collisions(section);
  read_shuangpin_example(section);
  check_finals_have_keys();
}

bool ManifestReader::read_alphabet(const Json& section) {
  const std::string path = child(kSection, "alphabet");
  const auto found = section.find("alphabet");
  if (found == section.end()) {
    field_error(path, "missing");
    return false;
  }
  if (!found->is_string()) {
    field_error(path, "not a string");
    return false;
  }
  const std::string keys = *found;
  // A key is unique when its first and last positions agree. In "nin" the n is found at 0 and at
  // 2, so the alphabet is refused. An empty one is refused separately, because all_of accepts an
  // empty range.
  const bool good = !keys.empty() && std::all_of(keys.begin(), keys.end(), [&](char c) {
    return is_key(c) && keys.find(c) == keys.rfind(c);
  });
  if (!good) {
    field_error(path, "keys a-z and ;, each once");
    return false;
  }
  manifest_.shuangpin.alphabet = keys;
  return true;
}

void ManifestReader::read_initials(const Json& section) {
  const Json* initials = object_at(section, "initials", kSection);
  if (!initials) return;
  for (const auto& [initial, value] : initials->items()) {
    const std::string path = child(child(kSection, "initials"), initial);
    char key = 0;
    if (!is_in(kStandardInitials, initial)) {
      field_error(path, "not an initial");
    } else if (key_char(value, path, &key)) {
      // An initial's key opens the code, where ; is not allowed. final_keys has no such check, so
      // a final may sit on ;.
      if (key == ';') {
        field_error(path, "a code cannot start with ;");
      } else {
        manifest_.shuangpin.initials[initial] = key;
      }
    }
  }
}

// Appends the keys in the order given. On failure *keys may already hold the first few, so the
// caller must pass an empty vector and drop it when this returns false.
bool ManifestReader::final_keys(const Json& value, const std::string& path,
                                std::vector<char>* keys) {
  char key = 0;
  if (value.is_string()) {
    if (!key_char(value, path, &key)) return false;
    keys->push_back(key);
    return true;
  }
  if (!value.is_array() || value.empty() || value.size() > 4) {
    field_error(path, "not a key or a list of 1-4 keys");
    return false;
  }
  for (const Json& element : value) {
    if (!key_char(element, path, &key)) return false;
    if (std::find(keys->begin(), keys->end(), key) != keys->end()) {
      field_error(path, "the same key twice");
      return false;
    }
    keys->push_back(key);
  }
  return true;
}

void ManifestReader::read_finals(const Json& section) {
  const Json* finals = object_at(section, "finals", kSection);
  if (!finals) return;
  ShuangpinSpec& spec = manifest_.shuangpin;
  // Set as soon as the object exists, even if its entries turn out to be bad. Otherwise
  // check_finals_have_keys would also complain that the scheme has no finals.
  spec.has_finals = true;
  for (const auto& [name, value] : finals->items()) {
    const std::string path = child(child(kSection, "finals"), name);
    std::vector<char> keys;
    if (!is_in(kFinals, name)) {
      field_error(path, "not a final");
    } else if (final_keys(value, path, &keys)) {
      spec.finals[name] = std::move(keys);
    }
  }
  // This looks at what read_initials stored, so an initial that was given but refused counts as
  // missing too.
  for (const char* initial : {"zh", "ch", "sh"}) {
    if (spec.initials.contains(initial)) continue;
    field_error(child("/shuangpin/initials", initial),
                "zh, ch and sh must be given when finals are");
  }
}

void ManifestReader::read_zero_initial(const Json& section) {
  const Json* zero = object_at(section, "zero_initial", kSection);
  if (!zero) return;
  ShuangpinSpec& spec = manifest_.shuangpin;
  const std::string path = child(kSection, "zero_initial");
  for (const auto& [key, value] : zero->items()) {
    if (key != "mode" && key != "key" && key != "also" && key != "keep_literal") {
      field_error(child(path, key), "not a field of zero_initial");
    }
  }
  // The default is null, which parse_mode refuses, so leaving out the mode is an error as well.
  if (!parse_mode(zero->value("mode", Json()), &spec.zero_mode)) {
    field_error(child(path, "mode"), "explicit, double_first, first_plus_final or fixed_key");
  }
  if (zero->contains("also")) {
    ZeroInitialMode also{};
    // The additional mode has to differ from the main one, so the main mode must be parsed first.
    if (parse_mode((*zero)["also"], &also) && also != spec.zero_mode) {
      spec.also_mode = also;
      spec.has_also = true;
    } else {
      field_error(child(path, "also"), "another mode");
    }
  }
  boolean(*zero, "keep_literal", path, &spec.keep_literal);

  const std::string key_path = child(path, "key");
  char key = 0;
  if (zero->contains("key")) {
    // key_char has already reported the problem.
    if (!key_char((*zero)["key"], key_path, &key)) return;
    if (key == ';') {
      field_error(key_path, "a code cannot start with ;");
    } else {
      spec.zero_key = key;
    }
  } else if (spec.zero_mode == ZeroInitialMode::fixed_key ||
             (spec.has_also && spec.also_mode == ZeroInitialMode::fixed_key)) {
    // For example, mode "double_first" with also "fixed_key" and no key ends here, though the main
    // mode alone would need none.
    field_error(key_path, "fixed_key needs a key");
  }
}

void ManifestReader::read_final_aliases(const Json& section) {
  const Json* initials = object_at(section, "final_aliases_by_initial", kSection);
  if (!initials) return;
  ShuangpinSpec& spec = manifest_.shuangpin;
  spec.has_final_aliases = true;
  for (const auto& [initial, finals] : initials->items()) {
    const std::string path = child(child(kSection, "final_aliases_by_initial"), initial);
    if (!is_in(kStandardInitials, initial) || !finals.is_object()) {
      field_error(path, "an initial with an object of finals");
      continue;
    }
    // This creates the entry for the initial even when its object is empty or none of its aliases
    // is accepted.
    auto& aliases_of = spec.final_aliases_by_initial[initial];
    for (const auto& [name, value] : finals.items()) {
      // A single final becomes a list of one, so both forms share the checks below. Other types
      // give an empty list and fail on its size.
      std::vector<std::string> aliases = texts_of(value);
      const bool good = is_in(kFinals, name) && !aliases.empty() && aliases.size() <= 4 &&
                        std::all_of(aliases.begin(), aliases.end(),
                                    [](const std::string& alias) { return is_in(kFinals, alias); });
      if (good) {
        aliases_of[name] = std::move(aliases);
      } else {
        field_error(child(path, name), "a final with a final or a list of 1-4 finals");
      }
    }
  }
}

void ManifestReader::read_expected_collisions(const Json& section) {
  const Json* collisions = object_at(section, "expected_collisions", kSection);
  if (!collisions) return;
  for (const auto& [code, value] : collisions->items()) {
    const std::string path = child(child(kSection, "expected_collisions"), code);
    std::vector<std::string> checked;
    // The code is a member name here, so it is wrapped as a JSON string to pass the same length,
    // key and alphabet checks as other codes. Only the verdict is used.
    if (!codes(Json(code), path, &checked)) continue;
    std::vector<std::string> syllables = texts_of(value);
    if (value.is_array() && syllables.size() >= 2 && syllables.size() <= 8 &&
        std::all_of(syllables.begin(), syllables.end(), is_pinyin_spelling)) {
      manifest_.shuangpin.expected_collisions[code] = std::move(syllables);
    } else {
      field_error(path, "a list of 2-8 syllables");
    }
  }
}

void ManifestReader::read_shuangpin_example(const Json& section) {
  const Json* example = object_at(section, "example", kSection);
  if (!example) return;
  ShuangpinSpec& spec = manifest_.shuangpin;
  const std::string path = child(kSection, "example");
  text(*example, "text", path, {.min = 1, .max = 8, .required = true}, &spec.example_text);
  text(*example, "keys", path, {.min = 1, .max = 16, .strip = false, .required = true},
       &spec.example_keys);
  // Empty keys pass this test, so it adds no second error when there is nothing to look at.
  // Refused keys are cleared so that they do not stay in the spec.
  if (!std::all_of(spec.example_keys.begin(), spec.example_keys.end(), is_key)) {
    field_error(child(path, "keys"), "keys a-z and ;");
    spec.example_keys.clear();
  }
}

// Runs after the other readers because it compares what they stored. Without finals the syllables
// must carry the layout, and the aliases are not looked at.
void ManifestReader::check_finals_have_keys() {
  const ShuangpinSpec& spec = manifest_.shuangpin;
  if (!spec.has_finals) {
    if (spec.syllables.empty()) {
      field_error("/shuangpin/finals", "a scheme without finals must list its syllables");
    }
    return;
  }
  // A final counts as reachable through its own entry, as a single vowel letter, or through a
  // partner: uan by van, vn by un, ve by ue. The partners work one way only, so an entry for uan
  // does not give van a key.
  auto has_key = [&](const std::string& name) {
    return spec.finals.contains(name) ||
           (name.size() == 1 && std::string_view("aeiouv").find(name[0]) != std::string::npos) ||
           (name == "uan" && spec.finals.contains("van")) ||
           (name == "vn" && spec.finals.contains("un")) ||
           (name == "ve" && spec.finals.contains("ue"));
  };
  for (const auto& [initial, finals] : spec.final_aliases_by_initial) {
    for (const auto& [name, aliases] : finals) {
      for (const std::string& alias : aliases) {
        if (has_key(alias)) continue;
        // The error points at the aliased final, but the text names the alias: with only "ue" in
        // finals, an alias "ve" passes while "ing" is reported.
        field_error("/shuangpin/final_aliases_by_initial/" + initial + "/" + name,
                    "the final " + alias + " has no key");
      }
    }
  }
}

}  // namespace mivora
