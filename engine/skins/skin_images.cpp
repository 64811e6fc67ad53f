/*
 * Turns a path from skin.json into a SkinImage, or into a refusal with its reason in two
 * languages. find() answers from the map and calls check() for a new path; its steps run from
 * cheap to costly: text of the path, links, file size, header and, if wanted, the whole contents.
 * Refusals are kept like successes, so one object does not notice a file that changes later. The
 * totals and the signature cover only the paths that find() has been asked for so far.
 */
#include "engine/skins/skin_images.h"

#include <algorithm>
#include <filesystem>
#include <string_view>

#include "engine/skins/skin_file.h"
#include "engine/skins/skin_image_check.h"
#include "engine/skins/skin_image_header.h"
#include "formats/skin_id.h"
#include "platform/ascii.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr size_t longest_path = 200;
constexpr uint64_t largest_file = 4 * 1024 * 1024;
constexpr int32_t largest_side = 2048;

SkinImages::Entry refused(std::string zh, std::string en) {
  return {false, {}, std::move(zh), std::move(en)};
}

SkinImages::Entry refused_link() {
  return refused("不允许链接（符号链接或目录联接）", "links (symlinks, junctions) are not allowed");
}

SkinImages::Entry refused_unreadable() {
  return refused("无法读取图片文件", "the image file cannot be read");
}

SkinImages::Entry refused_header(HeaderProblem problem) {
  switch (problem) {
    case HeaderProblem::no_picture:
      return refused("只支持 PNG 和 JPEG", "only PNG and JPEG images are supported");
    case HeaderProblem::jpeg_coding:
      return refused("只支持 8 位的基线或渐进式 JPEG",
                     "only 8-bit baseline or progressive JPEG is supported");
    case HeaderProblem::jpeg_channels:
      return refused("JPEG 必须是 RGB（不支持 CMYK 和灰度）",
                     "a JPEG must be RGB (CMYK and grayscale are not supported)");
    // This is where `broken` arrives; `none` does not, as check() calls this only for a problem.
    default:
      return refused("图片文件损坏", "the image file is broken");
  }
}

bool is_sound_path(std::string_view path) {
  const auto allowed = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("-./@_").find(c) != std::string_view::npos;
  };
  if (path.empty() || path.size() > longest_path || path.find("..") != path.npos ||
      !std::ranges::all_of(path, allowed)) {
    return false;
  }
  // `<=` gives a last round behind a trailing slash: for "in/" the second name starts at 3, is
  // empty and refuses the path. A leading or doubled slash fails by its empty name too.
  for (size_t start = 0; start <= path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    const std::string_view name = path.substr(start, end - start);
    // Windows drops a trailing dot, and reserves device names such as con even with an extension,
    // so these names could lead to something other than the file meant.
    if (name.empty() || name.ends_with('.') || device_name(name)) return false;
    start = end + 1;
  }
  const std::string lower = kolva::platform::ascii_lower(std::string(path));
  return lower.ends_with(".png") || lower.ends_with(".jpg") || lower.ends_with(".jpeg");
}

// Tests each prefix: "in/a.png" is tried as "in" and then whole. An error counts as no link;
// opening the file then reports what is wrong. The path must have passed is_sound_path, as the
// search for a slash starts at index 1.
bool leads_over_link(const std::string& folder, const std::string& src) {
  std::error_code ignored;
  for (size_t end = 0; end != src.npos;) {
    end = src.find('/', end + 1);
    if (std::filesystem::is_symlink(folder + src.substr(0, end), ignored)) return true;
  }
  return false;
}

}  // namespace

const SkinImages::Entry& SkinImages::find(const std::string& src) {
  const auto known = entries_.find(src);
  // std::map does not move its entries, so a returned reference stays valid while later pictures
  // are added, for as long as this object lives.
  return known != entries_.end() ? known->second : entries_.emplace(src, check(src)).first->second;
}

SkinImages::Entry SkinImages::check(const std::string& src) const {
  if (!is_sound_path(src)) {
    return refused(
        "图片路径只能是皮肤文件夹内的相对路径（字母、数字、._@-，用 / 分隔，.png/.jpg/.jpeg）",
        "an image path must be relative inside the skin folder (letters, digits, ._@-, '/' "
        "separators, .png/.jpg/.jpeg)");
  }
  if (leads_over_link(folder_, src)) return refused_link();
  const std::string path = folder_ + src;
  SkinFile file;
  switch (file.open(path)) {
    case SkinFile::Opened::yes:
      break;
    case SkinFile::Opened::missing:
      return refused("找不到图片文件", "the image file does not exist");
    case SkinFile::Opened::link:
      return refused_link();
    case SkinFile::Opened::unreadable:
      return refused_unreadable();
  }
  // Has to come before read_all, which allocates as many bytes as the file has.
  if (file.size() > largest_file) {
    return refused("图片超过 4 MB", "the image is larger than 4 MB");
  }
  ImageHeader header;
  if (const HeaderProblem problem = read_image_header(file, &header);
      problem != HeaderProblem::none) {
    return refused_header(problem);
  }
  // Tested before a quarter turn swaps the sides, which makes no difference because both have the
  // same limit.
  if (header.width > largest_side || header.height > largest_side) {
    return refused("图片超过 2048×2048", "the image is larger than 2048x2048");
  }
  if (check_contents_) {
    std::string bytes;
    if (!file.read_all(&bytes)) return refused_unreadable();
    const SkinImageCheck whole =
        check_skin_image(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), header.jpeg);
    if (!whole.ok) {
      return refused("图片文件损坏或不完整（" + src + "）：" + whole.zh,
                     "the image file is damaged or incomplete (" + src + "): " + whole.en);
    }
  }
  Entry entry{.ok = true};
  SkinImage& image = entry.image;
  image.src = src;
  image.file = utf8_to_wide_path(path);
  image.width = header.width;
  image.height = header.height;
  // Orientations 5 to 8 exchange rows and columns: 40x10 as stored with orientation 8 is shown as
  // 10x40.
  if (header.orientation > 4) std::swap(image.width, image.height);  // a quarter turn
  image.jpeg = header.jpeg;
  image.orientation = header.orientation;
  image.size = file.size();
  image.modified = file.modified();
  return entry;
}

size_t SkinImages::count() const {
  return std::ranges::count_if(entries_, [](const auto& entry) { return entry.second.ok; });
}

uint64_t SkinImages::decoded_bytes() const {
  uint64_t total = 0;
  for (const auto& [src, entry] : entries_) {
    // Four bytes a pixel. The 64-bit factor comes first so that the whole product is computed in
    // 64 bits; a picture of 2048x2048 adds 16 MiB.
    if (entry.ok) total += uint64_t{4} * entry.image.width * entry.image.height;
  }
  return total;
}

std::string SkinImages::signature(const std::string& id) const {
  std::string result;
  // The map is sorted by path, so the order of the find() calls does not matter. With id "ink", a
  // file a.png of 120 bytes modified at 5 gives "ink|a.png:120:5".
  for (const auto& [src, entry] : entries_) {
    if (!entry.ok) continue;
    result += "|" + src + ":" + std::to_string(entry.image.size) + ":" +
              std::to_string(entry.image.modified);
  }
  return result.empty() ? "" : id + result;
}

}  // namespace mivora
