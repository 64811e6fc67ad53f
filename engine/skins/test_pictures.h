/*
 * Builds pictures in memory and returns them as the bytes of a file. For PNG, plain_png prepares
 * rows of pixels and png_of compresses them and wraps them in chunks with checksums. The raw data
 * is not compared with the width and height, so a test can also pass data that does not fit them.
 * The JPEG comes from libjpeg, fed with generated noise.
 */
#pragma once

// For tests: small PNG and JPEG files made on the spot.

#include <zlib.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

// jpeglib.h needs FILE.
#include <jpeglib.h>

namespace mivora {

// PNG stores numbers with the highest byte first: 258 becomes 00 00 01 02.
inline std::string big_endian_32(uint32_t value) {
  return {static_cast<char>(value >> 24), static_cast<char>(value >> 16),
          static_cast<char>(value >> 8), static_cast<char>(value)};
}

// The length counts the data alone, while the checksum covers the type and the data but not the
// length.
inline std::string png_chunk(const std::string& type, const std::string& data) {
  const std::string summed = type + data;
  const auto sum = ::crc32_z(0, reinterpret_cast<const Bytef*>(summed.data()), summed.size());
  return big_endian_32(static_cast<uint32_t>(data.size())) + summed +
         big_endian_32(static_cast<uint32_t>(sum));
}

// 8-bit RGBA whose pixel data, with its filter bytes, is `raw`.
inline std::string png_of(uint32_t width, uint32_t height, const std::string& raw,
                          bool interlaced = false) {
  // compressBound gives the room needed in the worst case; compress then sets `size` to the bytes
  // really used, and the rest is cut off.
  std::string packed(::compressBound(raw.size()), '\0');
  uLongf size = packed.size();
  ::compress(reinterpret_cast<Bytef*>(packed.data()), &size,
             reinterpret_cast<const Bytef*>(raw.data()), raw.size());
  packed.resize(size);
  // Bit depth 8, colour type 6 for RGBA, the standard compression and filter methods, then the
  // interlace flag. The flag changes the header only; `raw` is not rearranged for it.
  const std::string format{8, 6, 0, 0, static_cast<char>(interlaced)};
  return "\x89PNG\r\n\x1A\n" +
         png_chunk("IHDR", big_endian_32(width) + big_endian_32(height) + format) +
         png_chunk("IDAT", packed) + png_chunk("IEND", "");
}

// Of one colour, "\xFF\0\0\xFF" for red.
inline std::string plain_png(uint32_t width, uint32_t height, std::string_view rgba) {
  // Each row starts with a filter byte, 0 for no filter, so a row of 2 pixels takes 1 + 2 * 4 = 9
  // bytes.
  std::string row(1, '\0');
  for (uint32_t x = 0; x < width; x++) row += rgba;
  std::string raw;
  for (uint32_t y = 0; y < height; y++) raw += row;
  return png_of(width, height, raw);
}

// Of many colours, so that it takes some bytes.
inline std::string colorful_jpeg(int width, int height) {
  jpeg_compress_struct encoder;
  jpeg_error_mgr errors;
  // This has to come before jpeg_create_compress, which already reports its errors through it.
  encoder.err = ::jpeg_std_error(&errors);
  ::jpeg_create_compress(&encoder);
  // Given a null buffer of size 0, jpeg_mem_dest allocates one itself and enlarges it as needed.
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  ::jpeg_mem_dest(&encoder, &bytes, &size);
  encoder.image_width = static_cast<JDIMENSION>(width);
  encoder.image_height = static_cast<JDIMENSION>(height);
  encoder.input_components = 3;
  // jpeg_set_defaults chooses its settings by this colour space, so it must be set first.
  encoder.in_color_space = JCS_RGB;
  ::jpeg_set_defaults(&encoder);
  ::jpeg_start_compress(&encoder, TRUE);
  std::vector<JSAMPLE> row(static_cast<size_t>(width) * 3);
  uint32_t noise = 1;
  for (int y = 0; y < height; y++) {
    // The top byte is taken because the low bits of such a generator repeat after a few steps. The
    // fixed start gives the same picture in every run.
    for (JSAMPLE& sample : row) sample = static_cast<JSAMPLE>((noise = noise * 69069 + 1) >> 24);
    JSAMPROW rows = row.data();
    ::jpeg_write_scanlines(&encoder, &rows, 1);
  }
  ::jpeg_finish_compress(&encoder);
  ::jpeg_destroy_compress(&encoder);
  std::string result(reinterpret_cast<const char*>(bytes), size);
  // Destroying the encoder does not release the output buffer; it belongs to the caller.
  std::free(bytes);
  return result;
}

}  // namespace mivora
