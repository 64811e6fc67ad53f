#pragma once

// Whether a PNG or JPEG file is complete and undamaged, before any decoder sees it.

#include <cstddef>
#include <cstdint>
#include <string>

namespace mivora {

struct SkinImageCheck {
  bool ok = false;
  std::string zh;  // what is wrong
  std::string en;
};

SkinImageCheck check_skin_image(const uint8_t* data, size_t size, bool jpeg);

// Bytes that the pixel data of a PNG inflates to.
uint64_t png_raw_size(uint32_t width, uint32_t height, int channels, int bit_depth,
                      bool interlaced);

}  // namespace mivora
