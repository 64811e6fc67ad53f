// `validate` and `compile`.

#include <string_view>

#include "engine/aux/aux_chars.h"
#include "engine/schemes/shuangpin_compiler.h"
#include "engine/schemes/shuangpin_pack.h"
#include "engine/schemes/spellings_trie.h"
#include "formats/scheme_findings.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/text_lines.h"
#include "tools/scheme/commands.h"
#include "tools/shared/package_files.h"

namespace mivora::scheme_tool {
namespace {

// 16 MiB, for either form of the syllables file.
constexpr uint64_t kSyllablesLimit = 16 << 20;

constexpr const char* kAuthoringUsage =
    "usage:\n"
    "  kolva-scheme validate <pack folder> [--builtin] [--syllables <file>]\n"
    "  kolva-scheme compile <pack folder> --syllables <file> --output <file>\n"
    "                       [--order bundle|by-syllable] [--builtin]\n";

constexpr const char* kExample =
    "  可以从现成的方案开始：导出它，解压，再改 / start from a scheme that works: export it, "
    "unpack\n"
    "  it and change it\n"
    "    kolva-scheme export shuangpin xiaohe_shuangpin example.zip\n"
    "    kolva-scheme export aux wubi example.zip\n";

// What one command line asks for. The defaults hold for options that were not given.
struct Request {
  bool compile = false;
  std::string folder;
  SchemeOrigin origin = SchemeOrigin::imported;
  std::string syllables;
  std::string output;
  std::string order = "bundle";
};

// Fills the request from the command word, the pack folder and the options behind them. An option
// given twice keeps its last value. On false the request may be half filled and must not be used.
bool parse(const std::vector<std::string>& arguments, Request* request) {
  if (arguments.size() < 2) return false;
  request->compile = arguments[0] == "compile";
  request->folder = arguments[1];
  for (size_t i = 2; i < arguments.size(); ++i) {
    const std::string& option = arguments[i];
    if (option == "--builtin") {
      request->origin = SchemeOrigin::builtin;
      continue;
    }
    // The field that takes the next argument, or null for an unknown option.
    std::string* value = option == "--syllables" ? &request->syllables
                         : option == "--output"  ? &request->output
                         : option == "--order"   ? &request->order
                                                 : nullptr;
    // The increment steps from the option to its value. In "compile pack --output" it reaches the
    // end of the arguments, so the missing value is refused before anything is read past them.
    if (!value || ++i == arguments.size()) return false;
    *value = arguments[i];
  }
  if (request->order != "bundle" && request->order != "by-syllable") return false;
  // Compiling needs both files named. Below this line the command was not "compile", so anything
  // but "validate" is refused.
  if (request->compile) return !request->syllables.empty() && !request->output.empty();
  return arguments[0] == "validate";
}

// A compiled spellings file, or a text with a syllable a line.
bool read_syllables(const std::string& path, std::vector<std::string>* syllables) {
  std::string text;
  if (!kolva::platform::read_file(path, kSyllablesLimit, &text)) return false;
  // The first five bytes decide between the two forms. In both, a file without a single syllable
  // counts as a failure, so callers never go on with an empty list.
  if (text.starts_with("MVSPL")) {
    return read_spellings_syllables(reinterpret_cast<const uint8_t*>(text.data()), text.size(),
                                    syllables) &&
           !syllables->empty();
  }
  std::string_view rest = text;
  std::string_view line;
  while (kolva::platform::next_line(&rest, &line)) {
    // Lines are split at the line feed, so a file with CRLF endings would otherwise leave a
    // carriage return on each syllable.
    if (line.ends_with('\r')) line.remove_suffix(1);
    // A '#' marks a comment only as the first character; leading spaces are not skipped.
    if (!line.empty() && line[0] != '#') syllables->emplace_back(line);
  }
  return !syllables->empty();
}

// Each issue becomes one line for programs on `out`, and its explanation for people goes to `err`
// through explain(). An error with code c, path p and arguments x and y prints as "error c [p] x
// y".
void print_report(const SchemeReport& report, const Environment& environment) {
  for (const SchemeIssue& issue : report.issues) {
    std::string line = (issue.error ? "error " : "warning ") + issue.code;
    if (!issue.path.empty()) line += " [" + issue.path + "]";
    for (const std::string& argument : issue.args) line += " " + argument;
    environment.out(line + "\n");
    explain(issue.code, issue.args, environment);
  }
}

// The hash check and the reading of the table add to the same report, so one run shows the
// findings of both. The counts are printed even when there are errors.
int validate_codes(const Request& request, const SchemeManifest& manifest, SchemeReport* report,
                   const Environment& environment) {
  const AuxCharsLimits limits;
  const AuxCodeSpec& spec = manifest.aux_code;
  std::string data;
  if (kolva::platform::read_file(kolva::platform::with_slash(request.folder) + "chars.tsv",
                                 limits.max_bytes, &data)) {
    AuxCharsTable table;
    check_aux_data_hash(data, spec, request.origin, report);
    read_aux_chars(data, spec, AuxCharsKind::data, &table, report, limits);
    environment.out("chars " + std::to_string(table.entries.size()) + " codes " +
                    std::to_string(table.code_count) + "\n");
  } else {
    report->error("scheme.err_not_package", {"chars.tsv"});
  }
  print_report(*report, environment);
  // Warnings alone do not fail the pack.
  return report->error_count > 0 ? kFailed : 0;
}

// `validate` goes through the same compilation as `compile` and stops just before the output is
// written, so both find the same problems in a layout.
int compile_layout(const Request& request, const SchemeManifest& manifest, SchemeReport* report,
                   const Environment& environment) {
  // Only `validate` can come here without a syllables file, since parse() demands one for
  // `compile`. It then takes the spellings from the data folder.
  const std::string file =
      request.syllables.empty() ? data_path("pinyin.spellings.bin") : request.syllables;
  std::vector<std::string> syllables;
  if (!read_syllables(file, &syllables)) {
    environment.err("error: cannot read the syllables from " + file + "\n");
    // Unreadable syllables are a fault of the command line and not of the pack, hence the other
    // exit status.
    return kWrongUsage;
  }
  const ShuangpinCompileOptions options{request.origin, request.order == "bundle"
                                                            ? SpellingOrder::as_compiled
                                                            : SpellingOrder::by_syllable};
  ShuangpinCompiled compiled;
  const bool done = compile_shuangpin(manifest.shuangpin, syllables, options, &compiled, report);
  // Printed before the result is looked at, so that warnings also show for a layout that compiles.
  print_report(*report, environment);
  if (!done) return kFailed;
  const std::vector<uint8_t>& bytes = compiled.spellings;
  environment.out("spellings " + std::to_string(compiled.spelling_count) + " bytes " +
                  std::to_string(bytes.size()) + "\n");
  if (!request.compile) return 0;

  const std::string folder = package_files::parent_of(package_files::full_path(request.output));
  // Made first, so that the output may lie in a folder that does not exist yet.
  if (!folder.empty()) kolva::platform::create_directories(folder);
  if (kolva::platform::write_file_atomically(
          request.output, {reinterpret_cast<const char*>(bytes.data()), bytes.size()})) {
    return 0;
  }
  environment.err("error: cannot write " + request.output + "\n");
  return kFailed;
}

}  // namespace

// Writes to `err` only, which keeps `out` free of sentences for the programs that read it. A code
// that has no sentence prints nothing.
void explain(const std::string& code, const std::vector<std::string>& args,
             const Environment& environment) {
  const SchemeWords words = scheme_finding_sentence(code, args);
  if (!words.zh.empty()) environment.err("  " + words.zh + "\n  " + words.en + "\n");
}

void print_usage(const Environment& environment) {
  environment.err(kAuthoringUsage);
  environment.err(kManagementUsage);
}

int run(const std::vector<std::string>& arguments, const Environment& environment) {
  // Comes before parse(), which knows only `validate` and `compile` and would answer a management
  // command with the usage text.
  if (!arguments.empty() && is_management_command(arguments[0])) {
    return manage(arguments, environment);
  }
  Request request;
  if (!parse(arguments, &request)) {
    print_usage(environment);
    return kWrongUsage;
  }
  std::string text;
  std::string error;
  if (!read_scheme_json(request.folder, &text, &error)) {
    // The whole error goes to `out` as it came; it is taken apart into code and arguments only for
    // the explanation below.
    environment.out("error " + error + "\n");
    const SchemeFinding finding = parse_scheme_error(error);
    explain(finding.code, finding.args, environment);
    environment.err(kExample);
    return kFailed;
  }
  SchemeManifest manifest;
  SchemeReport report;
  // The folder's name goes to the manifest parser together with the origin, so it matters what the
  // pack's folder is called.
  const std::string id = package_files::file_name(request.folder);
  if (!parse_scheme_manifest(text, {request.origin, id, {}}, &manifest, &report)) {
    print_report(report, environment);
    return kFailed;
  }
  // The manifest decides what is checked: a shuangpin pack is compiled for both commands, and any
  // other pack can only be validated.
  if (manifest.kind == SchemeKind::shuangpin) {
    return compile_layout(request, manifest, &report, environment);
  }
  if (!request.compile) return validate_codes(request, manifest, &report, environment);
  environment.err("error: compile is for shuangpin packs\n");
  // The manifest was accepted, but the command does not fit its kind, so this counts as wrong
  // usage.
  return kWrongUsage;
}

}  // namespace mivora::scheme_tool
