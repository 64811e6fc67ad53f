/*
 * Seeds, installs, restores and removes glossary files, and keeps a JSON list of the shipped ones
 * that the user has removed. Seeding goes through the pairs of the catalog and copies a shipped
 * file unless its id is on that list or the file in place is as new. Installing and restoring put
 * the file in place and then take its id off the list, while removing writes the id first and then
 * deletes the file. New files take their place by a rename.
 */
#include "KolvaSettings/logic/packs/glossary_store.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <mutex>

#include "KolvaSettings/logic/packs/glossary_catalog.h"
#include "KolvaSettings/logic/packs/pack_files.h"
#include "KolvaSettings/logic/state/json_value.h"
#include "formats/glossary.h"
#include "platform/little_endian.h"

namespace kolva::settings {
namespace {

// In bytes. A larger state file counts as unreadable.
constexpr size_t largestState = 1 << 20;
constexpr std::string_view ending = ".gloss";

// Of the pair, in the format that we read; whole or not.
std::optional<mivora::GlossaryHeader> readPair(const std::string& path, const std::string& source,
                                               const std::string& target) {
  mivora::GlossaryHeader header;
  if (!mivora::Glossary::read_header(path, &header) || header.source != source ||
      header.target != target) {
    return {};
  }
  return header;
}

bool isWhole(const std::string& path) { return mivora::Glossary().open(path); }

// Written for a later version of this program.
bool isNewerFormat(const std::string& path) {
  // The magic is at the start and the format number in bytes 8 and 9, low byte first. A file that
  // is missing, shorter than ten bytes or of another kind isn't newer, so seeding may replace it.
  const PackFiles::Fd file = PackFiles::openRegular(path);
  std::array<char, 10> start;
  return file &&
         ::pread(file.get(), start.data(), start.size(), 0) == static_cast<ssize_t>(start.size()) &&
         std::string_view(start.data(), start.size()).starts_with(mivora::kGlossaryMagic) &&
         platform::load_little<uint16_t>(start.data() + 8) > mivora::kGlossaryFormat;
}

struct Builtin {
  std::string path;
  uint32_t version = 0;
};

std::optional<Builtin> findBuiltin(const GlossaryStore& store, const std::string& source,
                                   const std::string& target) {
  if (!store.builtinFolder) return {};
  std::string path = *store.builtinFolder + "/" + GlossaryCatalog::id(source, target) + ".gloss";
  const auto found = readPair(path, source, target);
  // A shipped file that is damaged, has version 0 or names another pair counts as not shipped: it
  // isn't seeded, can't be restored, and removing its pair leaves no mark.
  if (!found || found->version == 0 || !isWhole(path)) return {};
  return Builtin{std::move(path), found->version};
}

PackResult<JSONValue> readState(const GlossaryStore& store) {
  const auto unreadable = PackError::stateUnreadable(store.stateFile());
  const auto bytes = PackFiles::readSmall(store.stateFile(), largestState);
  if (!bytes) return unreadable;
  // No state file yet means that nothing was removed, which is not the same as a file that can't
  // be read.
  if (!*bytes) return JSONValue(JSONValue::Object{});
  auto state = JSONValue::parsed(**bytes);
  if (!state || !state->isObject()) return unreadable;
  const JSONValue* removed = state->member("removed");
  // removedOf() relies on this check when it takes the array without asking again.
  if (removed && !removed->arrayValue()) return unreadable;
  return std::move(*state);
}

JSONValue::Array removedOf(const JSONValue& state) {
  const JSONValue* removed = state.member("removed");
  return removed ? *removed->arrayValue() : JSONValue::Array();
}

// Marks a shipped glossary as removed by the user, or not.
PackResult<void> record(const GlossaryStore& store, const std::string& id, bool isRemoved) {
  // One for all stores of the process. Two threads that read the same list and then each write it
  // would lose one of the two changes.
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  const auto state = readState(store);
  if (!state) return state.error();
  JSONValue::Array removed = removedOf(*state);
  const JSONValue entry(id);
  const bool wasRemoved = std::find(removed.begin(), removed.end(), entry) != removed.end();
  // Nothing is written when the list already says so. This also keeps an id from being added
  // twice.
  if (wasRemoved == isRemoved) return {};
  if (isRemoved) {
    removed.push_back(entry);
  } else {
    std::erase(removed, entry);
  }
  if (const auto prepared = store.prepare(); !prepared) return prepared;
  // Only this member is replaced; what else the state holds is written back.
  const std::string key = "removed";
  return PackFiles::writeAtomically(state->setting({&key, 1}, std::move(removed)).serialized(),
                                    store.stateFile());
}

PackResult<void> place(const std::string& from, const std::string& at, std::stop_token stop) {
  // A copy that is cut short never stands under the real name. Both names are in one folder, so
  // the rename stays on one disk and replaces the old file in one step.
  const std::string copy = at + ".new";
  if (const auto copied = PackFiles::copy(from, copy, std::move(stop)); !copied) return copied;
  const auto moved = PackFiles::rename(copy, at);
  if (!moved) ::unlink(copy.c_str());
  return moved;
}

// What downloads and imports of the pair have left behind, of whatever version.
void clearDownloads(const GlossaryStore& store, const std::string& id) {
  for (const std::string& name : PackFiles::names(store.directory())) {
    // For `zh-en` this takes `zh-en.v3.gloss.download.part` but leaves the installed
    // `zh-en.gloss`.
    if (name.starts_with(id + ".v") && name.find(".gloss.download") != name.npos) {
      ::unlink((store.directory() + "/" + name).c_str());
    }
  }
}

}  // namespace

std::string GlossaryStore::path(const std::string& source, const std::string& target) const {
  return directory() + "/" + GlossaryCatalog::id(source, target) + std::string(ending);
}

std::string GlossaryStore::downloadPath(const GlossaryPackInfo& info) const {
  return directory() + "/" + info.file + ".download";
}

PackResult<void> GlossaryStore::prepare() const {
  if (!PackFiles::isDirectory(dataFolder)) return PackError::disk(ENOENT);
  return PackFiles::makeDirectory(directory());
}

std::optional<InstalledGlossary> GlossaryStore::installed(const std::string& source,
                                                          const std::string& target) const {
  const std::string file = path(source, target);
  const auto found = readPair(file, source, target);
  const auto size = PackFiles::size(file);
  // A file whose header names another pair counts as not installed, so seeding replaces it.
  if (!found || !size) return {};
  return InstalledGlossary{found->version, found->entries, *size};
}

std::optional<uint32_t> GlossaryStore::builtinVersion(const std::string& source,
                                                      const std::string& target) const {
  const auto found = findBuiltin(*this, source, target);
  return found ? std::optional(found->version) : std::nullopt;
}

PackResult<std::set<std::string>> GlossaryStore::removedBuiltins() const {
  const auto state = readState(*this);
  if (!state) return state.error();
  std::set<std::string> ids;
  for (const JSONValue& id : removedOf(*state)) {
    if (id.stringValue()) ids.insert(*id.stringValue());
  }
  return ids;
}

PackResult<std::vector<std::string>> GlossaryStore::seedBuiltins(
    const std::set<std::string>& except, std::stop_token stop) const {
  std::vector<std::string> seeded;
  if (!builtinFolder) return seeded;
  if (const auto prepared = prepare(); !prepared) return prepared.error();
  // An unreadable list doesn't end the seeding here: glossaries that are in place are still
  // brought up to date, and the error is returned after the loop.
  const auto removed = removedBuiltins();
  for (const auto& [source, target] : GlossaryCatalog::pairs()) {
    const std::string id = GlossaryCatalog::id(source, target);
    const auto builtin = findBuiltin(*this, source, target);
    if (!builtin || except.count(id) || (removed && removed->count(id))) continue;
    const std::string at = path(source, target);
    // Nobody knows then what the user has removed.
    if (!removed && !PackFiles::exists(at)) continue;
    // Asked before versions are compared: a file of a later format stays, whatever version it
    // carries.
    if (isNewerFormat(at)) continue;
    // With version 2 shipped, an installed 1 is replaced, while 2 and 3 stay.
    if (const auto there = installed(source, target); there && there->version >= builtin->version) {
      continue;
    }
    // A failure ends the loop. The glossaries copied before it stay, though their ids aren't
    // returned.
    if (const auto placed = place(builtin->path, at, stop); !placed) return placed.error();
    seeded.push_back(id);
  }
  if (!removed) return removed.error();
  return seeded;
}

PackResult<void> GlossaryStore::install(const std::string& file, const std::string& source,
                                        const std::string& target) const {
  // A damaged file is deleted just like one of another pair.
  if (!readPair(file, source, target) || !isWhole(file)) {
    ::unlink(file.c_str());
    return PackError::invalid();
  }
  // The folder isn't made here, so prepare() has to come before. The file is moved, not copied,
  // and is gone from its old place afterwards.
  if (const auto moved = PackFiles::rename(file, path(source, target)); !moved) return moved;
  const std::string id = GlossaryCatalog::id(source, target);
  clearDownloads(*this, id);
  (void)record(*this, id, false);  // it is installed in any case
  return {};
}

PackResult<void> GlossaryStore::restoreBuiltin(const std::string& source, const std::string& target,
                                               std::stop_token stop) const {
  // Versions aren't compared: a shipped 2 also replaces an installed 3.
  const auto builtin = findBuiltin(*this, source, target);
  if (!builtin) return PackError::notFound();
  if (const auto prepared = prepare(); !prepared) return prepared;
  if (const auto placed = place(builtin->path, path(source, target), std::move(stop)); !placed) {
    return placed;
  }
  (void)record(*this, GlossaryCatalog::id(source, target), false);
  return {};
}

PackResult<void> GlossaryStore::remove(const std::string& source, const std::string& target) const {
  const std::string id = GlossaryCatalog::id(source, target);
  const bool isShipped = findBuiltin(*this, source, target).has_value();
  // First of all, or the next start would bring it back.
  if (isShipped) {
    // If the mark can't be written, the glossary stays.
    if (const auto marked = record(*this, id, true); !marked) return marked;
  }
  if (::unlink(path(source, target).c_str()) != 0 && errno != ENOENT) {
    // Kept now, since writing the state may change errno.
    const int error = errno;
    // The file is still there, so the mark is taken back; otherwise seeding would pass over it
    // from now on.
    if (isShipped) (void)record(*this, id, false);
    return PackError::disk(error);
  }
  clearDownloads(*this, id);
  return {};
}

}  // namespace kolva::settings
