/*
 * Reads, replaces and exports phrase files, and turns system errors into texts for the user. A
 * replacement follows links to the real file, keeps a copy of the old bytes if asked, writes a
 * temporary file beside the target, and compares the file with `expected` before the rename. The
 * caller must therefore pass on exactly what readOwn gave it, with absent meaning that there was
 * no file.
 */
#include "KolvaSettings/logic/phrases/phrase_store.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>

#include "platform/files.h"

namespace kolva::settings {
namespace {

constexpr int mostCopies = 1000;

using Outcome = Result<void, PhraseProblem>;

// Where a link leads; the path itself when it is none.
std::string resolved(const std::string& path) {
  char real[PATH_MAX];
  // A path that can't be resolved, such as that of a new file, is used as it is.
  return ::realpath(path.c_str(), real) ? real : path;
}

bool isSameFile(const std::string& one, const std::string& other) {
  struct stat first;
  struct stat second;
  // Device and inode together also match hard links, which have different paths. A missing file
  // equals nothing.
  return ::stat(one.c_str(), &first) == 0 && ::stat(other.c_str(), &second) == 0 &&
         first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

Outcome keepCopy(const std::string& bytes, const std::string& base) {
  for (int i = 1; i <= mostCopies; ++i) {
    const std::string path = base + (i == 1 ? "" : "-" + std::to_string(i));
    std::string there;
    int error = 0;
    if (platform::read_file(path, PhraseFile::maxBytes, &there, &error)) {
      // The same bytes under an earlier name are copy enough, so repeated attempts don't pile up.
      // Otherwise the names go on: base, base-2, base-3.
      if (there == bytes) return {};
      continue;
    }
    if (error != ENOENT) continue;
    if (!platform::write_file_atomically(path, bytes, &error)) {
      return PhraseProblem::system(error, path);
    }
    return {};
  }
  return PhraseProblem::system(EEXIST, base);
}

}  // namespace

PhraseProblem PhraseProblem::system(int error, const std::string& path) {
  if (error == EFBIG) return of("mac.phrases.file_too_large", {path});
  return {LocalText::failure(SettingsError::systemErrno(error, path))};
}

PhraseProblem PhraseProblem::full() {
  return of("mac.phrases.full", {std::to_string(mivora::kMaxPhrases)});
}

namespace PhraseFile {

std::string path(const std::string& dataFolder) {
  return dataFolder + (dataFolder.ends_with('/') ? "" : "/") + "phrases/phrases.ini";
}

Result<std::string, PhraseProblem> read(const std::string& file) {
  std::string bytes;
  int error = 0;
  if (!platform::read_file(file, maxBytes, &bytes, &error)) {
    return PhraseProblem::system(error, file);
  }
  return bytes;
}

Result<std::optional<std::string>, PhraseProblem> readOwn(const std::string& dataFolder) {
  using Own = std::optional<std::string>;
  platform::FileInfo info;
  int error = 0;
  // A folder that is away holds no "no phrases".
  if (!platform::get_file_info(dataFolder, &info, &error)) {
    return PhraseProblem::system(error, dataFolder);
  }
  const std::string file = path(dataFolder);
  std::string bytes;
  if (platform::read_file(file, maxBytes, &bytes, &error)) return Own(std::move(bytes));
  struct stat status;
  // A link that leads nowhere also gives ENOENT, but lstat finds the link itself. That is an error
  // and not a missing file, or a save would start from an empty list.
  if (error == ENOENT && ::lstat(file.c_str(), &status) != 0) return Own();
  return PhraseProblem::system(error, file);
}

Outcome replace(const std::string& dataFolder, const std::string& bytes,
                const std::optional<std::string>& expected, const std::string& copySuffix,
                const std::function<void()>& beforeRename) {
  const std::string file = path(dataFolder);
  const std::string folder = file.substr(0, file.rfind('/'));
  if (!platform::create_directory(folder)) return PhraseProblem::system(errno, folder);
  // Renaming onto the link would replace the link and leave the file behind it unchanged.
  const std::string target = resolved(file);
  if (expected && !copySuffix.empty()) {
    // The copy comes before anything is replaced, and without it the save stops.
    const Outcome kept = keepCopy(*expected, target + copySuffix);
    if (!kept) return kept;
  }
  struct stat status;
  const bool exists = ::stat(target.c_str(), &status) == 0;
  // Named so that the input method's next start removes what a killed program left.
  const std::string temporary = target.substr(0, target.rfind('/')) + "/.kolva-phrases.tmp." +
                                std::to_string(::getpid()) + ".0";
  int error = 0;
  if (!platform::write_file_atomically(temporary, bytes, &error)) {
    return PhraseProblem::system(error, target);
  }
  Outcome outcome;
  // The mode is set before the rename, so the file doesn't appear under its name with other
  // rights. A new one is for its owner alone.
  if (::chmod(temporary.c_str(), exists ? status.st_mode & 0777 : 0600) != 0) {
    outcome = PhraseProblem::system(errno, target);
  } else {
    if (beforeRename) beforeRename();
    // Read again as late as possible, because others may write meanwhile. An absent file matches
    // an absent `expected`, which is the first save.
    const auto now = readOwn(dataFolder);
    if (!now) {
      outcome = now.error();
    } else if (*now != expected) {
      outcome = PhraseProblem::changed();
    } else if (!platform::atomic_replace(temporary, target, &error)) {
      outcome = PhraseProblem::system(error, target);
    }
  }
  // After a success the temporary name is gone through the rename; after a failure it must be
  // removed here.
  if (!outcome) ::unlink(temporary.c_str());
  return outcome;
}

Outcome exportTo(const std::string& file, const std::string& bytes, const std::string& own) {
  const std::string target = resolved(file);
  // Compared by file and not by path, after the link is resolved.
  if (isSameFile(target, own)) return PhraseProblem::of("mac.phrases.export_own");
  struct stat status;
  const bool exists = ::stat(target.c_str(), &status) == 0;
  if (exists && !S_ISREG(status.st_mode)) {
    return PhraseProblem::system(S_ISDIR(status.st_mode) ? EISDIR : EINVAL, target);
  }
  int error = 0;
  if (!platform::write_file_atomically(target, bytes, &error)) {
    return PhraseProblem::system(error, target);
  }
  // A new export gets the usual rights for a document; the mode isn't set here when the target
  // existed.
  if (!exists) ::chmod(target.c_str(), 0644);
  return {};
}

}  // namespace PhraseFile
}  // namespace kolva::settings
