/*
 * Lists packs from what is on disk, and checks imported ones in full on request. list_entries()
 * joins fixed built-in ids with imported folders; for an imported pack it reads just the
 * description and the stored report. recheck() does the costly part, compiling the layout or
 * reading the table, and save_report() stores the outcome. The two halves meet in the size and
 * time of the checked files: a report is believed only while these match. Errors travel as issues
 * in a report or as one text, "code: detail", with first_error() and add_read_error() converting
 * between them.
 */
#include "tools/scheme/pack_store.h"

#include <algorithm>
#include <string_view>

#include "engine/aux/aux_chars.h"
#include "engine/schemes/shuangpin_compiler.h"
#include "engine/schemes/shuangpin_pack.h"
#include "engine/spelling/pinyin_schemes.h"
#include "formats/scheme_ref.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "tools/shared/package_files.h"

namespace mivora::settings::scheme_manager {

using kolva::platform::file_exists;
using kolva::platform::with_slash;
using nlohmann::json;

namespace {

constexpr const char* kReportFile = ".report.json";
constexpr uint64_t kReportLimit = 65536;
// A report with another number is ignored and its pack shows as not checked. Raise it when the
// fields of the report change.
constexpr int64_t kReportVersion = 1;
// Raise it when the checks come to judge packs differently. Otherwise old verdicts stay in force
// for as long as the pack's files are unchanged.
constexpr int64_t kCompilerVersion = 2;
// Limits the issues stored in a report, which must stay under kReportLimit to be read back. The
// counts of errors and warnings are taken from the full report.
constexpr size_t kMostIssues = 100;
// scheme.json must stay first: take_state_from_report() compares that one for both kinds and the
// rest only for tables. The names are also the keys under "files" in the report.
constexpr const char* kCheckedFiles[] = {"scheme.json", "chars.tsv"};

struct BuiltIn {
  std::string id;
  const char* label_key;
};

// Tables have fixed ids. Layouts come from the engine's list and get their labels by position, so
// kLabels must follow the order of the shuangpin schemes there: the third one gets kLabels[2].
std::vector<BuiltIn> builtin_packs(SchemeKind kind) {
  if (kind == SchemeKind::aux_code) {
    return {{"components", "advanced.aux_code_scheme_components"},
            {"wubi", "advanced.aux_code_scheme_wubi"},
            {"strokes", "advanced.aux_code_scheme_strokes"},
            {"user", "advanced.aux_code_scheme_user"}};
  }
  static constexpr const char* kLabels[] = {
      "general.shuangpin_microsoft", "general.shuangpin_xiaohe", "general.shuangpin_ziranma",
      "general.shuangpin_sogou",     "general.shuangpin_abc",    "general.shuangpin_shoudao"};
  std::vector<BuiltIn> packs;
  for (const PinyinSchemeDescriptor& scheme : built_in_pinyin_schemes()) {
    // packs.size() is both the count so far and the next index into kLabels. Layouts beyond the
    // last label are left out, which keeps the index in range.
    if (scheme.kind == PinyinSchemeKind::shuangpin && packs.size() < std::size(kLabels)) {
      packs.push_back({std::string(scheme.id), kLabels[packs.size()]});
    }
  }
  return packs;
}

// Sets state and error together and leaves the flags alone, so an entry that was marked exportable
// or selectable before it failed remains so.
void fail(Entry* entry, std::string error) {
  entry->state = EntryState::failed;
  entry->error = std::move(error);
}

void describe(const SchemeManifest& manifest, Entry* entry) {
  entry->name = manifest.display_name(true);
  entry->name_en = manifest.display_name(false);
  entry->version = manifest.version;
  entry->author = manifest.author;
  entry->license = manifest.license;
  entry->format = manifest.converted_format;
}

// Reads a built-in pack's description.
bool describe_builtin(const std::string& text, Entry* entry) {
  // Set before parsing: a description that could be read but not parsed still leaves the pack
  // exportable.
  entry->exportable = true;
  SchemeManifest manifest;
  SchemeReport report;
  if (!parse_scheme_manifest(text, {SchemeOrigin::builtin, entry->id, {}}, &manifest, &report)) {
    fail(entry, first_error(report));
    return false;
  }
  describe(manifest, entry);
  entry->state = EntryState::ok;
  return true;
}

void read_builtin_layout(const Places& places, Entry* entry) {
  if (places.builtin_shuangpin.empty()) return fail(entry, "scheme.err_not_found");
  entry->folder = with_slash(places.builtin_shuangpin) + entry->id;
  std::string text;
  std::string error;
  if (read_scheme_json(entry->folder, &text, &error)) {
    describe_builtin(text, entry);
  } else {
    fail(entry, error);
  }
}

// Looks in up to three places: the user's own file for the id "user"; a description and table in
// either folder; and last a data file found by find_aux_data_file(). The first hit decides.
void read_builtin_codes(const Places& places, Entry* entry) {
  const std::string& users = places.aux.user_folder;
  // Stays in force when none of the places below has the table. That is a state of its own and
  // sets no error.
  entry->state = EntryState::no_data;
  if (entry->id == "user") {
    entry->folder = users;
    if (!users.empty() && file_exists(with_slash(users) + kAuxUserFile)) {
      entry->state = EntryState::ok;
    }
    return;
  }
  // Here the data folder goes before the user's. The first description that can be read ends the
  // search even if it does not parse, so a copy in the second folder is then not tried.
  for (const std::string& folder : {places.aux.data_folder, users}) {
    const std::string start = with_slash(folder);
    std::string text;
    if (folder.empty() ||
        !kolva::platform::read_regular_file(start + flat_scheme_file_name(entry->id, "scheme.json"),
                                            kSchemeJsonLimit, &text)) {
      continue;
    }
    entry->folder = folder;
    // The table is looked for only after a good description, so that a parse error is not
    // overwritten. Without its rows the pack cannot be exported, which takes back the flag set by
    // describe_builtin().
    if (describe_builtin(text, entry) &&
        !file_exists(start + flat_scheme_file_name(entry->id, "chars.tsv"))) {
      entry->exportable = false;
      fail(entry, "scheme.err_no_rows: chars.tsv");
    }
    return;
  }
  // The order is reversed here: a data file in the user's folder wins over the one in the data
  // folder. Such an entry gets a version but no names, author or license, and is not exportable.
  for (const std::string& folder : {users, places.aux.data_folder}) {
    int32_t version = 0;
    if (find_aux_data_file(folder, &version).empty()) continue;
    entry->folder = folder;
    entry->version = std::to_string(version);
    entry->state = EntryState::ok;
    return;
  }
}

// Negative for what is no whole number.
int64_t number(const json& object, const char* key, int64_t missing) {
  const auto found = object.find(key);
  if (found == object.end()) return missing;
  // A stored negative number comes back as it is, so callers treat every negative result as
  // unusable.
  return found->is_number_integer() ? found->get<int64_t>() : -1;
}

// Whether a file is as it was when the report was written.
bool unchanged(const std::string& path, const char* name, const json& files) {
  kolva::platform::FileInfo info;
  const bool there = kolva::platform::get_file_info(path, &info) && info.is_regular_file;
  const auto record = files.find(name);
  // A file that is missing now and was missing then counts as unchanged; one that has come or gone
  // since counts as changed.
  if (!there || record == files.end()) return !there && record == files.end();
  return record->is_object() && number(*record, "size", -1) == info.size &&
         number(*record, "mtime", -1) == info.mtime_ns;
}

// Called last, once the description is known to be good. A report that is missing, damaged or of
// another version leaves the state at not_checked.
void take_state_from_report(Entry* entry) {
  const std::string start = with_slash(entry->folder);
  std::string text;
  if (!kolva::platform::read_regular_file(start + kReportFile, kReportLimit, &text)) return;
  // With exceptions turned off, bad JSON gives a discarded value, which is_object() below rejects.
  const json report = json::parse(text, nullptr, false);
  // A missing version reads as 0, which matches neither constant, so the report is dropped.
  if (!report.is_object() || number(report, "report_version", 0) != kReportVersion ||
      number(report, "compiler", 0) != kCompilerVersion || !report.contains("files") ||
      !report["files"].is_object()) {
    return;
  }
  // Compared before the counts are used: a pack that was edited after a failed check shows as
  // changed, not as failed.
  for (const char* name : kCheckedFiles) {
    const bool counts = name == kCheckedFiles[0] || entry->kind == SchemeKind::aux_code;
    if (counts && !unchanged(start + name, name, report["files"])) {
      entry->state = EntryState::changed;
      return;
    }
  }
  const int64_t errors = number(report, "errors", 0);
  const int64_t warnings = number(report, "warnings", 0);
  if (errors < 0 || warnings < 0) return;
  entry->warnings = static_cast<uint64_t>(warnings);
  if (errors > 0) {
    const auto first = report.find("first_error");
    const bool told = first != report.end() && first->is_string();
    return fail(entry, told ? first->get<std::string>() : "scheme.err_load_failed");
  }
  entry->state = warnings > 0 ? EntryState::warnings : EntryState::ok;
}

// Goes from the description to the report and stops at the first failure. exportable needs only a
// readable scheme.json; selectable needs one that parses and is of the right kind.
void read_imported(Entry* entry) {
  std::string text;
  std::string error;
  if (!read_scheme_json(entry->folder, &text, &error)) return fail(entry, error);
  entry->exportable = true;
  SchemeManifest manifest;
  SchemeReport report;
  const bool good =
      parse_scheme_manifest(text, {SchemeOrigin::imported, entry->id, {}}, &manifest, &report);
  // Done before the verdict, so that a broken pack is listed under its own name where that much
  // was parsed. Without a name it keeps the folder's.
  if (!manifest.name.empty()) describe(manifest, entry);
  if (!good) return fail(entry, first_error(report));
  if (manifest.kind != entry->kind) return fail(entry, "scheme.err_field: kind");
  // Failures found further down, a missing table or errors in the report, leave this set.
  entry->selectable = true;
  if (entry->kind == SchemeKind::aux_code &&
      !file_exists(with_slash(entry->folder) + manifest.aux_code.data)) {
    return fail(entry, "scheme.err_no_rows: chars.tsv");
  }
  take_state_from_report(entry);
}

std::vector<Entry> imported_entries(SchemeKind kind, const Places& places) {
  std::vector<Entry> entries;
  std::vector<package_files::Entry> items;
  if (places.user_schemes.empty()) return entries;
  const std::string folder = kind_folder(places.user_schemes, kind);
  package_files::list(folder, &items);
  for (const package_files::Entry& item : items) {
    // Loose files and folders whose name is no valid id are passed over without an error.
    if (!item.directory || !valid_scheme_id(item.name)) continue;
    Entry entry;
    entry.kind = kind;
    // The folder's name is the id; as a display name it only stands in until describe() has a
    // better one.
    entry.id = entry.name = entry.name_en = item.name;
    entry.ref = scheme_ref_string({true, item.name});
    entry.folder = folder + "/" + item.name;
    read_imported(&entry);
    entries.push_back(std::move(entry));
  }
  // Compares bytes, not the order of a language: "Z" sorts before "a". Packs with equal names keep
  // the order in which the folder was listed.
  std::stable_sort(entries.begin(), entries.end(),
                   [](const Entry& a, const Entry& b) { return a.name < b.name; });
  return entries;
}

// The list in the file is not read back by take_state_from_report(), which uses the counts and
// "first_error".
json issues_json(const SchemeReport& report) {
  json issues = json::array();
  for (const SchemeIssue& issue : report.issues) {
    if (issues.size() == kMostIssues) break;
    issues.push_back(
        {{"error", issue.error}, {"key", issue.code}, {"args", issue.args}, {"where", issue.path}});
  }
  return issues;
}

}  // namespace

// The paths depend on the directories that the program sets at its start, so call this after them.
Places default_places() {
  return {user_data_path("schemes"), default_shuangpin_roots().builtin, default_aux_pack_roots()};
}

// The result has no slash at its end; imported_entries() adds one before a pack's name.
std::string kind_folder(const std::string& user_schemes, SchemeKind kind) {
  return with_slash(user_schemes) + (kind == SchemeKind::aux_code ? "aux_code" : "shuangpin");
}

std::vector<Entry> list_entries(SchemeKind kind, const Places& places) {
  std::vector<Entry> entries;
  for (const BuiltIn& pack : builtin_packs(kind)) {
    Entry entry;
    entry.kind = kind;
    // A built-in pack is referred to by its bare id, an imported one by the string that
    // scheme_ref_string() makes.
    entry.id = entry.ref = pack.id;
    entry.builtin = entry.selectable = true;
    entry.label_key = pack.label_key;
    kind == SchemeKind::aux_code ? read_builtin_codes(places, &entry)
                                 : read_builtin_layout(places, &entry);
    entries.push_back(std::move(entry));
  }
  for (Entry& entry : imported_entries(kind, places)) entries.push_back(std::move(entry));
  return entries;
}

// The result points into `entries` and is good only while that vector lives and is not changed.
const Entry* find_entry(const std::vector<Entry>& entries, const std::string& ref) {
  const auto found = std::find_if(entries.begin(), entries.end(),
                                  [&](const Entry& entry) { return entry.ref == ref; });
  return found == entries.end() ? nullptr : &*found;
}

bool check_contents(const SchemeManifest& manifest, const std::string& folder,
                    const std::vector<std::string>& syllables, SchemeReport* report,
                    bool* complete) {
  *complete = manifest.kind == SchemeKind::aux_code || !syllables.empty();
  if (manifest.kind == SchemeKind::shuangpin) {
    ShuangpinCompiled compiled;
    // Without syllables nothing is compiled and the result is true, as no error was found; only
    // `complete` tells the caller that the layout was not tested.
    return syllables.empty() || compile_shuangpin(manifest.shuangpin, syllables,
                                                  {SchemeOrigin::imported}, &compiled, report);
  }
  std::string data;
  AuxCharsTable table;
  const AuxCharsLimits limits;
  const std::string& name = manifest.aux_code.data;
  // A table that is a link counts as having no rows, just like one that cannot be read within the
  // size limit.
  if (!kolva::platform::read_file(with_slash(folder) + name, limits.max_bytes, &data) ||
      package_files::is_link(with_slash(folder) + name)) {
    report->error("scheme.err_no_rows", {}, name);
    return false;
  }
  // The table itself is thrown away; the errors and warnings that reading it leaves in the report
  // are what counts.
  return read_aux_chars(data, manifest.aux_code, AuxCharsKind::data, &table, report, limits);
}

CheckResult recheck(const Entry& entry, const std::vector<std::string>& syllables) {
  CheckResult result;
  SchemeReport& report = result.report;
  // Built-in packs have no report: the result is "ok" false without issues, and nothing is
  // written.
  if (entry.builtin || entry.folder.empty()) return result;
  std::string text;
  std::string error;
  SchemeManifest manifest;
  bool complete = true;
  if (!read_scheme_json(entry.folder, &text, &error)) {
    add_read_error(error, &report);
  } else if (parse_scheme_manifest(text, {SchemeOrigin::imported, entry.id, {}}, &manifest,
                                   &report)) {
    if (manifest.kind != entry.kind) {
      report.error("scheme.err_field", {"kind"});
    } else {
      check_contents(manifest, entry.folder, syllables, &report, &complete);
    }
  }
  // Judged by errors alone, so a pack with warnings passes. A layout that could not be compiled
  // for want of syllables passes too if its description is good.
  result.ok = report.error_count == 0;
  // An incomplete check is not stored, or the next list would show an untested layout as ok. A
  // description that failed to read or parse is stored, since `complete` is still true then.
  if (complete) save_report(entry.folder, report);
  return result;
}

bool save_report(const std::string& folder, const SchemeReport& report) {
  const std::string start = with_slash(folder);
  json files = json::object();
  for (const char* name : kCheckedFiles) {
    kolva::platform::FileInfo info;
    // A missing file gets no record, which unchanged() later takes to mean that it was absent at
    // the check.
    if (kolva::platform::get_file_info(start + name, &info) && info.is_regular_file) {
      files[name] = {{"size", info.size}, {"mtime", info.mtime_ns}};
    }
  }
  // Issues that are no errors are counted as warnings: 5 issues with 2 errors give 3 warnings.
  const json document = {{"report_version", kReportVersion},
                         {"compiler", kCompilerVersion},
                         {"files", files},
                         {"errors", report.error_count},
                         {"warnings", report.issues.size() - report.error_count},
                         {"first_error", first_error(report)},
                         {"issues", issues_json(report)}};
  // Issues may quote text from the pack that is not valid UTF-8. By default dump() would throw on
  // it; `replace` puts U+FFFD in its place.
  return kolva::platform::write_file_atomically(
      start + kReportFile, document.dump(2, ' ', false, json::error_handler_t::replace) + "\n");
}

std::string first_error(const SchemeReport& report) {
  const auto issue = std::find_if(report.issues.begin(), report.issues.end(),
                                  [](const SchemeIssue& one) { return one.error; });
  if (issue == report.issues.end()) return "";
  std::string text = issue->code;
  // The first argument follows a colon, later ones a comma. Code scheme.err_field with the
  // argument "kind" gives "scheme.err_field: kind", the same form that read_imported() writes by
  // hand.
  for (size_t i = 0; i < issue->args.size(); ++i) text += (i == 0 ? ": " : ", ") + issue->args[i];
  return text;
}

void add_read_error(const std::string& message, SchemeReport* report) {
  // Splits at the first colon, and without one the whole message is the code. "scheme.err_no_rows:
  // chars.tsv" gives that code and the argument "chars.tsv". Details with commas stay one
  // argument, and a message without details gets one empty argument.
  const size_t colon = message.find(':');
  const bool has_detail = colon != std::string::npos && message.compare(colon, 2, ": ") == 0;
  report->error(message.substr(0, colon), {has_detail ? message.substr(colon + 2) : ""});
}

}  // namespace mivora::settings::scheme_manager
