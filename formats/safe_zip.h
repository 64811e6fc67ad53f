#pragma once

// Opens zip files that came from outside (plugins, schemes, skins) and refuses any that
// could surprise: names that lead out of their folder or that other systems read
// differently, links, too many or too large files, damaged headers. Extracts only into
// the folder it is given, over no file and through no link.
//
// One thread at a time. Texts are for the user, in Chinese and in English.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace mivora {

struct ZipLimits {
  uint64_t max_entries = 200;
  uint64_t max_total_size = 64 << 20;    // when extracted
  uint64_t max_archive_size = 64 << 20;  // 0: none
  uint32_t max_ratio = 200;              // of files of 1 MiB and more
  uint64_t max_depth = 8;                // folders and the file itself
  uint64_t max_name_length = 200;        // of a whole path, in UTF-16 units
};

struct ZipEntry {
  uint32_t index = 0;
  std::string name;  // UTF-8, with "/"
  uint64_t size = 0;
};

struct ZipError {
  std::string zh;
  std::string en;
};

class SafeZip {
 public:
  SafeZip();
  ~SafeZip();
  SafeZip(const SafeZip&) = delete;
  SafeZip& operator=(const SafeZip&) = delete;

  // `error` may be null in all functions.
  bool open(const std::string& path, const ZipLimits& limits, ZipError* error);

  // Without folders, and without what some systems add by themselves.
  const std::vector<ZipEntry>& files() const;
  uint64_t junk_entries() const;

  // Asked while extracting; true ends it.
  void set_stop(std::function<bool()> stop);
  void drop_execute_bits();  // else programs packed on such a system stay programs

  // Writes the entry below `folder`, at its name without `prefix`. Leaves nothing of a
  // file that failed.
  bool extract(const ZipEntry& entry, const std::string& folder, const std::string& prefix,
               ZipError* error);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

// All of it, into an empty folder.
bool extract_zip_safely(const std::string& path, const std::string& folder, const ZipLimits& limits,
                        ZipError* error);

// For a file that could not be written; 0 for one that could not be read.
ZipError extract_failure_message(int error);

}  // namespace mivora
