/*
 * Turns JSON text into a tree of JSONValue by recursive descent, and reads typed values back out
 * of that tree. The parser keeps one view of the unread text, and its readers take characters off
 * the front of it. An empty optional from a reader is handed up through its callers until the
 * whole parse yields nothing. Characters already taken are not put back on failure, so a failed
 * reader cannot be followed by a second try at the same place.
 */
#include "KolvaIME/values/json_value.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/encodings.h"

namespace kolva {
namespace {

// Holds a view, not a copy, so the text must outlive the parser. It serves one text: after
// document() the view has been used up.
class JSONParser {
 public:
  explicit JSONParser(std::string_view text) : rest_(text) {}

  // A value with something other than space behind it is refused, as in "[1] x": the array is
  // read, but "x" remains.
  std::optional<JSONValue> document() {
    if (rest_.starts_with("\xEF\xBB\xBF")) rest_.remove_prefix(3);
    skipSpace();
    auto result = value();
    skipSpace();
    return rest_.empty() ? std::move(result) : std::nullopt;
  }

 private:
  std::optional<JSONValue> value() {
    if (rest_.empty()) return {};
    switch (rest_.front()) {
      case '"':
        return wrapped(string());
      case '[':
        return nested(&JSONParser::array);
      case '{':
        return nested(&JSONParser::object);
      case 't':
        return literal("true", true);
      case 'f':
        return literal("false", false);
      case 'n':
        return literal("null", nullptr);
      default:
        return number();
    }
  }

  template <class T>
  static std::optional<JSONValue> wrapped(std::optional<T> payload) {
    if (!payload) return {};
    return JSONValue(std::move(*payload));
  }

  // Does not look at what follows the word. "truex" leaves "x", which the caller then fails on.
  std::optional<JSONValue> literal(std::string_view word, JSONValue::Payload payload) {
    if (!take(word)) return {};
    return JSONValue(std::move(payload));
  }

  // Counts the open arrays and objects around the recursion, which bounds the use of the stack:
  // the 65th open one is refused. The count goes down again afterwards, so neighbours do not add
  // up; "[[],[]]" reaches a depth of 2.
  template <class T>
  std::optional<JSONValue> nested(std::optional<T> (JSONParser::*read)()) {
    if (depth_ == JSONValue::maximumDepth) return {};
    depth_++;
    auto result = wrapped((this->*read)());
    depth_--;
    return result;
  }

  // After a comma the loop goes back to reading a key, so "{\"a\":1,}" fails when string() meets
  // the brace. The empty object is therefore accepted before the loop. array() works the same way.
  std::optional<JSONValue::Object> object() {
    JSONValue::Object pairs;
    take("{");
    skipSpace();
    if (take("}")) return pairs;
    while (true) {
      skipSpace();
      auto key = string();
      skipSpace();
      if (!key || !take(":")) return {};
      skipSpace();
      auto member = value();
      if (!member) return {};
      pairs.emplace_back(std::move(*key), std::move(*member));
      skipSpace();
      if (take("}")) return pairs;
      if (!take(",")) return {};
    }
  }

  std::optional<JSONValue::Array> array() {
    JSONValue::Array items;
    take("[");
    skipSpace();
    if (take("]")) return items;
    while (true) {
      skipSpace();
      auto item = value();
      if (!item) return {};
      items.push_back(std::move(*item));
      skipSpace();
      if (take("]")) return items;
      if (!take(",")) return {};
    }
  }

  std::optional<std::string> string() {
    if (!take("\"")) return {};
    std::string out;
    while (!rest_.empty()) {
      const char c = rest_.front();
      rest_.remove_prefix(1);
      if (c == '"') return validUtf8(std::move(out));
      // Control characters must be escaped. The cast matters where char is signed: the bytes of
      // UTF-8 from 0x80 up would be negative there and be refused as well.
      if (static_cast<unsigned char>(c) < 0x20) return {};
      if (c != '\\') {
        out += c;
      } else if (!escape(&out)) {
        return {};
      }
    }
    return {};
  }

  static std::optional<std::string> validUtf8(std::string text) {
    std::u16string units;
    // Just the verdict of the conversion is used; the UTF-16 units are dropped.
    if (!text.empty() && !platform::utf8_to_utf16_strict(text, &units)) return {};
    return text;
  }

