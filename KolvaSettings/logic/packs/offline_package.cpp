/*
 * Opens packs that lie in a folder or a zip file and copies single files out of them. locate()
 * finds out which kind of pack a path means and where it lies, and Contents then gives folder and
 * zip the same interface. OfflinePackage::open verifies the signature before it parses the list,
 * and compares only the sizes of the files named there. extract() opens the location anew, as the
 * files may have changed since, and checks size and hash before it replaces the destination.
 */
#include "KolvaSettings/logic/packs/offline_package.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <map>
#include <memory>

#include "KolvaSettings/logic/packs/pack_files.h"
#include "formats/zip.h"
#include "platform/ascii.h"

namespace kolva::settings {
namespace {

constexpr auto reportInterval = std::chrono::milliseconds(100);

// Takes the next piece; its failure ends the copy.
using Consumer = std::function<PackResult<void>(std::string_view)>;

// The files at the top of a package. Names are only ever compared.
class Contents {
 public:
  virtual ~Contents() = default;
  virtual bool has(const std::string& name) const = 0;
  virtual std::optional<uint64_t> size(const std::string& name) const = 0;
  virtual PackResult<std::string> readSmall(const std::string& name, size_t limit) const = 0;
  virtual PackResult<void> read(const std::string& name, const Consumer& consumer) const = 0;

  // Compares the size only; the hash is left to extract(). A missing file has no size and so never
  // equals the wanted one. The name is checked first, because FolderContents joins it to a path.
  bool has(const PackFile& file) const {
    return PackManifests::isSafeName(file.file) && size(file.file) == file.size;
  }
};

class FolderContents : public Contents {
 public:
  explicit FolderContents(std::string folder) : folder_(std::move(folder) + "/") {}

  using Contents::has;
  bool has(const std::string& name) const override { return PackFiles::exists(folder_ + name); }
  std::optional<uint64_t> size(const std::string& name) const override {
    return PackFiles::size(folder_ + name);
  }
  PackResult<std::string> readSmall(const std::string& name, size_t limit) const override {
    const auto bytes = PackFiles::readSmall(folder_ + name, limit);
    if (!bytes) return bytes.error();
    // Reading went without an error but gave no bytes to use, so the package is at fault and not
    // the disk.
    if (!*bytes) return PackError::invalid();
    return **bytes;
  }
  PackResult<void> read(const std::string& name, const Consumer& consumer) const override {
    // The check below reads errno, so no other call may come between it and this one. A file that
    // is missing from a folder still there makes the package invalid, not unreadable.
    const PackFiles::Fd file = PackFiles::openRegular(folder_ + name);
    // A disk that was pulled out takes the whole folder along.
    const bool isGone = !file && (errno == EIO || !PackFiles::isDirectory(folder_));
    if (isGone) return PackError::unreadable();
    if (!file) return PackError::invalid();
    std::string buffer(PackFiles::chunkSize, '\0');
    for (;;) {
      const ssize_t got = ::read(file.get(), buffer.data(), buffer.size());
      if (got < 0 && errno == EINTR) continue;
      if (got < 0) return PackError::unreadable();
      if (got == 0) return {};
      const auto taken = consumer({buffer.data(), static_cast<size_t>(got)});
      if (!taken) return taken;
    }
  }

 private:
  const std::string folder_;
};

class ZipContents : public Contents {
 public:
  static PackResult<std::shared_ptr<const Contents>> open(const std::string& path) {
    // The object is made on the heap and stays at its address, because the reader's callback holds
    // a pointer to it and `records_` points into the reader's own records. The callback takes a
    // plain pointer, as a shared one would keep the object alive for good.
    const auto zip = std::make_shared<ZipContents>();
    zip->file_ = PackFiles::openRegular(path);
    struct stat info {};
    if (!zip->file_ || ::fstat(zip->file_.get(), &info) != 0) return PackError::unreadable();
    const auto read = [self = zip.get()](uint64_t offset, void* out, size_t size) {
      return self->readAt(offset, static_cast<char*>(out), size);
    };
    if (!zip->reader_.open(read, static_cast<uint64_t>(info.st_size))) return zip->failure();
    for (const mivora::ZipRecord& record : zip->reader_.records()) {
      // With two entries of one name it would be unclear which of them is meant, so the whole zip
      // is refused.
      if (!zip->records_.emplace(record.name, &record).second) return PackError::invalid();
    }
    return std::shared_ptr<const Contents>(zip);
  }

