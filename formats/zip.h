#pragma once

// Zip files: what they say of themselves, without trusting it. Nothing here decides
// whether an entry is welcome; formats/safe_zip.h does, for archives from outside.
//
// Reads up to 65,535 entries, stored or deflated, of any size.

#include <cstdint>
#include <ctime>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

inline constexpr uint16_t kZipUtf8Name = 0x800;    // flags
inline constexpr uint16_t kZipSizesFollow = 0x8;   // flags
inline constexpr uint32_t kZipDosFolder = 0x10;    // attributes
inline constexpr uint32_t kZipDosReparse = 0x400;  // attributes

// One entry as the central directory has it.
struct ZipRecord {
  std::string name;  // bytes, in whatever encoding
  std::string extra;
  uint8_t host = 0;  // the system that packed it
  uint16_t flags = 0;
  uint16_t method = 0;
  uint32_t crc = 0;
  uint64_t packed_size = 0;
  uint64_t size = 0;
  uint32_t attributes = 0;
  uint64_t header_offset = 0;

  bool encrypted() const { return (flags & 0x2041) != 0; }
  bool supported() const { return (method == 0 || method == 8) && (flags & 0x20) == 0; }
  // By its name or by its attribute.
  bool is_folder() const;
  uint32_t unix_mode() const { return attributes >> 16; }
  bool from_unix() const { return host == 3 || host == 19; }
};

class ZipReader {
 public:
  // Reads bytes at an offset; fewer than asked for at the end or on an error.
  using ReadAt = std::function<size_t(uint64_t offset, void* out, size_t size)>;
  // False ends the inflating.
  using Sink = std::function<bool(const char* bytes, size_t size)>;

  // False when it is no zip file.
  bool open(ReadAt read, uint64_t size);
  // The bytes outlive the reader.
  bool open(std::string_view bytes);

  uint64_t entry_count() const { return records_.size(); }
  const std::vector<ZipRecord>& records() const { return records_; }

  // Whether the entry's own header says the same as the directory.
  bool headers_match(const ZipRecord& record) const;
  // True when the data was whole: its size and its checksum.
  bool extract(const ZipRecord& record, const Sink& sink) const;

 private:
  bool read_exactly(uint64_t offset, void* out, size_t size) const;
  bool read_zip64_directory(uint64_t end);
  bool read_directory(uint64_t offset, uint64_t size, size_t count);
  uint64_t data_offset(const ZipRecord& record) const;  // 0: outside the file

  ReadAt read_;
  uint64_t size_ = 0;
  std::vector<ZipRecord> records_;
};

// Packs files in memory: up to 65,534 of them, and 2 GiB.
class ZipWriter {
 public:
  // Bare files without compression, the same bytes each time.
  ZipWriter() = default;
  // For people to unpack: deflated where that helps, with the local time of their last
  // change, and readable for everybody.
  explicit ZipWriter(const std::tm& modified);

  void add(const std::string& name, std::string_view data);  // names in UTF-8
  std::string finish();

 private:
  std::string file_;
  std::string directory_;
  uint16_t count_ = 0;
  bool for_people_ = false;
  uint32_t modified_ = 0x0021 << 16;  // date and time as DOS has them: 1980-01-01
};

}  // namespace mivora
