#include "formats/zip.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace mivora {
namespace {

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

  file[file.find("hello")] = 'j';
  EXPECT_EQ(contents(zip, zip.records()[0]), "damaged");
  file[file.find("a.txt")] = 'b';
  EXPECT_FALSE(zip.headers_match(zip.records()[0]));
  EXPECT_FALSE(zip.open(std::string_view(file).substr(0, file.size() - 1)));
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
  record.method = 8;
  record.size = text.size();
  record.crc =
      static_cast<uint32_t>(::crc32_z(0, reinterpret_cast<const Bytef*>(text.data()), text.size()));
  EXPECT_EQ(contents(zip, record), text);
  record.packed_size -= 1;
  EXPECT_EQ(contents(zip, record), "damaged");
  record.packed_size += 1;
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
