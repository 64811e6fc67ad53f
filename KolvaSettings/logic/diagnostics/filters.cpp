/*
 * Reduces problem logs, usage records and crash reports to content that is listed here, before it
 * goes into a package. Logs and records are cut into lines, and a line that fits no known shape or
 * event is counted instead of copied. JSON is rebuilt from lists of keys, so a field that nobody
 * listed disappears by default. Crash reports pass through parseReport, which guarantees two JSON
 * objects, then belongs, then crashReport, which relies on that guarantee. Redaction comes after
 * the selection and works on what is left.
 */
#include "KolvaSettings/logic/diagnostics/filters.h"

#include <algorithm>
#include <map>
#include <vector>

#include "platform/pattern.h"

namespace kolva::settings::DiagnosticsFilters {
namespace {

using platform::Pattern;
using Keys = std::vector<std::string_view>;

// Messages are compared as a whole, so a change of wording where one is written needs the same
// change here. Otherwise problemMessage replaces it with its note about an unknown message.
const std::set<std::string, std::less<>>& fixedMessages() {
  static const std::set<std::string, std::less<>> messages = {
      "the new settings are not a JSON object",
      "the new settings were not accepted",
      "the settings file path is not valid UTF-8",
      "input_state.json is not valid JSON; defaults used",
      "no dictionaries are loaded",
      "the input engine cannot be set up with these settings",
      "the dictionaries were reloaded meanwhile (saving again works)",
      "the prepared settings could not be applied",
      "The user's settings file (default.json) cannot be read or is not valid.",
      "The themes file (themes.json) cannot be read or is not valid.",
      "The package settings (default.json) cannot be read or are not valid.",
      "A dictionary does not load.",
      "cannot write skin_status.json"};
  return messages;
}

// The leading space suits texts that end in a word; the skin message already ends in a space and
// cuts this one off.
const std::string detailsLeftOut = " (details left out)";

// The name of a file, when it could only be that.
std::string lastName(std::string_view path) {
  // Trailing slashes are removed first, so `/a/b/skin.json/` still gives `skin.json`. An empty
  // rest gives `<name>`, because the pattern asks for at least one character.
  static const Pattern name("[A-Za-z0-9._-]{1,64}");
  while (path.ends_with('/')) path.remove_suffix(1);
  if (const size_t slash = path.rfind('/'); slash != path.npos) path.remove_prefix(slash + 1);
  return name.match(path) ? std::string(path) : "<name>";
}

// Texts that a record may hold.
bool isShortText(const JSONValue& value) {
  // The length is in bytes and the set is plain ASCII, so a text with a single accented or Chinese
  // character is refused, as is one of 49 letters. The empty text passes.
  constexpr std::string_view others = " _.,;:+=/'`[]\\-";
  constexpr size_t longest = 48;
  const std::string* text = value.stringValue();
  return text && text->size() <= longest && std::all_of(text->begin(), text->end(), [&](char c) {
           return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                  others.find(c) != others.npos;
         });
}

bool isNumber(const JSONValue& value) {
  return value.isInt() || value.doubleValue() || value.boolValue();
}

bool isWelcome(const JSONValue& value) { return isNumber(value) || isShortText(value); }

// The members with these keys that `isKept`.
template <typename Test>
JSONValue::Object pickWhere(const JSONValue& object, const Keys& keys, const Test& isKept) {
  JSONValue::Object picked;
  for (const std::string_view key : keys) {
    const JSONValue* member = object.member(key);
    if (member && isKept(*member)) picked.emplace(key, *member);
  }
  return picked;
}

JSONValue::Object keptSettings(const JSONValue& settings) {
  static const Keys keys = {"input_style",   "pinyin_scheme",  "shuangpin_scheme",
                            "fuzzy_pinyin",  "fuzzy_groups",   "candidate_learning",
                            "page_size",     "font_size",      "theme",
                            "ui_language",   "vexa",           "english_correction",
                            "english_words", "render_backend", "layout",
                            "collect_input", "update_notify"};
  static const Keys switchKeys = {"ascii_toggle", "style",   "punct",
                                  "shape",        "Shift_L", "Control_L"};
  // A list is neither a number nor a text, so fuzzy_groups does not pass here in list form and is
  // handled below.
  JSONValue::Object kept = pickWhere(settings, keys, isWelcome);
  // Inside this branch, keys is the member of the settings and hides the list of the same name
  // above.
  if (const JSONValue* keys = settings.member("switch_keys"); keys && keys->isObject()) {
    kept["switch_keys"] = pickWhere(*keys, switchKeys, isWelcome);
  }
  // Entries are judged one by one, so an unsuitable name is dropped and the others stay. If none
  // is suitable, an empty list remains.
  if (const JSONValue* groups = settings.member("fuzzy_groups"); groups && groups->arrayValue()) {
    JSONValue::Array names;
    for (const JSONValue& name : *groups->arrayValue()) {
      if (isWelcome(name)) names.push_back(name);
    }
    kept["fuzzy_groups"] = std::move(names);
  }
  return kept;
}

// The event's name decides which members may stay. A line that does not parse or has another event
// gives nothing, and experience counts it as left out.
std::optional<JSONValue> keptRecord(std::string_view line) {
  static const std::map<std::string, Keys, std::less<>> events = {
      {"start", {"t", "event", "version", "macos", "cpu_count", "memory_gb"}},
      {"health", {"t", "event", "errors", "vexa"}},
      {"config", {"t", "event"}}};
  const auto record = JSONValue::parsed(line);
  const auto event = record ? events.find(record->text("event")) : events.end();
  if (event == events.end()) return {};
  JSONValue::Object kept = pickWhere(*record, event->second, isWelcome);
  const JSONValue* settings = record->member("settings");
  // Settings are an object, which pickWhere with isWelcome would drop, so they are filtered by
  // their own lists. They are taken from config records alone; a start record that holds settings
  // loses them.
  if (event->first == "config" && settings && settings->isObject()) {
    kept["settings"] = keptSettings(*settings);
  }
  return kept;
}

// Unlike isWelcome, this accepts texts of any length and any characters. For crash reports the
// choice of keys does the filtering, and the texts go to the redactor in crashReport.
bool isScalar(const JSONValue& value) { return isNumber(value) || value.stringValue(); }

bool isListOfScalars(const JSONValue& value) {
  const auto* list = value.arrayValue();
  return list && std::all_of(list->begin(), list->end(), isScalar);
}

// Nothing is returned when there is no object, while an object without known keys gives an empty
// one. Callers use the difference to decide whether to write the part at all.
std::optional<JSONValue::Object> pick(const JSONValue* object, const Keys& keys) {
  if (!object || !object->isObject()) return {};
  JSONValue::Object picked = pickWhere(*object, keys, isScalar);
  // rawCodes is a list, which isScalar refuses, so it gets a second pass with its own test, and
  // only if the caller asked for it.
  if (std::find(keys.begin(), keys.end(), "rawCodes") != keys.end()) {
    picked.merge(pickWhere(*object, {"rawCodes"}, isListOfScalars));
  }
  return picked;
}

std::optional<JSONValue::Array> frames(const JSONValue* list) {
  static const Keys keys = {"imageOffset", "imageIndex", "symbol", "symbolLocation",
                            "sourceLine",  "sourceFile", "inline"};
  if (!list || !list->arrayValue()) return {};
  JSONValue::Array kept;
  for (const JSONValue& frame : *list->arrayValue()) {
    auto picked = pick(&frame, keys);
    if (!picked) continue;
    if (const auto file = picked->find("sourceFile");
        file != picked->end() && file->second.stringValue()) {
      const std::string path = *file->second.stringValue();
      // `/x/src/a.cpp` becomes `a.cpp`. Without a slash, rfind gives npos, adding 1 wraps to 0,
      // and the whole text stays.
      file->second = path.substr(path.rfind('/') + 1);
    }
    kept.push_back(std::move(*picked));
  }
  return kept;
}

// What a library said last, without what it said about the user's data.
std::optional<std::string> libraryMessage(std::string_view text) {
  static const Pattern exception(".*uncaught exception '([A-Za-z0-9_]{1,80})'.*");
  static const Pattern type(
      "(?:libc\\+\\+abi: )?terminating (?:due to|with) uncaught exception of type "
      "([A-Za-z0-9_]{1,80}(?:::[A-Za-z0-9_]{1,80}){0,8}).*");
  static const Pattern failure(
      "(?:[A-Za-z0-9_]+/)?([A-Za-z0-9_+.]{1,80}\\.swift:[0-9]+): "
      "(Fatal error|Assertion failed|Precondition failed).*");
  // find_first_not_of gives npos for a text of line breaks alone, and removing more than the size
  // would be undefined, hence the min.
  text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
  const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
  if (line == "abort() called") return std::string(line);
  if (const auto found = exception.match(line)) return "uncaught exception " + found->at(1);
  if (const auto found = type.match(line)) return "uncaught exception of type " + found->at(1);
  if (const auto found = failure.match(line)) return found->at(1) + ": " + found->at(2);
  return {};
}

// The body must be an object, since the result of the first pick is used without a check;
// parseReport refuses others.
JSONValue::Object keptBody(const JSONValue& body) {
  static const Keys top = {"uptime",     "procName",    "procPath",       "procRole",
                           "cpuType",    "captureTime", "procLaunch",     "parentProc",
                           "translated", "modelCode",   "faultingThread", "codeSigningID"};
  static const std::pair<const char*, Keys> parts[] = {
      {"osVersion", {"train", "build", "releaseType"}},
      {"bundleInfo", {"CFBundleShortVersionString", "CFBundleVersion", "CFBundleIdentifier"}},
      {"exception", {"type", "signal", "subtype", "codes", "rawCodes"}},
      {"termination", {"namespace", "indicator", "code", "flags", "byProc"}}};
  static const Keys image = {"name",
                             "path",
                             "uuid",
                             "base",
                             "size",
                             "arch",
                             "source",
                             "CFBundleIdentifier",
                             "CFBundleShortVersionString",
                             "CFBundleVersion"};
  JSONValue::Object kept = *pick(&body, top);
  for (const auto& [key, keys] : parts) {
    if (auto part = pick(body.member(key), keys)) kept[key] = std::move(*part);
  }
  // The reasons are free text, so they are kept for the dynamic loader's namespace alone, and only
  // if the whole list is texts.
  if (const JSONValue* end = body.member("termination"); end && end->text("namespace") == "DYLD") {
    const JSONValue* reasons = end->member("reasons");
    const auto isText = [](const JSONValue& value) { return value.stringValue() != nullptr; };
    if (reasons && reasons->arrayValue() &&
        std::all_of(reasons->arrayValue()->begin(), reasons->arrayValue()->end(), isText)) {
      // The entry exists by now: a termination with a namespace is an object, so the loop above
      // has stored its picked form. It is copied, extended and put back.
      JSONValue::Object termination = *kept["termination"].objectValue();
      termination["reasons"] = *reasons;
      kept["termination"] = std::move(termination);
    }
  }
  if (const JSONValue* threads = body.member("threads"); threads && threads->arrayValue()) {
    JSONValue::Array all;
    for (const JSONValue& thread : *threads->arrayValue()) {
      // A thread that is not an object still gets an empty entry, because faultingThread is a
      // position in this list and would otherwise point to the wrong one.
      JSONValue::Object one =
          pick(&thread, {"id", "name", "queue", "triggered"}).value_or(JSONValue::Object());
      if (auto stack = frames(thread.member("frames"))) one["frames"] = std::move(*stack);
      all.push_back(std::move(one));
    }
    kept["threads"] = std::move(all);
  }
  if (auto stack = frames(body.member("lastExceptionBacktrace"))) {
    kept["lastExceptionBacktrace"] = std::move(*stack);
  }
  // The order is preserved, as a frame's imageIndex is a position in this list.
  if (const JSONValue* images = body.member("usedImages"); images && images->arrayValue()) {
    JSONValue::Array all;
    for (const JSONValue& one : *images->arrayValue()) {
      if (auto picked = pick(&one, image)) all.push_back(std::move(*picked));
    }
    kept["usedImages"] = std::move(all);
  }
  if (const JSONValue* libraries = body.member("asi"); libraries && libraries->isObject()) {
    JSONValue::Object all;
    // Maps a library to a list of texts. Each text is reduced by libraryMessage, and a library
    // with no recognised text is not mentioned, nor is the whole part if no library remains.
    for (const auto& [library, said] : *libraries->objectValue()) {
      JSONValue::Array known;
      for (const JSONValue& text : said.arrayValue() ? *said.arrayValue() : JSONValue::Array()) {
        const auto message =
            text.stringValue() ? libraryMessage(*text.stringValue()) : std::nullopt;
        if (message) known.push_back(*message);
      }
      if (!known.empty()) all.emplace(library, std::move(known));
    }
    if (!all.empty()) kept["asi"] = std::move(all);
  }
  return kept;
}

// The pieces are views into text, which must outlive them. Empty pieces are skipped, so `a`, a
// blank line and `b` give two pieces, and blank lines do not count as left out.
std::vector<std::string_view> pieces(std::string_view text, std::string_view ends) {
  std::vector<std::string_view> all;
  while (!text.empty()) {
    const size_t end = std::min(text.find_first_of(ends), text.size());
    if (end > 0) all.push_back(text.substr(0, end));
    // The last piece has no terminator behind it, so end + 1 would pass the end of the text.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return all;
}

void writePretty(const JSONValue& json, const std::string& indent, std::string& out) {
  const std::string inner = indent + "  ";
  // Starts as a bare line break and gains a comma after the first member, so no comma trails the
  // last one.
  const char* separator = "\n";
  if (const auto* object = json.objectValue(); object && !object->empty()) {
    out += '{';
    // The key is written as a JSON value to get its quotes and escapes. Empty objects and lists
    // skip these branches and are written by serialized in the last one.
    for (const auto& [key, value] : *object) {
      out += separator + inner + JSONValue(key).serialized() + " : ";
      writePretty(value, inner, out);
      separator = ",\n";
    }
    out += "\n" + indent + "}";
  } else if (const auto* array = json.arrayValue(); array && !array->empty()) {
    out += '[';
    for (const JSONValue& value : *array) {
      out += separator + inner;
      writePretty(value, inner, out);
      separator = ",\n";
    }
    out += "\n" + indent + "]";
  } else {
    out += json.serialized();
  }
}

}  // namespace

// Tries known messages from exact texts to patterns, and the first that fits decides. Parts that
// may hold paths or names are shortened, replaced or redacted; a message is returned unchanged
// only where its pattern limits the variable parts.
std::string problemMessage(const std::string& message, const DiagnosticsRedactor& redactor) {
  // There is no colon among these characters, so in the pattern for writing the path ends at the
  // last colon and space, even if it contains some itself.
  static const std::string reason = "([A-Za-z0-9 ,.'/()_-]{0,120})";
  static const Pattern jsonCode("[^\\[]*(\\[json\\.exception\\.[a-z_]+\\.[0-9]+\\]).*");
  static const Pattern saving("saving the settings failed: " + reason);
  static const Pattern writing("cannot write (.*): " + reason);
  static const Pattern longer("the new settings are longer than [0-9]{1,12} bytes");
  static const Pattern spellings("cannot load the spellings of [A-Za-z0-9_-]{1,48}");
  static const Pattern scheme(
      "shuangpin scheme (.*?) cannot be loaded \\((scheme\\.err_[a-z_]+).*\\); "
      "using ([A-Za-z0-9_-]{1,48})");
  static const Pattern schemeName("(?:custom:)?[A-Za-z0-9_-]{1,48}");
  static const Pattern dictionary(
      "(dictionary files for [A-Za-z0-9_-]{1,48} are missing or damaged: )(.{0,400})");
  // What is wrong with a list of dictionary files, and which file or member it is.
  static const Pattern manifest(
      "((?:unsupported )?(?:dictionary )?manifest [a-z0-9_ ]{1,60})(?:: (.{1,400}?)"
      "( expected=[0-9]{1,20} actual=[0-9]{1,20})?)?");
  static const std::string notJSON = "the new settings are not valid JSON: ";
  static const std::string skin = "cannot load the skin: ";

  if (fixedMessages().count(message) || longer.match(message) || spellings.match(message)) {
    return message;
  }
  // The parser's text can quote the settings, so just its bracketed code is kept, if there is one.
  if (message.starts_with(notJSON)) {
    const auto code = jsonCode.match(message);
    return notJSON + (code ? code->at(1) : "") + detailsLeftOut;
  }
  if (const auto found = saving.match(message)) return message;
  if (const auto found = writing.match(message)) {
    // `cannot write /a/b/x.json: No space left on device` becomes `cannot write x.json: No space
    // left on device`.
    return "cannot write " + lastName(found->at(1)) + ": " + found->at(2);
  }
  for (const std::string start : {"cannot read the package settings ", "cannot read the themes "}) {
    if (message.starts_with(start)) return start + lastName(message.substr(start.size()));
  }
  if (const auto found = scheme.match(message)) {
    // The scheme's name comes from the settings, so it is shown only in the form of an identifier,
    // with or without the prefix for custom ones.
    const std::string name = schemeName.match(found->at(1)) ? found->at(1) : "<scheme>";
    return "shuangpin scheme " + name + " cannot be loaded (" + found->at(2) +
           ", details left out); using " + found->at(3);
  }
  if (message.starts_with(skin)) return skin + detailsLeftOut.substr(1);
  // The list of files is too free for a pattern, so this is the one branch that depends on the
  // redactor.
  if (const auto found = dictionary.match(message)) {
    return found->at(1) + redactor.redact(found->at(2));
  }
  // The middle group matches as little as possible, which leaves the sizes to the third: `manifest
  // size mismatch: /a/x.bin expected=5 actual=3` becomes `manifest size mismatch: x.bin expected=5
  // actual=3`. An empty second group means there was no detail to shorten.
  if (const auto found = manifest.match(message)) {
    if (found->at(2).empty()) return message;
    return found->at(1) + ": " + lastName(found->at(2)) + found->at(3);
  }
  return "(message left out: not one this version knows)";
}

std::string problems(std::string_view log, const DiagnosticsRedactor& redactor) {
  static const Pattern shape(
      "(\\d{4}-\\d\\d-\\d\\d \\d\\d:\\d\\d:\\d\\d) ([A-Za-z0-9_.() -]{1,64}) "
      "\\[([a-z_]{1,32})\\] (.*)");
  std::map<std::string, std::string> processes;  // few, on many lines
  // Keyed by the raw message, so the patterns run once for each distinct text however often it is
  // repeated.
  std::map<std::string, std::string> messages;
  std::string kept;
  int leftOut = 0;
  // Other line-ending characters split as well. The rest of a message that contains one becomes a
  // piece of its own, and is counted as left out unless it has the full shape.
  for (const std::string_view line : pieces(log, "\n\r\v\f")) {
    const auto parts = shape.match(line);
    if (!parts) {
      ++leftOut;
      continue;
    }
    const auto [process, isNewProcess] = processes.try_emplace(parts->at(2));
    if (isNewProcess) process->second = redactor.redact(parts->at(2));
    const auto [message, isNewMessage] = messages.try_emplace(parts->at(4));
    if (isNewMessage) message->second = problemMessage(parts->at(4), redactor);
    kept += parts->at(1) + " " + process->second + " [" + parts->at(3) + "] " + message->second;
    kept += '\n';
  }
  if (leftOut > 0) kept += "(" + std::to_string(leftOut) + " lines of another shape left out)\n";
  return kept;
}

std::string experience(std::string_view records, const DiagnosticsRedactor& redactor) {
  std::string kept;
  int leftOut = 0;
  for (const std::string_view line : pieces(records, "\n")) {
    if (const auto record = keptRecord(line)) {
      // Unknown members are gone before the redactor sees the record, and the result is written as
      // one line again.
      kept += redactor.redactJSON(*record).serialized() + "\n";
    } else {
      ++leftOut;
    }
  }
  if (leftOut > 0) kept += "(" + std::to_string(leftOut) + " other records left out)\n";
  return kept;
}

// A digit must follow the name and a dash, which separates programs whose names begin alike: for
// `llama-server`, `llama-server-2.ips` fits and `llama-server-extra-2.ips` does not.
bool isReport(std::string_view fileName, std::string_view process) {
  if (!fileName.ends_with(".ips") || !fileName.starts_with(process)) return false;
  fileName.remove_prefix(process.size());
  // The size is checked first, so that the two characters may be read.
  return fileName.size() > 1 && fileName[0] == '-' && fileName[1] >= '0' && fileName[1] <= '9';
}

// The first line break separates header from body, and the body may run over many lines. Without a
// line break, or if either part is not an object, there is no report.
std::optional<Report> parseReport(std::string_view bytes) {
  const size_t end = bytes.find('\n');
  if (end == bytes.npos) return {};
  auto header = JSONValue::parsed(bytes.substr(0, end));
  auto body = JSONValue::parsed(bytes.substr(end + 1));
  if (!header || !header->isObject() || !body || !body->isObject()) return {};
  return Report{std::move(*header), std::move(*body)};
}

// The process name must be equal in each case, but it is not enough, as another maker's program
// may share it. One matching identifier settles it; the path is consulted after those fail, and an
// owner without a pathPart is then refused.
bool belongs(const Report& report, const CrashOwner& owner) {
  if (report.body.text("procName") != owner.process) return false;
  const JSONValue* bundle = report.body.member("bundleInfo");
  for (const std::string& identifier :
       {report.header.text("bundleID"), report.body.text("codeSigningID"),
        bundle ? bundle->text("CFBundleIdentifier") : ""}) {
    if (owner.identifiers.count(identifier)) return true;
  }
  return owner.pathPart && report.body.text("procPath").find(*owner.pathPart) != std::string::npos;
}

std::string crashReport(const Report& report, const DiagnosticsRedactor& redactor) {
  static const Keys keys = {"app_name",   "timestamp", "app_version", "build_version", "bundleID",
                            "os_version", "bug_type",  "name",        "platform"};
  const JSONValue header = *pick(&report.header, keys);
  const JSONValue body = keptBody(report.body);
  // Keeps the form that parseReport splits: the header in one line, then the body, here with a
  // member a line.
  return redactor.redactJSON(header).serialized() + "\n" + pretty(redactor.redactJSON(body)) + "\n";
}

// Adds no line break at the end; crashReport appends its own.
std::string pretty(const JSONValue& json) {
  std::string out;
  writePretty(json, "", out);
  return out;
}

}  // namespace kolva::settings::DiagnosticsFilters
