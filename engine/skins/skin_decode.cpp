/*
 * Decodes the pictures of a skin in full to learn whether they can be decoded, and discards the
 * pixels. prepare_skin_images lets one preparation run at a time and remembers the signatures that
 * passed. Below it, undecodable_skin_images starts one task per distinct file, and
 * decode_skin_image compares the file with what the SkinImage recorded before libpng or libjpeg
 * gets its bytes.
 */
#include "engine/skins/skin_decode.h"

#include <png.h>

#include <csetjmp>
#include <cstdio>
#include <future>
#include <optional>
#include <set>
#include <string_view>

// jpeglib.h needs FILE.
#include <jerror.h>
#include <jpeglib.h>

#include <mutex>

#include "engine/skins/skin_file.h"
#include "engine/skins/skin_image_check.h"
#include "engine/skins/skin_marker.h"
#include "engine/skins/skin_package.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr uint64_t largest_file = 4 * 1024 * 1024;
// Also fixes the JPEG row buffer: 3 * 2048 = 6144 bytes.
constexpr int32_t largest_side = 2048;

struct Size {
  int32_t width = 0;
  int32_t height = 0;
};

bool decode_png(const std::string& file, Size expected) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_memory(&image, file.data(), file.size())) return false;
  image.format = PNG_FORMAT_RGBA;
  // Compared before the buffer is allocated, so the header cannot ask for more than the caller's
  // limit: 2048 * 2048 * 4 bytes, or 16 MiB.
  bool decoded = static_cast<int64_t>(image.width) == expected.width &&
                 static_cast<int64_t>(image.height) == expected.height;
  if (decoded) {
    std::vector<png_byte> pixels(PNG_IMAGE_SIZE(image));
    decoded = png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr) != 0;
  }
  png_image_free(&image);
  return decoded;
}

struct JpegErrors {
  jpeg_error_mgr base;  // first, since the library hands back a pointer to it
  std::jmp_buf escape;
  bool ends_early;
};

void leave_jpeg(j_common_ptr decoder) {
  // error_exit must not return to the library, and the default handler would end the process.
  std::longjmp(reinterpret_cast<JpegErrors*>(decoder->err)->escape, 1);
}

// The library fills in grey for what is missing, and only says so.
void hear_jpeg(j_common_ptr decoder, int level) {
  auto* errors = reinterpret_cast<JpegErrors*>(decoder->err);
  const int message = errors->base.msg_code;
  // Negative levels are warnings. Only the two that report data ending too soon count as failure;
  // others are ignored.
  if (level < 0 && (message == JWRN_HIT_MARKER || message == JWRN_JPEG_EOF)) {
    errors->ends_early = true;
  }
}

// `row` has room for the largest row. Nothing here needs a destructor: an error jumps out.
bool decode_jpeg(const uint8_t* data, size_t size, Size expected, JSAMPROW row) {
  jpeg_decompress_struct decoder;
  JpegErrors errors;
  errors.ends_early = false;
  decoder.err = jpeg_std_error(&errors.base);
  errors.base.error_exit = leave_jpeg;
  errors.base.emit_message = hear_jpeg;
  // Has to be set before the first decoder call, because an error in any of them jumps here.
  if (setjmp(errors.escape) != 0) {
    jpeg_destroy_decompress(&decoder);
    return false;
  }
  jpeg_create_decompress(&decoder);
  jpeg_mem_src(&decoder, data, size);
  jpeg_read_header(&decoder, TRUE);
  // Three bytes a pixel, which is what the caller sized `row` for.
  decoder.out_color_space = JCS_RGB;
  const bool as_expected = static_cast<int64_t>(decoder.image_width) == expected.width &&
                           static_cast<int64_t>(decoder.image_height) == expected.height;
  if (as_expected) {
    jpeg_start_decompress(&decoder);
    while (decoder.output_scanline < decoder.output_height) jpeg_read_scanlines(&decoder, &row, 1);
    jpeg_finish_decompress(&decoder);
  }
  jpeg_destroy_decompress(&decoder);
  return as_expected && !errors.ends_early;
}

