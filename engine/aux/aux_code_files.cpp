// Finds and reads the files behind a table of shape codes.

#include <sys/stat.h>

#include <algorithm>
#include <charconv>

#include "engine/aux/aux_chars.h"
#include "engine/aux/aux_code_table.h"
#include "engine/schemes/scheme_manifest.h"
#include "formats/scheme_ref.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"

namespace mivora {
namespace {

constexpr uint64_t kStateLimit = 64 << 10;
constexpr uint64_t kDataLimit = 64 << 20;
// pack_codes() keeps a code's length in eight bits, so 255 is the longest that fits.
constexpr size_t kLongestCode = 255;
constexpr char kLoadFailed[] = "scheme.err_load_failed";

// An empty folder yields the bare name, which would be looked up in the working directory; callers
// therefore test their root folders for emptiness before they read.
std::string join_path(const std::string& folder, const std::string& name) {
  if (folder.empty()) return name;
  return folder + (folder.ends_with('/') ? "" : "/") + name;
}

bool is_file(const std::string& path) {
  kolva::platform::FileInfo info;
  return kolva::platform::get_file_info(path, &info) && !info.is_directory;
}

// One to nine digits.
bool parse_version(std::string_view digits, int32_t* version) {
  // Nine digits reach 999,999,999 at most, which fits in int32_t, so the conversion cannot
  // overflow.
  if (digits.size() > 9) return false;
  // On empty input from_chars reports a fault, and the test ends before front() is reached. The
  // check for a minus catches "-0", whose value passes as zero. Since "12x" stores 12 before it is
  // refused, callers pass a local variable and copy it on success.
  const auto [end, fault] = std::from_chars(digits.data(), digits.data() + digits.size(), *version);
  return fault == std::errc() && end == digits.data() + digits.size() && *version >= 0 &&
         digits.front() != '-';
}

// The name that the folder's state.json gives; empty when it gives none.
std::string current_data_file_name(const std::string& folder) {
  std::string text;
  if (!kolva::platform::read_file(join_path(folder, "state.json"), kStateLimit, &text)) return {};
  // With exceptions switched off, broken JSON comes back as a discarded value, which is no object
  // and so ends in an empty name.
  const auto state = nlohmann::json::parse(text, nullptr, false);
  if (!state.is_object()) return {};
  // A string under "file" wins over "version" even if it is of no use: with "../x" and version 3
  // the result is "../x", which find_aux_data_file() then turns down.
  if (const auto file = state.find("file"); file != state.end() && file->is_string()) {
    return file->get<std::string>();
  }
  const auto version = state.find("version");
  if (version == state.end() || !version->is_number_integer()) return {};
  // The parser stores a negative number as signed, so it fails the first test. The range is
  // checked in 64 bits, before the value is narrowed to int32_t.
  const bool fits = version->is_number_unsigned() && version->get<uint64_t>() >= 1 &&
                    version->get<uint64_t>() <= 999'999'999;
  return fits ? aux_data_file_name(version->get<int32_t>()) : std::string();
}

// Reads a file that may come from outside. A missing file is a failure without
// an error.
bool read_pack_file(const std::string& path, uint64_t limit, std::string* text,
                    std::string* error) {
  text->clear();
  error->clear();
  struct stat status;
  // A zero byte would end the C string early and make lstat() look at a different path. Any
  // lstat() failure counts as a missing file, and callers recognise that by the empty error.
  if (path.find('\0') != path.npos || ::lstat(path.c_str(), &status) != 0) return false;
  if (S_ISLNK(status.st_mode) || S_ISDIR(status.st_mode)) {
    *error = "scheme.err_not_package: not a plain file";
    return false;
  }
  // lstat() above follows links in the folders on the way, so the folder that holds the file is
  // examined separately. Folders further up are not.
  const size_t slash = path.rfind('/');
  struct stat folder;
  if (slash != path.npos && ::lstat(path.substr(0, slash).c_str(), &folder) == 0 &&
      S_ISLNK(folder.st_mode)) {
    *error = "scheme.err_not_package: the folder is a link";
    return false;
  }
  // A file of exactly the limit passes. The limit is handed to the read as well, because the file
  // can grow between the two calls.
  if (static_cast<uint64_t>(status.st_size) > limit) {
    *error = "scheme.err_too_big: " + std::to_string(status.st_size) + " bytes";
    return false;
  }
  if (!kolva::platform::read_regular_file(path, limit, text)) {
    *error = "scheme.err_not_package: cannot read the file";
    return false;
  }
  return true;
}

// Builds the table of one scheme. Each step answers false when the table is
// finished, with an error or without codes.
class SchemeLoader {
 public:
  // Giving the table a name is what makes AuxCodeTable::ready() treat it as the table of one
  // scheme instead of combined data.
  SchemeLoader(const std::string& scheme_text, const AuxPackRoots& roots)
      : roots_(roots), table_(std::make_shared<AuxCodeTable>()) {
    table_->name = scheme_text;
  }

