#include "KolvaSettings/logic/state/json_value.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/encodings.h"

namespace kolva::settings {
namespace {

bool validUtf8(std::string_view text) {
  const auto ascii = [](char c) { return static_cast<signed char>(c) >= 0; };
  if (std::all_of(text.begin(), text.end(), ascii)) return true;
  std::u16string ignored;
  return platform::utf8_to_utf16_strict(text, &ignored);
}

bool isDigit(int c) { return c >= '0' && c <= '9'; }

class Reader {
 public:
  explicit Reader(std::string_view bytes) : bytes_(bytes) {
    if (bytes_.starts_with("\xEF\xBB\xBF")) at_ = 3;
  }

  JSONValue document() {
    skipSpace();
    JSONValue value = readValue(0);
    skipSpace();
    if (at_ < bytes_.size()) fail("text after the value");
    return value;
  }

 private:
  [[noreturn]] void fail(const char* reason) const { failAt(at_, reason); }
  [[noreturn]] static void failAt(size_t offset, const char* reason) {
    throw JSONError{static_cast<int64_t>(offset), reason};
  }

  int peek(size_t ahead = 0) const {
    return at_ + ahead < bytes_.size() ? static_cast<unsigned char>(bytes_[at_ + ahead]) : -1;
  }

  void skipSpace() {
    while (peek() == ' ' || peek() == '\t' || peek() == '\n' || peek() == '\r') ++at_;
  }

  JSONValue readValue(int depth) {
    if (depth > JSONValue::maxDepth) fail("nested too deeply");
    switch (const int first = peek()) {
      case -1:
        fail("unexpected end");
      case '"':
        return readString();
      case '[':
        return readArray(depth);
      case '{':
        return readObject(depth);
      case 't':
        return literal("true", true);
      case 'f':
        return literal("false", false);
      case 'n':
        return literal("null", nullptr);
      default:
        if (first == '-' || isDigit(first)) return readNumber();
        fail("unexpected character");
    }
  }

  JSONValue literal(std::string_view word, JSONValue value) {
    if (bytes_.substr(at_, word.size()) != word) fail("bad literal");
    at_ += word.size();
    return value;
  }

  void digits(const char* missing) {
    if (!isDigit(peek())) fail(missing);
    while (isDigit(peek())) ++at_;
  }

  JSONValue readNumber() {
    const size_t start = at_;
    if (peek() == '-') ++at_;
    if (peek() == '0') {
      ++at_;
      if (isDigit(peek())) fail("leading zero");
    } else {
      digits("digit expected");
    }
    bool whole = true;
    if (peek() == '.') {
      ++at_;
      whole = false;
      digits("digit expected after '.'");
    }
    if (peek() == 'e' || peek() == 'E') {
      ++at_;
      whole = false;
      if (peek() == '+' || peek() == '-') ++at_;
      digits("digit expected in the exponent");
    }
    const char* first = bytes_.data() + start;
    const char* last = bytes_.data() + at_;
    if (whole) {
      int64_t number = 0;
      if (std::from_chars(first, last, number).ec == std::errc()) return number;
    }
    double number = 0;
    if (std::from_chars(first, last, number).ec == std::errc::result_out_of_range) {
      // Too large, or too close to zero: from_chars doesn't tell which.
      static const locale_t kPlain = ::newlocale(LC_ALL_MASK, "C", nullptr);
      number = ::strtod_l(std::string(first, last).c_str(), nullptr, kPlain);
    }
    if (std::isinf(number)) fail("number out of range");
    return number;
  }

  uint32_t readHex4() {
    if (bytes_.size() - at_ < 4) fail("short \\u escape");
    uint32_t value = 0;
    for (int i = 0; i < 4; ++i, ++at_) {
      const int c = peek();
      const int lower = c | 0x20;
      if (isDigit(c)) {
        value = value * 16 + static_cast<uint32_t>(c - '0');
      } else if (lower >= 'a' && lower <= 'f') {
        value = value * 16 + static_cast<uint32_t>(lower - 'a' + 10);
      } else {
        fail("bad \\u escape");
      }
    }
    return value;
  }

