// The commands that manage the user's packs.

#include <algorithm>

#include "engine/schemes/shuangpin_pack.h"
#include "formats/scheme_findings.h"
#include "formats/scheme_ref.h"
#include "platform/data_folders.h"
#include "platform/ordered_json.h"
#include "platform/trash.h"
#include "tools/scheme/commands.h"
#include "tools/scheme/import.h"
#include "tools/scheme/pack_store.h"
#include "tools/scheme/pack_views.h"

namespace mivora::scheme_tool {

using kolva::platform::OrderedJson;
using namespace settings::scheme_manager;
using namespace settings::schemes;

// usage() prints this after its "usage:" line. A new command needs a line here, a word in
// kCommands and a branch in manage().
const char* const kManagementUsage =
    "  kolva-scheme list\n"
    "  kolva-scheme import <zip> [--replace|--rename]\n"
    "  kolva-scheme export shuangpin|aux <scheme> <zip>\n"
    "  kolva-scheme remove shuangpin|aux <scheme>    (an imported pack; to the Trash)\n"
    "  kolva-scheme check  shuangpin|aux <scheme>    (an imported pack)\n"
    "  kolva-scheme view   shuangpin|aux <scheme>    (the key map; the code table)\n"
    "  <scheme>: a built-in id, or custom:<id>. These print JSON. --data-dir <dir>, --user-data "
    "<dir>.\n";

namespace {

// Caps the issues in one answer, and with them the issues that answer() explains. It does not
// touch the verdict: recheck() takes "ok" from the count of errors in the whole report.
constexpr size_t kMostIssues = 100;
constexpr size_t kSamples = 20;

int usage(const Environment& environment) {
  environment.err(std::string("usage:\n") + kManagementUsage);
  return kWrongUsage;
}

// Every command ends here, directly or through refuse(). The object must have a boolean "ok", as
// the exit status is read from it. Problems can come in three shapes, each explained after the
// JSON is out: a list of "issues", an "error_key" with "error_args", or one "error" text.
int answer(const OrderedJson& value, const Environment& environment) {
  environment.out(kolva::platform::json_text(value) + "\n");
  for (const OrderedJson& issue : value.value("issues", OrderedJson::array())) {
    explain(issue["key"], issue["args"], environment);
  }
  if (value.contains("error_key")) explain(value["error_key"], value["error_args"], environment);
  // Views put their error in one text such as "scheme.err_field: kind", which has to be split into
  // code and details first. Only the top level is looked at, so the error of a single pack in the
  // answer to `list` stays in the JSON.
  if (const SchemeFinding error = parse_scheme_error(value.value("error", ""));
      !error.code.empty()) {
    explain(error.code, error.args, environment);
  }
  return value["ok"].get<bool>() ? 0 : kFailed;
}

// For failures that are fully told by a key; the arguments are present but empty because answer()
// reads both fields together.
int refuse(const std::string& key, const Environment& environment) {
  return answer({{"ok", false}, {"error_key", key}, {"error_args", OrderedJson::array()}},
                environment);
}

// An empty list when the file is damaged or missing: layouts are not compiled then.
std::vector<std::string> syllables() {
  std::vector<std::string> all;
  // The result is not looked at, since an empty list is the signal to callers: key_map() then
  // answers scheme.err_load_failed, and recheck() leaves the stored report as it was.
  read_syllabary_file(data_path("pinyin.spellings.bin"), &all);
  return all;
}

// The words are part of the JSON output. With no default case, compilers can warn when a new state
// has no word here.
const char* state_name(EntryState state) {
  switch (state) {
    case EntryState::ok:
      return "ok";
    case EntryState::warnings:
      return "warnings";
    case EntryState::failed:
      return "failed";
    case EntryState::changed:
      return "changed";
    case EntryState::not_checked:
      return "not_checked";
    case EntryState::no_data:
      return "no_data";
  }
  // Reached only by a value outside the enum.
  return "failed";
}

OrderedJson issues_json(const SchemeReport& report) {
  OrderedJson list = OrderedJson::array();
  for (const SchemeIssue& issue : report.issues) {
    // The first issues in the report's order are kept and the rest dropped without a mark, so the
    // length of this list is no count of the problems.
    if (list.size() == kMostIssues) break;
    list.push_back(
        {{"error", issue.error}, {"key", issue.code}, {"args", issue.args}, {"where", issue.path}});
  }
  return list;
}

// [["zhang", ["vh"]], ...]
template <typename Pairs>
OrderedJson codes_json(const Pairs& pairs) {
  // Pairs can be any container whose items unpack into a name and a value that turns into JSON:
  // the zero initials, stored by syllable, and the samples, stored in sequence, both come here.
  // Arrays keep the container's order.
  OrderedJson list = OrderedJson::array();
  for (const auto& [name, codes] : pairs) {
    OrderedJson pair = OrderedJson::array();
    pair.push_back(name);
    pair.push_back(codes);
    list.push_back(std::move(pair));
  }
  return list;
}

OrderedJson entries_json(SchemeKind kind) {
  OrderedJson list = OrderedJson::array();
  // Reads the folders anew for this kind, so `list` goes through them once for shuangpin and once
  // for aux. A pack that fails is still listed, with its state and error.
  for (const Entry& entry : list_entries(kind, default_places())) {
    list.push_back({{"ref", entry.ref},
                    {"id", entry.id},
                    {"builtin", entry.builtin},
                    {"label_key", entry.label_key},
                    {"name", entry.name},
                    {"name_en", entry.name_en},
                    {"version", entry.version},
                    {"author", entry.author},
                    {"license", entry.license},
                    {"format", entry.format},
                    {"folder", entry.folder},
                    {"state", state_name(entry.state)},
                    {"warnings", entry.warnings},
                    {"error", entry.error},
                    {"can_delete", !entry.builtin},
                    {"can_export", entry.exportable},
                    {"selectable", entry.selectable}});
  }
  return list;
}

// The whole result is printed whether the import worked or not. "ref" is empty when the result has
// no id; otherwise it is the form that the other commands take as <scheme>.
int import(const std::string& zip, Collision collision, const Environment& environment) {
  const std::string packs = default_places().user_schemes;
  const ImportResult result = import_zip(zip, packs, syllables(), collision);
  OrderedJson value = {{"ok", result.ok},
                       {"kind", result.kind == SchemeKind::aux_code ? "aux" : "shuangpin"},
                       {"id", result.id},
                       {"ref", result.id.empty() ? "" : scheme_ref_string({true, result.id})},
                       {"id_taken", result.id_taken},
                       {"replaced", result.replaced},
                       {"renamed", result.renamed},
                       {"issues", issues_json(result.report)},
                       {"ignored_files", result.ignored_files},
                       {"error_key", result.error_key},
                       {"error_args", result.error_args}};
  // Looked up only after a clash of ids, so the field is absent from other answers. It is worked
  // out from the packs folder and the id that was taken.
  if (result.id_taken) value["free_id"] = free_id(packs, result.kind, result.id);
  return answer(value, environment);
}

int remove(const Entry& entry, const Environment& environment) {
  // Must come before the move: built-in entries have a folder too. For the table "user" it is the
  // folder that holds the user's own file, for others it may be the shared data folder, and all of
  // it would go to the Trash.
  if (entry.builtin) return refuse("scheme.err_builtin_delete", environment);
  if (!kolva::platform::move_to_trash(entry.folder))
    return refuse("scheme.err_delete", environment);
  // "fallback" names a scheme of the same kind for the caller to turn to if the removed one was in
  // use. No setting is changed here.
  const bool codes = entry.kind == SchemeKind::aux_code;
  return answer({{"ok", true}, {"fallback", codes ? "components" : "xiaohe_shuangpin"}},
                environment);
}

// Compiles the layout again through key_map(), whatever the last report says. When that fails, the
// same fields are printed with "ok" false and the reason in "error".
int view_layout(const Entry& entry, const Environment& environment) {
  const KeyMap map = key_map(entry, syllables());
  OrderedJson keys = OrderedJson::array();
  for (const KeyCell& cell : map.keys) {
    keys.push_back(
        {{"key", std::string(1, cell.key)}, {"initials", cell.initials}, {"finals", cell.finals}});
  }
  // The erhua key uses the string constructor that takes a count and a character. The test gives
  // the count: 1 for a real key, 0 when erhua_key is 0, so "no key" becomes an empty string and
  // not a NUL character.
  return answer({{"ok", map.ok},
                 {"error", map.error},
                 {"keys", std::move(keys)},
                 {"zero_initials", codes_json(map.zero_initials)},
                 {"exceptions", codes_json(map.exceptions)},
                 {"single_key_codes", map.single_key_codes},
                 {"erhua_key", std::string(map.erhua_key != 0, map.erhua_key)}},
                environment);
}

int view_codes(const Entry& entry, const Environment& environment) {
  const TableSummary summary = table_summary(entry, default_places(), kSamples);
  // The counts are printed after a failure as well, so a reader of this JSON has to look at "ok"
  // before using them.
  return answer({{"ok", summary.ok},
                 {"error", summary.error},
                 {"lines_read", summary.lines_read},
                 {"skipped", summary.skipped},
                 {"characters", summary.characters},
                 {"common_total", summary.common_total},
                 {"common_covered", summary.common_covered},
                 {"max_code_len", summary.max_code_len},
                 {"samples", codes_json(summary.samples)}},
                environment);
}

}  // namespace

// The test to make before calling manage(), which does not reject unknown commands itself:
// whatever is left after its branches is handled as `check`.
bool is_management_command(const std::string& word) {
  constexpr const char* kCommands[] = {"list", "import", "export", "remove", "check", "view"};
  return std::find(std::begin(kCommands), std::end(kCommands), word) != std::end(kCommands);
}

// Needs at least one argument, the command. Options are sorted out from words first, then `list`
// and `import` are dealt with; the other four share the form <kind> <scheme> and the lookup of the
// entry.
int manage(const std::vector<std::string>& arguments, const Environment& environment) {
  const std::string& command = arguments[0];
  std::vector<std::string> words;
  bool replace = false;
  bool rename = false;
  for (size_t i = 1; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    // The two options count only for `import`. With another command they fall through to the test
    // for "--" and end in the usage text, as does any unknown option. A word that starts with "--"
    // can therefore never be a file name or a scheme.
    if (command == "import" && argument == "--replace") {
      replace = true;
    } else if (command == "import" && argument == "--rename") {
      rename = true;
    } else if (argument.starts_with("--")) {
      return usage(environment);
    } else {
      words.push_back(argument);
    }
  }
  if (command == "list") {
    if (!words.empty()) return usage(environment);
    return answer({{"ok", true},
                   {"shuangpin", entries_json(SchemeKind::shuangpin)},
                   {"aux", entries_json(SchemeKind::aux_code)}},
                  environment);
  }
  if (command == "import") {
    // The two options exclude each other; giving neither means that a taken id is refused.
    if (words.size() != 1 || (replace && rename)) return usage(environment);
    return import(words[0],
                  replace  ? Collision::replace
                  : rename ? Collision::rename
                           : Collision::refuse,
                  environment);
  }

  // The command itself is not among the words. `export aux custom:abc out.zip` leaves three, while
  // remove, check and view leave two.
  if (words.size() != (command == "export" ? 3 : 2) ||
      (words[0] != "shuangpin" && words[0] != "aux")) {
    return usage(environment);
  }
  const SchemeKind kind = words[0] == "aux" ? SchemeKind::aux_code : SchemeKind::shuangpin;
  // The vector owns what `entry` points into, so it has to live until the command is done.
  const std::vector<Entry> entries = list_entries(kind, default_places());
  const Entry* entry = find_entry(entries, words[1]);
  // A built-in pack is turned away from `check` here, because recheck() does nothing for one and
  // returns "ok" false without an issue to explain it.
  if (!entry || (command == "check" && entry->builtin)) {
    // The status is kept so that the hint can follow the JSON answer; the hint goes to the error
    // output and leaves the JSON readable by programs.
    const int status = refuse("scheme.err_not_found", environment);
    environment.err(
        "  kolva-scheme list 会列出所有方案；导入的方案写作 custom:<id>\n"
        "  kolva-scheme list shows all schemes; an imported one is called custom:<id>\n");
    return status;
  }
  if (command == "remove") return remove(*entry, environment);
  if (command == "view") {
    return kind == SchemeKind::aux_code ? view_codes(*entry, environment)
                                        : view_layout(*entry, environment);
  }
  if (command == "export") {
    std::string error;
    // The text that export_zip() leaves is used as the error key itself.
    if (!export_zip(*entry, words[2], &error)) return refuse(error, environment);
    return answer({{"ok", true}}, environment);
  }
  // Only `check` is left here. Errors give the failure status through "ok"; warnings alone do not.
  const CheckResult result = recheck(*entry, syllables());
  return answer({{"ok", result.ok}, {"issues", issues_json(result.report)}}, environment);
}

}  // namespace mivora::scheme_tool
