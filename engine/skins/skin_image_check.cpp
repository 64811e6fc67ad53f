/*
 * Walks the structure of a PNG or JPEG in memory and returns the first problem found, worded in
 * Chinese and English. check_png goes through the chunks, gathers the IDAT data as views and hands
 * them to check_pixels, which inflates them and compares the number of bytes with png_raw_size.
 * check_jpeg follows markers and segment lengths up to the end marker but does not decode the
 * pixels, so a JPEG that lacks part of them can still pass.
 */
#include "engine/skins/skin_image_check.h"

#include <zlib.h>

#include <array>
#include <cstring>
#include <string_view>
#include <vector>

#include "engine/skins/big_endian.h"

namespace mivora {
namespace {

// A view into the caller's buffer, which has to outlive it; nothing is copied.
struct Bytes {
  const uint8_t* data = nullptr;
  size_t size = 0;
};

SkinImageCheck damaged(const char* zh, const char* en) { return {false, zh, en}; }

SkinImageCheck check_jpeg(Bytes file) {
  const auto wrong = [] { return damaged("JPEG 结构不对", "the JPEG structure is wrong"); };
  const auto ends_early = [] {
    return damaged("文件在中间结束（不完整）", "the file ends early (it is incomplete)");
  };
  const auto empty = [] { return damaged("没有图像数据", "there is no image data"); };
  const uint8_t* data = file.data;
  if (file.size <= 3 || data[0] != 0xFF || data[1] != 0xD8) {
    return damaged("不是 JPEG 文件", "not a JPEG file");
  }
  bool has_frame = false;
  bool has_scan = false;
  size_t at = 2;
  while (at < file.size) {
    if (data[at] != 0xFF) return wrong();
    while (at < file.size && data[at] == 0xFF) at++;
    if (at == file.size) break;
    const uint8_t marker = data[at++];
    if (marker == 0x00 || marker == 0xD8) return wrong();
    // TEM and the restart markers stand alone: no length follows them, so reading one would
    // misplace every later step.
    if (marker == 0x01 || (marker >= 0xD0 && marker <= 0xD7)) continue;
    if (marker == 0xD9) return has_frame && has_scan ? SkinImageCheck{.ok = true} : empty();

    if (file.size - at < 2) break;
    const size_t length = big_16(data + at);
    if (length < 2) return wrong();
    if (length > file.size - at) break;
    // The length counts its own two bytes but not the marker, so adding it lands on the next
    // marker, or on the first pixel byte after SOS.
    at += length;
    // C4, C8 and CC lie among the frame markers but are DHT, JPG and DAC, which describe no frame.
    has_frame |=
        marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
    if (marker != 0xDA) continue;

    // The pixels of a scan reach to the next marker that is none of their own.
    if (!has_frame) return wrong();
    const size_t scan = at;
    // FF 00 is a data byte FF, FF FF is fill, and FF D0 to FF D7 are restarts inside the scan.
    // This reads data[at + 1], so the bounds test has to stay in front of the call in the loop.
    const auto is_pixels = [&] {
      const uint8_t next = data[at + 1];
      return data[at] != 0xFF || next == 0x00 || next == 0xFF || (next >= 0xD0 && next <= 0xD7);
    };
    while (at + 1 < file.size && is_pixels()) at++;
    if (at + 1 >= file.size) break;
    if (at == scan) return empty();
    has_scan = true;
  }
  return ends_early();
}

struct PngFormat {
  uint32_t width = 0;
  uint32_t height = 0;
  int bit_depth = 0;
  int color_type = 0;
  bool interlaced = false;

  static constexpr int palette = 3;

