/*
 * Reads the JSON text of three kinds of list into typed records. A reader parses the bytes, takes
 * its fields through the small helpers, and gives up with an empty optional as soon as one it
 * needs is missing, of the wrong type or out of range. So a caller gets a complete list or none.
 * Fields that only inform, such as the entry count and the shown name, fall back to a default
 * instead. Nothing is kept between calls.
 */
#include "KolvaSettings/logic/packs/pack_manifests.h"

#include <algorithm>
#include <limits>
#include <set>

#include "KolvaSettings/logic/packs/release_version.h"
#include "KolvaSettings/logic/state/json_value.h"
#include "formats/glossary.h"
#include "formats/installed_model.h"

namespace kolva::settings {
namespace {

constexpr size_t mostVoiceFiles = 16;
constexpr size_t longestLicenceName = 64;
constexpr size_t longestShownName = 32;

// 3.0 is no integer here.
std::optional<uint64_t> integer(const JSONValue& object, const char* key, uint64_t least,
                                uint64_t most) {
  const JSONValue* member = object.member(key);
  // Negative numbers are turned away before the cast, which would wrap -5 to a value near the top
  // of uint64_t.
  if (!member || !member->isInt() || *member->intValue() < 0) return {};
  const auto value = static_cast<uint64_t>(*member->intValue());
  return value >= least && value <= most ? std::optional(value) : std::nullopt;
}

constexpr uint64_t mostU32 = std::numeric_limits<uint32_t>::max();
// A size that passes also fits a signed 64-bit integer.
constexpr uint64_t mostSize = std::numeric_limits<int64_t>::max();

std::optional<uint32_t> versionOf(const JSONValue& object) {
  const auto version = integer(object, "version", 1, mostU32);
  return version ? std::optional(static_cast<uint32_t>(*version)) : std::nullopt;
}

// Absent when it makes the list unusable, empty when any application will do.
std::optional<std::string> minAppOf(const JSONValue& object) {
  const std::string version = object.text("min_app");
  if (!version.empty() && !ReleaseVersion::isRelease(version)) return {};
  return version;
}

std::optional<PackFile> fileOf(const JSONValue* object) {
  if (!object || !object->isObject()) return {};
  const auto size = integer(*object, "size", 1, mostSize);
  // The 0 is only a filler: without a size the next line returns nothing. The name is merely
  // checked for not being empty, so what else it must be is up to the caller.
  PackFile file{object->text("file"), size.value_or(0), object->text("sha256")};
  if (!size || !PackManifests::isDigest(file.sha256) || file.file.empty()) return {};
  return file;
}

bool isLanguage(const std::string& text) {
  return text.size() == 2 &&
         std::all_of(text.begin(), text.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

std::optional<GlossaryPackInfo> glossaryOf(const JSONValue& object) {
  const auto file = fileOf(&object);
  const auto version = versionOf(object);
  const auto format = integer(object, "format", 0, mostU32);
  const auto minApp = minAppOf(object);
  if (!file || !version || !format || !minApp) return {};
  GlossaryPackInfo info;
  info.id = object.text("id");
  info.source = object.text("source");
  info.target = object.text("target");
  info.version = *version;
  info.format = static_cast<uint32_t>(*format);
  info.minApp = *minApp;
  info.file = file->file;
  info.size = file->size;
  info.sha256 = file->sha256;
  // A missing or negative count becomes 0 and does not cost the list.
  info.entries = static_cast<uint32_t>(integer(object, "entries", 0, mostU32).value_or(0));
  // The id and file name must be exactly what the other fields spell: zh, en and version 3 give
  // "zh-en" and "zh-en.v3.gloss". As each language is two lower-case letters, a matching file name
  // can hold no slash, which is why isSafeName is not asked here.
  if (!isLanguage(info.source) || !isLanguage(info.target) ||
      info.id != info.source + "-" + info.target ||
      info.file != info.id + ".v" + std::to_string(info.version) + ".gloss") {
    return {};
  }
  return info;
}

}  // namespace

bool GlossaryPackInfo::isUsable(std::string_view appVersion) const {
  // glossary() keeps entries that fail this test, so it has to be asked for each entry before use.
  return format <= mivora::kGlossaryFormat && !ReleaseVersion::isNewerRelease(minApp, appVersion);
}

uint64_t VoiceManifest::totalSize() const {
  uint64_t total = 0;
  for (const PackFile& file : files) total += file.size;
  return total;
}

namespace PackManifests {

bool isSafeName(std::string_view name, size_t limit) { return mivora::safe_file_name(name, limit); }

bool isDigest(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

std::optional<std::vector<GlossaryPackInfo>> glossary(std::string_view bytes) {
  const auto document = JSONValue::parsed(bytes);
  // This points into the parsed document, which therefore has to outlive the loop.
  const JSONValue* packs = document ? document->member("packs") : nullptr;
  if (!packs || !packs->arrayValue()) return {};
  // An empty array gives an empty list, which is not the same as no list. Two entries with the
  // same id are both kept.
  std::vector<GlossaryPackInfo> all;
  for (const JSONValue& pack : *packs->arrayValue()) {
    auto info = glossaryOf(pack);
    if (!info) return {};
    all.push_back(std::move(*info));
  }
  return all;
}

std::optional<TranslatorManifest> translator(std::string_view bytes) {
  const auto document = JSONValue::parsed(bytes);
  if (!document) return {};
  const auto version = versionOf(*document);
  const auto minApp = minAppOf(*document);
  // fileOf takes null, so a missing model needs no check of its own.
  const auto model = fileOf(document->member("model"));
  constexpr std::string_view ending = ".gguf";
  if (!version || !minApp || !model || !isSafeName(model->file) || !model->file.ends_with(ending) ||
      model->file.size() == ending.size()) {
    return {};
  }
  TranslatorManifest manifest{
      *version, document->text("name"), *minApp, document->text("prompt"), *model, {}};
  // Counted in bytes. Without a name, shownVersion() falls back to the version number.
  if (manifest.name.size() > longestShownName) manifest.name.clear();
  return manifest;
}

std::optional<VoiceManifest> voice(std::string_view bytes, VoiceModelKind kind) {
  const auto document = JSONValue::parsed(bytes);
  if (!document) return {};
  const auto version = versionOf(*document);
  const auto minApp = minAppOf(*document);
  const JSONValue* files = document->member("files");
  if (!version || !minApp || !files || !files->arrayValue() ||
      files->arrayValue()->size() > mostVoiceFiles) {
    return {};
  }
  VoiceManifest manifest{*version, *minApp, {}, {}};
  const auto required = requiredFiles(kind);
  // Required names are struck off as they turn up, and whatever is left after the loop was not
  // listed.
  std::set<std::string> missing(required.begin(), required.end());
  std::set<std::string> seen;
  for (const JSONValue& entry : *files->arrayValue()) {
    const auto file = fileOf(&entry);
    // Catches a licence that is listed twice, which the test below would let through.
    if (!file || !seen.insert(file->file).second) return {};
    const bool isLicence = file->file.starts_with("LICENSE-") && file->file.ends_with(".txt") &&
                           isSafeName(file->file, longestLicenceName);
    // The erase has to stay on the left of &&, so that it runs for every file. It returns 0 for a
    // name that is not required, and then only a licence will do.
    if (missing.erase(file->file) == 0 && !isLicence) return {};
    manifest.files.push_back(*file);
  }
  if (!missing.empty()) return {};
  return manifest;
}

}  // namespace PackManifests
}  // namespace kolva::settings
