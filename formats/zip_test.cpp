/*
 * Packs files with the writer, reads them back with the reader, and compares contents, methods and
 * headers. The reader only views the packed string, so a test can change bytes in it after opening
 * and see what the reader notices. Deflated entries are also made with zlib directly, so that
 * inflating is tested on data that `deflate_all` did not produce.
 */
#include "formats/zip.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace mivora {
namespace {

// Failure becomes a text of its own, so one comparison covers both the answer and the data.
std::string contents(const ZipReader& zip, const ZipRecord& record) {
  std::string data;
  return zip.extract(record,
                     [&](const char* bytes, size_t size) {
                       data.append(bytes, size);
                       return true;
                     })
             ? data
             : "damaged";
}

TEST(Zip, ReadsWhatItHasPacked) {
  const std::string large(200'000, 'x');
  ZipWriter writer;
  writer.add("a.txt", "hello");
  writer.add("词/b", large);
  writer.add("empty", "");
  std::string file = writer.finish();
  ZipReader zip;
  ASSERT_TRUE(zip.open(file));
  ASSERT_EQ(zip.entry_count(), 3u);
  EXPECT_EQ(zip.records()[1].name, "词/b");
  EXPECT_EQ(contents(zip, zip.records()[0]), "hello");
  EXPECT_EQ(contents(zip, zip.records()[1]), large);
  EXPECT_EQ(contents(zip, zip.records()[2]), "");
  for (const ZipRecord& record : zip.records()) EXPECT_TRUE(zip.headers_match(record));

  // The first "hello" is the stored data. The record from `open` still has the old checksum.
  file[file.find("hello")] = 'j';
  EXPECT_EQ(contents(zip, zip.records()[0]), "damaged");
  // The first "a.txt" is in the local header, so now it differs from the name in the directory.
  file[file.find("a.txt")] = 'b';
  EXPECT_FALSE(zip.headers_match(zip.records()[0]));
  // Without its last byte the end record is incomplete, and no other one reaches the end of the
  // file.
  EXPECT_FALSE(zip.open(std::string_view(file).substr(0, file.size() - 1)));
}

TEST(Zip, PacksForPeople) {
  std::tm time{};
  time.tm_year = 126;
  time.tm_mon = 11;
  time.tm_mday = 23;
  time.tm_hour = 13;
  time.tm_min = 5;
  time.tm_sec = 9;
  ZipWriter small(time);
  small.add("a.txt", "hi");
  const std::string bytes = small.finish();
  // 37 bytes for the local header, name and data, 51 for the directory entry and 22 for the end.
  EXPECT_EQ(bytes.size(), 110u);
  EXPECT_TRUE(bytes.starts_with(std::string_view(
      "\x50\x4b\x03\x04\x14\x00\x00\x08\x00\x00\xa4\x68\x97\x5d\xac\x2a\x93\xd8", 18)));

  // 64 bytes are just too few to be deflated, 65 just enough.
  const std::string texts[] = {std::string(64, 'x'), std::string(65, 'x'), std::string(9000, 'y')};
  ZipWriter writer(time);
  for (const std::string& text : texts) writer.add("词", text);
  const std::string file = writer.finish();
  EXPECT_LT(file.size(), 1000u);
  ZipReader zip;
  ASSERT_TRUE(zip.open(file));
  for (size_t i = 0; i < std::size(texts); ++i) {
    EXPECT_EQ(contents(zip, zip.records()[i]), texts[i]);
    EXPECT_EQ(zip.records()[i].method, i == 0 ? 0 : 8);
    EXPECT_EQ(zip.records()[i].unix_mode(), 0100644u);
  }
}

// As other programs pack: the same entry with its data deflated.
void expect_inflated(const std::string& text) {
  std::string packed(1000, '\0');
  z_stream stream{};
  ASSERT_EQ(::deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY), Z_OK);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
  stream.avail_in = static_cast<uInt>(text.size());
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = static_cast<uInt>(packed.size());
  ASSERT_EQ(::deflate(&stream, Z_FINISH), Z_STREAM_END);
  packed.resize(stream.total_out);
  ::deflateEnd(&stream);

  ZipWriter writer;
  writer.add("y", packed);
  const std::string file = writer.finish();
  ZipReader zip;
  ASSERT_TRUE(zip.open(file));
  ZipRecord record = zip.records()[0];
  // The writer stored the deflated bytes as they are. With the method, size and checksum of the
  // text, the record describes them as a deflated entry.
  record.method = 8;
  record.size = text.size();
  record.crc =
      static_cast<uint32_t>(::crc32_z(0, reinterpret_cast<const Bytef*>(text.data()), text.size()));
  EXPECT_EQ(contents(zip, record), text);
  // Without its last byte the stream never reaches its end.
  record.packed_size -= 1;
  EXPECT_EQ(contents(zip, record), "damaged");
  record.packed_size += 1;
  // Now the text is one byte longer than the record allows.
  record.size -= 1;
  EXPECT_EQ(contents(zip, record), "damaged");
}

TEST(Zip, InflatesWhatOthersHavePacked) {
  expect_inflated(std::string(100'000, 'y'));
  // The last piece is still to come when all input is read.
  for (size_t more = 0; more < 300; more += 7) expect_inflated(std::string(131'072 + more, 'y'));
}

}  // namespace
}  // namespace mivora
