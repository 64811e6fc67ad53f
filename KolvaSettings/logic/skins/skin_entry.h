#pragma once

// Skins as the skin tool tells of them, and as the list of the page shows them.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"
#include "KolvaSettings/logic/texts/local_text.h"
#include "KolvaSettings/logic/texts/pick_row.h"

namespace kolva::settings {

// For the person who chose the skin, or its author.
struct SkinMessage {
  std::string chinese;
  std::string english;
  std::string pointer;  // into skin.json

  // Absent when it has no text.
  static std::optional<SkinMessage> read(const JSONValue* value);
  static std::vector<SkinMessage> readAll(const JSONValue* values);
  LocalText text() const;  // on one line
  bool operator==(const SkinMessage&) const = default;
};

// Of the candidate window, as "#RRGGBB".
struct SkinColors {
  std::string background;
  std::string border;
  std::string text;
  std::string highlightBackground;
  std::string highlightText;
  bool operator==(const SkinColors&) const = default;
};

struct SkinEntry {
  std::string id;
  std::string name;
  std::string englishName;
  std::string origin;  // "look", "built-in", "user"
  bool ok = false;
  bool missing = false;  // the settings name it, and it isn't there
  int64_t warnings = 0;
  std::string author;
  std::string version;
  std::string summary;
  bool renamable = false;
  bool deletable = false;
  std::optional<SkinColors> look;
  std::optional<SkinMessage> problem;
  std::optional<JSONValue> patch;  // the settings that choose it

  static std::optional<SkinEntry> read(const JSONValue& value);
  static SkinEntry missingSkin(const std::string& id);
  bool isLook() const { return origin == "look"; }
  bool isUsable() const { return ok && !missing && patch && patch->isObject(); }
};

// What became of the skin that the input method loaded last.
struct SkinReport {
  std::string id;
  bool ok = false;
  bool usingLastGood = false;
  bool imagesDisabled = false;
  std::optional<SkinMessage> lastWarning;

  static std::optional<SkinReport> read(const JSONValue& value);
};

struct SkinRow : PickRow {
  bool inUse = false;  // alone
  bool forLight = false;
  bool forDark = false;
  bool canUse = false;
  bool canLight = false;
  bool canDark = false;
  bool canRename = false;
  bool canDelete = false;
  std::optional<SkinColors> look;

  bool isUsed() const { return inUse || forLight || forDark; }
  bool operator==(const SkinRow&) const = default;
};

}  // namespace kolva::settings
