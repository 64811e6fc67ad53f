/*
 * Loads a plugin's "plugin.json" into a Manifest, and has helpers to list plugin folders, show a
 * command and choose a voice language. load_manifest lets read_manifest check the id, read the
 * file and parse it; Reader then fills the Manifest from the parsed document. Reader holds a
 * single error text and the first failed check wins, so the order of the checks decides which
 * message the user gets. An empty text means success all the way up. The work is done on a local
 * Manifest, which replaces the caller's only when no error was found.
 */
#include "service/plugins/manifest.h"

#include <dirent.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "engine/config/model_providers.h"
#include "platform/encodings.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "service/plugins/package_digest.h"

namespace mivora::plugin {
namespace {

using nlohmann::json;

// In bytes. The message in read_manifest says 64 KB, so the two must change together.
constexpr uint64_t kLargestManifest = 65536;
constexpr size_t kLongestPart = 4096;
// In UTF-16 units, as shown_units counts them.
constexpr size_t kMostShownUnits = 2000;
// The order must follow the values of Capability: capabilities() uses the position as the index
// into `offers`, and capability_name goes the other way.
constexpr const char* kCapabilityNames[] = {"next", "rank", "compose", "translate", "voice"};

// Takes the document apart and keeps the first thing that is wrong.
class Reader {
 public:
  explicit Reader(const json& document) : document_(document) {}

  const std::string& error() const { return error_; }

  // `manifest->folder` must be set before this runs, since names_left_out_file resolves the parts
  // of the command against it.
  void read(Manifest* manifest) {
    const json* protocol = find(document_, "protocol");
    // A missing member stops at the first test, so the null pointer isn't followed. 0.0 is
    // refused, as it isn't stored as an integer.
    check(protocol && protocol->is_number_integer() && *protocol == 0, "\"protocol\" must be 0");
    text_member("name", 256, true, &manifest->name);
    text_member("version", 64, true, &manifest->version);
    text_member("description", 2048, false, &manifest->description);
    command("command", true, &manifest->command);
    // Without a target the list is checked for its form but not kept.
    command("command_macos", false, nullptr);
    // If the command was refused above, the list is still empty and none_of holds for it, so the
    // earlier error stays.
    check(
        std::none_of(manifest->command.begin(), manifest->command.end(),
                     [&](const std::string& part) { return names_left_out_file(*manifest, part); }),
        "the command names a file the confirmation does not cover (__pycache__, .DS_Store, ._*)");
    capabilities(manifest);
    // These sections are read only for a capability that is offered, so capabilities() has to come
    // first. Otherwise the section is ignored and the defaults remain.
    if (manifest->offers[size_t(Capability::voice)]) voice(&manifest->voice);
    if (manifest->offers[size_t(Capability::translate)]) translate(&manifest->translate);
    std::string combine = "replace";
    text_member("combine", 16, false, &combine);
    check(combine == "replace" || combine == "add", "\"combine\" must be \"replace\" or \"add\"");
    manifest->combine_add = combine == "add";
    if (const json* generate = find(document_, "generate")) {
      check(generate->is_boolean(), "\"generate\" must be true or false");
      // Converting a JSON value of another type to bool would throw, hence the test of ok().
      if (ok()) manifest->generate = *generate;
    }
    environment(&manifest->env);
    // Runs after the command and the environment are filled in. After an error the length counts
    // as 0, which passes the check.
    const size_t units = ok() ? shown_units(manifest->command, manifest->env) : 0;
    check(units <= kMostShownUnits, "the command and environment are too long to show whole (" +
                                        std::to_string(units) + " characters, " +
                                        std::to_string(kMostShownUnits) + " at most)");
  }

 private:
  bool ok() const { return error_.empty(); }
  // Doesn't stop the caller. Code that relies on the condition, such as a type conversion, must
  // ask ok() first.
  void check(bool condition, const std::string& error) {
    if (ok() && !condition) error_ = error;
  }

  // The pointer leads into the document. A member set to JSON null is found, so it fails the type
  // checks instead of counting as missing.
  static const json* find(const json& object, const char* key) {
    const auto found = object.find(key);
    return found == object.end() ? nullptr : &*found;
  }

