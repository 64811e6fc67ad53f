/*
 * Installs, finds and removes a voice or translator model, which lies in a folder named `v` and
 * its version, beside a JSON record that names the folder in use. An install locks the root,
 * gathers the files in a `.new` folder, moves that into place and then writes the record. Each
 * file comes from the version in use, from an earlier download or from a new one. Other versions
 * and the downloads are deleted only after the record is written, so an install that fails earlier
 * can leave the old version in use.
 */
#include "KolvaSettings/logic/packs/model_store.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "KolvaSettings/logic/packs/pack_files.h"
#include "formats/installed_model.h"

namespace kolva::settings {
namespace {

constexpr size_t longestFolderName = 32;

// No name of a record may lead out of the model's folder.
bool isSafe(const mivora::ModelRecord& record) {
  return PackManifests::isSafeName(record.dir, longestFolderName) &&
         record.dir.find("..") == std::string::npos;
}

PackResult<PackFiles::Fd> lockFolder(const std::string& folder) {
  // The lock belongs to this descriptor and lasts as long as it is open, so the caller has to keep
  // the result. O_CLOEXEC keeps it from programs started meanwhile.
  PackFiles::Fd file(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!file) return PackError::lastDisk();
  // Doesn't wait: if another holds the lock, the caller is told that the store is busy.
  if (::flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
    return errno == EWOULDBLOCK ? PackError::busy() : PackError::lastDisk();
  }
  return file;
}

PackResult<void> removeOrFail(const std::string& path) {
  // The removal only says whether it worked, so every failure is reported as EACCES.
  if (!PackFiles::remove(path)) return PackError::disk(EACCES);
  return {};
}

// Without room for a second copy, where the disk can do that.
PackResult<void> linkOrCopy(const std::string& from, const std::string& to,
                            const std::stop_token& stop) {
  // A hard link is a second name for the same data, which stays when the old version's folder is
  // deleted later.
  if (::link(from.c_str(), to.c_str()) == 0) return {};
  return PackFiles::copy(from, to, stop);
}

bool isUnfinished(std::string_view name) {
  return name.ends_with(".new") && ModelStore::isVersionFolder(name);
}

}  // namespace

std::string ModelStore::root() const {
  return voice ? dataFolder + "/local/" + folderName(*voice) : dataFolder + "/translator";
}

std::string ModelStore::recordFile() const {
  return root() + (voice ? "/voice.json" : "/translator.json");
}

bool ModelStore::isVersionFolder(std::string_view name) {
  // `v12`, `v12.new` and `v12.old` pass, while `v` and `v1a` don't. Removal goes by this test and
  // so leaves other names in the root alone.
  for (const std::string_view ending : {".new", ".old"}) {
    if (name.ends_with(ending)) name.remove_suffix(ending.size());
  }
  return name.size() > 1 && name[0] == 'v' &&
         std::all_of(name.begin() + 1, name.end(), [](char c) { return c >= '0' && c <= '9'; });
}

std::optional<InstalledModelRecord> ModelStore::installed() const {
  const auto record = voice ? mivora::read_voice_record(recordFile())
                            : mivora::read_translator_record(recordFile());
  // A translator's record also names its model file, which becomes part of a path and is checked
  // as well.
  if (!record || !isSafe(*record) || (!voice && !PackManifests::isSafeName(record->model))) {
    return {};
  }
  InstalledModelRecord found{record->version, record->name, root() + "/" + record->dir};
  for (const std::string& file : voice ? requiredFiles(*voice) : std::vector{record->model}) {
    // A record whose files are missing counts as no installation. Only their presence is checked
    // here, not their contents.
    if (!PackFiles::size(found.folder + "/" + file)) return {};
  }
  return found;
}

std::optional<ModelStore::TranslatorModel> ModelStore::translatorModel() const {
  const auto found = voice ? std::nullopt : installed();
  // installed() passes on neither the model's file name nor the prompt, so the record is read a
  // second time.
  const auto record = found ? mivora::read_translator_record(recordFile()) : std::nullopt;
  if (!record) return {};
  return TranslatorModel{found->folder + "/" + record->model, record->prompt};
}

namespace {

// Puts a version together in a folder beside the one in use, then changes places.
class Installer {
 public:
  Installer(const ModelStore& store, const ModelStore::Installation& wanted,
            const std::stop_token& stop)
      : store_(store),
        wanted_(wanted),
        stop_(stop),
        name_("v" + std::to_string(wanted.version)),
        folder_(store.root() + "/" + name_) {}