  bool escape(std::string* out) {
    if (rest_.empty()) return false;
    const char c = rest_.front();
    rest_.remove_prefix(1);
    // The two tables run in parallel: "n" is at index 5 of the first, and the line feed at index 5
    // of the second. A new letter needs its meaning at the same index.
    static constexpr std::string_view letters = "\"/\\bfnrt";
    static constexpr std::string_view meanings = "\"/\\\b\f\n\r\t";
    if (const size_t i = letters.find(c); i != letters.npos) {
      *out += meanings[i];
      return true;
    }
    if (c != 'u') return false;

    const auto first = codeUnit();
    if (!first) return false;
    char32_t character = *first;
    if (*first >= 0xD800 && *first < 0xE000) {  // half of a pair
      if (*first >= 0xDC00 || !take("\\u")) return false;
      const auto second = codeUnit();
      if (!second || *second < 0xDC00 || *second >= 0xE000) return false;
      character = 0x10000 + ((*first - 0xD800) << 10) + (*second - 0xDC00);
    }
    platform::append_utf8(out, character);
    return true;
  }

  std::optional<uint32_t> codeUnit() {
    if (rest_.size() < 4) return {};
    uint32_t unit = 0;
    const char* end = rest_.data() + 4;
    // All four characters must be hex digits; from_chars stops at the first that is not, and then
    // its pointer falls short of the end.
    if (std::from_chars(rest_.data(), end, unit, 16).ptr != end) return {};
    rest_.remove_prefix(4);
    return unit;
  }

  // The form is checked by hand first, since from_chars would also take "1." and ".5". Leading
  // zeros pass: "007" is 7. A whole number that does not fit int64_t falls through to double.
  std::optional<JSONValue> number() {
    const std::string_view start = rest_;
    take("-");
    if (!digits()) return {};
    bool isInteger = true;
    if (take(".")) {
      isInteger = false;
      if (!digits()) return {};
    }
    if (take("e") || take("E")) {
      isInteger = false;
      if (!take("+")) take("-");
      if (!digits()) return {};
    }
    const char* begin = start.data();
    const char* end = rest_.data();

    int64_t integer = 0;
    if (isInteger && std::from_chars(begin, end, integer).ec == std::errc()) {
      return JSONValue(integer);
    }
    double real = 0;
    if (std::from_chars(begin, end, real).ec == std::errc::result_out_of_range) {
      real = std::numeric_limits<double>::infinity();  // the readers take it for absent
    }
    return JSONValue(real);
  }

  bool digits() {
    // The search gives npos when the rest is nothing but digits; the minimum turns that into the
    // whole length. skipSpace() relies on the same.
    const size_t count = std::min(rest_.find_first_not_of("0123456789"), rest_.size());
    rest_.remove_prefix(count);
    return count > 0;
  }

  // Takes nothing when the text does not match, so it also serves as a test for optional parts.
  bool take(std::string_view expected) {
    if (!rest_.starts_with(expected)) return false;
    rest_.remove_prefix(expected.size());
    return true;
  }

  void skipSpace() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\n\r"), rest_.size()));
  }

  std::string_view rest_;
  int depth_ = 0;
};

}  // namespace

JSONValue::JSONValue(Payload payload) : payload_(std::move(payload)) {}

std::optional<JSONValue> JSONValue::parse(std::string_view text) {
  return JSONParser(text).document();
}

const JSONValue* JSONValue::operator[](std::string_view key) const {
  const Object* pairs = entries();
  if (!pairs) return nullptr;
  // Searching from the back makes the last of several equal names win. The pointer leads into this
  // value and lives no longer than it.
  const auto found =
      std::find_if(pairs->rbegin(), pairs->rend(), [&](const auto& p) { return p.first == key; });
  return found == pairs->rend() ? nullptr : &found->second;
}

std::optional<std::string> JSONValue::stringValue() const {
  const auto* text = std::get_if<std::string>(&payload_);
  return text ? std::optional(*text) : std::nullopt;
}

std::optional<bool> JSONValue::boolValue() const {
  const auto* flag = std::get_if<bool>(&payload_);
  return flag ? std::optional(*flag) : std::nullopt;
}

bool JSONValue::isNumber() const {
  return std::holds_alternative<int64_t>(payload_) || std::holds_alternative<double>(payload_);
}

std::optional<double> JSONValue::doubleValue() const {
  if (const auto* integer = std::get_if<int64_t>(&payload_)) return static_cast<double>(*integer);
  const auto* real = std::get_if<double>(&payload_);
  return real && std::isfinite(*real) ? std::optional(*real) : std::nullopt;
}

std::optional<int32_t> JSONValue::int32Value() const {
  // The cast keeps the low half: 4294967304 is 2^32 + 8 and gives 8, and 4294967295 gives -1.
  if (const auto* integer = std::get_if<int64_t>(&payload_)) return static_cast<int32_t>(*integer);
  const auto real = doubleValue();
  if (!real) return {};
  // Clamped before the cast, because casting a double outside the range of int32_t is undefined.
  // Whole numbers too big for int64_t were stored as double and end here too, so they are clamped,
  // not wrapped.
  return static_cast<int32_t>(std::clamp(std::trunc(*real), -2147483648.0, 2147483647.0));
}

}  // namespace kolva