  // Longer than `limit`, or with a NUL in it.
  static bool too_long(const json& text, size_t limit) {
    // get_ref throws unless the value is a string, so callers check the type first. The limit
    // counts UTF-8 bytes: with 64, 21 characters of three bytes fit (63) and 22 don't (66).
    const auto& value = text.get_ref<const std::string&>();
    return value.size() > limit || value.find('\0') != std::string::npos;
  }

  // Leaves `out` alone when an optional member is missing, so the caller's default stays. An empty
  // string is refused only for a required member.
  void text_member(const std::string& key, size_t limit, bool required, std::string* out) {
    const json* value = find(document_, key.c_str());
    const std::string quoted = "\"" + key + "\"";
    if (!value) return check(!required, quoted + " is missing");
    check(value->is_string(), quoted + " must be a string");
    if (!ok()) return;
    check(!too_long(*value, limit) && !(required && value->get_ref<const std::string&>().empty()),
          quoted + " is empty or too long");
    if (ok()) *out = *value;
  }

  // Accepts 1 to 64 strings. Only the first, the program, must not be empty; later arguments may
  // be. `out` may be null, and is written only after every part has passed.
  void command(const std::string& key, bool required, std::vector<std::string>* out) {
    const json* parts = find(document_, key.c_str());
    if (!parts && !required) return;
    const std::string quoted = "\"" + key + "\"";
    const std::string wrong = quoted + " must be a list of strings";
    check(parts && parts->is_array() && !parts->empty() && parts->size() <= 64, wrong);
    if (!ok()) return;
    for (const json& part : *parts) {
      check(part.is_string(), wrong);
      if (ok()) check(!too_long(part, kLongestPart), "a part of " + quoted + " is too long");
    }
    if (!ok()) return;
    check(!parts->front().get_ref<const std::string&>().empty(), quoted + " names no program");
    if (ok() && out) *out = parts->get<std::vector<std::string>>();
  }

  // Files that can change without a new confirmation must not run.
  static bool names_left_out_file(const Manifest& manifest, const std::string& part) {
    // Looks at each piece between slashes, whether or not such a file exists.
    // "lib/__pycache__/a.pyc" gives "lib", then "__pycache__", which matches. Without another
    // slash, min() turns npos into the size, and `end + 1` then ends the loop.
    for (size_t start = 0; start <= part.size();) {
      const size_t end = std::min(part.find('/', start), part.size());
      const std::string piece = part.substr(start, end - start);
      if (piece == "__pycache__" || piece == ".DS_Store" || piece.starts_with("._")) return true;
      start = end + 1;
    }
    // The spelling can hide the target, for example a link "run" that leads to
    // "__pycache__/run.pyc", so the real path is tested too. realpath allocates its result, which
    // must be freed, and gives null for a path that doesn't exist.
    const auto resolved = [](const std::string& path) {
      char* real = ::realpath(path.c_str(), nullptr);
      const std::string result = real ? real : "";
      ::free(real);
      return result;
    };
    // The folder is resolved as well, or the prefix test below would fail where a parent is a
    // link, as /tmp is on macOS.
    const std::string folder = resolved(manifest.folder);
    if (part.empty() || folder.empty()) return false;
    // A plain argument such as "-v" is tried as a file too. If there is none, the result is empty
    // and can't match the prefix.
    const std::string file = resolved(part.starts_with('/') ? part : folder + "/" + part);
    // The slash keeps "/p/ab" from counting as inside "/p/a". The rest is the path relative to the
    // plugin's folder.
    return file.starts_with(folder + "/") &&
           plugin_package_leaves_out(std::string_view(file).substr(folder.size() + 1));
  }

  void capabilities(Manifest* manifest) {
    const std::string wrong =
        "\"capabilities\" must list \"next\", \"rank\", \"compose\", \"translate\" and/or "
        "\"voice\" (a newer Kolva may be needed)";
    const json* names = find(document_, "capabilities");
    check(names && names->is_array() && !names->empty(), wrong);
    if (!ok()) return;
    for (const json& name : *names) {
      // An entry that isn't a string equals none of the names and is refused. "compose" is found
      // at position 2 and sets offers[2]; naming it twice changes nothing.
      const auto* known = std::find_if(std::begin(kCapabilityNames), std::end(kCapabilityNames),
                                       [&](const char* text) { return name == text; });
      check(known != std::end(kCapabilityNames), wrong);
      if (ok()) manifest->offers[static_cast<size_t>(known - kCapabilityNames)] = true;
    }
  }

