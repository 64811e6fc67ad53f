/*
 * Fills an ImageHeader by small reads at offsets of an open SkinFile. read_image_header tells the
 * format by the first bytes; read_jpeg then walks the segments up to the frame, while a PNG has
 * its sides at fixed places and png_orientation searches the chunks before the pixels. Both paths
 * hand an EXIF block to exif_orientation, which answers 1 for whatever it cannot use, so a bad
 * orientation does not by itself refuse a picture.
 */
#include "engine/skins/skin_image_header.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <vector>

#include "engine/skins/big_endian.h"
#include "engine/skins/skin_file.h"

namespace mivora {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view png_signature = "\x89PNG\r\n\x1A\n";
// Limits the memory for an eXIf chunk of a PNG, whose 32-bit length could ask for far more. A JPEG
// segment needs no such limit, as its length has 16 bits.
constexpr uint32_t largest_exif = 65536;
constexpr int most_chunks = 256;  // before the pixels, in search of the orientation
// Bounds the walk through a file of tiny segments, each of which costs several reads.
constexpr int most_segments = 4095;
constexpr int most_fill_bytes = 63;

int orientation_in_segment(const SkinFile& file, uint64_t data, uint32_t size) {
  // The sv suffix keeps both zero bytes, so the mark has 6 bytes; made from a plain pointer it
  // would end after "Exif".
  constexpr auto mark = "Exif\0\0"sv;
  std::vector<uint8_t> block(size);
  if (size <= mark.size() || !file.read_at(data, block.data(), size)) return 1;
  if (std::memcmp(block.data(), mark.data(), mark.size()) != 0) return 1;
  return exif_orientation(block.data() + mark.size(), size - mark.size());
}

HeaderProblem read_jpeg_frame(const SkinFile& file, uint64_t data, uint32_t size,
                              ImageHeader* header) {
  std::array<uint8_t, 6> frame;  // precision, height, width, components
  if (size < frame.size() || !file.read_at(data, frame.data(), frame.size())) {
    return HeaderProblem::broken;
  }
  if (frame[0] != 8) return HeaderProblem::jpeg_coding;
  header->height = static_cast<int32_t>(big_16(&frame[1]));
  header->width = static_cast<int32_t>(big_16(&frame[3]));
  if (frame[5] != 3) return HeaderProblem::jpeg_channels;
  return header->width > 0 && header->height > 0 ? HeaderProblem::none : HeaderProblem::broken;
}

HeaderProblem read_jpeg(const SkinFile& file, ImageHeader* header) {
  bool has_orientation = false;
  uint64_t at = 2;
  for (int segment = 0; segment < most_segments; segment++) {
    uint8_t byte = 0;
    if (!file.read_at(at++, &byte, 1) || byte != 0xFF) return HeaderProblem::broken;
    // Fill bytes of FF may stand before a marker. The first round reads the marker itself if there
    // are none, so 63 fill bytes and the marker take the 64 rounds allowed.
    for (int fill = 0; byte == 0xFF; fill++) {
      if (fill > most_fill_bytes || !file.read_at(at++, &byte, 1)) return HeaderProblem::broken;
    }
    const uint8_t marker = byte;
    if (marker == 0x01 || (marker >= 0xD0 && marker <= 0xD7)) continue;  // stands alone
    // A second start, the end or a scan before any frame leaves the size unknown.
    if (marker == 0 || (marker >= 0xD8 && marker <= 0xDA)) return HeaderProblem::broken;

    std::array<uint8_t, 2> length_bytes;
    if (!file.read_at(at, length_bytes.data(), 2)) return HeaderProblem::broken;
    const uint32_t length = big_16(length_bytes.data());
    if (length < 2) return HeaderProblem::broken;
    const bool is_frame =
        marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
    // Above C2 come the lossless, differential and arithmetic-coded frames.
    if (is_frame && marker > 0xC2) return HeaderProblem::jpeg_coding;
    if (is_frame) return read_jpeg_frame(file, at + 2, length - 2, header);
    // APP1 also carries other data, such as XMP, so the search goes on in later segments while the
    // orientation is still 1.
    if (marker == 0xE1 && !has_orientation) {
      header->orientation = orientation_in_segment(file, at + 2, length - 2);
      has_orientation = header->orientation != 1;
    }
    at += length;
  }
  return HeaderProblem::broken;
}

// An orientation behind the pixels does not count.
int png_orientation(const SkinFile& file, uint64_t at) {
  for (int chunk = 0; chunk < most_chunks; chunk++) {
    std::array<uint8_t, 8> head;
    if (!file.read_at(at, head.data(), head.size())) return 1;
    const uint32_t length = big_32(head.data());
    const std::string_view type(reinterpret_cast<const char*>(&head[4]), 4);
    at += head.size();
    if (type == "IDAT" || type == "IEND" || length > file.size() - at) return 1;
    if (type == "eXIf" && length >= 8 && length <= largest_exif) {
      std::vector<uint8_t> block(length);
      return file.read_at(at, block.data(), length) ? exif_orientation(block.data(), length) : 1;
    }
    at += uint64_t{length} + 4;  // the checksum
    if (at > file.size()) return 1;
  }
  return 1;
}

}  // namespace

