/*
 * Turns the scheme tool's JSON into listings and entries. A listing is taken whole or not at all:
 * without a true "ok", or with the array of one kind missing, there is no result. Single entries
 * are treated more mildly: one without ref or id is left out and the rest stay.
 */
#include "KolvaSettings/logic/schemes/scheme_entry.h"

#include <algorithm>
#include <iterator>

namespace kolva::settings {
namespace {

bool isTrue(const JSONValue& object, const char* key) {
  const JSONValue* value = object.member(key);
  return value && value->boolValue().value_or(false);
}

// The names stand in the order of the enum, because the index becomes the state: "changed" is at
// index 3, as is State::changed. Whoever reorders or extends one must do the same to the other. An
// unknown or missing name counts as failed.
SchemeEntry::State stateNamed(const std::string& name) {
  constexpr const char* kNames[] = {"ok",      "warnings",    "failed",
                                    "changed", "not_checked", "no_data"};
  const auto* found = std::find(std::begin(kNames), std::end(kNames), name);
  return found == std::end(kNames) ? SchemeEntry::State::failed
                                   : static_cast<SchemeEntry::State>(found - kNames);
}

}  // namespace

std::optional<SchemeEntry> SchemeEntry::read(const JSONValue& value) {
  SchemeEntry entry;
  entry.ref = value.text("ref");
  entry.packID = value.text("id");
  // Selection, lookup and the tool's commands go by ref, and the name of an exported file by
  // packID.
  if (entry.ref.empty() || entry.packID.empty()) return {};
  entry.builtin = isTrue(value, "builtin");
  entry.labelKey = value.text("label_key");
  entry.name = value.text("name");
  entry.englishName = value.text("name_en");
  entry.version = value.text("version");
  entry.author = value.text("author");
  entry.license = value.text("license");
  entry.format = value.text("format");
  entry.folder = value.text("folder");
  entry.state = stateNamed(value.text("state"));
  const JSONValue* warnings = value.member("warnings");
  entry.warnings = warnings ? warnings->intValue().value_or(0) : 0;
  entry.error = value.text("error");
  entry.canDelete = isTrue(value, "can_delete");
  entry.canExport = isTrue(value, "can_export");
  entry.selectable = isTrue(value, "selectable");
  return entry;
}

std::optional<SchemeListing> SchemeListing::read(const JSONValue& value) {
  if (!isTrue(value, "ok")) return {};
  SchemeListing listing;
  for (const SchemeKind kind : allSchemeKinds) {
    const JSONValue* list = value.member(word(kind));
    // An empty array is fine and means that there are no schemes of this kind.
    if (!list || !list->arrayValue()) return {};
    auto& entries = kind == SchemeKind::aux ? listing.aux : listing.shuangpin;
    for (const JSONValue& one : *list->arrayValue()) {
      if (auto entry = SchemeEntry::read(one)) entries.push_back(std::move(*entry));
    }
  }
  return listing;
}

}  // namespace kolva::settings
