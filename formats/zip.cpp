/*
 * Reads and writes zip archives held in memory or behind a read callback. Opening searches the
 * last bytes for the end record, follows it to the central directory and keeps one record for each
 * entry. Extraction needs that earlier open: it goes from a record to the entry's local header,
 * finds the data behind it, and streams the data in pieces of up to 64 KiB through the checksum to
 * the caller's sink. Writing grows the entries and their directory side by side in two strings,
 * which are joined at the end.
 */
#include "formats/zip.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/little_endian.h"

namespace mivora {

using kolva::platform::append_little;
using kolva::platform::load_little;

namespace {

constexpr uint32_t kLocalHeader = 0x04034b50;
constexpr uint32_t kDirectoryEntry = 0x02014b50;
constexpr uint32_t kDirectoryEnd = 0x06054b50;
constexpr uint32_t kZip64Locator = 0x07064b50;
constexpr uint32_t kZip64DirectoryEnd = 0x06064b50;
constexpr size_t kLocalHeaderSize = 30;
constexpr size_t kDirectoryEntrySize = 46;
constexpr size_t kDirectoryEndSize = 22;
constexpr size_t kZip64LocatorSize = 20;
constexpr size_t kZip64DirectoryEndSize = 56;
constexpr uint64_t kMostEntries = 65535;
constexpr uint16_t kMadeByUnix = 0x031E;
constexpr uint16_t kReadableFile = 0100644;  // as Unix has it
constexpr size_t kWorthDeflating = 65;       // bytes
constexpr size_t kLongestComment = 65535;
// The directory is read into memory in one go, so this bounds what a size claimed by the file can
// make us allocate: 33,554,432 bytes.
constexpr uint64_t kLargestDirectory = 32 << 20;
// As a 32-bit size or offset, this says that the real value is in a 64-bit field elsewhere.
constexpr uint32_t kInZip64Field = 0xFFFFFFFF;

// Sizes that didn't fit into the entry stand in a field of their own.
void read_zip64_field(ZipRecord* record) {
  std::string_view extra = record->extra;
  while (extra.size() >= 4) {
    const uint16_t id = load_little<uint16_t>(extra.data());
    const uint16_t size = load_little<uint16_t>(extra.data() + 2);
    extra.remove_prefix(4);
    // A block that claims more than is left ends the walk, and the record keeps its 32-bit values.
    if (size > extra.size()) return;
    std::string_view field = extra.substr(0, size);
    extra.remove_prefix(size);
    if (id != 1) continue;
    // The field holds only the values that were marked, in this order. When just the header offset
    // is marked, the first eight bytes are that offset, so a value without the mark must not use
    // up bytes.
    for (uint64_t* value : {&record->size, &record->packed_size, &record->header_offset}) {
      if (*value != kInZip64Field || field.size() < 8) continue;
      *value = load_little<uint64_t>(field.data());
      field.remove_prefix(8);
    }
    return;
  }
}

// Inflates from pieces that `read` gives, each at most as large as asked for.
bool inflate_all(const std::function<size_t(char* out, size_t size)>& read, uint64_t packed_size,
                 const ZipReader::Sink& sink) {
  z_stream stream{};
  // Negative window bits mean raw deflate data: zip entries have no zlib header or trailer.
  if (::inflateInit2(&stream, -MAX_WBITS) != Z_OK) return false;
  std::array<char, 65536> in;
  std::array<char, 65536> out;
  int state = Z_OK;
  bool welcome = true;
  while (welcome && state == Z_OK) {
    // New input is read only when zlib has used up the last piece. `packed_size` counts what is
    // still unread, so reading never goes past the entry.
    if (stream.avail_in == 0 && packed_size > 0) {
      const size_t wanted = std::min<uint64_t>(in.size(), packed_size);
      // After a short read `state` is still Z_OK, which the last line of this function turns into
      // a failure.
      if (read(in.data(), wanted) != wanted) break;
      packed_size -= wanted;
      stream.next_in = reinterpret_cast<Bytef*>(in.data());
      stream.avail_in = static_cast<uInt>(wanted);
    }
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = static_cast<uInt>(out.size());
    // With all input read there may still be text to come; without any it is an error.
    state = ::inflate(&stream, Z_NO_FLUSH);
    // When zlib has neither input nor pending output it answers Z_BUF_ERROR. That ends the loop,
    // so data that stops too early fails instead of looping forever.
    if (state == Z_OK || state == Z_STREAM_END) {
      welcome = sink(out.data(), out.size() - stream.avail_out);
    }
  }
  ::inflateEnd(&stream);
  // Both are needed: the sink may refuse the very piece with which the stream ends.
  return welcome && state == Z_STREAM_END;
}

// Takes the checksum so far, 0 at the start, so that pieces in sequence give the same result as
// the whole.
uint32_t checksum(uint32_t crc, const char* bytes, size_t size) {
  return static_cast<uint32_t>(::crc32_z(crc, reinterpret_cast<const Bytef*>(bytes), size));
}

// Empty when that would not be smaller.
std::string deflate_all(std::string_view data) {
  if (data.size() < kWorthDeflating) return {};
  // One byte less than the input: deflate can only finish in here if it saves something. 65 bytes
  // of input must fit into 64.
  std::string packed(data.size() - 1, '\0');
  z_stream stream{};
  if (::deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 8,
                     Z_DEFAULT_STRATEGY) != Z_OK) {
    return {};
  }
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream.avail_in = static_cast<uInt>(data.size());
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = static_cast<uInt>(packed.size());
  // All input and all room are given in this one call, so any answer but Z_STREAM_END means that
  // the result did not fit.
  const bool whole = ::deflate(&stream, Z_FINISH) == Z_STREAM_END;
  packed.resize(whole ? stream.total_out : 0);
  ::deflateEnd(&stream);
  return packed;
}

}  // namespace