  // 0 stands for a colour type that PNG does not define (1, 5, or 7 and above); read_png_format
  // refuses it.
  int channels() const {
    constexpr std::array<int, 7> of_type{1, 0, 3, 1, 2, 0, 4};
    return color_type < 7 ? of_type[color_type] : 0;
  }
};

bool read_png_format(Bytes chunk, PngFormat* format) {
  if (chunk.size != 13) return false;
  const uint8_t* data = chunk.data;
  *format = {big_32(data), big_32(data + 4), data[8], data[9], data[12] == 1};
  const int depth = format->bit_depth;
  // Depths below 8 go with one channel, which is grayscale or palette, and 16 bits with anything
  // but a palette.
  const bool sound_depth = depth == 8 ||
                           (depth == 16 && format->color_type != PngFormat::palette) ||
                           ((depth == 1 || depth == 2 || depth == 4) && format->channels() == 1);
  const auto sound_side = [](uint32_t side) { return side > 0 && side <= INT32_MAX; };
  return sound_depth && format->channels() > 0 && data[10] == 0 && data[11] == 0 && data[12] <= 1 &&
         sound_side(format->width) && sound_side(format->height);
}

// The pieces are one stream. Nothing of it is kept.
SkinImageCheck check_pixels(const std::vector<Bytes>& pieces, uint64_t expected) {
  const auto incomplete = [] {
    return damaged("像素数据不完整（比图片尺寸需要的少）",
                   "the pixel data is incomplete (less than the size needs)");
  };
  z_stream stream{};
  if (::inflateInit(&stream) != Z_OK) {
    return damaged("像素数据损坏", "the pixel data is damaged");
  }
  std::array<Bytef, 32768> window;
  uint64_t total = 0;
  int state = Z_OK;
  for (const Bytes& piece : pieces) {
    stream.next_in = const_cast<Bytef*>(piece.data);
    stream.avail_in = static_cast<uInt>(piece.size);
    // A full window may mean that more output waits, so the same piece goes on; room left means
    // that the piece is used up. The test of the total bounds the work on a stream that inflates
    // to far more than expected: it overshoots by one window, 32768 bytes, at most.
    do {
      stream.next_out = window.data();
      stream.avail_out = static_cast<uInt>(window.size());
      state = ::inflate(&stream, Z_NO_FLUSH);
      total += window.size() - stream.avail_out;
    } while (state == Z_OK && stream.avail_out == 0 && total <= expected);
    // Comes up when the call before filled the window exactly and left no input, or when a piece
    // is empty. zlib can continue after it.
    if (state == Z_BUF_ERROR) state = Z_OK;  // it waits for the next piece
    if (state != Z_OK || total > expected) break;
  }
  ::inflateEnd(&stream);
  if (total > expected) {
    return damaged("像素数据比图片尺寸需要的多", "there is more pixel data than the size needs");
  }
  if (state != Z_OK && state != Z_STREAM_END) {
    return damaged("像素数据损坏（解压失败或校验和不对）",
                   "the pixel data is damaged (it does not inflate, or its checksum is wrong)");
  }
  // zlib reports the end of the stream only after its Adler-32 sum has matched, so enough bytes
  // without that end are still incomplete.
  if (state != Z_STREAM_END || total < expected) return incomplete();
  return {.ok = true};
}

SkinImageCheck check_png(Bytes file) {
  constexpr std::string_view signature = "\x89PNG\r\n\x1A\n";
  constexpr size_t around_data = 12;  // length, type and checksum
  const auto no_header = [] { return damaged("缺少 IHDR 数据块", "the IHDR chunk is missing"); };
  if (file.size < signature.size() ||
      std::memcmp(file.data, signature.data(), signature.size()) != 0) {
    return damaged("不是 PNG 文件", "not a PNG file");
  }
  if (file.size == signature.size()) return no_header();

  PngFormat format;
  std::vector<Bytes> pixels;
  bool has_palette = false;
  bool has_end = false;
  bool after_pixels = false;
  for (size_t at = signature.size(); at < file.size && !has_end;) {
    const uint8_t* chunk = file.data + at;
    const size_t left = file.size - at;
    // The order matters: `left` is known to be at least 12 before 12 is subtracted, so the
    // unsigned difference cannot wrap.
    if (left < around_data || big_32(chunk) > INT32_MAX || big_32(chunk) > left - around_data) {
      return damaged("文件在一个数据块中间结束（不完整）",
                     "the file ends inside a chunk (it is incomplete)");
    }
    const Bytes data{chunk + 8, big_32(chunk)};
    const std::string_view type(reinterpret_cast<const char*>(chunk + 4), 4);
    const bool is_first = at == signature.size();
    if (is_first && type != "IHDR") return no_header();
    // A lower-case first letter (bit 0x20) marks a chunk that decoders may skip; its checksum is
    // not compared. For the others the sum covers type and data, hence the 4 extra bytes, and is
    // stored right behind the data.
    const bool is_critical = (chunk[4] & 0x20) == 0;
    if (is_critical && ::crc32_z(0, chunk + 4, data.size + 4) != big_32(data.data + data.size)) {
      return damaged("数据块的校验和不对（文件损坏）",
                     "a chunk has a wrong checksum (the file is damaged)");
    }

    // A second IHDR ends here as well, because it is not the first chunk.
    if (type == "IHDR" && !(is_first && read_png_format(data, &format))) {
      return damaged("IHDR 数据块不对", "the IHDR chunk is wrong");
    }
    has_palette |= type == "PLTE";
    has_end = type == "IEND";
    if (type == "IDAT") {
      if (after_pixels) {
        return damaged("像素数据块不连续", "the pixel data chunks are not consecutive");
      }
      if (format.color_type == PngFormat::palette && !has_palette) {
        return damaged("缺少调色板", "the palette is missing");
      }
      pixels.push_back(data);
    } else {
      // Stays false until an IDAT has been seen, then turns true at the first other chunk, so that
      // a later IDAT is refused.
      after_pixels = !pixels.empty();
    }
    at += around_data + data.size;
  }
  if (pixels.empty()) return damaged("没有像素数据", "there is no pixel data");
  if (!has_end) {
    return damaged("文件没有结束标记（不完整）", "the file has no end marker (it is incomplete)");
  }
  return check_pixels(pixels, png_raw_size(format.width, format.height, format.channels(),
                                           format.bit_depth, format.interlaced));
}

}  // namespace

SkinImageCheck check_skin_image(const uint8_t* data, size_t size, bool jpeg) {
  if (!data) return damaged("无法读取图片", "the picture cannot be read");
  return jpeg ? check_jpeg({data, size}) : check_png({data, size});
}

uint64_t png_raw_size(uint32_t width, uint32_t height, int channels, int bit_depth,
                      bool interlaced) {
  // Rows are padded to whole bytes: 5 columns of one 1-bit channel take (5 + 7) / 8 = 1 byte, 2
  // with the filter byte. A pass without columns or rows has no filter bytes either, so it must
  // count as 0.
  const auto pass = [&](uint64_t columns, uint64_t rows) -> uint64_t {
    if (columns == 0 || rows == 0) return 0;
    return rows * (1 + (columns * channels * bit_depth + 7) / 8);  // a filter byte before each row
  };
  if (!interlaced) return pass(width, height);
  struct Pass {
    uint32_t x, y, step_x, step_y;
  };
  // The Adam7 passes. A picture of 5x5 at 4 bytes a pixel gives 5 + 5 + 9 + 10 + 13 + 27 + 42 =
  // 111 bytes, against 105 without interlacing.
  constexpr std::array<Pass, 7> passes{{{0, 0, 8, 8},
                                        {4, 0, 8, 8},
                                        {0, 4, 4, 8},
                                        {2, 0, 4, 4},
                                        {0, 2, 2, 4},
                                        {1, 0, 2, 2},
                                        {0, 1, 1, 2}}};
  uint64_t total = 0;
  for (const Pass& p : passes) {
    // Rounds up: 5 columns from start 4 in steps of 8 give (5 - 4 + 7) / 8 = 1. The comparison
    // keeps the unsigned subtraction from wrapping in a picture smaller than the start.
    const auto count = [](uint64_t size, uint32_t start, uint32_t step) {
      return size > start ? (size - start + step - 1) / step : 0;
    };
    total += pass(count(width, p.x, p.step_x), count(height, p.y, p.step_y));
  }
  return total;
}

}  // namespace mivora