  char32_t readUnicodeEscape() {
    const uint32_t first = readHex4();
    if (first >= 0xDC00 && first <= 0xDFFF) fail("lone low surrogate");
    if (first < 0xD800 || first > 0xDFFF) return first;
    if (peek() != '\\' || peek(1) != 'u') fail("lone high surrogate");
    at_ += 2;
    const uint32_t second = readHex4();
    if (second < 0xDC00 || second > 0xDFFF) fail("bad surrogate pair");
    return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
  }

  void readEscape(std::string* out) {
    ++at_;
    const int letter = peek();
    if (letter == -1) fail("unterminated escape");
    ++at_;
    switch (letter) {
      case '"':
      case '\\':
      case '/':
        out->push_back(static_cast<char>(letter));
        return;
      case 'b':
        out->push_back('\b');
        return;
      case 'f':
        out->push_back('\f');
        return;
      case 'n':
        out->push_back('\n');
        return;
      case 'r':
        out->push_back('\r');
        return;
      case 't':
        out->push_back('\t');
        return;
      case 'u':
        platform::append_utf8(out, readUnicodeEscape());
        return;
      default:
        fail("bad escape");
    }
  }

  std::string readString() {
    ++at_;
    std::string text;
    for (;;) {
      const size_t start = at_;
      while (peek() >= 0x20 && peek() != '"' && peek() != '\\') ++at_;
      if (peek() == -1) fail("unterminated string");
      if (peek() < 0x20) fail("control character in a string");
      const std::string_view run = bytes_.substr(start, at_ - start);
      if (!validUtf8(run)) fail("invalid UTF-8");
      text += run;
      if (peek() == '"') break;
      readEscape(&text);
    }
    ++at_;
    return text;
  }

  // After an element: true when another one follows.
  bool more(char end, const char* expected) {
    skipSpace();
    const int next = peek();
    if (next == -1) fail("unexpected end");
    if (next != ',' && next != end) fail(expected);
    ++at_;
    return next == ',';
  }

  JSONValue readArray(int depth) {
    ++at_;
    JSONValue::Array elements;
    skipSpace();
    if (peek() == ']') {
      ++at_;
      return elements;
    }
    do {
      skipSpace();
      elements.push_back(readValue(depth + 1));
    } while (more(']', "expected ',' or ']'"));
    return elements;
  }

  JSONValue readObject(int depth) {
    ++at_;
    JSONValue::Object members;
    skipSpace();
    if (peek() == '}') {
      ++at_;
      return members;
    }
    do {
      skipSpace();
      if (peek() != '"') fail("expected a key");
      std::string key = readString();
      skipSpace();
      if (peek() != ':') fail("expected ':'");
      ++at_;
      skipSpace();
      members.insert_or_assign(std::move(key), readValue(depth + 1));
    } while (more('}', "expected ',' or '}'"));
    return members;
  }

