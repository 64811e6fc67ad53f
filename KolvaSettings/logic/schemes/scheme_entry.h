#pragma once

// Schemes as the scheme tool tells of them, and as the manager shows them.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/schemes/scheme_kind.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

struct SchemeEntry {
  // `changed`: by hand, since its last check.
  enum class State { ok, warnings, failed, changed, notChecked, noData };

  std::string ref;  // as the settings have it
  std::string packID;
  bool builtin = false;
  std::string labelKey;  // of a built-in one's name
  std::string name;
  std::string englishName;
  std::string version;
  std::string author;
  std::string license;
  std::string format;  // that it was converted from
  std::string folder;
  State state = State::failed;
  int64_t warnings = 0;
  std::string error;
  bool canDelete = false;
  bool canExport = false;
  bool selectable = false;

  static std::optional<SchemeEntry> read(const JSONValue& value);
  bool operator==(const SchemeEntry&) const = default;
};

struct SchemeListing {
  std::vector<SchemeEntry> shuangpin;
  std::vector<SchemeEntry> aux;

  static std::optional<SchemeListing> read(const JSONValue& value);
  const std::vector<SchemeEntry>& operator[](SchemeKind kind) const {
    return kind == SchemeKind::aux ? aux : shuangpin;
  }
  bool operator==(const SchemeListing&) const = default;
};

// One line of the manager's list.
struct SchemeRow {
  enum class Tone { plain, warning, error };

  std::string id;
  std::string name;
  std::string source;
  std::string facts;  // version, author and licence; may be empty
  std::string state;
  Tone tone = Tone::plain;
  bool isInUse = false;
  bool operator==(const SchemeRow&) const = default;
};

}  // namespace kolva::settings