  // A list in the file replaces the default as a whole: ["en"] leaves only "en". An empty
  // `allowed` accepts any code that is_code finds well formed.
  void codes_option(const json& section, const char* key, const std::vector<std::string>& allowed,
                    const std::string& wrong, std::vector<std::string>* out) {
    const json* codes = find(section, key);
    if (!codes) return;
    check(codes->is_array() && !codes->empty() && codes->size() <= 32, wrong);
    if (!ok()) return;
    // is_string() must come first, because passing another type to is_code would throw in the
    // conversion.
    for (const json& code : *codes) check(code.is_string() && is_code(code, allowed), wrong);
    if (ok()) *out = codes->get<std::vector<std::string>>();
  }

  // Takes 1 to 16 ASCII letters, digits, "_" or "-", so "zh-Hans" passes if `allowed` is empty or
  // lists it. The comparison with `allowed` is exact, including case.
  static bool is_code(const std::string& code, const std::vector<std::string>& allowed) {
    return !code.empty() && code.size() <= 16 && std::all_of(code.begin(), code.end(), [](char c) {
      return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
             c == '_' || c == '-';
    }) && (allowed.empty() || std::find(allowed.begin(), allowed.end(), code) != allowed.end());
  }

  void bool_option(const json& section, const std::string& name, const char* key, bool* out) {
    const json* value = find(section, key);
    if (!value) return;
    check(value->is_boolean(), "\"" + name + "." + key + "\" must be true or false");
    if (ok()) *out = *value;
  }

  // Both bounds are allowed. The range is tested before the number is narrowed to int32_t, so
  // 4294967301 is refused instead of turning into 5.
  void whole_option(const json& section, const std::string& name, const char* key, int32_t least,
                    int32_t most, int32_t* out) {
    const json* value = find(section, key);
    if (!value) return;
    check(value->is_number_integer() && *value >= least && *value <= most,
          "\"" + name + "." + key + "\" must be a whole number from " + std::to_string(least) +
              " to " + std::to_string(most));
    if (ok()) *out = *value;
  }

  // Unlike "translate", this section is required once the capability is offered, because "mode"
  // has no default in the file.
  void voice(VoiceOptions* out) {
    const json* section = find(document_, "voice");
    check(section && section->is_object(),
          "\"voice\" must be an object with \"mode\" (\"final\" or \"stream\")");
    if (!ok()) return;
    const json* mode = find(*section, "mode");
    check(mode && (*mode == "final" || *mode == "stream"),
          "\"voice.mode\" must be \"final\" or \"stream\"");
    if (!ok()) return;
    // Streaming has its own defaults: the timeout falls from 15000 to 10000 and rtf from 1.0 to
    // 0.5. They must be set before the options below are read, or they would overwrite the
    // plugin's own values.
    if (*mode == "stream") {
      out->mode = VoiceMode::stream;
      out->timeout_ms = 10000;
      out->rtf = 0.5;
    }
    codes_option(*section, "languages", {}, "\"voice.languages\" must be a list of language codes",
                 &out->languages);
    bool_option(*section, "voice", "itn", &out->itn);
    bool_option(*section, "voice", "hotwords", &out->hotwords);
    bool_option(*section, "voice", "punctuated", &out->punctuated);
    bool_option(*section, "voice", "cloud", &out->cloud);
    whole_option(*section, "voice", "max_seconds", 5, 300, &out->max_seconds);
    whole_option(*section, "voice", "timeout_ms", 2000, 60000, &out->timeout_ms);
    whole_option(*section, "voice", "load_timeout_ms", 5000, 120000, &out->load_timeout_ms);
    if (const json* rtf = find(*section, "rtf")) {
      check(rtf->is_number() && *rtf >= 0 && *rtf <= 3,
            "\"voice.rtf\" must be a number from 0 to 3");
      if (ok()) out->rtf = *rtf;
    }
  }

