#pragma once

// The scheme packs that the input method can use: those that came with it and those that
// the user imported. Every call reads the folders anew.
//
// An imported pack carries the result of its last check in ".report.json", with the sizes
// and times of the files that were checked, so that a list of packs needs no new check.

#include <cstdint>
#include <string>
#include <vector>

#include "engine/aux/aux_code_table.h"
#include "engine/schemes/scheme_manifest.h"

namespace mivora::settings::scheme_manager {

struct Places {
  std::string user_schemes;  // has a folder for each kind
  std::string builtin_shuangpin;
  AuxPackRoots aux;
};

enum class EntryState : uint8_t {
  ok = 0,
  warnings = 1,
  failed = 2,
  changed = 3,  // since its last check
  not_checked = 4,
  no_data = 5,  // a table that the user has not filled or installed
};

struct Entry {
  SchemeKind kind = SchemeKind::shuangpin;
  std::string ref;  // as settings have it
  std::string id;
  bool builtin = false;
  std::string label_key;  // of a built-in pack's name in the settings window
  std::string name;
  std::string name_en;
  std::string version;
  std::string author;
  std::string license;
  std::string format;  // that it was converted from
  std::string folder;
  EntryState state = EntryState::not_checked;
  uint64_t warnings = 0;
  std::string error;  // a code, perhaps ": " and details
  bool exportable = false;
  bool selectable = false;
};

struct CheckResult {
  bool ok = false;
  SchemeReport report;
};

Places default_places();
std::string kind_folder(const std::string& user_schemes, SchemeKind kind);

// Built-in packs first, then imported ones by name.
std::vector<Entry> list_entries(SchemeKind kind, const Places& places);
// Null when there is none.
const Entry* find_entry(const std::vector<Entry>& entries, const std::string& ref);

// Checks an imported pack again and keeps the report.
CheckResult recheck(const Entry& entry, const std::vector<std::string>& syllables);
bool save_report(const std::string& folder, const SchemeReport& report);

// Compiles the layout, or reads the table of codes in `folder`. True without errors; then
// `complete` is false when there are no syllables to compile a layout with.
bool check_contents(const SchemeManifest& manifest, const std::string& folder,
                    const std::vector<std::string>& syllables, SchemeReport* report,
                    bool* complete);

// "scheme.err_field: /id, missing"; empty without an error.
std::string first_error(const SchemeReport& report);
// Turns a reader's message "code: detail" into an issue.
void add_read_error(const std::string& message, SchemeReport* report);

}  // namespace mivora::settings::scheme_manager