bool ZipRecord::is_folder() const {
  return name.ends_with('/') || (attributes & kZipDosFolder) != 0;
}

bool ZipReader::open(std::string_view bytes) {
  return open(
      [bytes](uint64_t offset, void* out, size_t size) {
        // `substr` throws for an offset behind the end. For one inside it cuts the piece at the
        // end, and the short count tells the caller.
        if (offset >= bytes.size()) return size_t{0};
        const std::string_view piece = bytes.substr(offset, size);
        std::memcpy(out, piece.data(), piece.size());
        return piece.size();
      },
      bytes.size());
}

bool ZipReader::open(ReadAt read, uint64_t size) {
  read_ = std::move(read);
  size_ = size;
  records_.clear();
  // The subtractions below rely on at least one end record fitting into the file.
  if (size < kDirectoryEndSize) return false;
  // The end of the directory is the last thing in the file but a comment.
  std::string tail(std::min<uint64_t>(size, kDirectoryEndSize + kLongestComment), '\0');
  if (!read_exactly(size - tail.size(), tail.data(), tail.size())) return false;
  // Searches backwards, so the end record nearest to the end of the file wins. The decrement in
  // the condition lets the body see offset 0 too: a tail of 22 bytes starts with 1 and tests 0.
  for (size_t at = tail.size() - kDirectoryEndSize + 1; at-- > 0;) {
    const char* end = tail.data() + at;
    // The signature may also occur by chance within a comment or packed data. It counts only if
    // the comment length behind it reaches exactly to the end of the file.
    if (load_little<uint32_t>(end) != kDirectoryEnd ||
        at + kDirectoryEndSize + load_little<uint16_t>(end + 20) != tail.size()) {
      continue;
    }
    const uint16_t count = load_little<uint16_t>(end + 10);
    const bool one_disk =
        load_little<uint16_t>(end + 4) == 0 && load_little<uint16_t>(end + 8) == count;
    const uint32_t directory_size = load_little<uint32_t>(end + 12);
    const uint32_t offset = load_little<uint32_t>(end + 16);
    // One value at its maximum is enough to send us to the 64-bit record, which then supplies all
    // three.
    if (count == 0xFFFF || directory_size == kInZip64Field || offset == kInZip64Field) {
      return one_disk && read_zip64_directory(size - tail.size() + at);
    }
    return one_disk && read_directory(offset, directory_size, count);
  }
  return false;
}

// Where the directory of a large file is stands in a record of its own, to which the
// bytes before the end lead.
bool ZipReader::read_zip64_directory(uint64_t end) {
  std::array<char, kZip64LocatorSize> locator;
  std::array<char, kZip64DirectoryEndSize> record;
  // The locator stands directly before the end record and holds, from byte 8, the offset of the
  // 64-bit record.
  if (end < locator.size() || !read_exactly(end - locator.size(), locator.data(), locator.size()) ||
      load_little<uint32_t>(locator.data()) != kZip64Locator ||
      !read_exactly(load_little<uint64_t>(locator.data() + 8), record.data(), record.size()) ||
      load_little<uint32_t>(record.data()) != kZip64DirectoryEnd) {
    return false;
  }
  const uint64_t count = load_little<uint64_t>(record.data() + 32);
  // The count is checked while it still has 64 bits, before it becomes a `size_t`.
  return count <= kMostEntries && read_directory(load_little<uint64_t>(record.data() + 48),
                                                 load_little<uint64_t>(record.data() + 40), count);
}