  using Contents::has;
  bool has(const std::string& name) const override { return records_.count(name) > 0; }
  std::optional<uint64_t> size(const std::string& name) const override {
    const auto found = records_.find(name);
    return found == records_.end() ? std::nullopt : std::optional(found->second->size);
  }
  PackResult<std::string> readSmall(const std::string& name, size_t limit) const override {
    // The size stated in the zip is checked before anything is unpacked. A missing name counts as
    // one byte over the limit: with a limit of 100 it becomes 101 and is refused as well.
    if (size(name).value_or(limit + 1) > limit) return PackError::invalid();
    std::string bytes;
    const auto done = read(name, [&](std::string_view piece) {
      bytes += piece;
      return PackResult<void>();
    });
    if (!done) return done.error();
    return bytes;
  }
  PackResult<void> read(const std::string& name, const Consumer& consumer) const override {
    const auto found = records_.find(name);
    if (found == records_.end()) return PackError::invalid();
    // Starts as success, so that an empty file, for which the consumer may never be called, isn't
    // taken for a failure.
    PackResult<void> taken;
    // Forgets failures of earlier reads, which failure() would otherwise blame on this one.
    readFailed_ = false;
    const bool isWhole = reader_.extract(*found->second, [&](const char* bytes, size_t size) {
      taken = consumer({bytes, size});
      return static_cast<bool>(taken);
    });
    // extract() also returns false when the consumer stopped it, so the consumer's own error, such
    // as a cancellation, has to be looked at first.
    if (!taken) return taken;
    if (!isWhole) return failure();
    return {};
  }

 private:
  // Reads until `size` bytes are there, since pread may return fewer. A short count means the end
  // of the file or an error, and `readFailed_` keeps the two apart: failure() makes the one
  // invalid and the other unreadable.
  size_t readAt(uint64_t offset, char* out, size_t size) const {
    size_t have = 0;
    while (have < size) {
      const ssize_t got =
          ::pread(file_.get(), out + have, size - have, static_cast<off_t>(offset + have));
      if (got < 0 && errno == EINTR) continue;
      readFailed_ = readFailed_ || got < 0;
      if (got <= 0) break;
      have += static_cast<size_t>(got);
    }
    return have;
  }
  PackError failure() const { return readFailed_ ? PackError::unreadable() : PackError::invalid(); }