HeaderProblem read_image_header(const SkinFile& file, ImageHeader* header) {
  // Signature 8, chunk length and type 8, IHDR data 13 and checksum 4 make 33 bytes. So the width
  // is at 16, the height at 20, and the second chunk begins at start.size().
  std::array<uint8_t, 33> start;
  if (!file.read_at(0, start.data(), 3)) return HeaderProblem::no_picture;
  header->jpeg = start[0] == 0xFF && start[1] == 0xD8 && start[2] == 0xFF;
  if (header->jpeg) return read_jpeg(file, header);

  if (!file.read_at(0, start.data(), start.size()) ||
      std::memcmp(start.data(), png_signature.data(), png_signature.size()) != 0) {
    return HeaderProblem::no_picture;
  }
  const uint32_t width = big_32(&start[16]);
  const uint32_t height = big_32(&start[20]);
  if (big_32(&start[8]) != 13 || std::memcmp(&start[12], "IHDR", 4) != 0 || width == 0 ||
      height == 0) {
    return HeaderProblem::broken;
  }
  // A side above INT32_MAX would turn negative in the cast and pass an upper limit; clamped, it
  // still exceeds one.
  header->width = static_cast<int32_t>(std::min<uint32_t>(width, INT32_MAX));
  header->height = static_cast<int32_t>(std::min<uint32_t>(height, INT32_MAX));
  header->orientation = png_orientation(file, start.size());
  return HeaderProblem::none;
}

int exif_orientation(const uint8_t* block, size_t size) {
  constexpr uint32_t orientation_tag = 0x0112;
  constexpr uint32_t type_short = 3;
  constexpr size_t entry_size = 12;
  if (size < 8) return 1;
  const bool big = std::memcmp(block, "MM\0*", 4) == 0;
  if (!big && std::memcmp(block, "II*\0", 4) != 0) return 1;
  // Neither reader checks bounds; each use below has to make sure of its bytes first.
  const auto two = [&](size_t at) -> uint32_t {
    return big ? big_16(block + at) : block[at] | block[at + 1] << 8U;
  };
  const auto four = [&](size_t at) {
    return big ? two(at) << 16U | two(at + 2) : two(at) | two(at + 2) << 16U;
  };

  const size_t directory = four(4);
  if (directory < 8 || directory > size - 2) return 1;
  const uint32_t entries = two(directory);
  size_t at = directory + 2;
  // `at` starts no further than `size`, and a step is taken only with 12 bytes left, so `size -
  // at` cannot wrap, whatever number of entries the block claims.
  for (uint32_t i = 0; i < entries && size - at >= entry_size; i++, at += entry_size) {
    if (two(at) != orientation_tag) continue;
    // A SHORT sits at the front of the 4-byte value field in both byte orders: 00 06 00 00 after
    // MM is 6, as is 06 00 00 00 after II.
    const uint32_t value = two(at + 8);
    const bool sound = two(at + 2) == type_short && four(at + 4) > 0 && value >= 1 && value <= 8;
    return sound ? static_cast<int>(value) : 1;
  }
  return 1;
}

}  // namespace mivora