  PackResult<void> run() {
    if (const auto made = assemble(); !made) return made;
    // The last look at the stop: commit() runs to its end once it has begun.
    if (stop_.stop_requested()) return PackError::cancelled();
    if (wanted_.beforeCommit) {
      if (const auto agreed = wanted_.beforeCommit(); !agreed) return agreed;
    }
    return commit();
  }

  // The downloads stay, so that the next try can use them.
  void clean() const { (void)PackFiles::remove(next()); }

 private:
  std::string next() const { return folder_ + ".new"; }
  std::string previous() const { return folder_ + ".old"; }

  PackResult<void> assemble() {
    if (const auto made = PackFiles::makeDirectory(store_.downloads()); !made) return made;
    // What an interrupted install left here goes first, or files that are no longer wanted would
    // end up in the new version.
    if (const auto removed = removeOrFail(next()); !removed) return removed;
    if (const auto made = PackFiles::makeDirectory(next()); !made) return made;
    const auto current = store_.installed();
    uint64_t total = 0, done = 0;
    for (const PackFile& file : wanted_.files) total += file.size;
    for (const PackFile& file : wanted_.files) {
      if (!PackManifests::isSafeName(file.file)) return PackError::invalid();
      const auto source = find(file, current, done, total);
      if (!source) return source.error();
      const auto linked = linkOrCopy(*source, next() + "/" + file.file, stop_);
      if (!linked) return linked;
      // Files that didn't need a download count in full. With sizes 30 and 70 and the first one at
      // hand, 20 bytes of the second are reported as 50 of 100.
      done += file.size;
      if (wanted_.progress) wanted_.progress(done, total);
    }
    // The links must be on the disk before the record speaks of them.
    const PackFiles::Fd folder(::open(next().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return folder ? PackFiles::flush(folder.get()) : PackError::lastDisk();
  }

  // Where the file is: in the version in use, downloaded before, or downloaded now.
  PackResult<std::string> find(const PackFile& file,
                               const std::optional<InstalledModelRecord>& current, uint64_t done,
                               uint64_t total) {
    if (current) {
      std::string path = current->folder + "/" + file.file;
      const auto isSame = PackFiles::matches(path, file, stop_);
      if (!isSame) return isSame.error();
      if (*isSame) return path;
    }
    // The start of the hash is part of the path, so a file of the same name with other contents
    // gets a folder of its own.
    const std::string folder = store_.downloads() + "/" + file.sha256.substr(0, 16);
    if (const auto made = PackFiles::makeDirectory(folder); !made) return made.error();
    std::string path = folder + "/" + file.file;
    const auto isThere = PackFiles::matches(path, file, stop_);
    if (!isThere) return isThere.error();
    if (!*isThere) {
      const auto fetched = wanted_.fetch(file, path, [this, done, total](uint64_t bytes, uint64_t) {
        if (wanted_.progress) wanted_.progress(done + bytes, total);
      });
      if (!fetched) return fetched.error();
    }
    return path;
  }

  // Wherever this ends, the record names a folder that is whole.
  PackResult<void> commit() {
    // A leftover here would be in the way when changePlaces() has to use plain renames.
    if (const auto removed = removeOrFail(previous()); !removed) return removed;
    // The same version is there already, and a rename can't replace a folder that has files in it,
    // so the two are exchanged.
    const bool isRepair = PackFiles::exists(folder_);
    const auto moved = isRepair ? changePlaces() : PackFiles::rename(next(), folder_);
    if (!moved) return moved;
    if (const auto written = writeRecord(); !written) {
      // The old record names this same folder, so its former contents are put back. After a failed
      // first install of a version the old record still names another folder, and nothing needs
      // undoing.
      if (isRepair) (void)changePlaces();
      return written;
    }
    for (const std::string& name : PackFiles::names(store_.root())) {
      // After a repair the former contents lie in `.new`, which goes here too, along with older
      // versions.
      if (ModelStore::isVersionFolder(name) && name != name_) {
        (void)PackFiles::remove(store_.root() + "/" + name);
      }
    }
    (void)PackFiles::remove(store_.downloads());
    return {};
  }

  // The version in use is installed anew, under the same name. One step, where the disk
  // can do that.
  PackResult<void> changePlaces() const {
    if (::renameat2(AT_FDCWD, next().c_str(), AT_FDCWD, folder_.c_str(), RENAME_EXCHANGE) == 0) {
      return {};
    }
    // Three renames with the same outcome as the exchange: the former contents end up in `.new`.
    // That is why a second call undoes the first.
    if (const auto moved = PackFiles::rename(folder_, previous()); !moved) return moved;
    const auto moved = PackFiles::rename(next(), folder_);
    if (moved) return PackFiles::rename(previous(), next());
    (void)PackFiles::rename(previous(), folder_);
    return moved;
  }

  PackResult<void> writeRecord() const {
    const std::string path = store_.recordFile();
    const auto old = PackFiles::readSmall(path, mivora::kModelRecordLimit);
    const auto value = old && *old ? JSONValue::parsed(**old) : std::nullopt;
    const JSONValue* folder = value ? value->member("dir") : nullptr;
    // A record without a usable `dir` is set aside under another name instead of being
    // overwritten.
    if (PackFiles::exists(path) && (!folder || !folder->stringValue())) {
      (void)PackFiles::rename(path, path + ".unreadable");
    }
    JSONValue::Object record = wanted_.extra;
    // Set after the extra members, so that these two win over any of the same name.
    record["version"] = wanted_.version;
    record["dir"] = name_;
    return PackFiles::writeAtomically(JSONValue(std::move(record)).serialized() + "\n", path);
  }

  // Both are borrowed and have to outlive the installer; in install() they do, since it is a local
  // there.
  const ModelStore& store_;
  const ModelStore::Installation& wanted_;
  const std::stop_token stop_;
  const std::string name_;
  const std::string folder_;
};

}  // namespace

PackResult<void> ModelStore::install(const Installation& wanted, std::stop_token stop) const {
  if (!PackFiles::isDirectory(dataFolder)) return PackError::disk(ENOENT);
  if (voice) {
    if (const auto made = PackFiles::makeDirectory(dataFolder + "/local"); !made) return made;
  }
  if (const auto made = PackFiles::makeDirectory(root()); !made) return made;
  // Held to the end of the function, so that the cleaning after a failure is covered too.
  const auto lock = lockFolder(root());
  if (!lock) return lock.error();
  Installer installer(*this, wanted, stop);
  const auto done = installer.run();
  if (!done) installer.clean();
  return done;
}

bool ModelStore::hasLeftovers() const {
  if (PackFiles::exists(downloads())) return true;
  const auto names = PackFiles::names(root());
  // Looks without a lock, so the `.new` folder of an install that is still running counts as well.
  return std::any_of(names.begin(), names.end(), isUnfinished);
}

PackResult<void> ModelStore::removeLeftovers() const {
  if (!PackFiles::isDirectory(root())) return {};
  // An install that is running holds this lock, so its unfinished folder can't be taken away from
  // it.
  const auto lock = lockFolder(root());
  if (!lock) return lock.error();
  bool isClean = PackFiles::remove(downloads());
  for (const std::string& name : PackFiles::names(root())) {
    // The removal stands before `&& isClean`, so one failure doesn't keep the rest from being
    // tried. The rmdir afterwards takes the root only if it is empty.
    if (isUnfinished(name)) isClean = PackFiles::remove(root() + "/" + name) && isClean;
  }
  ::rmdir(root().c_str());
  if (!isClean) return PackError::disk(EACCES);
  return {};
}

PackResult<void> ModelStore::remove() const {
  if (!PackFiles::isDirectory(root())) return {};
  // The record goes first: without it installed() finds nothing, even if some of the folders can't
  // be deleted.
  if (::unlink(recordFile().c_str()) != 0 && errno != ENOENT) return PackError::lastDisk();
  bool isClean = PackFiles::remove(downloads());
  for (const std::string& name : PackFiles::names(root())) {
    if (isVersionFolder(name)) isClean = PackFiles::remove(root() + "/" + name) && isClean;
  }
  ::rmdir(root().c_str());
  if (!isClean) return PackError::disk(EACCES);
  return {};
}

}  // namespace kolva::settings