  PackFiles::Fd file_;
  mutable bool readFailed_ = false;
  mivora::ZipReader reader_;
  std::map<std::string, const mivora::ZipRecord*, std::less<>> records_;
};

PackResult<std::shared_ptr<const Contents>> openContents(const std::string& location, bool isZip) {
  if (isZip) return ZipContents::open(location);
  return std::shared_ptr<const Contents>(std::make_shared<FolderContents>(location));
}

// A kind is present when its list is there by name. Nothing is read or verified yet.
std::vector<PackageKind> kindsIn(const Contents& contents) {
  std::vector<PackageKind> found;
  for (const PackageKind& kind : PackageKind::all()) {
    if (contents.has(kind.manifestName())) found.push_back(kind);
  }
  return found;
}

// What the path stands for, without its list.
PackResult<OfflinePackage> locate(const std::string& path) {
  OfflinePackage package;
  package.location = path;
  if (PackFiles::isDirectory(path)) {
    const auto kinds = kindsIn(FolderContents(path));
    // A folder with several lists is ambiguous, and the caller can settle that by opening one list
    // itself. A zip file offers no such way and is just invalid below.
    if (kinds.size() != 1) return kinds.empty() ? PackError::invalid() : PackError::ambiguous();
    package.kind = kinds.front();
    return package;
  }
  // The file is opened only to see that it can be, and is closed again at once. A path that leads
  // nowhere thus gives unreadable, before its name is judged.
  if (!PackFiles::openRegular(path)) return PackError::unreadable();
  const std::filesystem::path file(path);
  if (platform::ascii_lower(file.extension().string()) == ".zip") {
    const auto contents = ZipContents::open(path);
    if (!contents) return contents.error();
    const auto kinds = kindsIn(**contents);
    if (kinds.size() != 1) return PackError::invalid();
    package.kind = kinds.front();
    package.isZip = true;
    return package;
  }
  // The path may be the list itself. Its folder then becomes the location, and the name alone
  // decides the kind, whatever other lists lie beside it.
  const std::string name = platform::ascii_lower(file.filename().string());
  for (const PackageKind& kind : PackageKind::all()) {
    if (name != kind.manifestName()) continue;
    package.kind = kind;
    package.location = file.parent_path();
    return package;
  }
  return PackError::invalid();
}

}  // namespace

const std::vector<PackageKind>& PackageKind::all() {
  static const std::vector<PackageKind> kinds = {{Kind::translator},
                                                 {Kind::voice, VoiceModelKind::senseVoice},
                                                 {Kind::voice, VoiceModelKind::qwen},
                                                 {Kind::glossary}};
  return kinds;
}

std::string PackageKind::manifestName() const {
  switch (kind) {
    case Kind::translator:
      return "translator.json";
    case Kind::glossary:
      return "glossary.json";
    case Kind::voice:
      break;
  }
  // Voice models have a list each, named by the function of the namespace. The qualifier is
  // needed, because this method hides that function.
  return settings::manifestName(model);
}

PackResult<OfflinePackage> OfflinePackage::open(const std::string& path, const PackTrust& trust) {
  // Without a key no signature could be verified, so the path isn't even touched.
  if (!trust.hasKey()) return PackError::noSource();
  auto located = locate(path);
  if (!located) return located.error();
  OfflinePackage package = *located;
  const auto contents = openContents(package.location, package.isZip);
  if (!contents) return contents.error();
  const std::string name = package.kind.manifestName();
  // These bytes are not verified yet, so both reads have a limit.
  const auto manifest = (*contents)->readSmall(name, PackDownloader::manifestLimit);
  if (!manifest) return manifest.error();
  const auto signature = (*contents)->readSmall(name + ".sig", PackDownloader::signatureLimit);
  if (!signature) return signature.error();
  // Covers exactly the bytes that are parsed below. The list isn't read a second time, so it can't
  // change in between.
  if (!trust.verify(*manifest, *signature)) return PackError::invalid();

  const auto has = [&](const PackFile& file) { return (*contents)->has(file); };
  bool isComplete = false;
  switch (package.kind.kind) {
    case PackageKind::Kind::glossary:
      package.glossaries = PackManifests::glossary(*manifest).value_or(package.glossaries);
      // Glossaries stand on their own: those that are absent or of another size are dropped, and
      // one that remains is enough. A voice model needs all of its files.
      std::erase_if(package.glossaries, [&](const auto& info) { return !has(info.packFile()); });
      isComplete = !package.glossaries.empty();
      break;
    case PackageKind::Kind::translator:
      package.translator = PackManifests::translator(*manifest);
      isComplete = package.translator && has(package.translator->model);
      break;
    case PackageKind::Kind::voice:
      package.voice = PackManifests::voice(*manifest, package.kind.model);
      isComplete = package.voice &&
                   std::all_of(package.voice->files.begin(), package.voice->files.end(), has);
      break;
  }
  if (!isComplete) return PackError::invalid();
  return package;
}

PackResult<void> OfflinePackage::extract(
    const PackFile& file, const std::string& destination, const PackProgress& progress,
    const std::function<std::optional<uint64_t>(const std::string&)>& free,
    std::stop_token stop) const {
  // The file comes from the caller, and its name is about to be joined to a folder's path, so it
  // is checked here again.
  if (!PackManifests::isSafeName(file.file)) return PackError::invalid();
  const auto room = free(std::filesystem::path(destination).parent_path());
  // When the free space isn't known, the copy is tried anyway, and a full disk shows up as a
  // failed write.
  if (room && *room < file.size) return PackError::disk(ENOSPC);

  // Lies beside the destination, so that the rename at the end stays within one file system and
  // replaces the old file in one step. What an interrupted copy left there is removed first, since
  // O_EXCL refuses an existing file.
  const std::string temporary = destination + ".import";
  ::unlink(temporary.c_str());
  // Opened for reading too, because the hash is taken through the same descriptor.
  const PackFiles::Fd target(
      ::open(temporary.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!target) return PackError::lastDisk();

  const auto report = [&](uint64_t done) {
    if (progress) progress(done, file.size);
  };
  // A function of its own, so that every failure inside it ends at the one place that removes the
  // temporary file.
  const auto copied = [&]() -> PackResult<void> {
    report(0);
    const auto contents = openContents(location, isZip);
    if (!contents) return contents.error();
    if (isZip && (*contents)->size(file.file) != file.size) return PackError::invalid();
    uint64_t done = 0;
    auto reported = std::chrono::steady_clock::now();
    const auto read = (*contents)->read(file.file, [&](std::string_view piece) -> PackResult<void> {
      if (stop.stop_requested()) return PackError::cancelled();
      // `done` never exceeds the file's size, so the subtraction can't wrap around. With a size of
      // 7 and 5 bytes done, a piece of 3 is refused before it is written.
      if (piece.size() > file.size - done) return PackError::invalid();
      if (const auto written = PackFiles::writeAll(target.get(), piece); !written) return written;
      done += piece.size();
      // Pieces can follow each other quickly, so progress is passed on at intervals. The calls
      // before and after the copy make sure that the start and the end are reported.
      if (const auto now = std::chrono::steady_clock::now(); now - reported >= reportInterval) {
        reported = now;
        report(done);
      }
      return {};
    });
    if (!read) return read;
    report(done);
    if (done != file.size) return PackError::invalid();
    // Hashes what was written, not what was read. The order matters from here on: the file is
    // checked, then flushed, and only then renamed, so that the destination never names unchecked
    // or unflushed bytes.
    const auto digest = PackFiles::sha256(target.get(), stop);
    if (!digest) return digest.error();
    if (*digest != file.sha256) return PackError::invalid();
    if (const auto flushed = PackFiles::flush(target.get()); !flushed) return flushed;
    return PackFiles::rename(temporary, destination);
  }();
  if (!copied) ::unlink(temporary.c_str());
  return copied;
}

}  // namespace kolva::settings