bool ZipReader::read_exactly(uint64_t offset, void* out, size_t size) const {
  return read_(offset, out, size) == size;
}

bool ZipReader::read_directory(uint64_t offset, uint64_t size, size_t count) {
  // The offset is compared first, so that `size_ - offset` can't wrap around.
  if (size > kLargestDirectory || offset > size_ || size > size_ - offset) return false;
  std::string directory(size, '\0');
  if (!read_exactly(offset, directory.data(), directory.size())) return false;
  std::string_view rest = directory;
  for (size_t i = 0; i < count; ++i) {
    if (rest.size() < kDirectoryEntrySize ||
        load_little<uint32_t>(rest.data()) != kDirectoryEntry) {
      return false;
    }
    const char* entry = rest.data();
    const size_t name = load_little<uint16_t>(entry + 28);
    const size_t extra = load_little<uint16_t>(entry + 30);
    const size_t comment = load_little<uint16_t>(entry + 32);
    // Three 16-bit lengths add up to 196,605 at most, so the sum can't overflow.
    if (rest.size() - kDirectoryEntrySize < name + extra + comment) return false;
    ZipRecord& record = records_.emplace_back();
    record.host = static_cast<uint8_t>(entry[5]);
    record.flags = load_little<uint16_t>(entry + 8);
    record.method = load_little<uint16_t>(entry + 10);
    record.crc = load_little<uint32_t>(entry + 16);
    record.packed_size = load_little<uint32_t>(entry + 20);
    record.size = load_little<uint32_t>(entry + 24);
    record.attributes = load_little<uint32_t>(entry + 38);
    record.header_offset = load_little<uint32_t>(entry + 42);
    record.name = rest.substr(kDirectoryEntrySize, name);
    record.extra = rest.substr(kDirectoryEntrySize + name, extra);
    // Must come after the 32-bit values and `extra` are set, since it looks for the mark in the
    // former and replaces them from the latter.
    read_zip64_field(&record);
    rest.remove_prefix(kDirectoryEntrySize + name + extra + comment);
  }
  return true;
}

// The lengths of name and extra field come from the local header, because its extra field may
// differ from the directory's. 0 can stand for failure: real data begins at byte 30 or later.
uint64_t ZipReader::data_offset(const ZipRecord& record) const {
  std::array<char, kLocalHeaderSize> header;
  if (size_ < header.size() || record.header_offset > size_ - header.size() ||
      !read_exactly(record.header_offset, header.data(), header.size()) ||
      load_little<uint32_t>(header.data()) != kLocalHeader) {
    return 0;
  }
  const uint64_t start = record.header_offset + header.size() +
                         load_little<uint16_t>(header.data() + 26) +
                         load_little<uint16_t>(header.data() + 28);
  // The whole packed data must lie inside the file, not just its start.
  return start <= size_ && record.packed_size <= size_ - start ? start : 0;
}

bool ZipReader::headers_match(const ZipRecord& record) const {
  std::array<char, kLocalHeaderSize> header;
  if (data_offset(record) == 0 ||
      !read_exactly(record.header_offset, header.data(), header.size()) ||
      load_little<uint16_t>(header.data() + 8) != record.method ||
      load_little<uint16_t>(header.data() + 26) != record.name.size()) {
    return false;
  }
  std::string name(record.name.size(), '\0');
  if (!read_exactly(record.header_offset + header.size(), name.data(), name.size()) ||
      name != record.name) {
    return false;
  }
  // With this flag the checksum and sizes are written behind the data, so the local header has
  // nothing to compare them with.
  if ((load_little<uint16_t>(header.data() + 6) & kZipSizesFollow) != 0) return true;
  const uint32_t packed_size = load_little<uint32_t>(header.data() + 18);
  const uint32_t size = load_little<uint32_t>(header.data() + 22);
  return load_little<uint32_t>(header.data() + 14) == record.crc &&
         ((packed_size == record.packed_size && size == record.size) ||
          packed_size == kInZip64Field || size == kInZip64Field);
}