  std::string_view bytes_;
  size_t at_ = 0;
};

void writeString(std::string_view text, std::string* out) {
  constexpr char kHex[] = "0123456789abcdef";
  out->push_back('"');
  for (const char c : text) {
    if (c == '\t') {
      *out += "\\t";
    } else if (c == '\n') {
      *out += "\\n";
    } else if (c == '\r') {
      *out += "\\r";
    } else if (c == '"' || c == '\\') {
      out->push_back('\\');
      out->push_back(c);
    } else if (static_cast<unsigned char>(c) < 0x20 || c == 0x7F) {
      *out += "\\u00";
      out->push_back(kHex[c >> 4]);
      out->push_back(kHex[c & 15]);
    } else {
      out->push_back(c);
    }
  }
  out->push_back('"');
}

template <typename Number>
std::string numberText(Number number) {
  char text[40];
  return {text, std::to_chars(std::begin(text), std::end(text), number).ptr};
}

void write(const JSONValue& value, std::string* out) {
  const auto list = [out](char open, const auto& items, char close, const auto& writeItem) {
    out->push_back(open);
    bool first = true;
    for (const auto& item : items) {
      if (!std::exchange(first, false)) out->push_back(',');
      writeItem(item);
    }
    out->push_back(close);
  };
  if (const auto* members = value.objectValue()) {
    list('{', *members, '}', [out](const auto& member) {
      writeString(member.first, out);
      out->push_back(':');
      write(member.second, out);
    });
  } else if (const auto* elements = value.arrayValue()) {
    list('[', *elements, ']', [out](const JSONValue& element) { write(element, out); });
  } else if (const std::string* text = value.stringValue()) {
    writeString(*text, out);
  } else if (const double* number = value.doubleValue()) {
    if (!std::isfinite(*number)) {
      *out += "null";
      return;
    }
    const std::string digits = numberText(*number);
    *out += digits;
    // It must read back as a double.
    if (digits.find_first_of(".e") == std::string::npos) *out += ".0";
  } else if (value.isInt()) {
    *out += numberText(*value.intValue());
  } else if (const auto truth = value.boolValue()) {
    *out += *truth ? "true" : "false";
  } else {
    *out += "null";
  }
}

}  // namespace

std::string JSONError::description() const {
  return "JSON error at byte " + std::to_string(offset) + ": " + reason;
}

JSONValue::JSONValue() = default;
JSONValue::JSONValue(const JSONValue& other) = default;
JSONValue::JSONValue(JSONValue&& other) noexcept = default;
JSONValue& JSONValue::operator=(const JSONValue& other) = default;
JSONValue& JSONValue::operator=(JSONValue&& other) noexcept = default;
JSONValue::~JSONValue() = default;

JSONValue::JSONValue(Array value) : content_(std::make_shared<const Array>(std::move(value))) {}
JSONValue::JSONValue(Object value) : content_(std::make_shared<const Object>(std::move(value))) {}

JSONValue JSONValue::strings(const std::vector<std::string>& texts) {
  return Array(texts.begin(), texts.end());
}

std::variant<JSONValue, JSONError> JSONValue::parse(std::string_view bytes) {
  try {
    return Reader(bytes).document();
  } catch (const JSONError& error) {
    return error;
  }
}

std::optional<JSONValue> JSONValue::parsed(std::string_view bytes) {
  auto read = parse(bytes);
  if (auto* value = std::get_if<JSONValue>(&read)) return std::move(*value);
  return {};
}

std::string JSONValue::serialized() const {
  std::string text;
  write(*this, &text);
  return text;
}

std::optional<bool> JSONValue::boolValue() const {
  if (const bool* value = std::get_if<bool>(&content_)) return *value;
  return {};
}

std::optional<int64_t> JSONValue::intValue() const {
  if (const int64_t* value = std::get_if<int64_t>(&content_)) return *value;
  const double* number = doubleValue();
  if (number && std::trunc(*number) == *number && std::abs(*number) < 1e15) {
    return static_cast<int64_t>(*number);
  }
  return {};
}

const std::string* JSONValue::stringValue() const { return std::get_if<std::string>(&content_); }

const JSONValue::Array* JSONValue::arrayValue() const {
  const auto* value = std::get_if<std::shared_ptr<const Array>>(&content_);
  return value ? value->get() : nullptr;
}

const JSONValue::Object* JSONValue::objectValue() const {
  const auto* value = std::get_if<std::shared_ptr<const Object>>(&content_);
  return value ? value->get() : nullptr;
}

const JSONValue* JSONValue::value(Path at) const {
  const JSONValue* found = this;
  for (const std::string& key : at) {
    found = found->member(key);
    if (!found) return nullptr;
  }
  return found;
}

const JSONValue* JSONValue::member(std::string_view key) const {
  const Object* members = objectValue();
  if (!members) return nullptr;
  const auto found = members->find(key);
  return found == members->end() ? nullptr : &found->second;
}

std::string JSONValue::text(std::string_view key) const {
  const JSONValue* found = member(key);
  return found && found->stringValue() ? *found->stringValue() : "";
}

JSONValue JSONValue::setting(Path path, JSONValue to) const {
  if (path.empty()) return to;
  Object members = isObject() ? *objectValue() : Object();
  JSONValue& changed = members.try_emplace(path.front(), Object()).first->second;
  changed = changed.setting(path.subspan(1), std::move(to));
  return members;
}

JSONValue JSONValue::removing(Path path, bool pruneEmptyParents) const {
  if (path.empty() || !value(path)) return *this;
  Object members = *objectValue();
  const auto found = members.find(path.front());
  if (path.size() > 1) found->second = found->second.removing(path.subspan(1), pruneEmptyParents);
  const Object* left = found->second.objectValue();
  if (path.size() == 1 || (pruneEmptyParents && left && left->empty())) members.erase(found);
  return members;
}

JSONValue JSONValue::strippingNulls() const {
  if (const Array* elements = arrayValue()) {
    Array stripped;
    stripped.reserve(elements->size());
    for (const JSONValue& element : *elements) stripped.push_back(element.strippingNulls());
    return stripped;
  }
  const Object* members = objectValue();
  if (!members) return *this;
  Object stripped;
  for (const auto& [key, member] : *members) {
    if (!member.isNull()) stripped.emplace_hint(stripped.end(), key, member.strippingNulls());
  }
  return stripped;
}

bool JSONValue::operator==(const JSONValue& other) const {
  const double* left = doubleValue();
  const double* right = other.doubleValue();
  if (left && right) return *left == *right;
  if (left && other.isInt()) return *left == static_cast<double>(*other.intValue());
  if (right && isInt()) return *right == static_cast<double>(*intValue());
  if (content_.index() != other.content_.index()) return false;
  if (const Array* elements = arrayValue()) {
    return elements == other.arrayValue() || *elements == *other.arrayValue();
  }
  if (const Object* members = objectValue()) {
    return members == other.objectValue() || *members == *other.objectValue();
  }
  return content_ == other.content_;
}

JSONValue MergePatch::apply(const JSONValue& patch, const JSONValue& to) {
  const JSONValue::Object* changes = patch.objectValue();
  if (!changes) return patch;
  JSONValue::Object members = to.isObject() ? *to.objectValue() : JSONValue::Object();
  for (const auto& [key, change] : *changes) {
    if (change.isNull()) {
      members.erase(key);
    } else {
      JSONValue& member = members.try_emplace(key, JSONValue::Object()).first->second;
      member = apply(change, member);
    }
  }
  return members;
}

std::optional<JSONValue> MergePatch::diff(const JSONValue& from, const JSONValue& to) {
  if (from == to) return {};
  const JSONValue::Object* old = from.objectValue();
  const JSONValue::Object* now = to.objectValue();
  if (!old || !now) return to;
  JSONValue::Object patch;
  for (const auto& [key, member] : *now) {
    const auto before = old->find(key);
    if (before == old->end()) {
      patch.emplace(key, member);
    } else if (auto changed = diff(before->second, member)) {
      patch.emplace(key, std::move(*changed));
    }
  }
  for (const auto& [key, member] : *old) {
    if (!now->contains(key)) patch.emplace(key, nullptr);
  }
  if (patch.empty()) return {};
  return patch;
}

std::vector<std::vector<std::string>> MergePatch::leafPaths(const JSONValue& of) {
  std::vector<std::vector<std::string>> paths;
  std::vector<std::string> path;
  const auto walk = [&](const auto& self, const JSONValue& value) -> void {
    const JSONValue::Object* members = value.objectValue();
    if (!members || members->empty()) {
      if (!path.empty()) paths.push_back(path);
      return;
    }
    for (const auto& [key, member] : *members) {
      path.push_back(key);
      self(self, member);
      path.pop_back();
    }
  };
  walk(walk, of);
  return paths;
}

}  // namespace kolva::settings
