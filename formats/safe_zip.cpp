/*
 * Checks a whole zip before any of it is written, then unpacks single entries below a folder.
 * Opening first looks at the file itself and then at each record, and the list it leaves holds
 * indexes into the reader's records. Extraction goes back to those records, so an entry belongs to
 * the archive that is open now. Both share one descriptor, and a negative one means that nothing
 * is open. The sizes of finished files add up in a running total, which starts anew with each
 * opened archive.
 */
#include "formats/safe_zip.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <set>
#include <utility>

#include "formats/safe_zip_names.h"
#include "formats/zip.h"
#include "platform/folder_walk.h"

namespace mivora {
namespace {

constexpr uint64_t kRatioCounts = 1 << 20;  // smaller files may be as empty as they like

const ZipError kDamaged = {"zip 文件损坏", "the zip file is damaged"};
const ZipError kTooLarge = {"zip 解压后太大", "the zip is too large when extracted"};

// Returns false every time, so that a check can report and leave in one statement.
bool refuse(ZipError* error, const ZipError& why) {
  if (error) *error = why;
  return false;
}

// Folders for the system's own notes, and its notes on single files.
bool is_junk(const std::string& name) {
  // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the last component is found
  // either way: "x/._b" is compared from 2, "._b" from 0.
  return name == "__MACOSX" || name.starts_with("__MACOSX/") ||
         name.compare(name.rfind('/') + 1, 2, "._") == 0;
}

// Links, devices and the like; null for a file or a folder.
const ZipError* kind_problem(const ZipRecord& record) {
  static const ZipError special = {"zip 里有链接或特殊文件",
                                   "the zip has a link or a special file"};
  static const ZipError link = {"zip 里有链接", "the zip has a link"};
  const uint32_t kind = record.unix_mode() >> 12;
  // The top four bits of a Unix mode tell the kind: 4 is a folder and 8 a plain file, and 0 is let
  // through as no kind given. A symbolic link has 10 and ends up here.
  if (record.from_unix() && kind != 0 && kind != 4 && kind != 8) return &special;
  return record.host == 0 && (record.attributes & kZipDosReparse) != 0 ? &link : nullptr;
}

int write_all(int fd, const char* bytes, size_t size) {
  while (size > 0) {
    const ssize_t written = ::write(fd, bytes, size);
    if (written < 0 && errno == EINTR) continue;
    // A write of 0 bytes sets no errno, so EIO stands in for it; a returned 0 would mean success.
    if (written <= 0) return written == 0 ? EIO : errno;
    bytes += written;
    size -= static_cast<size_t>(written);
  }
  return 0;
}

// A folder that can't be opened counts as not empty, so the caller refuses it too. Once fdopendir
// succeeds, closedir closes the descriptor as well; only the failing path closes it by hand.
bool is_empty_folder(const std::string& path) {
  const int fd = kolva::platform::open_folder(path);
  DIR* folder = fd < 0 ? nullptr : ::fdopendir(fd);
  if (!folder) {
    if (fd >= 0) ::close(fd);
    return false;
  }
  int entries = 0;
  while (::readdir(folder)) ++entries;
  ::closedir(folder);
  return entries <= 2;  // "." and ".."
}

}  // namespace

struct SafeZip::Impl {
  int fd = -1;
  ZipReader zip;
  ZipLimits limits;
  std::vector<ZipEntry> files;
  uint64_t junk_count = 0;
  uint64_t extracted_total = 0;
  // Neither this nor keep_execute_bits is set back when another archive is opened.
  std::function<bool()> stop;
  bool keep_execute_bits = true;