  void translate(TranslateOptions* out) {
    const json* section = find(document_, "translate");
    if (!section) return;
    check(section->is_object(), "\"translate\" must be an object");
    if (!ok()) return;
    // The defaults double as the allowed codes. A language added to TranslateOptions is accepted
    // here at once, but the messages below list the codes by hand.
    const TranslateOptions all;
    codes_option(*section, "sources", all.sources,
                 "\"translate.sources\" must list \"zh\" and/or \"en\"", &out->sources);
    codes_option(*section, "targets", all.targets,
                 "\"translate.targets\" must list codes of en, ja, ko, fr, de, es, ru, zh",
                 &out->targets);
    bool_option(*section, "translate", "pos", &out->pos);
    bool_option(*section, "translate", "alternatives", &out->alternatives);
    bool_option(*section, "translate", "cloud", &out->cloud);
    whole_option(*section, "translate", "timeout_ms", 1000, 30000, &out->timeout_ms);
  }

  // nlohmann::json keeps the members of an object sorted by name, so `out` is in that order and
  // not in the file's.
  void environment(Environment* out) {
    const json* variables = find(document_, "env");
    if (!variables) return;
    const std::string wrong = "\"env\" must be an object of strings";
    check(variables->is_object() && variables->size() <= 64, wrong);
    if (!ok()) return;
    for (const auto& [name, value] : variables->items()) {
      // "=" parts name and value in an environment entry: the name "A=B" with the value "C" would
      // read as A with the value "B=C".
      check(value.is_string() && !name.empty() && name.find('=') == std::string::npos &&
                name.find('\0') == std::string::npos,
            wrong);
      if (!ok()) return;
      check(!too_long(value, kLongestPart), "a value in \"env\" is too long");
      // They load foreign code into the program that was confirmed.
      check(!name.starts_with("DYLD_"), "\"env\" must not set DYLD_ variables");
      // "DYLD_" doesn't start with "LD_", so each prefix needs its own check.
      check(!name.starts_with("LD_"), "\"env\" must not set LD_ variables");
      // The pair is added even if a check just above failed; load_manifest drops the whole
      // Manifest then.
      out->emplace_back(name, value);
    }
  }