// Pictures that have come through once need no marker any more.
struct Prepared {
  std::mutex running;  // one preparation at a time
  // Grows only after a full success and lasts as long as the process.
  std::set<std::string> signatures;
};

}  // namespace

bool decode_skin_image(const SkinImage& image) {
  if (image.size == 0 || image.size > largest_file) return false;
  SkinFile file;
  std::string bytes;
  // A file whose size or modification time differs from the record is refused, as it is no longer
  // the one that was described.
  if (file.open(wide_to_utf8_path(image.file)) != SkinFile::Opened::yes ||
      file.size() != image.size || file.modified() != image.modified || !file.read_all(&bytes)) {
    return false;
  }
  const auto* data = reinterpret_cast<const uint8_t*>(bytes.data());
  if (!check_skin_image(data, bytes.size(), image.jpeg).ok) return false;

  Size stored{image.width, image.height};
  // Orientations 5 to 8 include a quarter turn, while the decoders report the stored size. A
  // picture shown as 300 x 400 with orientation 6 must be stored as 400 x 300.
  if (image.orientation > 4) std::swap(stored.width, stored.height);
  const auto sound = [](int32_t side) { return side >= 1 && side <= largest_side; };
  if (!sound(stored.width) || !sound(stored.height)) return false;
  if (!image.jpeg) return decode_png(bytes, stored);
  // Allocated out here because a longjmp inside decode_jpeg would skip the vector's destructor.
  std::vector<JSAMPLE> row(size_t{3} * largest_side);
  return decode_jpeg(data, bytes.size(), stored, row.data());
}

std::vector<std::string> undecodable_skin_images(const SkinPackage& package) {
  std::vector<std::pair<std::string, std::future<bool>>> checks;  // side by side
  std::set<std::wstring> tried;
  const auto check = [&](const SkinImage& image) {
    // A file used in several places is decoded once and reported under the src of its first use.
    if (!tried.insert(image.file).second) return;
    checks.emplace_back(
        image.src, std::async(std::launch::async, [&image] { return decode_skin_image(image); }));
  };
  for (const SkinCandidate* candidate : {&package.horizontal, &package.vertical}) {
    if (candidate->background_image) check(candidate->background_image->image);
    if (candidate->highlight_image) check(candidate->highlight_image->image);
    if (candidate->preedit_icon) check(candidate->preedit_icon->image);
    for (const SkinDecoration& decoration : candidate->decorations) check(decoration.image);
  }
  std::vector<std::string> failed;
  // Waits for the tasks in the order they were started, so the result lists horizontal pictures
  // first however the threads finish. The tasks refer to images inside `package`, and all are done
  // before this returns.
  for (auto& [src, sound] : checks) {
    if (!sound.get()) failed.push_back(src);
  }
  return failed;
}

// `failed` may be null; it receives only the first bad src and is untouched on success. Without a
// signature nothing is decoded and the answer is true.
bool prepare_skin_images(const SkinPackage& package, const std::string& marker_path,
                         std::string* failed) {
  const std::string& signature = package.image_signature;
  if (signature.empty()) return true;
  static Prepared prepared;
  const std::scoped_lock lock(prepared.running);
  // Declared after the lock, so the marker is gone before the next preparation can start.
  std::optional<MarkerScope> marker;
  // A known signature only saves the marker; the pictures are decoded again.
  if (!prepared.signatures.contains(signature)) marker.emplace(marker_path, signature);
  const std::vector<std::string> undecodable = undecodable_skin_images(package);
  if (!undecodable.empty()) {
    if (failed) *failed = undecodable.front();
    return false;
  }
  // Reached only when every picture decoded, so a failed skin gets its marker again next time.
  prepared.signatures.insert(signature);
  return true;
}

}  // namespace mivora