  // The result is never null: a failure is found in the table's error, and a scheme without data
  // gives an empty table with no error.
  std::shared_ptr<const AuxCodeTable> load() {
    if (find_data() && read_data()) {
      apply_supplement();
      pack();
    }
    return table_;
  }

 private:
  // Returns false so that a step can end with "return fail(...)". An empty text is replaced, since
  // an empty error means that nothing failed.
  bool fail(std::string error) {
    table_->error = error.empty() ? kLoadFailed : std::move(error);
    return false;
  }

  bool find_data();
  bool find_user_data();
  bool find_builtin_pack();
  bool find_imported_pack();
  bool read_pack(const std::string& manifest_text, const std::string& data_path,
                 SchemeOrigin origin);
  bool take_from_combined_data();
  bool read_data();
  void apply_supplement();
  void pack();

  // Held by reference, so the roots must outlive the loader; load_scheme() builds and uses it
  // within one expression.
  const AuxPackRoots& roots_;
  std::shared_ptr<AuxCodeTable> table_;
  SchemeRef ref_;
  AuxCodeSpec spec_;
  // Raw text handed from find_data() to read_data(), where it is parsed into chars_.
  std::string data_;
  AuxCharsTable chars_;
};

bool SchemeLoader::find_data() {
  // The answer only chooses the message. "mycodes" is a well-formed reference but no known scheme,
  // while "custom:My Codes" is not a reference at all. The ref_ filled here supplies the id for
  // the file names later.
  const bool is_reference = parse_scheme_ref(table_->name, &ref_);
  if (!parse_aux_scheme(table_->name, &table_->scheme)) {
    return fail(is_reference ? "scheme.err_load_failed: no such built-in scheme"
                             : "scheme.err_field: not a scheme id");
  }
  if (table_->scheme == AuxScheme::user) return find_user_data();
  return table_->scheme == AuxScheme::pack ? find_imported_pack() : find_builtin_pack();
}

bool SchemeLoader::find_user_data() {
  // The user's own table has no manifest, so its alphabet and code length, six, are set here.
  spec_.alphabet = "abcdefghijklmnopqrstuvwxyz";
  spec_.max_code_len = static_cast<int32_t>(aux_code_max_length(AuxScheme::user));
  std::string error;
  if (!roots_.user_folder.empty() &&
      read_pack_file(join_path(roots_.user_folder, kAuxUserFile), kDataLimit, &data_, &error)) {
    return true;
  }
  // A file that exists but cannot be used is an error; a missing one leaves an empty table. The
  // length is set by hand because read_data(), which otherwise does it, will not run.
  if (!error.empty()) return fail(error);
  table_->max_code_len = static_cast<uint64_t>(spec_.max_code_len);
  return false;
}

bool SchemeLoader::find_imported_pack() {
  std::string text;
  std::string error;
  const std::string folder = join_path(roots_.imported_folder, ref_.id);
  // The empty root is tested first, so the path made from it above is not opened.
  if (roots_.imported_folder.empty() ||
      !read_pack_file(join_path(folder, "scheme.json"), kSchemeJsonLimit, &text, &error)) {
    return fail(error.empty() ? "scheme.err_load_failed: the imported scheme is not there" : error);
  }
  return read_pack(text, join_path(folder, "chars.tsv"), SchemeOrigin::imported);
}

bool SchemeLoader::find_builtin_pack() {
  // The data folder comes first here, whereas the combined data prefers the user folder. The first
  // manifest found settles the matter: its chars.tsv must lie in the same folder, and if that is
  // missing the scheme fails without a look at the other folder.
  for (const std::string& folder : {roots_.data_folder, roots_.user_folder}) {
    if (folder.empty()) continue;
    std::string text;
    std::string error;
    const std::string manifest = flat_scheme_file_name(ref_.id, "scheme.json");
    if (read_pack_file(join_path(folder, manifest), kSchemeJsonLimit, &text, &error)) {
      const std::string data = flat_scheme_file_name(ref_.id, "chars.tsv");
      return read_pack(text, join_path(folder, data), SchemeOrigin::builtin);
    }
    // A manifest that is present but unusable stops the search, so that neither the next folder
    // nor the combined data hides the problem.
    if (!error.empty()) return fail(error);
  }
  return take_from_combined_data();
}

// Always false: the table is finished. No data at all is no failure.
bool SchemeLoader::take_from_combined_data() {
  const AuxScheme scheme = table_->scheme;
  table_->max_code_len = aux_code_max_length(scheme);
  const auto combined = AuxCodeTable::load(roots_.user_folder, roots_.data_folder);
  if (!combined) return fail(kLoadFailed);
  // No codes for this scheme: the table stays empty, with its length set and no error.
  if (!combined->ready(scheme)) return false;
  AuxCodeTable::Builder builder;
  for (const char32_t character : combined->scheme_codes[static_cast<size_t>(scheme)].code_points) {
    for (const std::string_view code : combined->codes(character, scheme)) {
      // The code is copied because the view points into the pool of the combined table, which is
      // released at the end of this function. Supplements are already merged in, so they are not
      // applied again.
      builder.add(scheme, character, std::string(code));
    }
  }
  table_->version = combined->version;
  // The scheme's number doubles as the index of its supplement in sources.
  for (const size_t source :
       {static_cast<size_t>(AuxCodeSource::base), static_cast<size_t>(scheme)}) {
    table_->sources[source] = combined->sources[source];
  }
  pack_codes(table_.get(), &builder);
  // False stops load() here. Going on would send the empty data_ to read_data(), which would put
  // an error on a finished table.
  return false;
}

bool SchemeLoader::read_pack(const std::string& manifest_text, const std::string& data_path,
                             SchemeOrigin origin) {
  SchemeManifest manifest;
  SchemeReport report;
  if (!parse_scheme_manifest(manifest_text, {origin, ref_.id, {}}, &manifest, &report)) {
    return fail(report.summary());
  }
  if (manifest.kind != SchemeKind::aux_code) return fail("scheme.err_field: kind is not aux_code");
  spec_ = manifest.aux_code;
  std::string error;
  if (!read_pack_file(data_path, kDataLimit, &data_, &error)) {
    return fail(error.empty() ? "scheme.err_load_failed: chars.tsv is not there" : error);
  }
  // The hash covers the raw bytes, so it is compared before any row is parsed.
  if (!check_aux_data_hash(data_, spec_, origin, &report)) return fail(report.summary());
  int32_t version = 0;
  // Leading zeros go first, since parse_version() counts digits: "0000000012" has ten but gives
  // 12. For all zeros the search finds nothing, min() turns that into the full length, and the
  // empty rest is refused. A version that is no plain number leaves the table's version as it was
  // and is not a failure.
  const size_t zeros = std::min(manifest.version.find_first_not_of('0'), manifest.version.size());
  if (parse_version(std::string_view(manifest.version).substr(zeros), &version)) {
    table_->version = version;
  }
  return true;
}

bool SchemeLoader::read_data() {
  // Set before the rows are read, so a table whose data fails still reports its code length.
  table_->max_code_len = static_cast<uint64_t>(spec_.max_code_len);
  SchemeReport report;
  if (!read_aux_chars(data_, spec_, AuxCharsKind::data, &chars_, &report)) {
    return fail(report.summary());
  }
  table_->sources[static_cast<size_t>(AuxCodeSource::base)] = {true, chars_.accepted_rows,
                                                               chars_.skipped_rows};
  return true;
}

// The user's own additions never make a scheme fail.
void SchemeLoader::apply_supplement() {
  // For the user scheme the user's file is the data itself and has been read already.
  if (table_->scheme == AuxScheme::user || roots_.user_folder.empty()) return;
  std::string text;
  std::string error;
  const std::string path = join_path(roots_.user_folder, aux_supplement_file_name(ref_));
  // Both a missing and an unusable supplement end here without touching the table's error.
  // Likewise the findings below are dropped, so bad rows in it do not show.
  if (!read_pack_file(path, kDataLimit, &text, &error)) return;
  SchemeReport findings;
  // Works on chars_ in place, with the alphabet and code length of the scheme, so it must come
  // after read_data() and before pack().
  read_aux_chars(text, spec_, AuxCharsKind::supplement, &chars_, &findings);
  if (table_->scheme != AuxScheme::pack) {
    table_->sources[static_cast<size_t>(table_->scheme)].present = true;
  }
}

void SchemeLoader::pack() {
  AuxCodeTable::Builder builder;
  for (AuxCharsEntry& entry : chars_.entries) {
    // The codes are moved out of chars_, which is used up afterwards.
    for (std::string& code : entry.codes) {
      if (code.size() > kLongestCode) continue;
      builder.add(table_->scheme, entry.character, std::move(code));
    }
  }
  pack_codes(table_.get(), &builder);
}

}  // namespace

std::string aux_code_directory() { return user_data_path("auxcode"); }

AuxPackRoots default_aux_pack_roots() {
  // The order is user, data, imported. All three are strings, so a swap would still compile.
  return {aux_code_directory(), data_path("auxcode"), user_data_path("schemes/aux_code")};
}

std::string aux_data_file_name(int32_t version) {
  return "aux_chars.v" + std::to_string(version) + ".tsv";
}

bool parse_aux_data_file_name(std::string_view name, int32_t* version) {
  constexpr std::string_view kStart = "aux_chars.v";
  constexpr std::string_view kEnd = ".tsv";
  // The total must exceed prefix and suffix together: "aux_chars.v.tsv" has exactly their 15
  // characters and no digits, and is refused.
  if (name.size() <= kStart.size() + kEnd.size() || !name.starts_with(kStart) ||
      !name.ends_with(kEnd)) {
    return false;
  }
  name.remove_prefix(kStart.size());
  name.remove_suffix(kEnd.size());
  int32_t found = 0;
  // Versions start at one, which leaves zero free to mean "none yet" in find_aux_data_file(). The
  // caller's version is written only on success.
  if (!parse_version(name, &found) || found < 1) return false;
  *version = found;
  return true;
}

std::string find_aux_data_file(const std::string& folder, int32_t* version) {
  if (folder.empty()) return {};
  const std::string current = current_data_file_name(folder);
  int32_t current_version = 0;
  // The name from state.json must match the pattern, which keeps out paths such as "../x", and the
  // file must exist. Otherwise the listing below decides.
  if (parse_aux_data_file_name(current, &current_version) && is_file(join_path(folder, current))) {
    *version = current_version;
    return join_path(folder, current);
  }
  std::vector<kolva::platform::DirectoryEntry> entries;
  kolva::platform::list_directory(folder, &entries);
  std::string best;
  int32_t newest = 0;
  for (const auto& entry : entries) {
    int32_t found = 0;
    // Versions are compared as numbers, so v12 beats v3, which text order would reverse. Of two
    // names with the same number, such as v3 and v03, the one listed first stays.
    if (!entry.info.is_directory && parse_aux_data_file_name(entry.name, &found) &&
        found > newest) {
      newest = found;
      best = entry.name;
    }
  }
  if (best.empty()) return {};
  *version = newest;
  return join_path(folder, best);
}

std::vector<std::string> aux_pack_folders(const std::string& scheme_text,
                                          const AuxPackRoots& roots) {
  std::vector<std::string> folders;
  if (!roots.user_folder.empty()) folders.push_back(roots.user_folder);
  if (!roots.data_folder.empty()) folders.push_back(roots.data_folder);
  SchemeRef ref;
  // The imported folder is added only for a reference to an imported scheme; for other texts the
  // list ends with the two shared roots.
  if (parse_scheme_ref(scheme_text, &ref) && ref.imported && !roots.imported_folder.empty()) {
    folders.push_back(join_path(roots.imported_folder, ref.id));
  }
  return folders;
}

std::shared_ptr<const AuxCodeTable> AuxCodeTable::load(const std::string& user_folder,
                                                       const std::string& data_folder) {
  AuxCodeFiles files;
  std::string data_file = find_aux_data_file(user_folder, &files.version);
  // The data folder is asked only if the user folder has no data file, so version 2 there wins
  // over version 9 here.
  if (data_file.empty()) data_file = find_aux_data_file(data_folder, &files.version);
  if (!data_file.empty()) {
    files.base_present = true;
    // A data file that was chosen but cannot be read gives null; there is no second try with the
    // other folder.
    if (!kolva::platform::read_file(data_file, kDataLimit, &files.base_text)) return nullptr;
  }
  if (!user_folder.empty()) {
    struct Supplement {
      const char* name;
      std::string* text;
      bool* present;
    };
    for (const Supplement& file : {
             Supplement{kAuxUserFile, &files.user_text, &files.user_present},
             Supplement{"aux_user.components.tsv", &files.components_text,
                        &files.components_present},
             Supplement{"aux_user.wubi.tsv", &files.wubi_text, &files.wubi_present},
             Supplement{"aux_user.strokes.tsv", &files.strokes_text, &files.strokes_present},
         }) {
      const std::string path = join_path(user_folder, file.name);
      // A missing supplement, or a folder of that name, is passed over. One that exists but cannot
      // be read, or is over the limit, makes the whole load fail.
      if (!is_file(path)) continue;
      *file.present = true;
      if (!kolva::platform::read_file(path, kDataLimit, file.text)) return nullptr;
    }
  }
  return parse(files);
}

std::shared_ptr<const AuxCodeTable> AuxCodeTable::load_scheme(const std::string& scheme_text,
                                                              const AuxPackRoots& roots) {
  return SchemeLoader(scheme_text, roots).load();
}

}  // namespace mivora
