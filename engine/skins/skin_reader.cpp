/*
 * Checks values of a parsed skin and turns each problem into a diagnostic that points into
 * skin.json. Every message goes through add, which drops repeats, limits the list and remembers
 * whether one was an error. The methods that take a section build a pointer below it and translate
 * it with origin() before they report, while number() expects a pointer that is already
 * translated. Problems are reported rather than thrown, and a refused value leaves its output as
 * it was.
 */
#include "engine/skins/skin_reader.h"

#include <cmath>
#include <cstdio>

#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr size_t most_diagnostics = 100;

}  // namespace

// The flag is set before the filters below, so an error that is repeated or comes after the list
// is full still makes failed() true.
void SkinReader::add(bool error, const std::string& pointer, const SkinText& text) {
  failed_ |= error;
  // Both layouts read the same values: one message is enough.
  if (told_.emplace(error, pointer, text.en).second && diagnostics_.size() < most_diagnostics) {
    diagnostics_.push_back({error, pointer, text.zh, text.en});
  }
}

bool SkinReader::number(const json& value, const std::string& pointer, double smallest,
                        double largest, double* out) {
  if (!value.is_number()) {
    fail(pointer, {"应为数字", "must be a number"});
    return false;
  }
  const double number = value.get<double>();
  // The range test is negated so that NaN, for which both comparisons are false, is refused as
  // well.
  if (!(number >= smallest && number <= largest)) {
    char range[64];
    std::snprintf(range, sizeof range, "%g..%g", smallest, largest);
    fail(pointer, {std::string("超出范围 ") + range, std::string("out of range ") + range});
    return false;
  }
  *out = number;
  return true;
}

void SkinReader::check_keys(const SkinSection& section, const std::string& path, const json& object,
                            const std::set<std::string>& known) {
  for (const auto& [key, value] : object.items()) {
    if (!known.contains(key)) {
      warn(section.origin(path + "/" + escaped_json_key(key)), unknown_key);
    }
  }
}

const json* SkinReader::object(const SkinSection& section, const char* key,
                               const std::set<std::string>& known) {
  const auto found = section.value.find(key);
  // An absent key and a value of the wrong type both give null, but only the second is an error.
  if (found == section.value.end()) return nullptr;
  const std::string path = std::string("/") + key;
  if (!found->is_object()) {
    fail(section.origin(path), must_be_object);
    return nullptr;
  }
  check_keys(section, path, *found, known);
  return &*found;
}

void SkinReader::whole(const SkinSection& section, const std::string& path, const json& object,
                       const char* key, int largest, std::optional<int32_t>* out) {
  double number = 0;
  // The test with contains() is needed because member() returns true for an absent key; without
  // it, 0 would be stored as if the author had written it.
  if (!object.contains(key) || !member(section, path, object, key, 0, largest, &number)) return;
  *out = static_cast<int32_t>(std::lround(number));
  // The rounded value is compared with the one read: 2.5 becomes 3 and gives a warning, while 3.0
  // passes silently.
  if (**out != number) {
    warn(section.origin(path + "/" + key),
         {"应为整数，已四舍五入", "should be a whole number; rounded"});
  }
}

bool SkinReader::member(const SkinSection& section, const std::string& path, const json& object,
                        const char* key, double smallest, double largest, double* out) {
  const auto value = object.find(key);
  return value == object.end() ||
         number(*value, section.origin(path + "/" + key), smallest, largest, out);
}

void SkinReader::offset(const SkinSection& section, const std::string& path, const json& object,
                        double largest, double* x, double* y) {
  const auto value = object.find("offset");
  if (value == object.end()) return;
  const std::string pointer = section.origin(path + "/offset");
  if (!value->is_array() || value->size() != 2) {
    return fail(pointer, {"应为 [x, y]", "must be [x, y]"});
  }
  // The coordinates are checked one by one. With a limit of 10, [5, 99] sets x to 5, reports "/1"
  // and leaves y alone.
  number((*value)[0], pointer + "/0", -largest, largest, x);
  number((*value)[1], pointer + "/1", -largest, largest, y);
}

}  // namespace mivora
