/*
 * Checks the parsed skin.json and fills a SkinPackage, collecting diagnostics instead of stopping
 * at the first problem. A Parser serves one document: it goes through the top-level keys, the
 * version, the texts, the candidate part for both layouts and finally the totals of the pictures.
 * The layouts share one reader and one set of images, so errors and totals cover the whole skin.
 * Only a wrong version ends the work early. parse_skin_color stands apart and keeps no state.
 */
#include "engine/skins/skin_parser.h"

#include <charconv>
#include <set>

#include "engine/skins/candidate_reader.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr size_t most_images = 16;
// Compared with the size of the pictures once decoded, not with that of their files.
constexpr uint64_t most_decoded_bytes = 32 * 1024 * 1024;

class Parser {
 public:
  Parser(const SkinLoadOptions& options, const std::string& folder,
         std::vector<SkinDiagnostic>* diagnostics)
      : reader_(diagnostics),
        images_(folder, options.check_picture_contents),
        candidate_reader_(&reader_, &images_, options) {}

  // Returns false after any error, with the package possibly half filled; warnings alone still
  // give true.
  bool parse(const json& document, SkinPackage* package) {
    for (const auto& [key, value] : document.items()) {
      static const std::set<std::string> known{
          "$schema",     "schema_version", "name", "name_en", "version",  "author",
          "description", "license",        "base", "glass",   "candidate"};
      const std::string pointer = "/" + escaped_json_key(key);
      if (key == "variants") {
        reader_.warn(pointer, {"variants 已不再支持，已忽略",
                               "variants is no longer supported and is ignored"});
      } else if (!known.contains(key)) {
        reader_.warn(pointer, unknown_key);
      }
    }
    // Rules for version 1 may not fit another version, so the rest is not judged by them.
    if (!check_version(document)) return false;
    read_texts(document, package);
    read_candidate(document, package);
    // Has to follow read_candidate, which collects the pictures of both layouts.
    check_images();
    package->image_signature = images_.signature(package->id);
    return !reader_.failed();
  }

 private:
  bool check_version(const json& document) {
    const std::string pointer = "/schema_version";
    const auto version = document.find("schema_version");
    // 1.0 is a floating-point number in JSON and fails here just like a missing version. Zero and
    // negative numbers reach the last error below.
    if (version == document.end() || !version->is_number_integer()) {
      reader_.fail(pointer, {"需要 \"schema_version\": 1", "\"schema_version\": 1 is required"});
    } else if (*version > 1) {
      reader_.fail(pointer, {"这个皮肤需要更新版本的柯瓦输入法",
                             "this skin needs a newer version of Kolva IME"});
    } else if (*version != 1) {
      reader_.fail(pointer, {"\"schema_version\" 应为 1", "\"schema_version\" must be 1"});
    } else {
      return true;
    }
    return false;
  }

  // In UTF-8 the bytes after the first of a character have the form 10xxxxxx. Counting the others
  // counts characters, so "墨" is one, not three.
  static bool starts_character(char byte) { return (byte & 0xC0) != 0x80; }

  // A bad name is an error, while NULs or too many characters in the other texts are repaired with
  // a warning. An absent key leaves the default; a value that is no string, null included, is an
  // error for each of them.
  void read_text(const json& document, const char* key, size_t longest, std::string* out) {
    const auto found = document.find(key);
    if (found == document.end()) return;
    const std::string pointer = std::string("/") + key;
    const bool is_name = pointer == "/name";
    if (!found->is_string()) return reader_.fail(pointer, {"应为字符串", "must be a string"});
    *out = found->get<std::string>();
    if (out->find('\0') != out->npos) {
      if (is_name) {
        return reader_.fail(
            pointer, {"不能含有空字符（U+0000）", "must not contain a NUL character (U+0000)"});
      }
      std::erase(*out, '\0');
      reader_.warn(pointer,
                   {"含有空字符（U+0000），已去掉", "contains a NUL character (U+0000), removed"});
    }
    size_t characters = 0;
    for (size_t i = 0; i < out->size(); i++) {
      // The order matters: the count goes up only at the first byte of a character. With a limit
      // of 40 the loop gets past this line at the start of the 41st character, so the resize below
      // keeps 40 whole ones.
      if (!starts_character((*out)[i]) || ++characters <= longest) continue;
      const std::string limit = std::to_string(longest);
      const SkinText text{"最多 " + limit + " 个字符", "at most " + limit + " characters"};
      if (is_name) return reader_.fail(pointer, text);
      reader_.warn(pointer, text);
      return out->resize(i);
    }
  }