// The sink receives pieces before the checksum is known, so a caller must discard what it got when
// the answer is false.
bool ZipReader::extract(const ZipRecord& record, const Sink& sink) const {
  uint64_t offset = data_offset(record);
  if (offset == 0 || !record.supported() || record.encrypted()) return false;
  uint32_t crc = 0;
  uint64_t total = 0;
  const Sink counted = [&](const char* bytes, size_t size) {
    crc = checksum(crc, bytes, size);
    total += size;
    // Stops at the first piece that exceeds the size in the directory and doesn't pass it on. A
    // small entry therefore can't inflate without limit.
    return total <= record.size && (size == 0 || sink(bytes, size));
  };
  // Moves `offset` along, so that successive calls read the packed data in sequence.
  const auto read = [&](char* out, size_t size) {
    const size_t got = read_(offset, out, size);
    offset += got;
    return got;
  };
  bool whole = true;
  if (record.method == 8) {
    whole = inflate_all(read, record.packed_size, counted);
  } else {
    std::array<char, 65536> piece;
    // An empty stored entry skips the loop and passes below with a total and a checksum of 0.
    for (uint64_t left = record.packed_size; whole && left > 0;) {
      const size_t wanted = std::min<uint64_t>(piece.size(), left);
      whole = read(piece.data(), wanted) == wanted && counted(piece.data(), wanted);
      left -= wanted;
    }
  }
  return whole && total == record.size && crc == record.crc;
}

ZipWriter::ZipWriter(const std::tm& modified) : for_people_(true) {
  // `tm_year` counts from 1900 and DOS from 1980, in seven bits. The values 126, 11 and 23 for
  // year, month and day give 46 << 9 | 12 << 5 | 23 = 0x5D97.
  const int year = std::clamp(modified.tm_year - 80, 0, 127);
  const int date = year << 9 | (modified.tm_mon + 1) << 5 | modified.tm_mday;
  // Seconds are kept in steps of two: 13:05:09 gives 13 << 11 | 5 << 5 | 4 = 0x68A4, which unpacks
  // as 13:05:08.
  const int time = modified.tm_hour << 11 | modified.tm_min << 5 | modified.tm_sec / 2;
  modified_ = static_cast<uint32_t>(date) << 16 | static_cast<uint32_t>(time);
}

void ZipWriter::add(const std::string& name, std::string_view data) {
  // Taken before anything is appended, as the directory must point to the start of the local
  // header.
  const auto offset = static_cast<uint32_t>(file_.size());
  const std::string deflated = for_people_ ? deflate_all(data) : "";
  const std::string_view packed = deflated.empty() ? data : deflated;
  const bool ascii = std::all_of(name.begin(), name.end(),
                                 [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  // What both headers have in common.
  std::string facts;
  // These fields take 26 bytes. With the signature they make the 30 of a local header; with 20
  // more of its own, the directory entry has its 46.
  append_little<uint16_t>(facts, 20);
  append_little<uint16_t>(facts, ascii && !for_people_ ? 0 : kZipUtf8Name);
  append_little<uint16_t>(facts, deflated.empty() ? 0 : 8);
  append_little<uint32_t>(facts, modified_);
  append_little<uint32_t>(facts, checksum(0, data.data(), data.size()));
  append_little<uint32_t>(facts, static_cast<uint32_t>(packed.size()));
  append_little<uint32_t>(facts, static_cast<uint32_t>(data.size()));
  append_little<uint16_t>(facts, static_cast<uint16_t>(name.size()));
  append_little<uint16_t>(facts, 0);  // nothing extra

  append_little<uint32_t>(file_, kLocalHeader);
  file_ += facts + name;
  file_ += packed;

  append_little<uint32_t>(directory_, kDirectoryEntry);
  append_little<uint16_t>(directory_, for_people_ ? kMadeByUnix : 20);
  directory_ += facts;
  directory_.append(6, '\0');  // no comment, first disk, nothing about the content
  // The upper half holds the Unix mode, where `unix_mode()` looks for it.
  append_little<uint32_t>(directory_, for_people_ ? uint32_t{kReadableFile} << 16 : 0);
  append_little<uint32_t>(directory_, offset);
  directory_ += name;
  ++count_;
}

std::string ZipWriter::finish() {
  // Both values are taken before the directory is appended, so the offset is where it will start.
  const auto offset = static_cast<uint32_t>(file_.size());
  const auto size = static_cast<uint32_t>(directory_.size());
  file_ += directory_;
  append_little<uint32_t>(file_, kDirectoryEnd);
  append_little<uint32_t>(file_, 0);  // one disk
  append_little<uint16_t>(file_, count_);
  append_little<uint16_t>(file_, count_);
  append_little<uint32_t>(file_, size);
  append_little<uint32_t>(file_, offset);
  append_little<uint16_t>(file_, 0);  // no comment
  // Gives the buffer away, so the writer is used up after this call.
  return std::move(file_);
}

}  // namespace mivora