  // Only a reference: the document must outlive the Reader.
  const json& document_;
  std::string error_;
};

// Called once parsing has failed to give an object; it only chooses the most helpful message.
std::string not_an_object(const std::string& text) {
  const std::string head = text.substr(0, 4);
  std::u16string unused;
  // Looks for a byte order mark, or for a NUL near the start: "{" and a line break are 7B 00 0A 00
  // in little-endian UTF-16. This must precede the UTF-8 test, which would blame a code page for
  // the marks and let the NULs pass.
  if (text.starts_with("\xFE\xFF") || text.starts_with("\xFF\xFE") ||
      head.find('\0') != std::string::npos) {
    return "plugin.json is not UTF-8 text (it looks like UTF-16): save it as UTF-8";
  }
  if (!kolva::platform::utf8_to_utf16_strict(text, &unused)) {
    return "plugin.json is not valid UTF-8 text (a legacy code page such as GBK?): save it as "
           "UTF-8";
  }
  return "plugin.json is not a JSON object (it must be JSON saved as UTF-8)";
}

std::string read_manifest(const std::string& plugins_folder, const std::string& id,
                          Manifest* manifest) {
  if (!valid_plugin_id(id)) return "invalid plugin id";
  manifest->id = id;
  manifest->folder = plugin_folder(plugins_folder, id);
  const int folder = kolva::platform::open_folder(manifest->folder);
  if (folder >= 0) ::close(folder);
  if (folder < 0 || !kolva::platform::read_regular_file(manifest->folder + "/plugin.json",
                                                        kLargestManifest, &manifest->json_text)) {
    return "plugin.json is missing, unreadable or over 64 KB";
  }
  // With `false` the parser doesn't throw but returns a discarded value. That isn't an object, so
  // broken JSON and valid JSON such as [1] take the same way out.
  const json document = json::parse(manifest->json_text, nullptr, false);
  if (!document.is_object()) return not_an_object(manifest->json_text);
  Reader reader(document);
  reader.read(manifest);
  return reader.error();
}

// Stops below four characters, so a root such as "/" or "C:\" keeps its slash. "/plugins//"
// becomes "/plugins".
std::string without_last_slashes(std::string folder) {
  while (folder.size() >= 4 && (folder.back() == '/' || folder.back() == '\\')) folder.pop_back();
  return folder;
}

// Quotes by the usual Windows rules, where backslashes are special only in front of a quote. An
// empty argument becomes "" so that it stays visible.
std::string quoted_argument(const std::string& argument) {
  if (!argument.empty() && argument.find_first_of("\t\n\v \"") == std::string::npos) {
    return argument;
  }
  std::string text = "\"";
  size_t backslashes = 0;
  for (const char c : argument) {
    // The backslashes before a quote are already copied; as many again and one more escape them
    // and the quote. One backslash and a quote thus become three backslashes and a quote.
    if (c == '"') text.append(backslashes + 1, '\\');
    backslashes = c == '\\' ? backslashes + 1 : 0;
    text += c;
  }
  // Backslashes at the end are doubled, or the last would escape the closing quote.
  return text.append(backslashes, '\\') + '"';
}

}  // namespace

bool load_manifest(const std::string& plugins_folder, const std::string& id, Manifest* manifest,
                   std::string* error) {
  Manifest read;
  const std::string problem = read_manifest(plugins_folder, id, &read);
  if (problem.empty()) {
    *manifest = std::move(read);
  } else if (error) {
    *error = problem;
  }
  return problem.empty();
}

bool valid_plugin_id(std::string_view id) { return valid_plugin_id_syntax(id); }

// An invalid id gives an empty path, which list_plugin_ids uses to skip such entries.
std::string plugin_folder(const std::string& plugins_folder, const std::string& id) {
  return valid_plugin_id(id) ? without_last_slashes(plugins_folder) + "/" + id : "";
}

// Gives an empty list if the folder can't be opened. The manifests aren't parsed, so load_manifest
// can still refuse a listed id.
std::vector<std::string> list_plugin_ids(const std::string& plugins_folder) {
  std::vector<std::string> ids;
  DIR* folder = ::opendir(without_last_slashes(plugins_folder).c_str());
  if (!folder) return ids;
  while (const dirent* entry = ::readdir(folder)) {
    const std::string path = plugin_folder(plugins_folder, entry->d_name);
    struct stat status;
    // lstat doesn't follow links, so a linked folder or a linked plugin.json isn't listed.
    // `status` is used twice: the folder's type must be tested before the second call overwrites
    // it.
    if (!path.empty() && ::lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
        ::lstat((path + "/plugin.json").c_str(), &status) == 0 && S_ISREG(status.st_mode)) {
      ids.emplace_back(entry->d_name);
    }
  }
  ::closedir(folder);
  std::sort(ids.begin(), ids.end());
  return ids;
}

// The program is put in quotes as it is; only the arguments go through quoted_argument. "/bin/x"
// with {"x", "a b", "c"} shows as "/bin/x" "a b" c.
std::string command_line(const std::string& program, const std::vector<std::string>& arguments) {
  std::string line = "\"" + program + "\"";
  for (size_t i = 1; i < arguments.size(); ++i) line += " " + quoted_argument(arguments[i]);
  return line;
}

// For {"run", "a"} the line is "run" a with its quotes, 7 units. A variable A with the value 1
// adds 1 + 1 + 6, which makes 15.
size_t shown_units(const std::vector<std::string>& command, const Environment& env) {
  constexpr size_t kAroundVariable = 6;  // a line break, four blanks and "="
  const auto units = [](const std::string& text) {
    return kolva::platform::utf8_to_utf16(text).size();
  };
  size_t total = command.empty() ? 0 : units(command_line(command.front(), command));
  for (const auto& [name, value] : env) total += units(name) + units(value) + kAroundVariable;
  return total;
}

const char* capability_name(Capability capability) {
  const auto index = static_cast<size_t>(capability);
  // A negative value becomes a huge index in the cast, so this one test covers both ends.
  return index < kCapabilities ? kCapabilityNames[index] : "";
}

const char* voice_mode_name(VoiceMode mode) {
  return mode == VoiceMode::stream ? "stream" : "final";
}

bool voice_mode_supported(VoiceMode mode) {
  return mode == VoiceMode::final || mode == VoiceMode::stream;
}

bool translate_supported() { return true; }

// Codes must match exactly: "zh-CN" isn't found in a list with "zh" and falls back to "auto", if
// the plugin lists that. No value means that the plugin lists neither.
std::optional<std::string> voice_language_for(const VoiceOptions& options,
                                              const std::string& wanted) {
  const auto knows = [&](const std::string& code) {
    return std::find(options.languages.begin(), options.languages.end(), code) !=
           options.languages.end();
  };
  if (!wanted.empty() && knows(wanted)) return wanted;
  if (knows("auto")) return "auto";
  return std::nullopt;
}

}  // namespace mivora::plugin
