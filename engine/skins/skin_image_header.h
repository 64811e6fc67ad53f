#pragma once

// What the first bytes of a PNG or JPEG file tell, without decoding it.

#include <cstddef>
#include <cstdint>

namespace mivora {

class SkinFile;

struct ImageHeader {
  int32_t width = 0;  // as stored, before the orientation
  int32_t height = 0;
  bool jpeg = false;        // else PNG
  int32_t orientation = 1;  // EXIF, 1 to 8
};

enum class HeaderProblem {
  none,
  no_picture,  // neither PNG nor JPEG
  broken,
  jpeg_coding,    // other than 8-bit baseline, extended sequential or progressive
  jpeg_channels,  // other than three
};

HeaderProblem read_image_header(const SkinFile& file, ImageHeader* header);

// Of an EXIF block that begins with its byte order; 1 when it holds none.
int exif_orientation(const uint8_t* block, size_t size);

}  // namespace mivora
