/*
 * Finds out what a zip entry is called, and whether that name can be used on any system. One pass
 * over all records settles whether unmarked names are GBK, and that answer then goes into the
 * decoding of each single name. The decoded name is brought into one form with "/" and checked
 * part by part, and a folded copy of it serves as a key for finding duplicates. Nothing is kept
 * between calls, so the caller has to take these steps in this order.
 */
#include "formats/safe_zip_names.h"

#include <unicode/normalizer2.h>
#include <unicode/unistr.h>
#include <zlib.h>

#include <algorithm>

#include "platform/encodings.h"
#include "platform/little_endian.h"

namespace mivora {
namespace {

using kolva::platform::load_little;

bool is_ascii(std::string_view text) {
  // The cast matters where char is signed: there a byte like 0xE4 is negative and would pass for
  // ASCII.
  return std::all_of(text.begin(), text.end(),
                     [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

bool is_utf8(const std::string& text) {
  std::u16string unused;
  return kolva::platform::utf8_to_utf16_strict(text, &unused);
}

// The name in Unicode that some packers add, if it belongs to this entry.
std::string unicode_name(const ZipRecord& record) {
  constexpr uint16_t kUnicodePath = 0x7075;
  std::string_view extra = record.extra;
  // Each field is an id and a size of two bytes each, then its data. A size that reaches beyond
  // the end stops the walk, as no later field could be found.
  while (extra.size() >= 4) {
    const uint16_t id = load_little<uint16_t>(extra.data());
    const uint16_t size = load_little<uint16_t>(extra.data() + 2);
    extra.remove_prefix(4);
    if (size > extra.size()) break;
    const std::string_view field = extra.substr(0, size);
    extra.remove_prefix(size);
    // The data is a version byte, four bytes of CRC and the name. Sizes below 5 are sorted out
    // first, so field[0] and the CRC can be read. extra has moved on already, so continue goes to
    // the next field.
    if (id != kUnicodePath || size < 5 || field[0] != 1) continue;
    const auto crc = static_cast<uint32_t>(
        ::crc32_z(0, reinterpret_cast<const Bytef*>(record.name.data()), record.name.size()));
    const std::string name(field.substr(5));
    // The CRC is that of the plain name in the record; it differs if the entry was renamed and the
    // field left as it was. A NUL is looked for here because check_entries does so only in the
    // plain name.
    if (load_little<uint32_t>(field.data() + 1) == crc && !name.empty() && is_utf8(name) &&
        name.find('\0') == std::string::npos) {
      return name;
    }
  }
  return "";
}

bool is_device_name(std::string_view part) {
  // Windows takes a device name for the device even with an extension, so only what stands before
  // the first dot counts: "aux .txt" becomes "AUX".
  std::string name(part.substr(0, part.find('.')));
  while (!name.empty() && (name.back() == ' ' || name.back() == '.')) name.pop_back();
  for (char& c : name) {
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c & ~0x20);
  }
  for (const char* device : {"CON", "PRN", "AUX", "NUL", "CONIN$", "CONOUT$"}) {
    if (name == device) return true;
  }
  if (!name.starts_with("COM") && !name.starts_with("LPT")) return false;
  // One digit or one superscript must follow, so "COM1" is a device and "COM10" is not.
  const std::string number = name.substr(3);
  return (number.size() == 1 && number[0] >= '0' && number[0] <= '9') || number == "¹" ||
         number == "²" || number == "³";
}

// What is wrong with the characters of a name; null for nothing.
const ZipError* character_problem(const std::string& name) {
  static const ZipError control = {"文件名里有控制字符", "an entry name has control characters"};
  static const ZipError forbidden = {"文件名里有 Windows 不允许的字符",
                                     "an entry name has a character Windows does not allow"};
  static const ZipError colon = {"文件名里有冒号（盘符或数据流）",
                                 "an entry name has a colon (a drive or a stream)"};
  // Going byte by byte is enough, since all bytes of a longer UTF-8 character are 0x80 or more. A
  // backslash isn't looked for, as it has become "/" by now.
  for (const char c : name) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte < 0x20 || byte == 0x7F) return &control;
    if (std::string_view("\"*<>?|").find(c) != std::string_view::npos) return &forbidden;
    if (c == ':') return &colon;
  }
  return nullptr;
}

const ZipError* part_problem(std::string_view part) {
  static const ZipError empty = {"文件名里有空的一级", "an entry name has an empty component"};
  static const ZipError dots = {"文件名里有 . 或 ..", "an entry name has a . or .. component"};
  static const ZipError ending = {"文件名以点或空格结尾",
                                  "an entry name ends with a dot or a space"};
  static const ZipError device = {"文件名是 Windows 的设备名",
                                  "an entry name is a Windows device name"};
  if (part.empty()) return &empty;
  // Stands before the test for a final dot, which would also catch these two but give another
  // reason.
  if (part == "." || part == "..") return &dots;
  if (part.back() == '.' || part.back() == ' ') return &ending;
  return is_device_name(part) ? &device : nullptr;
}

}  // namespace

bool zip_names_are_gbk(const std::vector<ZipRecord>& records) {
  bool any = false;
  bool broken_utf8 = false;
  bool unicode_fields = false;
  bool from_dos = false;
  bool high_utf8 = false;
  bool all_gbk = true;
  for (const ZipRecord& record : records) {
    // Names that say what they are have no say in the guess, except that a Unicode field hints at
    // an old packer beside them.
    if ((record.flags & kZipUtf8Name) != 0) continue;
    if (!unicode_name(record).empty()) {
      unicode_fields = true;
      continue;
    }
    if (is_ascii(record.name)) continue;
    any = true;
    if (!is_utf8(record.name)) {
      broken_utf8 = true;
    } else if (std::any_of(record.name.begin(), record.name.end(),
                           [](char c) { return static_cast<unsigned char>(c) >= 0xE0; })) {
      high_utf8 = true;
    }
    for (const uint8_t host : {0, 6, 10, 11, 14}) from_dos = from_dos || record.host == host;
    std::string decoded;
    all_gbk = all_gbk && kolva::platform::decode_gbk_strict(record.name, &decoded);
  }
  // One name that is broken UTF-8 decides for all: in C4 E3 the second byte can't continue the
  // first. Bytes like C4 A3 are valid in both encodings, so there the host decides, unless a byte
  // of 0xE0 or more shows longer UTF-8 sequences, as Chinese text has.
  return any && (broken_utf8 || unicode_fields || (from_dos && all_gbk && !high_utf8));
}

std::string zip_entry_name(const ZipRecord& record, bool gbk) {
  if ((record.flags & kZipUtf8Name) != 0) return record.name;
  if (std::string name = unicode_name(record); !name.empty()) return name;
  std::string decoded;
  if (gbk && !is_ascii(record.name) && kolva::platform::decode_gbk_strict(record.name, &decoded) &&
      !decoded.empty()) {
    return decoded;
  }
  // May not be UTF-8; make_zip_name_safe then refuses it.
  return record.name;
}

bool make_zip_name_safe(std::string* name, bool* is_folder, const ZipLimits& limits,
                        ZipError* reason) {
  // Unlike the error of SafeZip, reason must not be null. After a refusal the name may have been
  // changed already.
  const auto refuse = [&](const ZipError& why) {
    *reason = why;
    return false;
  };
  std::u16string units;
  if (!kolva::platform::utf8_to_utf16_strict(*name, &units)) {
    return refuse({"文件名不是 UTF-8", "a file name is not valid UTF-8"});
  }
  std::replace(name->begin(), name->end(), '\\', '/');
  *is_folder = name->ends_with('/');
  if (*is_folder) name->pop_back();
  if (name->empty()) return refuse({"文件名是空的", "an entry has an empty name"});
  if (name->front() == '/') {
    return refuse({"文件名是绝对路径", "an entry name is an absolute path"});
  }
  // units was made before the last slash went, so a folder has one unit too many.
  if (units.size() - (*is_folder ? 1 : 0) > limits.max_name_length) {
    return refuse({"文件路径太长", "an entry path is too long"});
  }
  if (const ZipError* problem = character_problem(*name)) return refuse(*problem);
  uint64_t depth = 0;
  // The <= lets an empty last part be seen: "a//" is "a/" by now, and its second round starts at
  // the very end. "a/b" takes two rounds, so depth is 2.
  for (size_t start = 0; start <= name->size(); ++depth) {
    const size_t end = std::min(name->find('/', start), name->size());
    if (const ZipError* problem =
            part_problem(std::string_view(*name).substr(start, end - start))) {
      return refuse(*problem);
    }
    start = end + 1;
  }
  if (depth > limits.max_depth) return refuse({"文件夹层次太深", "folders are nested too deeply"});
  return true;
}

std::string folded_zip_name(const std::string& name) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* composed = icu::Normalizer2::getNFCInstance(status);
  // Folds case first and composes afterwards, since folding can leave letters and accents apart.
  // "e" with U+0301 and "é" then give the same key.
  icu::UnicodeString folded = icu::UnicodeString::fromUTF8(name).foldCase();
  if (U_SUCCESS(status)) folded = composed->normalize(folded, status);
  // Without ICU's help only names that are exactly equal still clash.
  if (U_FAILURE(status)) return name;
  std::string text;
  folded.toUTF8String(text);
  return text;
}

}  // namespace mivora