  void read_texts(const json& document, SkinPackage* package) {
    read_text(document, "name", 40, &package->name);
    read_text(document, "name_en", 80, &package->name_en);
    read_text(document, "version", 32, &package->version);
    read_text(document, "author", 80, &package->author);
    read_text(document, "description", 400, &package->description);
    // Catches an absent name as well as an empty one.
    if (package->name.empty()) {
      reader_.fail("/name", {"需要皮肤名称 \"name\"", "a skin \"name\" is required"});
    }
    // An object is kept as its JSON text, since the field is a string.
    if (const auto license = document.find("license"); license != document.end()) {
      if (license->is_string()) {
        package->license = license->get<std::string>();
      } else if (license->is_object()) {
        package->license = license->dump();
      } else {
        reader_.fail("/license", {"应为字符串或对象", "must be a string or an object"});
      }
    }
    // null counts as absent here and for "glass", leaving the default in place.
    if (const auto base = document.find("base"); base != document.end() && !base->is_null()) {
      // Comparing with a value of another type is simply false, so no type check is needed first.
      if (*base == "moon_light" || *base == "moon_dark") {
        package->base = base->get<std::string>();
      } else {
        reader_.fail("/base", {"应为 \"moon_light\" 或 \"moon_dark\"",
                               "must be \"moon_light\" or \"moon_dark\""});
      }
    }
    if (const auto glass = document.find("glass"); glass != document.end() && !glass->is_null()) {
      if (glass->is_boolean()) {
        package->glass = glass->get<bool>();
      } else {
        reader_.fail("/glass", {"应为 true 或 false", "must be true or false"});
      }
    }
  }

  // Each layout is the shared part with its own members laid over it: with text "#abc" shared and
  // "#000000" under vertical, horizontal keeps the first and vertical gets the second. The origins
  // record where each value was written, so that messages point into skin.json and not into the
  // merged object.
  void read_candidate(const json& document, SkinPackage* package) {
    json merged = json::object();
    JsonOrigins origins;
    if (const auto given = document.find("candidate");
        given != document.end() && !given->is_null()) {
      if (given->is_object()) {
        merge_json(&merged, *given, &origins,
                   [](const std::string& p) { return "/candidate" + p; });
      } else {
        reader_.fail("/candidate", must_be_object);
      }
    }

    json layouts = json::object();
    // Copied before "/layouts" is erased from origins, because the layouts' own pointers are still
    // looked up in it later.
    const JsonOrigins all = origins;
    if (const auto given = merged.find("layouts"); given != merged.end()) {
      if (given->is_object()) {
        // A copy, since the erase below destroys the original.
        layouts = *given;
        reader_.check_keys({merged, all}, "/layouts", layouts, {"horizontal", "vertical"});
      } else {
        reader_.fail(all.of("/layouts", "/candidate"), must_be_object);
      }
      // Otherwise each layout would carry "layouts" along as one of its own members.
      merged.erase("layouts");
      origins.erase("/layouts");
    }
    const auto read_layout = [&](const char* name, bool vertical, SkinCandidate* candidate) {
      // Copies, so that what one layout overrides does not reach the other.
      json own = merged;
      JsonOrigins own_origins = origins;
      if (const auto layout = layouts.find(name); layout != layouts.end() && !layout->is_null()) {
        const std::string pointer = std::string("/layouts/") + name;
        if (layout->is_object()) {
          // Turns "/colors/label" into "/candidate/layouts/vertical/colors/label", where the
          // author wrote it.
          merge_json(&own, *layout, &own_origins,
                     [&](const std::string& p) { return all.of(pointer + p, "/candidate"); });
        } else {
          reader_.fail(all.of(pointer, "/candidate"), must_be_object);
        }
      }
      // Runs even when the layout is absent or of the wrong type, so the shared part is still read
      // and checked.
      candidate_reader_.read({own, own_origins}, vertical, candidate);
    };
    read_layout("horizontal", false, &package->horizontal);
    read_layout("vertical", true, &package->vertical);
  }

  void check_images() {
    // Exactly 16 pass. The pointer is empty because no single place in the file is to blame.
    if (images_.count() > most_images) {
      reader_.fail("", {"一个皮肤最多用 16 张图片", "a skin may use at most 16 images"});
    }
    if (images_.decoded_bytes() > most_decoded_bytes) {
      reader_.fail("", {"图片解码后总计超过 32 MB（缩小图片尺寸）",
                        "the images take more than 32 MB decoded (make them smaller)"});
    }
  }

  // Members are built in this order and candidate_reader_ is given pointers to the other two, so
  // it has to stay last.
  SkinReader reader_;
  SkinImages images_;
  CandidateReader candidate_reader_;
};

}  // namespace

// The package has to come with its folder and id filled in: pictures are looked up in the folder
// and the id goes into the image signature.
bool parse_skin(const json& document, const SkinLoadOptions& options, SkinPackage* package,
                std::vector<SkinDiagnostic>* diagnostics) {
  return Parser(options, package->folder, diagnostics).parse(document, package);
}

// Leaves the colour untouched when it returns false.
bool parse_skin_color(std::string_view text, SkinColor* color) {
  if (text == "transparent") {
    *color = {};
    return true;
  }
  if (!text.starts_with('#')) return false;
  std::string digits(text.substr(1));
  // "#abc" grows to "aabbcc" here and to "aabbccFF" below, which is read as 0xAABBCCFF and split
  // into four bytes.
  if (digits.size() == 3) {
    digits = {digits[0], digits[0], digits[1], digits[1], digits[2], digits[2]};
  }
  if (digits.size() == 6) digits += "FF";
  uint32_t value = 0;
  const char* end = digits.data() + digits.size();
  const auto [stopped, error] = std::from_chars(digits.data(), end, value, 16);
  // The length check refuses forms such as "#12345". from_chars stops quietly at the first
  // character that is no hex digit, so the stop has to be compared with the end. Eight digits fill
  // 32 bits exactly and cannot overflow.
  if (digits.size() != 8 || error != std::errc() || stopped != end) return false;
  *color = {static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16),
            static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
  return true;
}

}  // namespace mivora