  void close() {
    if (fd >= 0) ::close(fd);
    fd = -1;
  }
  bool open(const std::string& path, ZipError* error);
  bool check_entries(ZipError* error);
  int write(const ZipRecord& record, int out) const;  // errno value, -1: damaged
};

SafeZip::SafeZip() : impl_(std::make_unique<Impl>()) {}
SafeZip::~SafeZip() { impl_->close(); }
const std::vector<ZipEntry>& SafeZip::files() const { return impl_->files; }
uint64_t SafeZip::junk_entries() const { return impl_->junk_count; }
void SafeZip::set_stop(std::function<bool()> stop) { impl_->stop = std::move(stop); }
void SafeZip::drop_execute_bits() { impl_->keep_execute_bits = false; }

bool SafeZip::open(const std::string& path, const ZipLimits& limits, ZipError* error) {
  impl_->close();
  impl_->files.clear();
  impl_->junk_count = 0;
  impl_->extracted_total = 0;
  impl_->limits = limits;
  if (impl_->open(path, error) && impl_->check_entries(error)) return true;
  impl_->close();
  return false;
}

bool SafeZip::Impl::open(const std::string& path, ZipError* error) {
  // O_NONBLOCK keeps the call from waiting on a named pipe without a writer; fstat then turns away
  // what is no regular file. O_NOFOLLOW fails if the last part of the path is a link.
  fd = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
  struct stat status;
  if (fd < 0 || ::fstat(fd, &status) != 0 || !S_ISREG(status.st_mode)) {
    return refuse(error, {"无法打开 zip 文件", "the zip file cannot be opened"});
  }
  const auto size = static_cast<uint64_t>(status.st_size);
  if (limits.max_archive_size != 0 && size > limits.max_archive_size) {
    return refuse(error, {"zip 文件太大", "the zip file is too large"});
  }
  // pread may give less than was asked, hence the loop; a short total means the end of the file or
  // an error. The descriptor is captured by value, so the reader can be used only until close.
  const auto read_at = [file = fd](uint64_t offset, void* out, size_t wanted) {
    size_t total = 0;
    while (total < wanted) {
      const ssize_t got = ::pread(file, static_cast<char*>(out) + total, wanted - total,
                                  static_cast<off_t>(offset + total));
      if (got < 0 && errno == EINTR) continue;
      if (got <= 0) break;
      total += static_cast<size_t>(got);
    }
    return total;
  };
  if (!zip.open(read_at, size)) {
    return refuse(error, {"这不是有效的 zip 文件", "this is not a valid zip file"});
  }
  if (zip.entry_count() > limits.max_entries) {
    return refuse(error, {"zip 里的文件太多", "the zip has too many entries"});
  }
  return true;
}

bool SafeZip::Impl::check_entries(ZipError* error) {
  const bool gbk = zip_names_are_gbk(zip.records());
  std::set<std::string> names;
  uint32_t index = 0;
  for (const ZipRecord& record : zip.records()) {
    // Counts folders and junk too, since extract takes it as an index into zip.records().
    const uint32_t number = index++;
    if (record.name.find('\0') != std::string::npos) {
      return refuse(error, {"文件名里有空字符", "an entry name has a NUL character"});
    }
    if (record.encrypted() || !record.supported()) {
      return refuse(error, {"zip 里有加密或不支持的压缩方式",
                            "the zip has an encrypted entry or an unsupported compression method"});
    }
    if (const ZipError* problem = kind_problem(record)) return refuse(error, *problem);
    std::string name = zip_entry_name(record, gbk);
    bool is_folder = false;
    ZipError reason;
    if (!make_zip_name_safe(&name, &is_folder, limits, &reason)) {
      return refuse(
          error, {"zip 里的路径不安全：" + reason.zh, "an unsafe path in the zip: " + reason.en});
    }
    if (is_folder != record.is_folder()) return refuse(error, kDamaged);
    // Folders take part with their slash removed, so a file "a" and a folder "A/" clash as well.
    if (!names.insert(folded_zip_name(name)).second) {
      return refuse(error,
                    {"zip 里有只差大小写的重名文件", "the zip has names that differ only by case"});
    }
    if (is_folder) continue;
    if (!zip.headers_match(record)) {
      return refuse(error, {"zip 文件损坏（文件头对不上）",
                            "the zip file is damaged (headers do not match)"});
    }
    // Junk has passed the same checks as other files and is only kept off the list.
    if (is_junk(name)) {
      ++junk_count;
    } else {
      files.push_back({number, std::move(name), record.size});
    }
  }
  return true;
}

bool SafeZip::extract(const ZipEntry& entry, const std::string& folder, const std::string& prefix,
                      ZipError* error) {
  Impl& impl = *impl_;
  if (impl.fd < 0) return refuse(error, {"zip 没有打开", "the zip is not open"});
  if (!entry.name.starts_with(prefix) || entry.name.size() == prefix.size()) {
    return refuse(error, {"内部错误：路径前缀不对", "internal error: wrong path prefix"});
  }
  const auto& records = impl.zip.records();
  // The entry comes from the caller, so it must fit the record at its index before that record is
  // used.
  if (entry.index >= records.size() || records[entry.index].is_folder() ||
      records[entry.index].size != entry.size) {
    return refuse(error, kDamaged);
  }
  const ZipRecord& record = records[entry.index];
  // The quotient is rounded down. With a limit of 200, 1 MiB packed into 5216 bytes gives 201 and
  // is refused, into 5217 bytes gives 200 and passes.
  if (record.size >= kRatioCounts &&
      (record.packed_size == 0 || record.size / record.packed_size > impl.limits.max_ratio)) {
    return refuse(
        error, {"zip 里的文件压缩比异常", "an entry of the zip has an unusual compression ratio"});
  }
  // Subtracts because a sum of two sizes could wrap; the first test keeps the difference from
  // going below zero.
  if (record.size > impl.limits.max_total_size ||
      impl.extracted_total > impl.limits.max_total_size - record.size) {
    return refuse(error, kTooLarge);
  }

  const std::string path = entry.name.substr(prefix.size());
  // "sub/a" splits into the folder "sub/" and the name "a". Without a slash name_start is 0 and
  // the folder part is empty.
  const size_t name_start = path.rfind('/') + 1;
  const std::string name = path.substr(name_start);
  const int root = kolva::platform::open_folder(folder);
  const int parent =
      root < 0 ? -1 : kolva::platform::open_folder_beneath(root, path.substr(0, name_start), true);
  if (root >= 0) ::close(root);
  if (parent < 0) return refuse(error, {"无法创建文件夹", "cannot create a folder"});
  // The name is looked up in the parent opened above, and O_EXCL makes the call fail if something
  // there has it already.
  const int out =
      ::openat(parent, name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (out < 0) {
    ::close(parent);
    return refuse(error, {"无法写入文件（可能重名）", "cannot write a file (a name used twice?)"});
  }
  int failure = impl.write(record, out);
  // Some file systems report a failed write only on close. An earlier failure keeps its own code.
  if (::close(out) != 0 && failure == 0) failure = errno;
  if (failure != 0) ::unlinkat(parent, name.c_str(), 0);
  ::close(parent);
  if (failure != 0) return refuse(error, extract_failure_message(failure < 0 ? 0 : failure));
  impl.extracted_total += record.size;
  return true;
}

int SafeZip::Impl::write(const ZipRecord& record, int out) const {
  int failure = 0;
  // A failed write leaves its errno in failure, which tells it from damaged data once the reader
  // has given up.
  const bool whole = zip.extract(record, [&](const char* bytes, size_t size) {
    if (stop && stop()) return false;
    failure = write_all(out, bytes, size);
    return failure == 0;
  });
  if (!whole) return failure != 0 ? failure : -1;
  // The file was created with 0600. An execute bit for anyone gives the owner 0700; no other
  // recorded bit is taken over.
  const bool is_program = record.from_unix() && (record.unix_mode() & 0111) != 0;
  return keep_execute_bits && is_program && ::fchmod(out, 0700) != 0 ? errno : 0;
}

bool extract_zip_safely(const std::string& path, const std::string& folder, const ZipLimits& limits,
                        ZipError* error) {
  if (!is_empty_folder(folder)) {
    return refuse(error, {"目标文件夹必须是已存在的空文件夹",
                          "the destination must be an existing empty folder"});
  }
  SafeZip zip;
  if (!zip.open(path, limits, error)) return false;
  // Adds up the declared sizes first, so that a zip that is too large leaves the folder empty.
  // total stays within the limit, so the subtraction can't wrap.
  uint64_t total = 0;
  for (const ZipEntry& entry : zip.files()) {
    if (entry.size > limits.max_total_size - total) return refuse(error, kTooLarge);
    total += entry.size;
  }
  for (const ZipEntry& entry : zip.files()) {
    if (!zip.extract(entry, folder, "", error)) return false;
  }
  return true;
}

ZipError extract_failure_message(int error) {
  if (error == 0) {
    return {"解压失败（文件损坏或大小不符）", "extraction failed (a damaged file or a wrong size)"};
  }
  if (error == ENOSPC || error == EDQUOT) {
    return {"磁盘空间不足，解压没有完成；腾出空间后再试",
            "not enough disk space to extract the files; free some space and try again"};
  }
  const std::string number = std::to_string(error);
  return {"写入文件失败（" + number + "），解压没有完成",
          "writing a file failed (error " + number + "), extraction stopped"};
}

}  // namespace mivora
